import {
  type DragEvent,
  type FocusEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  startTransition,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { earlierText } from "../../../lib/newest.ts";
import { isFocusLost } from "../../lostFocus.ts";
import { useLatest } from "../../popup/dismiss.ts";
import { type CardHandlers, CardItem } from "./CardItem.tsx";
import { GROUP, type Groups, groupCards } from "./groupCards.ts";
import { type BoardCard, type BoardColumn, type Place, placeOf, stepPlace } from "./places.ts";
import { type CardMoves, type CardMovesOptions, type MovingCard, useCardMoves } from "./useCardMoves.ts";
import "./cardBoard.css";

/** A column first shows so many cards: more would keep the window busy for too long at once. */
const FIRST_CARDS = GROUP;
const MORE_CARDS = 4 * GROUP;
/** A card's height with the room below it, until it is laid out. */
const CARD_HEIGHT = 64;

export interface CardBoardProps<Card extends BoardCard> extends CardMovesOptions<Card> {
  /** What the cards are: "Issues". */
  label: string;
  /** What stands on a card. The same function each time spares drawing all cards anew. */
  children(card: Card): ReactNode;
  /** The card that is looked at beside the board. */
  selected?: string | null;
  onOpen(card: Card): void;
  /** Brings cards that aren't there yet to the column. */
  onShowEarlier?(column: string): void;
}

/** Columns of cards that people put in order, with the pointer or with keys. */
export function CardBoard<Card extends BoardCard>(props: CardBoardProps<Card>) {
  const moves = useCardMoves(props);
  const { shown, moving } = moves;
  const board = useRef<HTMLElement>(null);
  const latest = useLatest(moves);
  const [focused, setFocused] = useState("");
  const hasFocus = useRef(false);
  const cards = shown.flatMap((column) => column.cards);
  const tabStop = cards.find(({ id }) => id === focused) ?? cards[0];

  const elementOf = (id: string | undefined) => elementIn(board.current, id);
  const focusedAt = useRef<Place | null>(null);
  // A card that changes its column or group is drawn anew, and one that others take away leaves its place to the next.
  useLayoutEffect(() => {
    const isLost = hasFocus.current && isFocusLost();
    const now = placeOf(shown, focused);
    if (isLost) elementOf(now ? focused : cardAt(shown, focusedAt.current))?.focus({ preventScroll: true });
    focusedAt.current = now;
  });
  const held = moving?.state === "held" ? moving : null;
  const dragged = moving?.state === "dragged";
  /** Unlike what others do to a card, the user's own steps scroll to where it is then. */
  const follow = ({ id }: Card, step: () => void) => {
    flushSync(step);
    elementOf(id)?.scrollIntoView({ block: "nearest", inline: "nearest" });
  };

  /** A held card that goes to another column loses the focus for a moment only. */
  const putBackWhenLeft = () => {
    const card = (document.activeElement as HTMLElement | null)?.dataset.card;
    const { moving, putBack } = latest.current;
    if (moving?.state === "held" && moving.card.id !== card) putBack();
  };

  const onKey = (event: KeyboardEvent, card: Card) => {
    const { key } = event;
    if (event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return;
    const isHeld = card.id === held?.card.id;
    if (key === " ") isHeld ? moves.drop() : moves.pickUp(card, "held");
    else if (key === "Escape" && isHeld) follow(card, moves.putBack);
    else if (key.startsWith("Arrow") && isHeld) follow(card, () => moves.step(key));
    else if (key.startsWith("Arrow")) elementOf(neighbour(shown, card, key))?.focus();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  const handlers = useLatest<CardHandlers<Card>>({
    open: props.onOpen,
    focus({ id }) {
      hasFocus.current = true;
      setFocused(id);
    },
    blur({ currentTarget }: FocusEvent) {
      // The card stays the active element while another window is in front.
      hasFocus.current = document.activeElement === currentTarget;
      requestAnimationFrame(putBackWhenLeft);
    },
    key: onKey,
    dragStart(event, card) {
      event.dataTransfer.effectAllowed = "move";
      event.dataTransfer.setData("text/plain", props.nameOf(card));
      moves.pickUp(card, "dragged");
      // Heard also when the card has been drawn anew meanwhile.
      event.currentTarget.addEventListener("dragend", () => latest.current.putBack(), { once: true });
    },
  });

  return (
    <section ref={board} className="board" aria-label={props.label}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: keys move cards too */}
      <div
        className="board-columns"
        onDragEnter={(event) => dragged && event.preventDefault()}
        onDragOver={(event) => dragged && event.preventDefault()}
        onDragLeave={({ currentTarget, relatedTarget }) => {
          if (dragged && !currentTarget.contains(relatedTarget as Node | null)) moves.leave();
        }}
        onDrop={(event) => {
          event.preventDefault();
          if (dragged) moves.drop();
        }}
      >
        {shown.map((column) => (
          <Column
            key={column.id}
            column={column}
            moves={moves}
            selected={props.selected}
            tabStop={tabStop?.id}
            handlers={handlers}
            onShowEarlier={props.onShowEarlier}
          >
            {props.children}
          </Column>
        ))}
      </div>
      <p className="board-help">
        {held
          ? "Arrow keys move the card, Space puts it down, Escape puts it back."
          : "Space picks a card up to move it."}
      </p>
      <p className="board-news" role="status">
        {moves.news}
      </p>
    </section>
  );
}

const elementIn = (parent: Element | null, id: string | undefined) =>
  [...(parent?.querySelectorAll<HTMLElement>("[data-card]") ?? [])].find(
    ({ dataset }) => dataset.card === id,
  );

/** The one at this place of the column, or its last one. */
function cardAt<Card extends BoardCard>(
  columns: readonly BoardColumn<Card>[],
  place: Place | null,
): string | undefined {
  const cards = columns.find(({ id }) => id === place?.column)?.cards ?? [];
  return (cards[place?.index ?? 0] ?? cards.at(-1))?.id;
}

/** The card that an arrow key leads to. */
function neighbour<Card extends BoardCard>(
  columns: readonly BoardColumn<Card>[],
  { id }: Card,
  key: string,
): string | undefined {
  const filled = columns.filter(({ cards }) => cards.length > 0);
  const place = placeOf(filled, id);
  if (!place) return undefined;
  return cardAt(filled, stepPlace(filled, id, place, key));
}

interface ColumnProps<Card extends BoardCard> {
  column: BoardColumn<Card>;
  moves: CardMoves<Card>;
  selected: string | null | undefined;
  /** The card that the Tab key leads to. */
  tabStop: string | undefined;
  handlers: RefObject<CardHandlers<Card>>;
  onShowEarlier: CardBoardProps<Card>["onShowEarlier"];
  children(card: Card): ReactNode;
}

function Column<Card extends BoardCard>(props: ColumnProps<Card>) {
  const { column, moves, selected, tabStop, handlers, onShowEarlier, children } = props;
  const { id, name, cards, earlier, summary } = column;
  const { moving } = moves;
  const dragged = moving?.state === "dragged" ? moving : null;
  const list = useRef<HTMLDivElement>(null);
  const onDragOver = (event: DragEvent) => {
    if (!dragged || !list.current) return;
    const beside = cardBeside(event, list.current);
    const under = cards.findIndex((card) => card.id === beside);
    moves.moveTo({ column: id, index: under < 0 ? end : under });
  };
  const [drawn, setDrawn] = useState(FIRST_CARDS);
  useEffect(() => {
    if (drawn < cards.length) startTransition(() => setDrawn(drawn + MORE_CARDS));
  }, [drawn, cards.length]);
  /** As long as earlier ones are waited for, and nobody has turned to something else. */
  const former = useRef<{ first: string | undefined; earlier: number }>(undefined);
  useLayoutEffect(() => {
    if (!former.current || earlier?.count === former.current.earlier) return;
    const card = elementIn(list.current, former.current.first);
    if (!card) return;
    former.current = undefined;
    card.scrollIntoView({ block: "center" });
    if (isFocusLost()) card.focus({ preventScroll: true });
  });
  const end = cards.filter((card) => card.id !== moving?.card.id).length;
  const endsWithLine = dragged !== null && lineAt(dragged, column, cards.length);
  const shown = cards.slice(0, drawn);
  const formerGroups = useRef<Groups>(new Map());
  const groups = groupCards(shown, formerGroups.current);
  useLayoutEffect(() => {
    formerGroups.current = groups;
  });
  return (
    <section className="board-column" aria-label={name} onDragEnter={onDragOver} onDragOver={onDragOver}>
      <h3 className={summary ? "has-summary" : ""}>
        {name} <span>{summary ?? cards.length + (earlier?.count ?? 0)}</span>
      </h3>
      {earlier && (
        <button
          type="button"
          className="board-earlier"
          onClick={() => {
            former.current = { first: cards[0]?.id, earlier: earlier.count };
            onShowEarlier?.(id);
          }}
          onBlur={() => {
            former.current = undefined;
          }}
        >
          {earlierText(earlier.count)}
        </button>
      )}
      {/* biome-ignore lint/a11y/useSemanticElements: a ul may hold no groups */}
      <div ref={list} role="list" className={`board-cards ${endsWithLine ? "has-line-at-end" : ""}`}>
        {[...Map.groupBy(shown.entries(), ([, { id }]) => groups.get(id))].map(([number, group]) => (
          <CardGroup key={number} size={group.length}>
            {group.map(([index, card]) => (
              <CardItem
                key={card.id}
                card={card}
                state={moves.stateOf(card.id)}
                isSelected={card.id === selected}
                isTabStop={card.id === tabStop}
                hasLine={dragged !== null && lineAt(dragged, column, index)}
                handlers={handlers}
              >
                {children}
              </CardItem>
            ))}
          </CardGroup>
        ))}
      </div>
    </section>
  );
}

/** A group keeps its first style: a new one would make the browser let go of the card that it holds in its place. */
function CardGroup({ size, children }: { size: number; children: ReactNode }) {
  const [containIntrinsicHeight] = useState(`auto ${size * CARD_HEIGHT}px`);
  return (
    <div className="board-group" role="presentation" style={{ containIntrinsicHeight }}>
      {children}
    </div>
  );
}

/** The card at the pointer's height. Between the cards and the edge of their column is room, and the scroll bar. */
function cardBeside({ clientX, clientY }: DragEvent, list: HTMLElement): string | undefined {
  const right = list.getBoundingClientRect().left + list.clientWidth;
  const place = document.elementFromPoint(Math.min(clientX, right - 1), clientY)?.closest(".board-place");
  return place?.querySelector<HTMLElement>("[data-card]")?.dataset.card;
}

/** Whether the dragged card would land above the card at this index. */
function lineAt<Card extends BoardCard>(
  { place, card }: MovingCard<Card>,
  column: BoardColumn<Card>,
  index: number,
): boolean {
  if (place.column !== column.id) return false;
  const from = column.cards.findIndex(({ id }) => id === card.id);
  // The card's own place is still there, so that one that moves down lands below the card it is over.
  const above = from >= 0 && place.index > from ? place.index + 1 : place.index;
  return index === above && index !== from;
}

export type { BoardCard, BoardColumn, Place };
