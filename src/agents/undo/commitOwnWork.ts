import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { inCommitTurn } from "../../services/git/commit.ts";
import { type CommitActionResult, runCommitAction } from "../../services/git/commitActions.ts";
import { commitMessageFor } from "../../services/git/commitMessage.ts";
import type { GitStatus } from "../../services/git/statusParser.ts";
import type { CommitAction } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { sessionDisplayTitle } from "../session/record.ts";
import type { AgentSession } from "../types.ts";
import { chooseFiles, findOwnWork, type OwnFile } from "./ownWork.ts";

export interface OwnCommit {
  /** Null when there was nothing to commit. */
  result: CommitActionResult | null;
  message: string;
  /** Sentences that name what was left out, and what others have changed in the rest. */
  rest: string;
}

/** The user who has pressed a button. Without one, whatever others have a hand in waits. */
export interface CommitUser {
  /** The folder's status at the press. */
  status: GitStatus;
  /** Whether to commit these files as well; null to commit nothing. */
  agreesTo(files: readonly OwnFile[]): Promise<boolean | null>;
  /** The message is there. */
  onWritten(): void;
}

/**
 * Commits what a session has changed: whole files, and nothing else. `news`: those of its events that count. Null where there
 * is no repository, or the user wants no commit.
 */
export async function commitOwnWork(
  session: AgentSession,
  news: readonly SessionEvent[],
  folder: string,
  action: CommitAction,
  user?: CommitUser,
): Promise<OwnCommit | null> {
  const find = (status?: GitStatus) => findOwnWork(session.events, news, folder, session.extraRoots, status);
  const seen = await find(user?.status);
  if (!seen) return null;
  const inDoubt = seen.files.filter(({ doubt }) => doubt && doubt !== "edited");
  const agrees = inDoubt.length > 0 && user ? await user.agreesTo(inDoubt) : false;
  if (agrees === null) return null;
  const isWanted = ({ doubt }: OwnFile) => !doubt || (doubt === "edited" ? user !== undefined : agrees);
  const first = chooseFiles(seen, isWanted);
  if (first.files.length === 0) return { result: null, message: "", rest: first.rest };
  const paths = first.files.map(({ path }) => path);
  const diff = first.files.map(({ unified }) => unified).join("\n");
  const message = await commitMessageFor(paths, folder, diff);
  user?.onWritten();
  return inCommitTurn(folder, async () => {
    // Others may have written and committed while a model wrote the message. Where somebody is at work, the file waits.
    const agreed = new Map(first.files.map(({ path, hash }) => [path, hash]));
    const isSame = ({ path, hash }: OwnFile) => agreed.has(path) && agreed.get(path) === hash;
    const now = (await find()) ?? seen;
    const { files, rest } = chooseFiles(now, (file) => isWanted(file) && (!file.doubt || isSame(file)));
    if (files.length === 0) return { result: null, message, rest };
    const thread = { id: session.id, title: sessionDisplayTitle(session) };
    const toCommit = files.map(({ path, hash }) => (hash ? { path, hash } : path));
    const result = await runCommitAction(action, message, now.status, folder, thread, toCommit);
    notifyWorkspaceChanged();
    return { result, message, rest };
  });
}
