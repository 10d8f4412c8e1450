import { rmdir } from "node:fs/promises";
import path from "node:path";
import type { KnownChange, OwnPart, WayBack } from "../../src/lib/fileChanges.ts";
import { fileDiff } from "../agent/fileDiff.ts";
import { aloneWith, fileWrites, nextOrder } from "../workspace/files.ts";
import { realPlace } from "../workspace/roots.ts";
import {
  type FileState,
  isLink,
  keptState,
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
import { type Change, joinChanges, withNews, withoutChanges } from "./history.ts";
import { idOf, type KeptFiles } from "./keptFiles.ts";
import { withoutDiff } from "./oldDiffs.ts";

type Named = Change<string | null> & { isAside?: boolean };

const nameOf = (state: FileState | null) => state?.name ?? null;
const hasStates = (change: KnownChange): change is Named => "after" in change;

/** The changes with their texts; undefined when one is kept no longer, or is none. */
async function readTexts(changes: readonly Named[], kept: KeptFiles): Promise<Change[] | undefined> {
  const texts: Change[] = [];
  for (const { before, after } of changes) {
    const [from, to] = [await keptState(before, kept), await keptState(after, kept)];
    const [old, next] = [from === undefined ? from : textOf(from), to === undefined ? to : textOf(to)];
    if (old === undefined || next === undefined) return undefined;
    texts.push({ before: old, after: next });
  }
  return texts;
}

const placeOf = (file: string, names: readonly (string | null)[]) =>
  names.some(isLink) ? file : realPlace(file);

/** All states that changes tell of. */
export const namesIn = (changes: readonly KnownChange[]): (string | null)[] =>
  changes.flatMap((change) => (hasStates(change) ? [change.before, change.after] : []));

/** Whoever has made a file a program since, or no longer one, is right. */
function signWithout(changes: readonly Named[], now: string | null): Sign {
  const [before, after] = [changes[0]?.before, changes.at(-1)?.after];
  return signOf((before && signOf(after ?? "") === signOf(now ?? "") ? before : now) ?? "");
}

/** How a file is without these changes, which are in it. Nothing is written but what `to` stands for. */
export async function planWayBack(
  file: string,
  changes: readonly KnownChange[],
  kept: KeptFiles,
): Promise<Omit<WayBack, "path">> {
  const now = await readState(placeOf(file, namesIn(changes)));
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
    await writeState(place, next);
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

/** The nearest place at which the last commit has a file that was moved since, or where it began. */
async function findOrigin(root: string, origins: readonly Origin[]) {
  for (const { file, changes } of origins) {
    const committed = await stateInCommit(root, "HEAD", file).catch(() => null);
    if (committed) return { committed, changes };
  }
  const first = origins.at(-1);
  return first && { committed: null, changes: first.changes };
}

/**
 * What these changes make of the last commit's file. `from`: the first of them that counts, if nothing tells which are in
 * it. `origins`: where the file lay before.
 */
export async function planCommit(
  root: string,
  file: string,
  changes: readonly KnownChange[],
  from: number,
  kept: KeptFiles,
  origins: readonly Origin[] = [],
): Promise<Omit<OwnPart, "path">> {
  const none = { part: "none" as const, isMixed: true, unified: "" };
  const [now, committed] = [await readState(file), await stateInCommit(root, "HEAD", file).catch(() => null)];
  const origin = committed ? undefined : await findOrigin(root, origins);
  const base = origin ? origin.committed : committed;
  const known = (origin?.changes ?? changes).filter(hasStates);
  if (now === undefined || known.length < (origin?.changes ?? changes).length) return none;
  if (nameOf(now) === nameOf(committed)) return { part: "none", isMixed: false, unified: "" };
  const isOwn = ({ isAside }: Named) => !isAside;
  const made = known.filter(isOwn);
  // Where a commit has failed, the file still holds earlier changes.
  const start = made.findLastIndex(({ before }) => before === nameOf(base));
  const first = origin ? 0 : from;
  const counting = made.slice(start < 0 ? known.slice(0, first).filter(isOwn).length : start);
  const own = joinChanges(counting);
  let result: MaybeState = base;
  if (own.length === 1 && own[0]?.before === nameOf(base) && own[0]?.after === nameOf(now)) result = now;
  else if (own.length > 0) {
    const [present, text] = [textOf(now), textOf(base)];
    if (present === undefined || text === undefined) return none;
    const merge = async (some: readonly Named[]) => {
      const texts = await readTexts(some, kept);
      return texts && withNews(text, texts, present);
    };
    let merged = await merge(counting);
    // Some before the first may be what is in the way.
    if (merged?.clashes && counting.length < made.length) merged = await merge(made);
    if (!merged || merged.clashes) return none;
    result = merged.text === null ? null : stateBeside(Buffer.from(merged.text), now ?? base);
  }
  if (result === undefined) return none;
  const isMixed = nameOf(result) !== nameOf(now);
  if (nameOf(result) === nameOf(committed)) return { part: "none", isMixed, unified: "" };
  const [before, after] = [textOf(committed), textOf(result)];
  const shown = path.relative(root, file);
  const unified = before === undefined || after === undefined ? "" : fileDiff(shown, before, after);
  if (!isMixed) {
    const hash = now && !isLink(now.name) ? idOf(now.content) : undefined;
    return { part: "all", isMixed, unified, ...(hash && { hash }) };
  }
  // A file that only one side has can't be committed in part.
  return now && typeof after === "string" ? { part: "part", text: after, isMixed, unified } : none;
}
