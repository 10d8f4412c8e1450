/*
 * Draws a composer's text box and its suggestion menu, both fed by one PromptInput. A change is
 * written to the input first and then the suggestions are worked out from text and caret; a key
 * release or a click only does the latter. A picked suggestion goes back through the input's
 * completion.
 */
import type { ClipboardEvent, FocusEvent, KeyboardEvent } from "react";
import { ComposerAutocompleteMenu } from "../../agents/commands/index.ts";
import type { PromptInput } from "./input/usePromptInput.ts";

interface Props {
  input: PromptInput;
  label: string;
  placeholder: string;
  rows: number;
  /** Where the suggestions open. */
  suggestions: "above" | "below";
  onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>): void;
  onKeyUp?(event: KeyboardEvent<HTMLTextAreaElement>): void;
  onBlur?(event: FocusEvent): void;
  onPaste(event: ClipboardEvent): void;
}

/** The text box of a composer, with what it suggests for "/" and "@". */
export function PromptField({ input, label, placeholder, rows, suggestions, ...handlers }: Props) {
  const { field, text, completion } = input;
  // Takes the caret as well as the text, since arrow keys and clicks can move it into another word
  // without any change event.
  const follow = ({ value, selectionStart }: HTMLTextAreaElement) =>
    completion.recompute(value, selectionStart);
  return (
    <div className="composer-field">
      <textarea
        ref={field}
        className="composer-text"
        aria-label={label}
        placeholder={placeholder}
        rows={rows}
        spellCheck={false}
        autoCorrect="off"
        autoCapitalize="off"
        value={text}
        {...handlers}
        onChange={({ target }) => {
          input.write(target.value);
          follow(target);
        }}
        onKeyUp={(event) => {
          // The onKeyUp below the spread handlers replaces the caller's, so that one is called by
          // hand here.
          handlers.onKeyUp?.(event);
          follow(event.currentTarget);
        }}
        onClick={({ currentTarget }) => follow(currentTarget)}
      />
      <ComposerAutocompleteMenu
        auto={completion.auto}
        suggestions={completion.suggestions}
        autoIdx={completion.autoIdx}
        note={completion.note}
        onPick={completion.insert}
        direction={suggestions === "above" ? "up" : "down"}
      />
    </div>
  );
}
