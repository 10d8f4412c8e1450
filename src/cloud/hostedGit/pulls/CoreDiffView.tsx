/*
 * Draws a pull request's diff as a list of file names with the changes of those files below. The
 * names come from the server's file list, the changes from parsing the patch, and the two are
 * matched by index. Changes are mounted in growing portions, so a click on a name first has to
 * make sure that its section exists.
 */
import { useMemo, useRef } from "react";
import { flushSync } from "react-dom";
import { DiffTable } from "../../../app/diff/DiffTable.tsx";
import { useGrowingCount } from "../../../app/useGrowingCount.ts";
import type { CorePullDiff } from "../../../lib/hostedGit/records.ts";
import { type DiffFile, parseUnifiedDiff } from "../../../services/git/unifiedDiff.ts";
import { ChangedLines } from "./ChangedLines.tsx";

const FILES_AT_ONCE = 20;

/** All changed files, and below them their changes. */
export function CoreDiffView({ diff: { patch, truncated, files } }: { diff: CorePullDiff }) {
  // Its children are the file sections in order, so the child at an index belongs to the file at
  // that index. The "…" marker has to stay behind them.
  const changes = useRef<HTMLDivElement>(null);
  // In the order of the files; the last ones may be missing.
  const shown = useMemo(() => parseUnifiedDiff(patch), [patch]);
  const [count, end, reach] = useGrowingCount(shown.length, FILES_AT_ONCE);
  if (!patch.trim()) return <p className="suite-hint">No changes between these branches.</p>;
  const goTo = (index: number) => {
    // For index 25 this asks for 26 sections. Without flushSync React could render them after the
    // next line, which would then find no child to scroll to.
    flushSync(() => reach(index + 1));
    changes.current?.children[index]?.scrollIntoView({ block: "start" });
  };
  return (
    <>
      <ul className="core-list is-files">
        {files.map(({ path, additions, deletions }, index) => (
          <li key={path}>
            <button
              type="button"
              className="core-row"
              disabled={index >= shown.length}
              onClick={() => goTo(index)}
            >
              <span className="core-row-text">{path}</span>
              {additions + deletions > 0 && <ChangedLines additions={additions} deletions={deletions} />}
            </button>
          </li>
        ))}
      </ul>
      <div ref={changes} className="core-diff">
        {shown.slice(0, count).map((file) => (
          <FileChange key={file.path} file={file} />
        ))}
        {count < shown.length && <div ref={end}>…</div>}
      </div>
      {truncated && (
        <p className="suite-hint">
          This diff is too large to show in full. Clone the repository to read the rest.
        </p>
      )}
    </>
  );
}

const FileChange = ({ file: { path, oldPath, binary, lines } }: { file: DiffFile }) => (
  <section aria-label={path}>
    <h4>{path === oldPath ? path : `${oldPath} → ${path}`}</h4>
    {lines.length > 0 && <DiffTable path={path} lines={lines} />}
    {binary && <p className="suite-hint">Binary file — not shown.</p>}
  </section>
);
