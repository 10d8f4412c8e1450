/** Commits what an agent has changed as soon as it is done, where the user wants that. */
import { showToast } from "../../app/notices/notices.ts";
import { pathOnHost } from "../../lib/folderAddress.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { pathWithin } from "../../lib/paths.ts";
import type { FileToCommit } from "../../services/git/commit.ts";
import { filesOfChanges, runCommitAction } from "../../services/git/commitActions.ts";
import { commitMessageFor } from "../../services/git/commitMessage.ts";
import { getGitStatus } from "../../services/git/status.ts";
import { readFileIfExists } from "../../services/orchestrator/index.ts";
import { loadSettings } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { promptTurnsOfSession } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";
import { changeToCommit, diffsByPath, ranCommands, wasCommitted } from "../undo/agentEdits.ts";

interface OwnWork {
  files: FileToCommit[];
  /** Files that also hold what others have changed. */
  mixed: string[];
}

/** What the agent has done to the changed files that it edited for its latest prompt: all else may be the user's own. */
async function ownWork(session: AgentSession, changed: readonly string[], folder: string): Promise<OwnWork> {
  const work: OwnWork = { files: [], mixed: [] };
  const turns = promptTurnsOfSession(session);
  const hasCommands = ranCommands(turns.at(-1) ?? []);
  const diffs = turns.map(diffsByPath);
  for (const shown of diffs.at(-1)?.keys() ?? []) {
    const path = pathWithin(pathOnHost(folder), shown);
    if (!path || !changed.includes(path)) continue;
    const edits = diffs.flatMap((ofTurn, turn) => {
      const own = ofTurn.get(shown);
      return own ? [{ diffs: own, snapshot: session.checkpoints?.[turn] ?? null }] : [];
    });
    const { file, isMixed } = await ownPart(path, edits, folder, hasCommands);
    if (file) work.files.push(file);
    if (isMixed) work.mixed.push(path);
  }
  return work;
}

/** The edits of one file for a prompt, and the snapshot from before them. */
interface FileEdits {
  diffs: string[];
  snapshot: string | null;
}

async function ownPart(path: string, edits: readonly FileEdits[], folder: string, hasCommands: boolean) {
  // Where a commit has failed, the file still holds the edits for earlier prompts.
  let first = edits.length - 1;
  while (first >= 0 && !(await wasCommitted(path, folder, edits[first]?.snapshot ?? null))) first--;
  // The agent may have had it formatted, moved or generated anew, of which its edits know nothing.
  if (hasCommands && first === edits.length - 1) return { file: path, isMixed: false };
  const own = edits.slice(first < 0 ? -1 : first);
  const diffs = own.flatMap((edit) => edit.diffs);
  const change = await changeToCommit(path, diffs, folder, own[0]?.snapshot ?? null);
  const isMixed = change === undefined || change.to !== (await readFileIfExists(path, folder));
  if (!change || change.to === null || change.to === change.from) return { isMixed };
  return { file: isMixed ? { path, text: change.to } : path, isMixed };
}

/** Commits what the agent wrote for its latest prompt. */
async function commitTurn(session: AgentSession, folder: string): Promise<void> {
  const { autoCommit } = loadSettings();
  const turn = promptTurnsOfSession(session).at(-1) ?? [];
  const diffs = turn.filter((event) => event.type === "diff");
  if (!autoCommit || diffs.length === 0) return;
  const status = await getGitStatus(folder);
  if (!status.isRepo) return;
  const changed = await filesOfChanges(status.changes, folder);
  const { files, mixed } = await ownWork(session, changed, folder);
  const rest =
    mixed.length > 0 ? ` Changes that aren't the agent's own edits were left out: ${mixed.join(", ")}.` : "";
  if (files.length === 0) {
    if (rest) showToast({ text: `Nothing was committed.${rest}`, duration: 0 });
    return;
  }
  const names = files.map((file) => (typeof file === "string" ? file : file.path));
  const message = await commitMessageFor(names, folder, diffs.map(({ unified }) => unified).join("\n"));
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
