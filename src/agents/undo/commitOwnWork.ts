import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { inCommitTurn } from "../../services/git/commit.ts";
import { type CommitActionResult, runCommitAction } from "../../services/git/commitActions.ts";
import { commitMessageFor } from "../../services/git/commitMessage.ts";
import type { CommitAction } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { sessionDisplayTitle } from "../session/record.ts";
import type { AgentSession } from "../types.ts";
import { findOwnWork, pathToCommit } from "./ownWork.ts";

export interface OwnCommit {
  /** Null when there was nothing to commit. */
  result: CommitActionResult | null;
  message: string;
  /** Sentences that name what was left out. */
  rest: string;
}

/**
 * Commits what a session has changed, whole and nothing else. `news`: those of its events that count. Null where there is
 * no repository.
 */
export async function commitOwnWork(
  session: AgentSession,
  news: readonly SessionEvent[],
  folder: string,
  action: CommitAction,
  /** The message is there. */
  onWritten = () => {},
): Promise<OwnCommit | null> {
  const find = () => findOwnWork(session.events, news, folder, session.extraRoots);
  const seen = await find();
  if (!seen) return null;
  const paths = seen.files.map(pathToCommit);
  const message = paths.length > 0 ? await commitMessageFor(paths, folder, seen.diff) : "";
  onWritten();
  return inCommitTurn(folder, async () => {
    // Others may have written and committed while a model wrote the message.
    const { status, files, rest } = (message && (await find())) || seen;
    if (!message || files.length === 0) return { result: null, message, rest };
    const thread = { id: session.id, title: sessionDisplayTitle(session) };
    const result = await runCommitAction(action, message, status, folder, thread, files);
    notifyWorkspaceChanged();
    return { result, message, rest };
  });
}
