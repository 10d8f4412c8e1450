/** Edits of `github://` roots that wait for a commit. All windows share them, and find them again later. */
import { createLocalStore } from "../localStore.ts";

export interface PendingEdit {
  text: string;
  /** The commit that the user's text goes back to. */
  base: string;
  /** Both sides have changed the same lines: they stand in the text, between marks. */
  inConflict?: boolean | undefined;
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
  base?: string | undefined;
}

/** A deletion has no edit. */
interface Entry {
  root: string;
  path: string;
  edit?: PendingEdit;
}

const MARKS = /^(?:<{7}|>{7})(?: |\r?$)/m;

const isEntry = (value: unknown): value is Entry => {
  const { root, path, edit } = (value ?? {}) as Partial<Entry>;
  const isWhole = !edit || (typeof edit.text === "string" && typeof edit.base === "string");
  return typeof root === "string" && typeof path === "string" && isWhole;
};

const store = createLocalStore<readonly Entry[]>({
  key: "tarnwick.virtualScm.pending",
  read: (stored) => (Array.isArray(stored) ? stored.filter(isEntry) : []),
  encode: (entries) => (entries.length > 0 ? JSON.stringify(entries) : null),
  windowEvent: "tarnwick.virtualScm.changed",
});

const entriesOf = (root: string) => store.get().filter((entry) => entry.root === root);
const find = (root: string, path: string) => entriesOf(root).find((entry) => entry.path === path);

function keep(entries: readonly Entry[]): void {
  if (store.setSurely(entries)) return;
  throw new Error(
    "There is no room left to keep this change until it is committed. Commit the others first, or clone the repository.",
  );
}

/** Puts what `next` makes of each entry of the root in its place; null gives it up. */
function change(root: string, next: (entry: Entry) => Entry | null): void {
  const entries = store.get();
  const changed = entries.flatMap((entry) => (entry.root === root ? (next(entry) ?? []) : entry));
  const isSame = changed.length === entries.length && changed.every((entry, at) => entry === entries[at]);
  if (!isSame) keep(changed);
}

/** An edit of a path that has one already goes on from it, and so from the same commit. */
export function stagePendingEdit(root: string, path: string, { text, base, inConflict }: PendingEdit): void {
  const before = find(root, path);
  const isMarked = (inConflict || before?.edit?.inConflict) && MARKS.test(text);
  const edit = { text, base: before?.edit?.base ?? base, inConflict: isMarked || undefined };
  const entry: Entry = { root, path, edit };
  if (before) change(root, (other) => (other === before ? entry : other));
  else keep([...store.get(), entry]);
}

export const getPendingContent = (root: string, path: string): string | null =>
  find(root, path)?.edit?.text ?? null;

export const hasPendingChange = (root: string, path: string): boolean => find(root, path) !== undefined;

export const listPendingChanges = (root: string): PendingChange[] =>
  entriesOf(root)
    .map(({ path, edit }) => ({ path, deleted: !edit, inConflict: edit?.inConflict, base: edit?.base }))
    .sort((a, b) => a.path.localeCompare(b.path));

export function getPendingEdits(root: string): PendingEdits {
  const edits: PendingEdits = { files: new Map(), deletions: new Set() };
  for (const { path, edit } of entriesOf(root))
    if (edit) edits.files.set(path, edit);
    else edits.deletions.add(path);
  return edits;
}

/** Answers what brings it back, unless the path was changed anew. */
export function discardPendingChange(root: string, path: string): () => void {
  const discarded = find(root, path);
  change(root, (entry) => (entry === discarded ? null : entry));
  return () => {
    if (discarded && !find(root, path)) keep([...store.get(), discarded]);
  };
}

export const discardAllPendingChanges = (root: string): void => change(root, () => null);

/** Null gives the edit up. What the user has saved since `edit` was read is left alone. */
export const replacePendingEdit = (
  root: string,
  path: string,
  edit: PendingEdit,
  next: PendingEdit | null,
): void =>
  change(root, (entry) => {
    if (entry.path !== path || entry.edit?.text !== edit.text) return entry;
    return next && { ...entry, edit: next };
  });

/** Drops what was committed, but not what the user has typed since: that goes on from the new commit. */
export const discardCommittedChanges = (root: string, committed: PendingEdits, commit: string): void =>
  change(root, (entry) => {
    const { path, edit } = entry;
    if (!edit) return committed.deletions.has(path) ? null : entry;
    const sent = committed.files.get(path);
    if (!sent) return entry;
    return edit.text === sent.text ? null : { ...entry, edit: { ...edit, base: commit || edit.base } };
  });

export const onPendingChangesChanged = (listener: () => void): (() => void) => store.subscribe(listener);
