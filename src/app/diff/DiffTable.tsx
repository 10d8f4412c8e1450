/*
 * Draws the parsed lines of a diff as a table, adding rows as the count from `useGrowingCount`
 * rises. The code without its hunk lines goes through the highlighter as one text, and the
 * resulting HTML is dealt out again by line. Until a result for just this code is there, rows show
 * plain text. Callers can put their own buttons and content beside hunks and lines.
 */
import { Fragment, type ReactNode, useMemo } from "react";
import { highlightLangForPath } from "../../lib/languageIds.ts";
import type { DiffLine } from "../../services/git/unifiedDiff.ts";
import { useHighlight } from "../highlight/useHighlight.ts";
import { useGrowingCount } from "../useGrowingCount.ts";
import "./unifiedDiffView.css";
import "./diffTable.css";

interface DiffTableProps {
  /** Tells the language. */
  path: string;
  lines: readonly DiffLine[];
  /** Buttons for the part with this number. */
  hunkTools?: ((index: number) => ReactNode) | undefined;
  /** Buttons beside a line. */
  lineTools?: ((line: DiffLine) => ReactNode) | undefined;
  /** What belongs to a line and stands under it. */
  below?: ((line: DiffLine) => ReactNode) | undefined;
}

/**
 * Rows by which the table grows; as long as some are left, a last row with "…" carries the ref
 * that `useGrowingCount` gave.
 */
const STEP = 400;
const CLASSES = { hunk: "hunk", add: "add", del: "del", context: "ctx" };
const SIGNS = { hunk: "", add: "+", del: "−", context: " " };

/** The change of one file in the colours of its language, with the line numbers of both sides. */
export function DiffTable({ path, lines, hunkTools, lineTools, below }: DiffTableProps) {
  const html = useHighlightedLines(path, lines);
  const [count, end] = useGrowingCount(lines.length, STEP);
  // Counted anew on each render while the rows are mapped. It starts at -1, so the first hunk line
  // gets number 0; this holds because the slice begins with the first line.
  let hunk = -1;
  return (
    <div className="udiff dtable">
      <table aria-label={`Changes of ${path}`}>
        <tbody>
          {lines.slice(0, count).map((line, index) => {
            const { type, text, oldLine, newLine } = line;
            if (type === "hunk") hunk++;
            // Called once for the row, as its result decides whether a second row follows.
            const extra = below?.(line);
            return (
              // biome-ignore lint/suspicious/noArrayIndexKey: a line is known by its place
              <Fragment key={index}>
                <tr className={`udiff-row udiff-${CLASSES[type]}`}>
                  {type === "hunk" ? (
                    <td colSpan={4} className="dtable-hunk">
                      {hunkTools?.(hunk)}
                      <span>{text}</span>
                    </td>
                  ) : (
                    <>
                      <td className="udiff-no">{oldLine}</td>
                      <td className="udiff-no">{newLine}</td>
                      <td className="udiff-sign">
                        {SIGNS[type]}
                        {lineTools?.(line)}
                      </td>
                      <LineText text={text} html={html?.[index]} />
                    </>
                  )}
                </tr>
                {extra && (
                  <tr>
                    <td colSpan={4} className="dtable-below">
                      {extra}
                    </td>
                  </tr>
                )}
              </Fragment>
            );
          })}
          {count < lines.length && (
            <tr ref={end}>
              <td colSpan={4}>…</td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}

/**
 * An empty line has no HTML to show and gets a non-breaking space, which keeps the row at its
 * height.
 */
const LineText = ({ text, html }: { text: string; html: string | undefined }) =>
  html ? (
    // biome-ignore lint/security/noDangerouslySetInnerHtml: escaped by the highlighter
    <td className="udiff-text" dangerouslySetInnerHTML={{ __html: html }} />
  ) : (
    <td className="udiff-text">{text || "\u00a0"}</td>
  );

/** HTML by the place of the line; the "@@" lines are no code. */
function useHighlightedLines(path: string, lines: readonly DiffLine[]): (string | undefined)[] | null {
  // Joined into one text, so that the highlighter can follow what spans several lines, such as a
  // comment.
  const code = useMemo(
    () =>
      lines
        .filter(({ type }) => type !== "hunk")
        .map(({ text }) => text)
        .join("\n"),
    [lines],
  );
  const highlighted = useHighlight(code, highlightLangForPath(path));
  return useMemo(() => {
    // The result may still belong to an earlier text; its lines would then land in the wrong rows.
    if (highlighted?.code !== code) return null;
    let next = 0;
    return lines.map(({ type }) => (type === "hunk" ? undefined : highlighted.lines[next++]));
  }, [highlighted, code, lines]);
}
