/*
 * Makes an issue the active one, after creating a branch for it if the settings ask for that. The
 * branch comes first: if it can't be created, that result is returned and the active issue stays
 * as it was.
 */
import { issueBranchName, setActiveIssue } from "../../services/git/activeIssue.ts";
import { createBranch } from "../../services/git/branches.ts";
import type { IssueSummary } from "../../services/git/issues.ts";
import type { GitActionResult } from "../../services/git/run.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";

/** The next commit closes the issue; it gets a branch of its own when the user wants that. */
export async function startWorkingOnIssue(
  { number, title, url }: IssueSummary,
  root: string,
): Promise<GitActionResult> {
  const { useBranchForIssues, issueBranchTitle } = loadSettings();
  let branch: string | undefined;
  if (useBranchForIssues) {
    branch = issueBranchName(issueBranchTitle, number, title);
    const created = await createBranch(branch, root);
    if (!created.ok) return created;
    notifyWorkspaceChanged();
  }
  // `branch` is undefined if the settings want none, and the message then names only the issue.
  setActiveIssue({ number, title, url, root, branch });
  return { ok: true, output: `Working on #${number}${branch ? ` on branch ${branch}` : ""}.` };
}
