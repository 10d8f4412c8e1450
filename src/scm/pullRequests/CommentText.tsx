import { MarkdownView } from "../../conversation/answer/AnswerMarkdown.tsx";

/** What somebody wrote on GitHub, where a new line begins one also without a blank line before it. */
export const CommentText = ({ text }: { text: string }) => (
  <div className="pr-text selectable">
    <MarkdownView text={text} />
  </div>
);
