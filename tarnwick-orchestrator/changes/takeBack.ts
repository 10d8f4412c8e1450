import { rmdir } from "node:fs/promises";
import path from "node:path";
import type { KnownChange, OwnPart, WayBack } from "../../src/lib/fileChanges.ts";
import { fileDiff } from "../agent/fileDiff.ts";
import { aloneWith, fileWrites, nextOrder } from "../workspace/files.ts";
import { isBehindLink, realPlace, standingAt } from "../workspace/roots.ts";
import {
  type FileState,
  isLink,
  keptState,
  linesWithText,
  type MaybeState,
  makeState,
  readState,
  type Sign,
  signOf,
  stateBeside,
  stateInCommit,
  textOf,
  writeState,
} from "./fileState.ts";
import { type Change, joinChanges, withoutChanges } from "./history.ts";
import { idOf, type KeptFiles } from "./keptFiles.ts";
import { makersOf, type NamedChange } from "./makers.ts";
import { withoutDiff } from "./oldDiffs.ts";

/** Of a file that stays out of a commit. */
export const NOBODY_KNOWS = {
  part: "none",
  isOwn: false,
  isBegun: true,
  isEdited: false,
  unified: "",
} as const;

const nameOf = (state: FileState | null) => state?.name ?? null;
const hasStates = (change: KnownChange): change is NamedChange => "after" in change;

/** The changes with their texts; undefined when one is kept no longer, or is none. */
async function readTexts(changes: readonly NamedChange[], kept: KeptFiles): Promise<Change[] | undefined> {
  const texts: Change[] = [];
  for (const { before, after, isUndo } of changes) {
    const [from, to] = [await keptState(before, kept), await keptState(after, kept)];
    const [old, next] = [from === undefined ? from : textOf(from), to === undefined ? to : textOf(to)];
    if (old === undefined || next === undefined) return undefined;
    texts.push({ before: old, after: next, isUndo });
  }
  return texts;
}

const placeOf = (file: string, names: readonly (string | null)[]) =>
  names.some(isLink) ? file : realPlace(file);

/** All states that changes tell of. */
export const namesIn = (changes: readonly KnownChange[]): (string | null)[] =>
  changes.flatMap((change) => (hasStates(change) ? [change.before, change.after] : []));

/** Whoever has made a file a program since, or no longer one, is right. */
function signWithout(changes: readonly NamedChange[], now: string | null): Sign {
  const [before, after] = [changes[0]?.before, changes.at(-1)?.after];
  return signOf((before && signOf(after ?? "") === signOf(now ?? "") ? before : now) ?? "");
}

/** Whether a folder was moved away with it, and a link put there: what is found behind that is another file. */
export function isReplacedByLink(root: string, file: string, changes: readonly KnownChange[]): boolean {
  const last = changes.at(-1);
  return last !== undefined && hasStates(last) && last.after === null && isBehindLink(root, file);
}

/** How a file is without these changes, which are in it. Nothing is written but what `to` stands for. */
export async function planWayBack(
  file: string,
  changes: readonly KnownChange[],
  kept: KeptFiles,
  isGone = false,
): Promise<Omit<WayBack, "path">> {
  const now = isGone ? null : await readState(placeOf(file, namesIn(changes)));
  if (now === undefined) return { from: null, clashes: true };
  const from = nameOf(now);
  if (now) await kept.keep(now.content);
  const lost = { from, clashes: true };

  const known = changes.filter(hasStates);
  let left: MaybeState = now;
  let clashes = false;
  const joined = joinChanges(known);
  const [only] = joined.length === 1 ? joined : [];
  if (only?.after === from) left = await keptState(only.before, kept);
  else if (joined.length > 0 && only?.before !== from) {
    const texts = await readTexts(joined, kept);
    const text = textOf(now);
    if (!texts || text === undefined) return lost;
    const merged = withoutChanges(text, texts);
    clashes = merged.clashes;
    left = merged.text === null ? null : makeState(Buffer.from(merged.text), signWithout(joined, from));
  }
  for (const change of changes.toReversed()) {
    if (hasStates(change)) continue;
    const text: string | null | undefined = left && withoutDiff(textOf(left) ?? null, change.unified);
    if (text === undefined) return lost;
    left = text === null ? null : stateBeside(Buffer.from(text), left ?? null);
  }
  if (left === undefined) return lost;
  if (left) await kept.keep(left.content);
  const last = known.at(-1);
  const removed = clashes && !now && last?.after === null && last.before;
  return { from, to: nameOf(left), clashes, ...(removed && { removed }) };
}

async function removeEmptyFolders(root: string, folder: string): Promise<void> {
  if (!folder.startsWith(root + path.sep)) return;
  const isRemoved = await rmdir(folder).then(
    () => true,
    () => false,
  );
  if (isRemoved) await removeEmptyFolders(root, path.dirname(folder));
}

/** Brings a file from one state to another. Answers why not, "" when it is done. */
export function takeStep(
  root: string,
  file: string,
  { from, to }: { from: string | null; to: string | null },
  kept: KeptFiles,
): Promise<string> {
  const place = placeOf(file, [from, to]);
  return aloneWith(place, async () => {
    const now = await readState(place);
    if (now === undefined || nameOf(now) !== from) return "It was changed in this moment. Try again.";
    const next = await keptState(to, kept);
    if (next === undefined) return "Its text is kept no longer.";
    if (!next) await kept.rights.see(root, new Map([[place, { mode: standingAt(place)?.mode }]]));
    await writeState(place, next, kept.rights);
    fileWrites.notify({
      file: place,
      before: now?.content ?? null,
      after: next?.content ?? null,
      order: nextOrder(),
    });
    if (!next) await removeEmptyFolders(root, path.dirname(file));
    return "";
  });
}

interface Origin {
  file: string;
  changes: readonly KnownChange[];
}

const inLastCommit = (root: string, file: string) => stateInCommit(root, "HEAD", file).catch(() => null);

/** How the last commit has a file that was moved since. */
async function committedElsewhere(root: string, origins: readonly Origin[]): Promise<FileState | null> {
  for (const { file } of origins) {
    const committed = await inLastCommit(root, file);
    if (committed) return committed;
  }
  return null;
}

/**
 * Whether a file holds what others had written when another agent put it aside. Until a commit has it, whoever brings it back
 * would take it for its own.
 */
async function holdsAside(
  file: string,
  changes: readonly NamedChange[],
  [now, committed]: readonly [FileState | null, FileState | null],
  kept: KeptFiles,
): Promise<boolean> {
  const [lines, old] = [linesWithText(now), linesWithText(committed)];
  const own = new Set(changes.flatMap(({ before, isAside }) => (isAside ? before : [])));
  for (const name of await kept.aside.statesOf(file)) {
    const state = own.has(name) ? null : await keptState(name, kept);
    if (state && [...linesWithText(state)].some((line) => lines.has(line) && !old.has(line))) return true;
  }
  return false;
}

/** Whether a file belongs into the commit of these changes. `origins`: where it lay before, the latest place first. */
export async function planCommit(
  root: string,
  file: string,
  changes: readonly KnownChange[],
  kept: KeptFiles,
  origins: readonly Origin[] = [],
): Promise<Omit<OwnPart, "path">> {
  const [now, committed] = [await readState(file), await inLastCommit(root, file)];
  const base = committed ?? (await committedElsewhere(root, origins));
  // Another file may have been in its place.
  const isReplaced = committed && namesIn(changes)[0] !== null;
  const all = (isReplaced ? undefined : origins.at(-1)?.changes) ?? changes;
  const known = all.filter(hasStates);
  // Others have removed it, or moved it: nobody can tell where to.
  const isLost = now === null && known.length > 0 && known.at(-1)?.after !== null;
  if (now === undefined || isLost || known.length < all.length) return NOBODY_KNOWS;
  if (nameOf(now) === nameOf(committed)) return { ...NOBODY_KNOWS, isBegun: false };
  const { isOwn, isBegun, isEdited } = makersOf(nameOf(base), known, nameOf(now));
  const [before, after] = [textOf(committed), textOf(now)];
  const isText = before !== undefined && after !== undefined;
  return {
    part: "all",
    // To move a file changes nothing in it.
    isOwn: isOwn || base !== committed,
    isBegun: isBegun || (await holdsAside(file, known, [now, base], kept)),
    isEdited,
    unified: isText ? fileDiff(path.relative(root, file), before, after) : "",
    ...(now && !isLink(now.name) && { hash: idOf(now.content) }),
  };
}
