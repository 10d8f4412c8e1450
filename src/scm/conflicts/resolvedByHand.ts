/** Files in conflict whose text the user, or an agent, has put right, before git is told so. */
import { getConflictVersions } from "../../services/git/conflicts.ts";
import { readFileIfExists, readFiles } from "../../services/orchestrator/workspace.ts";
import { conflictPlaces } from "./conflictMarkers.ts";

/** The texts without marks. */
export async function listWithoutMarks(paths: readonly string[], root: string): Promise<string[]> {
  const files = await readFiles(paths, root);
  return files.filter(({ content }) => conflictPlaces(content).length === 0).map(({ path }) => path);
}

/** Whether taking a side would throw away a text that is neither side's. */
export async function isResolvedByHand(path: string, root: string): Promise<boolean> {
  const [text, sides] = await Promise.all([
    readFileIfExists(path, root).catch(() => null),
    getConflictVersions(path, root),
  ]);
  if (text === null || conflictPlaces(text).length > 0) return false;
  const plain = (value: string) => value.replaceAll("\r\n", "\n");
  return ![sides.ours, sides.theirs].map(plain).includes(plain(text));
}
