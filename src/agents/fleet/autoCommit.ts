/** Commits what an agent has changed as soon as it is done, where the user wants that. */
import { showToast } from "../../app/notices/notices.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { pathWithin } from "../../lib/paths.ts";
import { filesOfChanges, runCommitAction } from "../../services/git/commitActions.ts";
import { commitMessageFor } from "../../services/git/commitMessage.ts";
import { getGitStatus } from "../../services/git/status.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { promptTurnsOfSession } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";

/** Only the files that the agent wrote for its latest prompt: all others may be the user's own work. */
async function commitTurn(session: AgentSession, folder: string): Promise<void> {
  const { autoCommit } = loadSettings();
  const diffs = (promptTurnsOfSession(session).at(-1) ?? []).filter((event) => event.type === "diff");
  if (!autoCommit || diffs.length === 0) return;
  const status = await getGitStatus(folder);
  if (!status.isRepo) return;
  const written = new Set(diffs.map(({ path }) => pathWithin(pathOnHost(folder), path)));
  const files = (await filesOfChanges(status.changes, folder)).filter((path) => written.has(path));
  if (files.length === 0) return;
  const message = await commitMessageFor(files, folder, diffs.map(({ unified }) => unified).join("\n"));
  const { ok, note } = await runCommitAction(autoCommit, message, status, folder, session.title, files);
  notifyWorkspaceChanged();
  if (note.includes("Not pushed")) showToast(ok ? note : { kind: "error", text: note, duration: 0 });
  else if (!ok) throw new Error(note);
}

/**
 * For the fleet's completions. Sessions that ended otherwise, by the user's hand or with the window, are none
 * of its business.
 */
export function createAutoCommit(): (session: AgentSession) => Promise<void> {
  // Two commits at once would find each other's lock.
  let last = Promise.resolve();
  return (session) => {
    const folder = session.worktree || session.workspaceRoot;
    if (!loadSettings().autoCommit || !folder || /^(cloud:|github:)/.test(folder)) return last;
    last = last
      .then(() => commitTurn(session, folder))
      .catch((error: unknown) => {
        const text = `The agent's work could not be committed: ${messageOf(error)}`;
        showToast({ kind: "error", text, duration: 0 });
      });
    return last;
  };
}
