import { useEffect, useState } from "react";
import { CopyButton } from "../../app/controls/CopyButton.tsx";
import type { CanvasKind } from "./canvasDocument.ts";
import { type CanvasSource, resolveCanvasSource } from "./canvasSource.ts";
import { HighlightedCode } from "./HighlightedCode.tsx";
import "./codeBlock.css";

const LABELS: Record<CanvasKind, string> = {
  react: "React",
  svg: "SVG",
  mermaid: "Diagram",
  markdown: "Markdown",
  html: "HTML",
};
const SETTLE_MS = 500;

interface Props {
  kind: CanvasKind;
  code: string;
  /** More of the code may be on its way. */
  streaming?: boolean;
}

/** Code that is shown at work, in a frame that reaches nothing of the application. */
export function CanvasBlock({ kind, code, streaming = false }: Props) {
  const [tab, setTab] = useState<"preview" | "code">("preview");
  const source = useCanvasSource(kind, code, streaming);
  const tabButton = (name: typeof tab, label: string) => (
    <button
      type="button"
      className={`code-block-action ${tab === name ? "is-active" : ""}`}
      aria-pressed={tab === name}
      onClick={() => setTab(name)}
    >
      {label}
    </button>
  );
  return (
    <div className="code-block canvas-block">
      <div className="code-block-head">
        <span className="canvas-dot" />
        <span className="code-block-name">Canvas · {LABELS[kind]}</span>
        {tabButton("preview", "Preview")}
        {tabButton("code", "Code")}
        <CopyButton text={code} className="code-block-action" />
      </div>
      {tab === "code" ? (
        <div className="canvas-code">
          <HighlightedCode code={code} lang={kind === "react" ? "tsx" : kind} />
        </div>
      ) : source ? (
        <iframe
          {...source}
          className="canvas-frame"
          title="Canvas preview"
          sandbox="allow-scripts allow-modals allow-popups"
        />
      ) : (
        <div className="canvas-frame canvas-waiting">Drawing…</div>
      )}
    </div>
  );
}

/** Follows the code, but only once it has stood still: half a page is worth nothing. */
function useCanvasSource(kind: CanvasKind, code: string, streaming: boolean): CanvasSource | null {
  const [source, setSource] = useState<CanvasSource | null>(null);
  const [drawn, setDrawn] = useState(streaming ? null : code);
  useEffect(() => {
    if (drawn === code) return;
    const timer = setTimeout(() => setDrawn(code), SETTLE_MS);
    return () => clearTimeout(timer);
  }, [code, drawn]);
  useEffect(() => {
    if (drawn === null) return;
    let current = true;
    void resolveCanvasSource(kind, drawn).then((resolved) => {
      if (current) setSource(resolved);
    });
    return () => {
      current = false;
    };
  }, [kind, drawn]);
  return source;
}
