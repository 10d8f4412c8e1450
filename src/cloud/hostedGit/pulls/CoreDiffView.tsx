import { useRef } from "react";
import { UnifiedDiffView } from "../../../app/diff/UnifiedDiffView.tsx";
import type { CorePullDiff } from "../client.ts";
import { ChangedLines } from "./ChangedLines.tsx";

/** All changed files, and below them their changes. */
export function CoreDiffView({ diff: { patch, truncated, files } }: { diff: CorePullDiff }) {
  const changes = useRef<HTMLDivElement>(null);
  if (!patch.trim()) return <p className="suite-hint">No changes between these branches.</p>;
  // In the order of the files; the last ones may be missing.
  const parts = patch.split(/^(?=diff --git )/m);
  return (
    <>
      <ul className="core-list is-files">
        {files.map(({ path, additions, deletions }, index) => (
          <li key={path}>
            <button
              type="button"
              className="core-row"
              disabled={index >= parts.length}
              onClick={() => changes.current?.children[index]?.scrollIntoView({ block: "start" })}
            >
              <span className="core-row-text">{path}</span>
              <ChangedLines additions={additions} deletions={deletions} />
            </button>
          </li>
        ))}
      </ul>
      <div ref={changes} className="core-diff">
        {parts.map((part, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a file is known by its place
          <UnifiedDiffView key={index} unified={part} />
        ))}
      </div>
      {truncated && (
        <p className="suite-hint">
          This diff is too large to show in full. Clone the repository to read the rest.
        </p>
      )}
    </>
  );
}
