import {
  type DragEvent,
  type FocusEvent,
  type KeyboardEvent,
  memo,
  type ReactNode,
  type RefObject,
} from "react";
import { useMark } from "../useMark.ts";
import type { BoardCard } from "./places.ts";
import type { CardState } from "./useCardMoves.ts";

/** What a card tells the board; read when it happens, so that a card needn't be drawn anew for it. */
export interface CardHandlers<Card extends BoardCard> {
  open(card: Card): void;
  focus(card: Card): void;
  blur(event: FocusEvent): void;
  key(event: KeyboardEvent, card: Card): void;
  dragStart(event: DragEvent, card: Card): void;
}

interface CardItemProps<Card extends BoardCard> {
  card: Card;
  /** How it is being moved, if it is. */
  state: CardState;
  isSelected: boolean;
  isTabStop: boolean;
  /** The dragged card would land above it. */
  hasLine: boolean;
  handlers: RefObject<CardHandlers<Card>>;
  children(card: Card): ReactNode;
}

function CardItemView<Card extends BoardCard>(props: CardItemProps<Card>) {
  const { card, state, isSelected, isTabStop, hasLine, handlers, children } = props;
  const mark = useMark<HTMLDivElement>(card.id);
  return (
    // biome-ignore lint/a11y/useSemanticElements: an li stands in a ul only
    <div {...mark} role="listitem" className={`board-place ${hasLine ? "has-line" : ""}`}>
      <button
        type="button"
        draggable
        data-card={card.id}
        className={`board-card ${state ? `is-${state}` : ""}`}
        aria-current={isSelected || undefined}
        aria-keyshortcuts="Space"
        tabIndex={isTabStop ? 0 : -1}
        onClick={() => handlers.current.open(card)}
        onFocus={() => handlers.current.focus(card)}
        onBlur={(event) => handlers.current.blur(event)}
        onKeyDown={(event) => handlers.current.key(event, card)}
        // Space would also press the button.
        onKeyUp={(event) => event.key === " " && event.preventDefault()}
        onDragStart={(event) => handlers.current.dragStart(event, card)}
      >
        {children(card)}
      </button>
    </div>
  );
}

/** A column may hold thousands of cards, of which a press or a step changes one or two. */
export const CardItem = memo(CardItemView) as typeof CardItemView;
