/*
 * Reads the blame of a file once for each path and root and draws it as a table, of which only the
 * first `count` lines are rendered; the row with "…" carries the ref `end` while more are left.
 * Nothing is shown before the first answer, and a failed reading looks like an empty one.
 */
import { useEffect, useState } from "react";
import { useGrowingCount } from "../../app/useGrowingCount.ts";
import { type BlameLine, blameFile } from "../../services/git/blame.ts";

/** Who wrote each line, and when. */
export function BlameTab({ root, path }: { root: string; path: string }) {
  const [lines, setLines] = useState<BlameLine[] | null>(null);
  const [count, end] = useGrowingCount(lines?.length ?? 0, 400);
  useEffect(() => {
    // Set when the file changes or the tab closes, so that a late answer can't replace the lines
    // of another file.
    let left = false;
    blameFile(path, root).then(
      (found) => !left && setLines(found),
      () => !left && setLines([]),
    );
    return () => {
      left = true;
    };
  }, [path, root]);
  if (!lines) return null;
  if (lines.length === 0) return <p>No blame data.</p>;
  return (
    <div className="fdiff-blame selectable">
      <table aria-label="Blame">
        <tbody>
          {lines.slice(0, count).map(({ sha, author, date, line, content }) => (
            <tr key={line}>
              <td data-tip={sha}>{sha.slice(0, 7)}</td>
              <td>{author}</td>
              <td>{date.slice(0, 10)}</td>
              <td>{line}</td>
              <td>{content || "\u00a0"}</td>
            </tr>
          ))}
          {count < lines.length && (
            <tr ref={end}>
              <td colSpan={5}>…</td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}
