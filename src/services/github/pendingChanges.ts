/** Edits of `github://` roots that wait for a commit. They live as long as the window. */
import { createListeners } from "../../lib/listeners.ts";

export interface PendingEdits {
  /** New text by path, in the order in which the paths were first changed. */
  files: Map<string, string>;
  deletions: Set<string>;
}
export interface PendingChange {
  path: string;
  deleted: boolean;
}

const CHANGED_EVENT = "tarnwick.virtualScm.changed";
const pending = new Map<string, PendingEdits>();
const listeners = createListeners();

export function stagePendingEdit(root: string, path: string, content: string): void {
  const edits = pending.get(root) ?? { files: new Map(), deletions: new Set() };
  pending.set(root, edits);
  edits.files.set(path, content);
  edits.deletions.delete(path);
  announce();
}

export const getPendingContent = (root: string, path: string): string | null =>
  pending.get(root)?.files.get(path) ?? null;

export function hasPendingChange(root: string, path: string): boolean {
  const edits = pending.get(root);
  return Boolean(edits?.files.has(path) || edits?.deletions.has(path));
}

export function listPendingChanges(root: string): PendingChange[] {
  const { files, deletions } = getPendingEdits(root);
  return [
    ...[...files.keys()].map((path) => ({ path, deleted: false })),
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

/** Drops what was committed, but not what the user has typed since. */
export function discardCommittedChanges(root: string, committed: PendingEdits): void {
  const edits = pending.get(root);
  if (!edits) return;
  for (const [path, content] of committed.files)
    if (edits.files.get(path) === content) edits.files.delete(path);
  for (const path of committed.deletions) edits.deletions.delete(path);
  if (!edits.files.size && !edits.deletions.size) pending.delete(root);
  announce();
}

export const onPendingChangesChanged = (listener: () => void): (() => void) => listeners.add(listener);

function announce(): void {
  listeners.notify();
  if (typeof window !== "undefined") window.dispatchEvent(new Event(CHANGED_EVENT));
}
