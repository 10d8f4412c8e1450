/** Brings files back to how they were before a session, after asking. */

import type { FileMarkChanges } from "../../agents/types.ts";
import { confirmAction, showToast } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { revertFileToSnapshot } from "../../services/git/snapshots.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { type ChangedFile, reviewMarkOf } from "./changedFiles.ts";

export interface Snapshot {
  root: string;
  ref: string;
}

const PROMISE = "Your own edits from before the session are kept. This cannot be undone.";
const report = (text: string) => showToast({ kind: "error", text, duration: 0 });
const countText = (files: readonly unknown[], noun: string) =>
  `${files.length} ${noun}${files.length === 1 ? "" : "s"}`;

const undo = ({ path, isNew }: ChangedFile, { root, ref }: Snapshot) =>
  revertFileToSnapshot(path, isNew, root, ref).catch((error: unknown) => ({
    ok: false,
    output: messageOf(error),
  }));

/** Answers the mark of the file when it was undone. */
export async function undoFile(file: ChangedFile, snapshot: Snapshot): Promise<FileMarkChanges> {
  const isSure = await confirmAction({
    title: `Undo changes to ${file.path}?`,
    message: `The file goes back to how it was before this session started. ${PROMISE}`,
    confirmLabel: "Undo",
    danger: true,
  });
  if (!isSure) return {};
  const { ok, output } = await undo(file, snapshot);
  if (!ok) {
    report(`Could not undo ${file.path}. ${output.trim()}`);
    return {};
  }
  notifyWorkspaceChanged();
  return { [file.path]: reviewMarkOf(file) };
}

/** One after the other; answers the marks of those that were undone. */
export async function undoFiles(files: readonly ChangedFile[], snapshot: Snapshot): Promise<FileMarkChanges> {
  if (files.length === 0) return {};
  const isSure = await confirmAction({
    title: `Undo all ${countText(files, "changed file")}?`,
    message: `They go back to how they were before this session started. ${PROMISE}`,
    confirmLabel: "Undo",
    danger: true,
  });
  if (!isSure) return {};
  const marks: FileMarkChanges = {};
  const failed: { path: string; output: string }[] = [];
  for (const file of files) {
    const { ok, output } = await undo(file, snapshot);
    if (ok) marks[file.path] = reviewMarkOf(file);
    else failed.push({ path: file.path, output: output.trim() });
  }
  notifyWorkspaceChanged();
  if (failed.length > 0) {
    const paths = failed.map(({ path }) => path).join(", ");
    report(`Could not undo ${countText(failed, "file")}: ${paths}. ${reasonOf(failed)}`);
  }
  return marks;
}

function reasonOf(failed: readonly { output: string }[]): string {
  const others = failed.map(({ output }) => output).filter((output) => !output.includes("was untracked"));
  return others.length > 0
    ? [...new Set(others)].join("\n")
    : "They were untracked when the session started, so there is no snapshot of them to restore.";
}
