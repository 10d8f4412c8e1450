/*
 * Frames code with a head for its name and actions; an empty language is labelled "text" but
 * reaches the highlighter and the insert button as it is.
 */
import { CopyButton } from "../../app/controls/CopyButton.tsx";
import { HighlightedCode } from "../../app/highlight/HighlightedCode.tsx";
import { InsertButton } from "./InsertButton.tsx";
import "./codeBlock.css";

export function CodeBlock({ lang, code }: { lang: string; code: string }) {
  return (
    <div className="code-block">
      <div className="code-block-head">
        <span className="code-block-name">{lang || "text"}</span>
        <InsertButton code={code} lang={lang} />
        <CopyButton text={code} className="code-block-action" />
      </div>
      <HighlightedCode code={code} lang={lang} />
    </div>
  );
}
