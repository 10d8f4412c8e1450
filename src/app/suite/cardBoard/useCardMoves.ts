import { useEffect, useState } from "react";
import { showToast } from "../../notices/notices.ts";
import {
  type BoardCard,
  type BoardColumn,
  type BoardSpot,
  isSamePlace,
  type Place,
  placeOf,
  spotAt,
  stepPlace,
  withCardAt,
} from "./places.ts";

export interface CardMovesOptions<Card extends BoardCard> {
  columns: readonly BoardColumn<Card>[];
  nameOf(card: Card): string;
  /**
   * The card stays at its new place until this has ended; the columns say then where it is. Answers whether it was
   * moved.
   */
  onMove(card: Card, spot: BoardSpot): Promise<boolean>;
}

interface PickedCard<Card> {
  card: Card;
  /** "held" by the keyboard, "dragged" by the pointer. */
  state: "held" | "dragged";
  /** The column where it stands as long as it isn't put down elsewhere. */
  home: string;
  /** None until it is moved: it then goes along with what others do to it. */
  spot?: BoardSpot | undefined;
}

export interface MovingCard<Card> extends PickedCard<Card> {
  place: Place;
}

/** On its way to the cloud. */
interface DroppedCard {
  id: string;
  spot: BoardSpot;
  sent: Promise<void>;
}

export type CardState = "held" | "dragged" | "dropped" | undefined;

/** The card that is being moved, those that were just dropped, and where the columns show them meanwhile. */
export function useCardMoves<Card extends BoardCard>({ columns, nameOf, onMove }: CardMovesOptions<Card>) {
  const [picked, setPicked] = useState<PickedCard<Card> | null>(null);
  const [dropped, setDropped] = useState<readonly DroppedCard[]>([]);
  /** The last one that wasn't moved after all. */
  const [refused, setRefused] = useState<{ card: Card } | null>(null);
  /** For a screen reader. */
  const [news, setNews] = useState("");
  const settled = dropped.reduce((now, { id, spot }) => withCardAt(now, id, spot), columns);
  const moved = picked?.spot ? withCardAt(settled, picked.card.id, picked.spot) : settled;
  // Somebody may have taken it off the board.
  const place = picked && placeOf(moved, picked.card.id);
  const home = picked && settled.find(({ cards }) => cards.some(({ id }) => id === picked.card.id));
  const moving: MovingCard<Card> | null = place && { ...picked, place };

  // biome-ignore lint/correctness/useExhaustiveDependencies: only what others do to the card
  useEffect(() => {
    if (!picked || home?.id === picked.home) return;
    const name = nameOf(picked.card);
    showToast(home ? `${name} is in “${home.name}” now.` : `${name} is no longer on this board.`);
    setPicked(home ? { ...picked, home: home.id } : null);
  }, [home?.id]);

  const tell = (card: Card, what: string, { column, index }: Place) => {
    const target = settled.find(({ id }) => id === column);
    const others = target?.cards.filter(({ id }) => id !== card.id).length ?? 0;
    const earlier = target?.earlier?.count ?? 0;
    setNews(`${nameOf(card)}, ${what} ${target?.name}, ${earlier + index + 1} of ${earlier + others + 1}`);
  };
  const tellHome = (card: Card) => {
    const from = placeOf(settled, card.id);
    if (from) tell(card, "put back in", from);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: told once, when the columns show it there again
  useEffect(() => {
    if (refused) tellHome(refused.card);
  }, [refused]);

  const pickUp = (card: Card, state: "held" | "dragged") => {
    const from = placeOf(settled, card.id);
    if (!from) return;
    setPicked({ card, state, home: from.column });
    if (state === "held") tell(card, "picked up from", from);
  };
  const moveTo = (to: Place) => {
    if (!moving || isSamePlace(moving.place, to)) return;
    const { card, state, home } = moving;
    setPicked({ card, state, home, spot: spotAt(settled, card.id, to) });
    if (state === "held") tell(card, "over", to);
  };
  const putBack = () => {
    setPicked(null);
    if (moving?.state === "held") tellHome(moving.card);
  };
  const drop = () => {
    if (!moving?.spot || isSamePlace(moving.place, placeOf(settled, moving.card.id))) return putBack();
    const { card, spot } = moving;
    // A move that gets lost is sent again later: it must not undo the next one of the same card.
    const former = dropped.findLast(({ id }) => id === card.id)?.sent;
    const send = async () => {
      try {
        await former;
        if (!(await onMove(card, spot))) setRefused({ card });
      } finally {
        setDropped((all) => all.filter((one) => one !== mine));
      }
    };
    const mine: DroppedCard = { id: card.id, spot, sent: send() };
    setPicked(null);
    setDropped((all) => [...all, mine]);
    tell(card, "moved to", moving.place);
  };

  return {
    // While the pointer drags, nothing moves under it: a line shows where the card would land.
    shown: moving?.state === "dragged" ? settled : moved,
    moving,
    news,
    stateOf(id: string): CardState {
      if (id === moving?.card.id) return moving.state;
      return dropped.some((one) => one.id === id) ? "dropped" : undefined;
    },
    pickUp,
    moveTo,
    step: (key: string) => moving && moveTo(stepPlace(settled, moving.card.id, moving.place, key)),
    drop,
    putBack,
    /** The pointer is over no column. */
    leave: () => setPicked((now) => now && { ...now, spot: undefined }),
  };
}

export type CardMoves<Card extends BoardCard> = ReturnType<typeof useCardMoves<Card>>;
