/** A tag may have a branch's name, and git then mostly takes the tag: whatever means a branch says so. */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { readGit } from "./look.ts";

export const branchRef = (branch: string): string => `refs/heads/${branch}`;

/** Shell text: the shortest name that git takes for the branch alone. It ends up in messages and conflict marks. */
export const shortRef = (branch: string): string =>
  `"$(git rev-parse --abbrev-ref ${quoteShellArg(branchRef(branch))} 2>/dev/null)"`;

/** The branch that is checked out: "" on none, null outside of a repository. */
export const getCurrentBranch = async (root?: string): Promise<string | null> =>
  (await readGit("branch --show-current", root))?.trim() ?? null;
