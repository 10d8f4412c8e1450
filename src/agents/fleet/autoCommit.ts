/** Commits what an agent has changed as soon as it is done, where the user wants that. */
import { showToast } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { CHANGED_MEANWHILE } from "../../services/git/commit.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import type { AgentSession } from "../types.ts";
import { commitOwnWork } from "../undo/commitOwnWork.ts";
import type { SessionList } from "./sessionList.ts";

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
  const done = await commitOwnWork(session, news, folder, autoCommit);
  if (!done) return false;
  const { result, rest } = done;
  if (!result) {
    if (rest) showToast({ text: `Nothing was committed.${rest}`, duration: 0 });
    return true;
  }
  const { ok, note } = result;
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
