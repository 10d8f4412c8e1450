import { useState } from "react";
import {
  type BoardCard,
  type BoardColumn,
  type Place,
  placeOf,
  rankAt,
  stepPlace,
  withCardAt,
} from "./places.ts";

export interface CardMovesOptions<Card extends BoardCard> {
  columns: readonly BoardColumn<Card>[];
  nameOf(card: Card): string;
  /** The card stays at its new place until this has ended; the columns say then where it is. */
  onMove(card: Card, column: string, rank: number): Promise<unknown>;
}

export interface MovingCard {
  id: string;
  place: Place;
  /** "held" by the keyboard, "dragged" by the pointer, or "dropped" and on its way to the cloud. */
  state: "held" | "dragged" | "dropped";
}

/** The one card that is being moved, and where the columns show it meanwhile. */
export function useCardMoves<Card extends BoardCard>(options: CardMovesOptions<Card>) {
  const { columns, nameOf, onMove } = options;
  const [moving, setMoving] = useState<MovingCard | null>(null);
  /** For a screen reader. */
  const [news, setNews] = useState("");
  // While the pointer drags, nothing moves under it: a line shows where the card would land.
  const isShownThere = moving !== null && moving.state !== "dragged";
  const shown = isShownThere ? withCardAt(columns, moving.id, moving.place) : columns;

  const tell = (card: Card, what: string, { column, index }: Place) => {
    const target = shown.find(({ id }) => id === column);
    const others = target?.cards.filter(({ id }) => id !== card.id).length ?? 0;
    setNews(`${nameOf(card)}, ${what} ${target?.name}, ${index + 1} of ${others + 1}`);
  };
  const pickUp = (card: Card, state: "held" | "dragged") => {
    const place = placeOf(shown, card.id);
    if (!place) return;
    setMoving({ id: card.id, place, state });
    if (state === "held") tell(card, "picked up from", place);
  };
  const moveTo = (card: Card, place: Place) => {
    const now = moving?.place;
    if (!moving || (now?.column === place.column && now.index === place.index)) return;
    setMoving({ ...moving, place });
    if (moving.state === "held") tell(card, "over", place);
  };
  const drop = async (card: Card) => {
    const place = moving?.place;
    const before = placeOf(columns, card.id);
    if (!place || (before?.column === place.column && before.index === place.index)) return putBack();
    const dropped: MovingCard = { id: card.id, place, state: "dropped" };
    setMoving(dropped);
    tell(card, "moved to", place);
    try {
      await onMove(card, place.column, rankAt(columns, card.id, place));
    } finally {
      setMoving((now) => (now === dropped ? null : now));
    }
  };
  const putBack = () => setMoving((now) => (now?.state === "dropped" ? now : null));

  return {
    shown,
    moving,
    news,
    pickUp,
    moveTo,
    step: (card: Card, key: string) => moving && moveTo(card, stepPlace(columns, card.id, moving.place, key)),
    drop,
    putBack,
  };
}

export type CardMoves<Card extends BoardCard> = ReturnType<typeof useCardMoves<Card>>;
