/** What others have committed since, brought into the pending edits of a `github://` root. */
import { readGitHubText } from "./files.ts";
import { joinWithMarks } from "./joinWithMarks.ts";
import { getPendingEdits, type PendingEdit, replacePendingEdit } from "./pendingChanges.ts";
import { getShownCommit } from "./refs.ts";
import { type GitHubRootRef, requireGitHubRoot } from "./rootUri.ts";

/** Where both have changed the same lines, both stand in the text, between marks. */
export async function bringInCommits(root: string): Promise<void> {
  const parts = requireGitHubRoot(root);
  const head = await getShownCommit(parts);
  for (const [path, edit] of getPendingEdits(root).files)
    if (edit.base !== head) replacePendingEdit(root, path, edit, await joinWith(parts, path, edit, head));
}

async function joinWith(
  root: GitHubRootRef,
  path: string,
  edit: PendingEdit,
  head: string,
): Promise<PendingEdit | null> {
  const [before, theirs] = await Promise.all(
    [edit.base, head].map((commit) => readGitHubText(root, path, commit)),
  );
  if (theirs === edit.text) return null;
  // A file that they have deleted comes back with this edit.
  if (theirs === before || theirs == null) return { ...edit, base: head };
  const joined = await joinWithMarks(before ?? "", edit.text, theirs, root.ref || "the branch");
  const inConflict = joined.inConflict || edit.inConflict || undefined;
  return { text: joined.text, base: head, inConflict };
}
