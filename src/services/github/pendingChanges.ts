/** Edits of `github://` roots that wait for a commit. They live as long as the window. */
import { createListeners } from "../../lib/listeners.ts";

export interface PendingEdit {
  text: string;
  /** The commit that the user's text goes back to. */
  base: string;
  /** Both sides have changed the same lines: they stand in the text, between marks. */
  inConflict?: boolean;
}
export interface PendingEdits {
  /** By path, in the order in which the paths were first changed. */
  files: Map<string, PendingEdit>;
  deletions: Set<string>;
}
export interface PendingChange {
  path: string;
  deleted: boolean;
  inConflict?: boolean | undefined;
  /** The commit that an edit goes back to. */
  base?: string;
}

const CHANGED_EVENT = "tarnwick.virtualScm.changed";
const MARKS = /^(?:<{7}|>{7})(?: |\r?$)/m;
const pending = new Map<string, PendingEdits>();
const listeners = createListeners();

/** An edit of a path that has one already goes on from it, and so from the same commit. */
export function stagePendingEdit(root: string, path: string, text: string, base: string): void {
  const edits = pending.get(root) ?? { files: new Map(), deletions: new Set() };
  pending.set(root, edits);
  const before = edits.files.get(path);
  edits.files.set(path, {
    text,
    base: before?.base ?? base,
    ...(before?.inConflict && MARKS.test(text) && { inConflict: true }),
  });
  edits.deletions.delete(path);
  announce();
}

export const getPendingContent = (root: string, path: string): string | null =>
  pending.get(root)?.files.get(path)?.text ?? null;

export function hasPendingChange(root: string, path: string): boolean {
  const edits = pending.get(root);
  return Boolean(edits?.files.has(path) || edits?.deletions.has(path));
}

export function listPendingChanges(root: string): PendingChange[] {
  const { files, deletions } = getPendingEdits(root);
  return [
    ...[...files].map(([path, { inConflict, base }]) => ({ path, deleted: false, inConflict, base })),
    ...[...deletions].map((path) => ({ path, deleted: true })),
  ].sort((a, b) => a.path.localeCompare(b.path));
}

/** A copy, which later edits don't change. */
export function getPendingEdits(root: string): PendingEdits {
  const edits = pending.get(root);
  return { files: new Map(edits?.files), deletions: new Set(edits?.deletions) };
}

export function discardPendingChange(root: string, path: string): void {
  const edits = pending.get(root);
  if (!edits) return;
  edits.files.delete(path);
  edits.deletions.delete(path);
  announce();
}

export function discardAllPendingChanges(root: string): void {
  if (pending.delete(root)) announce();
}

/** Null gives the edit up. What the user has saved since `edit` was read is left alone. */
export function replacePendingEdit(
  root: string,
  path: string,
  edit: PendingEdit,
  next: PendingEdit | null,
): void {
  const files = pending.get(root)?.files;
  if (files?.get(path) !== edit) return;
  if (next) files.set(path, next);
  else files.delete(path);
  announce();
}

/** Drops what was committed, but not what the user has typed since: that goes on from the new commit. */
export function discardCommittedChanges(root: string, committed: PendingEdits, commit: string): void {
  const edits = pending.get(root);
  if (!edits) return;
  for (const [path, { text }] of committed.files) {
    const now = edits.files.get(path);
    if (now?.text === text) edits.files.delete(path);
    else if (now) edits.files.set(path, { ...now, base: commit || now.base });
  }
  for (const path of committed.deletions) edits.deletions.delete(path);
  if (!edits.files.size && !edits.deletions.size) pending.delete(root);
  announce();
}

export const onPendingChangesChanged = (listener: () => void): (() => void) => listeners.add(listener);

function announce(): void {
  listeners.notify();
  if (typeof window !== "undefined") window.dispatchEvent(new Event(CHANGED_EVENT));
}
