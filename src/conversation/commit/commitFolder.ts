/** Commits a folder in which the agent's work can't be told apart, or needn't be. */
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
import type { NextCommit } from "./useNextCommit.ts";

/** In a folder of its own all is the agent's, which may have staged what it has moved. */
export const filesTaken = ({ files, staged }: NextCommit, isOwnFolder: boolean): readonly string[] =>
  staged.length > 0 && !isOwnFolder ? staged : files;

/**
 * Takes the files from filesTaken, has a message written for them, then commits within the
 * folder's turn. With a.ts staged and b.ts only changed, a shared folder commits a.ts alone, a
 * folder of its own both.
 */
export async function commitFolder(
  agent: AgentSession,
  folder: string,
  action: CommitAction,
  { next, isOwnFolder, onWritten }: { next: NextCommit; isOwnFolder: boolean; onWritten(): void },
): Promise<OwnCommit> {
  const isStaged = next.staged.length > 0;
  // When something is staged, no file names go along below, so the index itself must first hold
  // all that the message will tell of.
  if (isStaged && isOwnFolder) await stageAll(folder);
  const files = filesTaken(next, isOwnFolder);
  const message = await commitMessageFor(files, folder);
  // Comes between message and commit: if writing the message fails, it isn't called.
  onWritten();
  const thread = { id: agent.id, title: sessionDisplayTitle(agent) };
  const named = isStaged ? undefined : files;
  // The status is read inside the turn, as an earlier commit may have changed it during the wait.
  const result = await inCommitTurn(folder, async () =>
    runCommitAction(action, message, await getGitStatus(folder), folder, thread, named),
  );
  notifyWorkspaceChanged();
  return { result, message, rest: "" };
}
