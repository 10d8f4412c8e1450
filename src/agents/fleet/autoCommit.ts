/** Commits what an agent has changed as soon as it is done, where the user wants that. */
import { showToast } from "../../app/notices/notices.ts";
import type { ChangesOfFile } from "../../lib/fileChanges.ts";
import { messageOf } from "../../lib/messageOf.ts";
import type { FileToCommit } from "../../services/git/commit.ts";
import { filesOfChanges, runCommitAction } from "../../services/git/commitActions.ts";
import { commitMessageFor } from "../../services/git/commitMessage.ts";
import { getGitStatus } from "../../services/git/status.ts";
import { findOwnParts } from "../../services/orchestrator/index.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { promptTurnsOfSession } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";
import { changesByFile, unclearFiles } from "../undo/agentEdits.ts";

interface OwnWork {
  files: FileToCommit[];
  /** Files that also hold what others have changed. */
  mixed: string[];
  /** For the message. */
  diff: string;
}

/** What the agent has done for its latest prompt to files that have changed: all else may be the user's own. */
async function ownWork(session: AgentSession, changed: readonly string[], folder: string): Promise<OwnWork> {
  const turns = promptTurnsOfSession(session);
  const isChanged = ({ path }: ChangesOfFile) => changed.includes(path);
  const latest = changesByFile(turns.at(-1) ?? [], folder).filter(isChanged);
  const earlier = new Map(
    changesByFile(turns.slice(0, -1).flat(), folder).map(({ path, changes }) => [path, changes]),
  );
  const files = latest.map(({ path, changes }) => {
    const before = earlier.get(path) ?? [];
    return { path, changes: [...before, ...changes], latest: before.length };
  });
  const parts = await findOwnParts(folder, files);
  return {
    files: parts.flatMap(({ path, part, text = "" }) =>
      part === "none" ? [] : [part === "all" ? path : { path, text }],
    ),
    mixed: parts.flatMap(({ path, isMixed }) => (isMixed ? [path] : [])),
    diff: parts.map(({ unified }) => unified).join("\n"),
  };
}

const MOST_NAMES = 5;

function nameFiles(paths: readonly string[]): string {
  const more = paths.length - MOST_NAMES;
  return paths.slice(0, MOST_NAMES).join(", ") + (more > 0 ? ` and ${more.toLocaleString("en")} more` : "");
}

/** Commits what the agent, and its commands, did for its latest prompt. */
async function commitTurn(session: AgentSession, folder: string): Promise<void> {
  const { autoCommit } = loadSettings();
  const turn = promptTurnsOfSession(session).at(-1) ?? [];
  if (!autoCommit || !turn.some(({ type }) => type === "diff" || type === "unclear_changes")) return;
  const status = await getGitStatus(folder);
  if (!status.isRepo) return;
  const changed = await filesOfChanges(status.changes, folder);
  const { files, mixed, diff } = await ownWork(session, changed, folder);
  const unclear = unclearFiles(turn).filter((path) => changed.includes(path));
  const left = [...new Set([...mixed, ...unclear])];
  const rest =
    left.length > 0 ? ` Changes that aren't surely the agent's own were left out: ${nameFiles(left)}.` : "";
  if (files.length === 0) {
    if (rest) showToast({ text: `Nothing was committed.${rest}`, duration: 0 });
    return;
  }
  const names = files.map((file) => (typeof file === "string" ? file : file.path));
  const message = await commitMessageFor(names, folder, diff);
  const { ok, note } = await runCommitAction(autoCommit, message, status, folder, session.title, files);
  notifyWorkspaceChanged();
  const isPushed = !note.includes("Not pushed");
  if (!ok && isPushed) throw new Error(note);
  if (!isPushed) showToast({ kind: ok ? "info" : "error", text: note + rest, duration: 0 });
  else if (rest) showToast({ text: note + rest });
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
