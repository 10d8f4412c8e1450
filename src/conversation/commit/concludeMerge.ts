/*
 * Stages a whole folder, has a message written, and runs the chosen commit action once the
 * folder's turn has come. The given files shape only the message, not what is committed. A step
 * that throws ends the run, and the workspace is then not told of a change.
 */
import { sessionDisplayTitle } from "../../agents/session/record.ts";
import type { AgentSession } from "../../agents/types.ts";
import type { OwnCommit } from "../../agents/undo/commitOwnWork.ts";
import { inCommitTurn } from "../../services/git/commit.ts";
import { runCommitAction } from "../../services/git/commitActions.ts";
import { commitMessageFor } from "../../services/git/commitMessage.ts";
import { stageAll } from "../../services/git/staging.ts";
import { getGitStatus } from "../../services/git/status.ts";
import type { CommitAction } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";

/** Commits a merge, or the like, that an agent has made in a folder of its own: all that lies there belongs to it. */
export async function concludeMerge(
  session: AgentSession,
  folder: string,
  action: CommitAction,
  files: readonly string[],
  onWritten: () => void,
): Promise<OwnCommit> {
  await stageAll(folder);
  const message = await commitMessageFor(files, folder);
  onWritten();
  const thread = { id: session.id, title: sessionDisplayTitle(session) };
  // No file names are passed, since git refuses to commit single paths during a merge. The status
  // is read in the turn, after the staging above.
  const result = await inCommitTurn(folder, async () =>
    runCommitAction(action, message, await getGitStatus(folder), folder, thread),
  );
  notifyWorkspaceChanged();
  return { result, message, rest: "" };
}
