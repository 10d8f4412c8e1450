import type { DiffLine } from "../../services/git/unifiedDiff.ts";

const MAX_LINES = 240;
const SIGNS: Partial<Record<DiffLine["type"], string>> = { add: "+", del: "−" };

/** The beginning of what has changed in a file. */
export function CanvasDiffPreview({ lines }: { lines: readonly DiffLine[] }) {
  if (lines.length === 0) return null;
  return (
    <pre className="cv-diff selectable">
      {lines.slice(0, MAX_LINES).map(({ type, text }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines of a diff stay where they are
        <div key={index} className={`cv-dl cv-dl-${type}`}>
          <span className="cv-sign">{SIGNS[type] ?? " "}</span>
          {text}
        </div>
      ))}
      {lines.length > MAX_LINES && <div className="cv-more">… {lines.length - MAX_LINES} more lines</div>}
    </pre>
  );
}
