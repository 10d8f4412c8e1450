import { useEffect, useState } from "react";
import { CopyButton } from "../../app/controls/CopyButton.tsx";
import { HighlightedCode } from "../../app/highlight/HighlightedCode.tsx";
import type { CanvasKind } from "../../lib/canvas/canvasDocument.ts";
import { canvasSandbox } from "../../lib/canvas/canvasRules.ts";
import { type CanvasSource, resolveCanvasSource } from "./canvasSource.ts";
import { InsertButton } from "./InsertButton.tsx";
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

/** An address in the code, other than the names that drawings give their own language. */
const WEB_ADDRESS = /(?:https?|wss?):\/\/(?!www\.w3\.org\/)/i;

/** Code that is shown at work, in a frame that reaches nothing of the application, nor the network unasked. */
export function CanvasBlock({ kind, code, streaming = false }: Props) {
  const [tab, setTab] = useState<"preview" | "code">("preview");
  const [mayUseNetwork, setMayUseNetwork] = useState(false);
  const source = useCanvasSource(kind, code, streaming, mayUseNetwork);
  const sandbox = canvasSandbox(kind, mayUseNetwork);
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
        <InsertButton code={code} lang={kind} />
        <CopyButton text={code} className="code-block-action" />
      </div>
      {!mayUseNetwork && tab === "preview" && kind !== "markdown" && WEB_ADDRESS.test(code) && (
        <p className="canvas-blocked">
          This canvas is kept off the network, so that it can't send away what the agent has read.{" "}
          <button type="button" onClick={() => setMayUseNetwork(true)}>
            Allow network
          </button>
        </p>
      )}
      {tab === "code" ? (
        <div className="canvas-code">
          <HighlightedCode code={code} lang={kind === "react" ? "tsx" : kind} />
        </div>
      ) : source ? (
        <iframe
          // A frame keeps the rights that it was made with.
          key={sandbox}
          {...source}
          className="canvas-frame"
          title="Canvas preview"
          sandbox={sandbox}
        />
      ) : (
        <div className="canvas-frame canvas-waiting">Drawing…</div>
      )}
    </div>
  );
}

/** Follows the code, but only once it has stood still: half a page is worth nothing. */
function useCanvasSource(
  kind: CanvasKind,
  code: string,
  streaming: boolean,
  mayUseNetwork: boolean,
): CanvasSource | null {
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
    void resolveCanvasSource(kind, drawn, mayUseNetwork).then((resolved) => {
      if (current) setSource(resolved);
    });
    return () => {
      current = false;
    };
  }, [kind, drawn, mayUseNetwork]);
  return source;
}
