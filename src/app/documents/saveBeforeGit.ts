/** Texts in open editors that the user saves by hand, when git is about to change their files. */
import { holdsFile, withoutTrailingSeparators } from "../../lib/paths.ts";
import { readGit } from "../../services/git/run.ts";
import { absolutePathOf } from "../../services/workspace/index.ts";
import { confirmAction } from "../notices/notices.ts";
import { hasUnsavedTexts, saveOpenFiles } from "./documents.ts";

/** git works on the whole repository, of which the folder may be a part. */
async function repositoryOf(root: string): Promise<string> {
  const up = await readGit("rev-parse --show-cdup", root).catch(() => null);
  return withoutTrailingSeparators(absolutePathOf({ path: up?.trim() ?? "" }, root));
}

/**
 * What is typed and not saved would otherwise stand against the new texts. Answers false when the user rather does
 * nothing. `files`: the only ones that git changes, as the user has just decided; "." for all, none for a command that
 * leaves them alone.
 */
export async function saveBeforeGit(root: string, files?: readonly string[]): Promise<boolean> {
  if (!(await hasUnsavedTexts())) return true;
  const open = await saveOpenFiles(await repositoryOf(root));
  const changed = files?.map((path) => (path === "." ? root : absolutePathOf({ path }, root)));
  const isChanged = (address: string) =>
    !changed || changed.some((path) => path === address || holdsFile(path, address));
  const concerned = open.filter(({ place }) => isChanged(absolutePathOf(place, place.root)));
  if (concerned.length === 0) return true;
  const names = concerned.map(({ place }) => place.path).join(", ");
  const mayGoOn =
    files !== undefined ||
    (await confirmAction({
      title: "Save your open files first?",
      message: `git is about to change files. Not saved: ${names}.`,
      confirmLabel: "Save",
    }));
  if (!mayGoOn) return false;
  await Promise.all(concerned.map((document) => document.save()));
  const left = concerned.filter(({ state }) => state.dirty).map(({ place }) => place.path);
  if (left.length === 0) return true;
  throw new Error(`git has changed nothing, as these files couldn’t be saved: ${left.join(", ")}.`);
}
