/** Commits what an agent has changed as soon as it is done, where the user wants that. */
import { showToast } from "../../app/notices/notices.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { joinPath, pathWithin } from "../../lib/paths.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { CHANGED_MEANWHILE } from "../../services/git/commit.ts";
import { filesOfChanges, runCommitAction } from "../../services/git/commitActions.ts";
import { commitMessageFor } from "../../services/git/commitMessage.ts";
import { getGitStatus } from "../../services/git/status.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import type { AgentSession } from "../types.ts";
import { changesByFile, unclearFiles } from "../undo/agentEdits.ts";
import { findOwnWork, type OwnWork, pathToCommit, shortList, tellLeftOut } from "../undo/ownWork.ts";
import type { SessionList } from "./sessionList.ts";

/** Changes of the agent that no commit has been tried with, or only in vain. All else may be the user's own. */
async function findWork(
  session: AgentSession,
  news: readonly SessionEvent[],
  changed: readonly string[],
  folder: string,
): Promise<OwnWork> {
  const counts = new Map(changesByFile(news, folder).map(({ path, changes }) => [path, changes.length]));
  const files = changesByFile(session.events, folder).flatMap((file) => {
    const count = counts.get(file.path);
    return count && changed.includes(file.path)
      ? [{ ...file, from: Math.max(0, file.changes.length - count) }]
      : [];
  });
  return findOwnWork(files, folder);
}

async function lookAtWork(session: AgentSession, news: readonly SessionEvent[], folder: string) {
  const status = await getGitStatus(folder);
  if (!status.isRepo) return null;
  const changed = await filesOfChanges(status.changes, folder);
  return { status, changed, ...(await findWork(session, news, changed, folder)) };
}

/** What tells of changes to files. */
const CHANGES: ReadonlySet<SessionEvent["type"]> = new Set(["diff", "unclear_changes", "conflict_ended"]);

/** What the user was last told of a folder whose commits stay here. */
const notPushed = new Map<string, string>();

/** Commits what the agent, and its commands, did. Answers false where there is no repository yet. */
async function commitNews(
  session: AgentSession,
  news: readonly SessionEvent[],
  folder: string,
): Promise<boolean> {
  const { autoCommit } = loadSettings();
  if (!autoCommit || news.length === 0) return true;
  const seen = await lookAtWork(session, news, folder);
  if (!seen) return false;
  const paths = seen.files.map(pathToCommit);
  const message = paths.length > 0 && (await commitMessageFor(paths, folder, seen.diff));
  // Others may have written and committed while a model wrote the message.
  const { status, changed, files, mixed } = (message && (await lookAtWork(session, news, folder))) || seen;
  const isChanged = (path: string) =>
    changed.some((file) => (path.endsWith("/") ? file.startsWith(path) : file === path));
  const unclear = unclearFiles(news);
  const leftOut = [...new Set([...mixed, ...unclear.filter(isChanged)])];
  // What lies beside the folder, or in a submodule, which has commits of its own.
  const isInSubmodule = (path: string) =>
    !changed.includes(path) && changed.some((file) => path.startsWith(`${file}/`));
  const root = pathOnHost(folder);
  const isBeside = (path: string) =>
    pathWithin(root, path) === null &&
    changed.some((file) => pathWithin("/", joinPath(root, file)) === pathWithin("/", path));
  const elsewhere = [
    ...unclear.filter((path) => pathWithin(root, path) === null),
    ...changesByFile(news, folder).flatMap(({ path }) =>
      isInSubmodule(path) || isBeside(path) ? [path] : [],
    ),
  ];
  const rest =
    tellLeftOut(leftOut) +
    (elsewhere.length > 0 ? ` To be committed elsewhere: ${shortList(elsewhere)}.` : "");
  if (!message || files.length === 0) {
    if (rest) showToast({ text: `Nothing was committed.${rest}`, duration: 0 });
    return true;
  }
  const { ok, note } = await runCommitAction(autoCommit, message, status, folder, session.title, files);
  notifyWorkspaceChanged();
  const isPushed = !note.includes("Not pushed");
  if (!ok && isPushed) throw new Error(note);
  if (!isPushed) {
    // The next ones of a folder go by themselves, unless something else is wrong.
    const isKnown = notPushed.get(folder) === note;
    notPushed.set(folder, note);
    showToast({ kind: ok ? "info" : "error", text: note + rest, ...(!isKnown && { duration: 0 }) });
  }
  if (isPushed && rest) showToast({ text: note + rest });
  return true;
}

/**
 * For the fleet's completions. Sessions that ended otherwise, by the user's hand or with the window, are none of its
 * business; what they did is committed once their agent comes to an end.
 */
export function createAutoCommit(sessions: SessionList): (session: AgentSession) => Promise<void> {
  async function commit(session: AgentSession, folder: string): Promise<void> {
    const { committedUntil = "" } = sessions.get(session.id) ?? session;
    // Only the local service's own: the window may have another clock.
    const news = session.events.filter(({ type, at }) => CHANGES.has(type) && at > committedUntil);
    const tryIt = () => commitNews(session, news, folder);
    // The user may be at work in the same files.
    const tryAgain = (error: unknown) => {
      if (messageOf(error).includes(CHANGED_MEANWHILE)) return tryIt();
      throw error;
    };
    if (!(await tryIt().catch(tryAgain).catch(tryAgain))) return;
    const until = news.map(({ at }) => at).toSorted();
    sessions.patch(session.id, { committedUntil: until.at(-1) ?? committedUntil });
  }
  // Two commits at once would find each other's lock.
  let last = Promise.resolve();
  return (session) => {
    const folder = session.worktree || session.workspaceRoot;
    if (!loadSettings().autoCommit || !folder || /^(cloud:|github:)/.test(folder)) return last;
    last = last
      .then(() => commit(session, folder))
      .catch((error: unknown) => {
        const text = `The agent's work could not be committed: ${messageOf(error)}`;
        showToast({ kind: "error", text, duration: 0 });
      });
    return last;
  };
}
