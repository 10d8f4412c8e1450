import { useRef } from "react";
import { InsertCode } from "./InsertButton.tsx";
import { AnswerBlock } from "./markdownBlocks.tsx";
import { type MarkdownReading, readMarkdown } from "./readMarkdown.ts";
import "./answerMarkdown.css";

interface Props {
  text: string | undefined;
  /** More of the text is on its way: marks that are still open are drawn as if they were closed. */
  streaming?: boolean;
  /** Gives code blocks a button that hands their code over. */
  onApply?: (code: string, language: string) => void;
}

/** The one look of everything written in Markdown: answers, notes, memory files. */
export function MarkdownView({ text = "", streaming = false, onApply }: Props) {
  const last = useRef<MarkdownReading | null>(null);
  last.current = readMarkdown(text, streaming, last.current);
  const blocks = (
    <div className="ap-md">
      {last.current.tokens.map((token, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: blocks have no other name than their place
        <AnswerBlock key={index} token={token} name={`b-${index}`} streaming={streaming} />
      ))}
    </div>
  );
  return onApply ? <InsertCode value={onApply}>{blocks}</InsertCode> : blocks;
}
