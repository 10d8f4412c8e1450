/*
 * Adds up the diffs among a session's events for each file and draws them as a section that folds,
 * with the totals in its head. changedFilesOfEvents does the counting and can be used without the
 * component. The component counts again only when it gets another events array, so events must be
 * replaced and not changed in place. A click on a file hands its path to the caller.
 */
import { useMemo, useState } from "react";
import { Icon } from "../../app/icons/Icon.tsx";
import { baseName } from "../../lib/paths.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { countDiffLines, type LineCounts } from "../diff/diffText.ts";
import { LineCount } from "../steps/LineCount.tsx";
import "./changedFilesSummary.css";

interface FileCounts extends LineCounts {
  path: string;
}

/** In the order of their first change. */
export function changedFilesOfEvents(events: readonly SessionEvent[]): FileCounts[] {
  // A Map keeps a key where it was first set, so adding to a file later doesn't move it.
  const files = new Map<string, FileCounts>();
  for (const event of events) {
    // A diff without a path can't be assigned to a file and counts nowhere, not even in the
    // totals.
    if (event.type !== "diff" || !event.path) continue;
    const { add, del } = countDiffLines(event.unified ?? "");
    const before = files.get(event.path);
    // Two diffs of one file with +3 −1 and +2 −4 become +5 −5. These are sums over the diffs, so a
    // line that is added and later removed counts on both sides.
    files.set(event.path, {
      path: event.path,
      add: add + (before?.add ?? 0),
      del: del + (before?.del ?? 0),
    });
  }
  return [...files.values()];
}

interface Props {
  events: readonly SessionEvent[];
  onOpenFile?(path: string): void;
}

/** What an agent has changed, in a few lines. */
export function ChangedFilesSummary({ events, onOpenFile }: Props) {
  const files = useMemo(() => changedFilesOfEvents(events), [events]);
  const [open, setOpen] = useState(true);
  // Stands below the hooks, which React needs in the same order each time, also while there is
  // nothing to show.
  if (files.length === 0) return null;
  const sum = (count: keyof LineCounts) => files.reduce((total, file) => total + file[count], 0);
  return (
    <section className="changed-summary">
      <button
        type="button"
        className="changed-summary-head"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <Icon name={open ? "chevron-down" : "chevron-right"} size={13} />
        {files.length} file{files.length === 1 ? "" : "s"} changed
        <LineCount add={sum("add")} del={sum("del")} />
      </button>
      {open &&
        files.map((file) => (
          <button
            key={file.path}
            type="button"
            className="changed-summary-file"
            data-tip={file.path}
            onClick={() => onOpenFile?.(file.path)}
          >
            <span>{baseName(file.path)}</span>
            <small>{file.path}</small>
            <LineCount add={file.add} del={file.del} />
          </button>
        ))}
    </section>
  );
}
