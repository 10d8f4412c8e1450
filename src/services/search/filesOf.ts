import { rememberFor } from "../../lib/recentAnswers.ts";
import { onWorkspaceChanged } from "../workspace/changes.ts";
import { listAllFiles, MAX_LISTED_FILES } from "../workspace/files.ts";

export { isCutList } from "../workspace/files.ts";

const KEPT_MS = 5000;

const last = new Map<string, string[]>();
const lists = rememberFor(KEPT_MS, async (root) => {
  const paths = await listAllFiles(MAX_LISTED_FILES, root);
  last.set(root, paths);
  return paths;
});
onWorkspaceChanged(lists.forget);

/** Paths of the files in a folder. Somebody who types on asks for them at every key. */
export const filesOf = (root: string): Promise<string[]> => lists.get(root);

/** The files as they were last read, for lists that are shown at once and renewed when `filesOf` answers. */
export const lastFilesOf = (root: string): string[] | undefined => last.get(root);

/** Nothing may seem to be missing that merely wasn't looked at: lists of files by name say this below an `isCutList`. */
export const CUT_LIST_TEXT = "There are too many files here to look at them all.";
