/** Commits what an agent has changed as soon as it is done, where the user wants that. */

import { runCommitAction } from "../../services/git/commitActions.ts";
import { commitMessageFor } from "../../services/git/commitMessage.ts";
import { getGitStatus } from "../../services/git/status.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import type { AgentSession } from "../types.ts";

async function commitRun(folder: string, title: string): Promise<void> {
  const { autoCommit } = loadSettings();
  const status = await getGitStatus(folder);
  if (!autoCommit || status.changes.length === 0) return;
  await runCommitAction(autoCommit, await commitMessageFor(status, folder), status, folder, title);
}

/**
 * For the fleet's completions. Sessions that ended otherwise, by the user's hand or with the window, are none
 * of its business: what lies in their folder may be the user's own work.
 */
export function createAutoCommit(): (session: AgentSession) => Promise<void> {
  const handled = new Set<string>();
  return async ({ id, worktree, workspaceRoot, events, title }) => {
    const folder = worktree || workspaceRoot;
    if (!loadSettings().autoCommit || handled.has(id) || !folder || /^(cloud:|github:)/.test(folder)) return;
    if (!events.some(({ type }) => type === "diff")) return;
    handled.add(id);
    await commitRun(folder, title).catch((error: unknown) => console.warn("Automatic commit failed.", error));
  };
}
