/*
 * Shows the assistant's text and offers to replace the passage, insert below it or discard it; the
 * parent carries out each choice.
 */
import { Button } from "../../../app/controls/Button.tsx";
import type { Passage } from "../text/passage.ts";

export interface SuggestedText {
  text: string;
  /** What the assistant was asked about. */
  passage: Passage;
}

interface SuggestionProps {
  suggestion: SuggestedText;
  onReplace(): void;
  onInsert(): void;
  onDiscard(): void;
}

/**
 * The passage is looked up at each rendering, and Replace is missing when it can't be found.
 * Insert below stays, as it needs only the passage's end.
 */
export function Suggestion({ suggestion, onReplace, onInsert, onDiscard }: SuggestionProps) {
  return (
    <section className="doc-box" aria-label="Suggestion">
      <strong>VARO suggests:</strong>
      <p className="doc-suggested selectable">{suggestion.text}</p>
      <div className="doc-box-actions">
        {suggestion.passage.find() && (
          <Button variant="primary" onClick={onReplace}>
            Replace
          </Button>
        )}
        <Button onClick={onInsert}>Insert below</Button>
        <Button variant="quiet" onClick={onDiscard}>
          Discard
        </Button>
      </div>
    </section>
  );
}
