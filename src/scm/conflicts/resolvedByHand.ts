/** Files in conflict whose text the user, or an agent, has put right, before git is told so. */
import { saveBeforeGit } from "../../app/documents/saveBeforeGit.ts";
import {
  type ConflictSide,
  getConflictVersions,
  getMarkSizes,
  isAsMerged,
} from "../../services/git/conflicts.ts";
import { isNoText, readFileIfExists, readFiles } from "../../services/orchestrator/workspace.ts";
import { conflictPlaces, linesToDrop } from "./conflictMarkers.ts";

/** The files without marks. One that the user has deleted holds none either, nor does a picture. */
export async function listWithoutMarks(paths: readonly string[], root: string): Promise<string[]> {
  const files = await readFiles(paths, root);
  // Large ones are left out there, as the lock files of package managers are.
  const left = paths.filter((path) => !files.some((file) => file.path === path));
  const read = await Promise.allSettled(left.map((path) => readFileIfExists(path, root)));
  for (const [index, path] of left.entries()) {
    const text = read[index];
    if (text?.status === "fulfilled") files.push({ path, content: text.value ?? "" });
    else if (isNoText(text?.reason)) files.push({ path, content: "" });
  }
  const names = files.map(({ path }) => path);
  const sizes = await getMarkSizes(names, root);
  return names.filter((_, index) => conflictPlaces(files[index]?.content ?? "", sizes[index]).length === 0);
}

const plain = (text: string) => text.replaceAll("\r\n", "\n");

/** Whether taking a side would throw away a text that is neither side's nor what git has written. */
export async function isResolvedByHand(path: string, root: string): Promise<boolean> {
  // What was typed and isn't saved yet counts too. One that can't be saved is told by what follows.
  await saveBeforeGit(root, [path]).catch(() => {});
  const [text, sides, isUntouched] = await Promise.all([
    readFileIfExists(path, root).catch(() => undefined),
    getConflictVersions(path, root),
    isAsMerged(path, root),
  ]);
  // A picture, or the like.
  if (text === undefined) return isUntouched === false;
  if (text === null || (isUntouched ?? conflictPlaces(text, sides.markSize).length > 0)) return false;
  return ![sides.ours, sides.theirs].map(plain).includes(plain(text));
}

/** Whether git has joined changes of the other side with this one in the same file, outside of the marked places. */
export async function lacksJoinedLines(path: string, side: ConflictSide, root: string): Promise<boolean> {
  const [text, { ours, theirs, markSize }] = await Promise.all([
    readFileIfExists(path, root).catch(() => null),
    getConflictVersions(path, root),
  ]);
  if (text === null || conflictPlaces(text, markSize).length === 0) return false;
  const sides = { ours: plain(ours), theirs: plain(theirs), markSize };
  const dropped = new Set(linesToDrop(plain(text), side === "ours" ? "current" : "incoming", sides));
  const joined = plain(text)
    .split("\n")
    .filter((_, index) => !dropped.has(index));
  // The last mark may have brought a line end.
  const withoutEnd = (lines: string) => lines.replace(/\n$/, "");
  return withoutEnd(joined.join("\n")) !== withoutEnd(sides[side]);
}
