/*
 * Shows one prompt of the thread with its place among all, and buttons to the ones before and
 * after. It keeps no state: a click only calls back with an index, and the owner decides what
 * index comes in next.
 */
import { IconButton } from "../../app/controls/Button.tsx";

interface Props {
  prompts: readonly string[];
  /**
   * Counts from 0, while the place shown counts from 1: index 2 of 5 prompts reads 3/5.
   */
  index: number;
  onGoTo(index: number): void;
}

/** The prompt whose answer is being read, once its card has scrolled away. */
export function StickyPrompt({ prompts, index, onGoTo }: Props) {
  // An index past the end gives an empty text instead of an error.
  const text = prompts[index] ?? "";
  return (
    <div className="sticky-prompt">
      <button type="button" className="sticky-prompt-text" data-tip={text} onClick={() => onGoTo(index)}>
        {text}
      </button>
      <span className="sticky-prompt-place">
        {index + 1}/{prompts.length}
      </span>
      <IconButton
        icon="chevron-up"
        size={14}
        label="Previous prompt"
        disabled={index === 0}
        onClick={() => onGoTo(index - 1)}
      />
      <IconButton
        icon="chevron-down"
        size={14}
        label="Next prompt"
        disabled={index === prompts.length - 1}
        onClick={() => onGoTo(index + 1)}
      />
    </div>
  );
}
