/** What an agent did to files, told apart from what others did to them. */
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { readSnapshotFile } from "../../services/git/snapshots.ts";
import { createsFile, type FileText, mergeText, withEdits } from "./textMerge.ts";

/** Diffs by path, in the order of the edits. */
export function diffsByPath(events: readonly SessionEvent[]): Map<string, string[]> {
  const diffs = new Map<string, string[]>();
  for (const event of events)
    if (event.type === "diff") diffs.set(event.path, [...(diffs.get(event.path) ?? []), event.unified]);
  return diffs;
}

/** The file before these edits; undefined when the snapshot can't tell. */
export async function textBefore(
  path: string,
  diffs: readonly string[],
  root: string,
  snapshot: string | null,
): Promise<FileText | undefined> {
  const before = snapshot ? await readSnapshotFile(path, root, snapshot) : undefined;
  // Ignored and very large files are in no snapshot, although they were there.
  return before === null && !createsFile(diffs[0] ?? "") ? undefined : before;
}

/** Nobody had begun to change the file when the snapshot was taken. */
export const wasCommitted = async (path: string, root: string, snapshot: string | null): Promise<boolean> =>
  snapshot !== null &&
  (await readSnapshotFile(path, root, snapshot)) === ((await readSnapshotFile(path, root, "HEAD")) ?? null);

/** What these edits alone make of the last commit's text; undefined where others have changed the same lines. */
export async function changeToCommit(
  path: string,
  diffs: readonly string[],
  root: string,
  snapshot: string | null,
): Promise<{ from: FileText; to: FileText } | undefined> {
  const before = await textBefore(path, diffs, root, snapshot);
  const after = before === undefined ? undefined : withEdits(before, diffs);
  if (before === undefined || after === undefined) return undefined;
  const from = (await readSnapshotFile(path, root, "HEAD")) ?? null;
  const { text, clashes } = mergeText(from, before, after);
  return clashes ? undefined : { from, to: text };
}

/** What commands change is in no event. */
export const ranCommands = (events: readonly SessionEvent[]): boolean =>
  events.some(({ type }) => type === "terminal");

/** For whoever has undone edits. */
export const whatStays = (events: readonly SessionEvent[]): string =>
  ranCommands(events)
    ? " What its commands did stays; where git is used, Checkpoints in the Editor View has the whole folder as it was."
    : "";
