import { existsSync } from "node:fs";
import path from "node:path";
import { type FileWrite, nextOrder } from "../workspace/files.ts";
import { isInside, realPlace } from "../workspace/roots.ts";
import {
  type FileChange,
  type FileState,
  isChangedAfter,
  isLarge,
  isOlder,
  type MaybeState,
  stateBeside,
  stateInCommit,
} from "./fileState.ts";
import { byTopFolder, filesBetween, type Look } from "./folderLooks.ts";
import { broughtByGit } from "./gitSteps.ts";
import { inTurns } from "./inTurns.ts";
import type { KeptFiles } from "./keptFiles.ts";
import { findOrigins, splitMove } from "./movedFiles.ts";
import { type ChangeListener, type Diff, namesOf, type Watched, type Work } from "./watchedFolder.ts";

/** More than these in one folder are dependencies or build output that nobody has ignored yet. */
const MAX_NEW = 500;

async function areChangedAfter(files: readonly string[], time: number): Promise<boolean> {
  for (const file of files) if (await isChangedAfter(file, time)) return true;
  return false;
}

/** Tells what a work has changed since the last look, and answers how the files are now. */
export async function tellChanges(
  folder: string,
  watched: Watched,
  work: Work,
  before: Look,
  listener: ChangeListener,
  { describe, kept }: { describe: (file: string, change: FileChange) => Promise<Diff>; kept: KeptFiles },
): Promise<Look> {
  const after = await watched.looks.look(before);
  const written = writtenAndGone(folder, before, work);
  for (const file of written.keys())
    if (!after.files.has(file)) after.files.set(file, { stamp: "", state: null, order: nextOrder() });
  for (const { look } of watched.userActions)
    if (look) for (const file of filesBetween(look, after)) work.disputed.add(file);
  // All of it together: half of a move would lose the file.
  const isLate = work.until !== undefined && (await areChangedAfter(filesBetween(before, after), work.until));
  const leftOut = tooMany(folder, before, after);
  const hasUnread = [...after.files].some(
    ([file, { state }]) => state === undefined && !before.files.has(file),
  );
  const unchanged = await unchangedGone(folder, before, after);
  const gone = new Map([...goneBetween(before, after), ...unchanged]);
  for (const [file, content] of written) gone.set(file, stateBeside(content, gone.get(file) ?? null));
  const originOf = findOrigins([...gone]);
  // Say the lock file of the whole repository. It can be told, but neither taken back nor committed from here.
  const unclear = [...after.beside].flatMap(([file, stamp]) =>
    before.beside.get(file) === stamp ? [] : [file],
  );
  // With its repository, which alone knew most of the files.
  if (before.head !== undefined && !existsSync(folder)) unclear.push(folder);
  const ended = conflictsOnlyOf(before, after);
  const begun = conflictsOnlyOf(after, before);
  const unattended = watched
    .sharing(({ unattended }) => unattended.size > 0)
    .flatMap((each) => [...each.unattended.values()]);
  await inTurns(ended, async (file) => {
    const conflict = await committedState(folder, before.merging?.tree, file);
    if (conflict !== undefined)
      listener.onConflictEnded({
        path: listener.nameOf(file),
        conflict: conflict?.name ?? null,
        order: nextOrder(),
      });
  });
  await inTurns(after.files, async ([file, now]) => {
    const known = before.files.get(file);
    const others = writesSince(before, work, file).filter(({ order }) => order < now.order);
    if (known && known.stamp === now.stamp && others.length === 0) return;
    if (now.state === null && leftOut.has(file)) {
      unclear.push(file);
      return;
    }
    // Git takes a moment for each question, and a command may bring thousands of files.
    const isNewToGit = after.head === before.head && after.news.has(file);
    const readCommitted = async () => (isNewToGit ? null : committedState(folder, before.head, file));
    // Git would have named it before.
    const isKnownToGit = after.listed.has(file) || after.steps.some(({ files }) => files.has(file));
    // What git wrote at a conflict isn't the agent's: without it the other side would be lost.
    const isGits = ended.has(file) || begun.has(file);
    const found = isGits
      ? await committedState(folder, after.merging?.tree ?? after.head, file)
      : known
        ? known.state
        : stateBefore(await readCommitted(), isKnownToGit ? [] : others);
    const moves = after.steps.filter(({ kind, files }) => kind !== "commit" && files.has(file));
    const { state: start, commit = before.head } =
      moves.length === 0
        ? { state: found }
        : await broughtByGit(folder, file, moves, others.length > 0 ? undefined : found, now.state);
    const isIn = async (place: string, state: FileState | null) =>
      (await stateInCommit(folder, place, file).catch(() => undefined))?.name === state?.name;
    const isCommittedBefore = async (state: FileState | null) =>
      !after.listed.has(file) && commit !== undefined && (await isIn(commit, state));
    const isStashed = async (state: FileState | null) =>
      after.stashes > before.stashes && state !== null && (await isIn("refs/stash", state));
    const isTold = start !== null || !leftOut.has(file);
    const changes =
      isTold && start !== undefined && now.state !== undefined
        ? between(start, others, now.state, now.order)
        : undefined;
    // Git ignored it until now, or it lay in a repository of its own, or outside: whose it is isn't known.
    const isFound =
      !known &&
      start === null &&
      others.length === 0 &&
      now.state &&
      (await isOlder(file, before.time)) &&
      !originOf(file, now.state);
    // A new file that wasn't read may be this one, moved: they go together.
    const isHalf = hasUnread && now.state === null && start && isLarge(start);
    const isDisputed = isFound || isHalf || isLate || work.isShared || work.disputed.has(file);
    const last = changes?.at(-1);
    if (last) {
      last.isAside = (await isCommittedBefore(last.after)) || (await isStashed(last.before));
      last.wasCommitted = !before.listed.has(file) && others.length === 0;
      // Perhaps nobody is told of it.
      if (last.isAside && last.before) await kept.keep(last.before.content);
      await kept.aside.note(file, last);
    }
    if (changes && start === null) splitMove(file, changes, originOf);
    if (!changes || (isDisputed && changes.length > 0)) unclear.push(file);
    else for (const change of changes) listener.onDiff(await describe(file, change));
    for (const { known } of unattended) known.add(realPlace(file));
  });
  if (unclear.length > 0) listener.onUnclear(namesOf(unclear.map(listener.nameOf)));
  return after;
}

/** Files that are there no longer, and were as committed. */
async function unchangedGone(folder: string, before: Look, after: Look): Promise<Map<string, FileState>> {
  const gone = new Map<string, FileState>();
  const isOther = after.head !== before.head;
  if (isOther && (after.steps.length === 0 || after.steps.some(({ kind }) => kind !== "commit"))) return gone;
  const isNew = (file: string) => !before.files.has(file) && (isOther || after.news.has(file));
  if (![...after.files].some(([file, { stamp }]) => stamp && isNew(file))) return gone;
  await inTurns(after.files, async ([file, { state }]) => {
    if (state !== null || before.files.has(file)) return;
    const committed = await committedState(folder, before.head, file);
    if (committed && committed.content.length > 0) gone.set(file, committed);
  });
  return gone;
}

function conflictsOnlyOf({ merging }: Look, other: Look): ReadonlySet<string> {
  const isSame = merging?.tree === other.merging?.tree;
  return merging && !isSame ? merging.conflicts : new Set();
}

/** What the service itself has written to a file since a look. */
const writesSince = ({ files, time }: Look, { writes }: Work, file: string): readonly FileWrite[] =>
  writes.size === 0
    ? []
    : (writes.get(realPlace(file)) ?? []).filter(
        ({ order }) => order > (files.get(file)?.order ?? time * 1000),
      );

/** What the service has written meanwhile and is there no longer. Of new files, git knows nothing. */
function writtenAndGone(folder: string, before: Look, work: Work): Map<string, Uint8Array> {
  const gone = new Map<string, Uint8Array>();
  const place = realPlace(folder);
  for (const real of work.writes.keys()) {
    if (!isInside(place, real) || existsSync(real)) continue;
    const file = path.join(folder, path.relative(place, real));
    const content = writesSince(before, work, file).at(-1)?.after;
    if (content?.length) gone.set(file, content);
  }
  return gone;
}

/** What others had changed, and is there no longer. */
function goneBetween(before: Look, after: Look): Map<string, FileState> {
  const gone = new Map<string, FileState>();
  for (const [file, { state }] of before.files)
    if (state && state.content.length > 0 && after.files.get(file)?.state === null) gone.set(file, state);
  return gone;
}

/**
 * New files that nobody wants to be told of one by one; and files that are gone from a folder of which many weren't read, so
 * that they can't all come back. Where they may have been moved, the old ones go with the new ones.
 */
function tooMany(root: string, before: Look, after: Look): Set<string> {
  const come: string[] = [];
  const gone: string[] = [];
  let isWhole = true;
  for (const [file, { state }] of after.files) {
    if (state === null && before.files.get(file)?.state !== null) gone.push(file);
    if (state === null || before.files.has(file)) continue;
    come.push(file);
    isWhole &&= state !== undefined;
  }
  const flood = byTopFolder(root, come).filter(({ length }) => length > MAX_NEW + gone.length);
  const isUnread = (file: string) => before.files.has(file) && before.files.get(file)?.state === undefined;
  const lost = byTopFolder(root, gone).filter((files) => files.length > MAX_NEW && files.some(isUnread));
  const isHalf = gone.length > MAX_NEW && (flood.length > 0 || !isWhole);
  return new Set([...flood.flat(), ...lost.flat(), ...(isHalf ? [...come, ...gone] : [])]);
}

/** The former state of a file that wasn't among the changed ones: as it was committed, or, if git ignores it, as the first who wrote it has found it. */
const stateBefore = (committed: MaybeState, [first]: readonly FileWrite[]): MaybeState =>
  committed ?? (first ? first.before && stateBeside(first.before, null) : committed);

export const committedState = async (
  folder: string,
  head: string | undefined,
  file: string,
): Promise<MaybeState> =>
  head === undefined ? undefined : await stateInCommit(folder, head, file).catch(() => undefined);

/** What is left when the service's own writes are taken out: each tells what it found, and what it left. */
function between(
  start: FileState | null,
  writes: readonly FileWrite[],
  end: FileState | null,
  order: number,
): FileChange[] {
  const changes: FileChange[] = [];
  let before = start;
  for (const write of writes) {
    const [found, left] = [write.before, write.after].map(
      (content) => content && stateBeside(content, before),
    );
    changes.push({ before, after: found ?? null, order: write.order - 0.5 });
    before = left ?? null;
  }
  changes.push({ before, after: end, order });
  return changes.filter((change) => change.before?.name !== change.after?.name);
}
