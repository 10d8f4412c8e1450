import { MarkdownView } from "../conversation/answer/AnswerMarkdown.tsx";
import { PlainMarkdown } from "../conversation/answer/plainMarkdown.ts";

/** What an agent wrote about a record. It has read mail from outside, which may have led its pen. */
export const AgentText = ({ text }: { text: string }) => (
  <PlainMarkdown value={true}>
    <MarkdownView text={text} />
  </PlainMarkdown>
);
