/*
 * Draws the list of suggestions for the word being typed in a composer. It holds no state: the
 * caller passes the token, the suggestions and the highlighted index, and learns of a choice
 * through onPick. Keys are handled by the caller too.
 */
import type { CompletionToken } from "./completionToken.ts";
import type { Suggestion } from "./suggestions.ts";
import "./composerAutocompleteMenu.css";

interface Props {
  auto: CompletionToken;
  suggestions: Suggestion[];
  autoIdx: number;
  /** Stands below the suggestions. */
  note?: string;
  onPick(suggestion: string): void;
  /** Side of the composer on which the list opens. */
  direction?: "down" | "up";
  title?: string;
}

/**
 * Defined once, outside the component: React calls a ref again when its function changes, so the
 * list scrolls when the highlight moves and not on each render.
 */
const bringIntoView = (button: HTMLButtonElement | null) => button?.scrollIntoView({ block: "nearest" });

/** The suggestions; the text box keeps the focus and the keys. */
export function ComposerAutocompleteMenu(props: Props) {
  const { auto, suggestions, autoIdx, note, onPick, direction = "down" } = props;
  // A note alone is enough to open the list, even with no suggestions.
  if (!auto.kind || (suggestions.length === 0 && !note)) return null;
  // Read after the check above, as the default title depends on the kind of token.
  const { title = auto.kind === "slash" ? "Skills & commands" : "Context" } = props;
  return (
    <div className={`cmp-auto${direction === "up" ? " cmp-auto--up" : ""}`} role="listbox" aria-label={title}>
      <div className="cmp-auto-title">{title}</div>
      {suggestions.map(({ text, hint }, index) => (
        <button
          key={text}
          ref={index === autoIdx ? bringIntoView : null}
          type="button"
          role="option"
          aria-selected={index === autoIdx}
          tabIndex={-1}
          className={`cmp-auto-item${index === autoIdx ? " is-active" : ""}`}
          onMouseDown={(event) => {
            // Pressing the mouse would otherwise take the focus from the text box, so the choice
            // is made here and not on click.
            event.preventDefault();
            onPick(text);
          }}
        >
          <span>{text}</span>
          {hint && <span className="cmp-auto-hint">{hint}</span>}
        </button>
      ))}
      {note && <div className="cmp-auto-title">{note}</div>}
    </div>
  );
}
