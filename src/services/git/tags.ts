/*
 * Lists, creates and deletes tags by running git in a repository. Listing turns git's output into
 * plain entries, while both changes go through runGitOnRef and hand back its result.
 */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { splitAtBar } from "./lines.ts";
import { type GitActionResult, readGit, runGitOnRef } from "./run.ts";

export interface TagEntry {
  name: string;
  subject: string;
}

/** Newest first. */
export async function listTags(root?: string): Promise<TagEntry[]> {
  // lstrip=2 drops the first two parts of the ref, so "refs/tags/v1" is printed as "v1".
  const format = "--format='%(refname:lstrip=2)|%(subject)'";
  const output = await readGit(`for-each-ref --sort=-creatordate ${format} refs/tags`, root);
  return (output ?? "")
    .split("\n")
    .filter(Boolean)
    .map((line) => {
      const [name, subject] = splitAtBar(line);
      return { name, subject };
    });
}

/** An annotated tag when there is a message. Without a ref: the present commit. */
export function createTag(name: string, message = "", ref = "", root?: string): Promise<GitActionResult> {
  // With -m git takes the message from the command line instead of opening an editor.
  const command = message ? `tag -a -m ${quoteShellArg(message)}` : "tag";
  return runGitOnRef(command, name, root, ref && ` ${quoteShellArg(ref)}`);
}

export const deleteTag = (name: string, root?: string): Promise<GitActionResult> =>
  runGitOnRef("tag -d", name, root);
