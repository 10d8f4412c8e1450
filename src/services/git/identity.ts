/** git makes a commit only in somebody's name. */
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { type GitActionResult, readGit, runAction } from "./run.ts";

export interface GitIdentity {
  name: string;
  email: string;
}

export const hasGitIdentity = async (root?: string): Promise<boolean> =>
  (await readGit("var GIT_AUTHOR_IDENT", root)) !== null;

/** For this repository alone. */
export const setGitIdentity = ({ name, email }: GitIdentity, root?: string): Promise<GitActionResult> =>
  runAction(
    `git config user.name ${quoteShellArg(name)} 2>&1 && git config user.email ${quoteShellArg(email)} 2>&1`,
    root,
  );
