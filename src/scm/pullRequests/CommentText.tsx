import { OutsideText } from "../../conversation/answer/OutsideText.tsx";

/** What somebody wrote on GitHub, where a new line begins one also without a blank line before it. */
export const CommentText = ({ text }: { text: string }) => (
  <div className="pr-text selectable">
    <OutsideText text={text} />
  </div>
);
