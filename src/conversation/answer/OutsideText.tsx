import { MarkdownView } from "./AnswerMarkdown.tsx";
import { PlainMarkdown } from "./plainMarkdown.ts";

/**
 * Markdown that people from outside have written, or an agent that has read what they wrote: nothing in it may run,
 * or offer to run or to write something.
 */
export const OutsideText = ({ text, streaming }: { text: string; streaming?: boolean }) => (
  <PlainMarkdown value={true}>
    <MarkdownView text={text} streaming={streaming ?? false} />
  </PlainMarkdown>
);
