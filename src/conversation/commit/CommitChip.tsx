import { useMemo, useState } from "react";
import { sessionDisplayTitle } from "../../agents/session/record.ts";
import type { AgentSession } from "../../agents/types.ts";
import { changesByFile } from "../../agents/undo/agentEdits.ts";
import { commitOwnWork } from "../../agents/undo/commitOwnWork.ts";
import { saveBeforeGit } from "../../app/documents/saveBeforeGit.ts";
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuButton } from "../../app/menu/MenuButton.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { useAction } from "../../app/useAction.ts";
import { useAwayHost } from "../../app/useHost.ts";
import { useStored } from "../../app/useStored.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { checkoutAgentBranch } from "../../services/git/agentBranch.ts";
import { pushAgain } from "../../services/git/commitActions.ts";
import { type CommitAction, loadSettings, onSettingsChange } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { useKeptState } from "../state/keptState.tsx";
import { AwayNote } from "./AwayNote.tsx";
import { COMMIT_ACTIONS } from "./commitActionList.ts";
import { commitFolder, filesTaken } from "./commitFolder.ts";
import { ensureIdentity } from "./ensureIdentity.ts";
import { offerRepository } from "./offerRepository.ts";
import { PullRequestDialog } from "./PullRequestDialog.tsx";
import { readNextCommit, useNextCommit } from "./useNextCommit.ts";
import "./commitChip.css";

const readDefaultAction = () => loadSettings().defaultCommitAction;
const ERROR_LENGTH = 160;
const NAMED_FILES = 8;
const NOTHING = "There is nothing to commit.";

const shortList = (files: readonly string[]) =>
  files.slice(0, NAMED_FILES).join(", ") + (files.length > NAMED_FILES ? " …" : "");

/** Those of the changed files that the agent has changed; null where that isn't known of all. */
function ownFiles(events: AgentSession["events"], folder: string, changed: readonly string[]) {
  const all = changesByFile(events, folder);
  const names = new Set(changed);
  const own = all.filter(({ path }) => names.has(path));
  const isKnown = own.every(({ changes }) => changes.every((change) => "after" in change));
  return all.length > 0 && isKnown ? own.map(({ path }) => path) : null;
}

interface CommitChipProps {
  agent: AgentSession;
  /** The files that the user sees beside it. */
  listed: readonly string[];
}

/** Commits what a session has changed, on the computer where it has. */
export function CommitChip(props: CommitChipProps) {
  const folder = props.agent.worktree || props.agent.workspaceRoot;
  const host = useAwayHost(folder);
  return host && folder ? <AwayNote host={host} folder={folder} /> : <CommitButtons {...props} />;
}

/** In the way that the user prefers; the menu has the other ways. */
function CommitButtons({ agent, listed }: CommitChipProps) {
  const { worktree, workspaceRoot } = agent;
  const folder = worktree || workspaceRoot;
  const title = sessionDisplayTitle(agent);
  const defaultAction = useStored(onSettingsChange, readDefaultAction);
  const next = useNextCommit(folder, listed);
  const wanted = next?.hasRemote ? defaultAction : "commit";
  const chosen = COMMIT_ACTIONS.find(({ id }) => id === wanted) ?? COMMIT_ACTIONS[0];
  const all = next?.files ?? [];
  // In a folder of its own, all is the agent's.
  const isOwnFolder = Boolean(worktree && worktree !== workspaceRoot);
  const { events } = agent;
  const takesOthers = isOwnFolder || next?.isWaiting || !folder;
  const own = useMemo(
    () => (takesOthers ? null : ownFiles(events, folder, next?.files ?? [])),
    [takesOthers, events, folder, next],
  );
  const files = own ?? (next ? filesTaken(next, isOwnFolder) : []);
  const others = all.filter((file) => !listed.includes(file));
  const isListed = files.length === listed.length && files.every((file) => listed.includes(file));
  const { busy, run: attempt } = useAction();
  const [note, setNote] = useKeptState("commit-note", "");
  const [pullRequestMessage, setPullRequestMessage] = useState<string | null>(null);

  const run = (firstNote: string, work: () => Promise<string>) =>
    attempt(async () => {
      setNote(firstNote);
      setNote(await work().catch((error: unknown) => messageOf(error).slice(-ERROR_LENGTH)));
    });
  const commit = (action: CommitAction) =>
    folder &&
    run("Writing commit message…", async () => {
      // What the button counts is what the user agrees to. The agent's own work may be newer.
      const isAgreed = next?.isRepo && !own && !isOwnFolder;
      const now = isAgreed ? next : await readNextCommit(folder);
      if (!now.isRepo) return offerRepository(folder);
      const pushOnly = async () => (await pushAgain(action, folder, agent.id))?.note ?? NOTHING;
      if (now.files.length === 0) return pushOnly();
      if (!(await ensureIdentity(folder))) return "";
      const onWritten = () => setNote("Working…");
      const done = own
        ? await commitOwnWork(agent, events, folder, action, onWritten)
        : await commitFolder(agent, folder, action, { next: now, isOwnFolder, onWritten });
      const { result = null, message = "", rest = "" } = done ?? {};
      if (!result) return rest ? `Nothing was committed.${rest}` : pushOnly();
      if (result.openPr) setPullRequestMessage(message);
      return result.note + rest;
    });
  const bringToCheckout = (from: string, to: string) =>
    run("Moving the branch to your checkout…", async () => {
      if (!(await saveBeforeGit(to))) return "";
      const result = await checkoutAgentBranch(from, to, title);
      if (result.ok) notifyWorkspaceChanged();
      return result.note;
    });

  return (
    <span className="commit-chip">
      {(note || next?.isDone) && (
        <span className="commit-chip-note" role="status">
          {note || "Committed."}
        </span>
      )}
      <span className="commit-chip-buttons">
        <button
          type="button"
          disabled={busy || !next}
          data-tip={
            !folder
              ? "This session has no repository folder to commit in"
              : others.length > 0
                ? `${chosen?.hint}\n${own ? "Leaves what isn’t surely the agent’s" : "Takes all changes in the folder"}: ${shortList(own ? others : files)}`
                : chosen?.hint
          }
          onClick={() => chosen && void commit(chosen.id)}
        >
          {chosen?.label}
          {!isListed && files.length > 0 && ` · ${files.length} file${files.length === 1 ? "" : "s"}`}
        </button>
        <MenuButton
          label="Commit actions"
          placement={{ align: "end" }}
          button={(props) => (
            <button
              {...props}
              type="button"
              disabled={busy || !folder}
              data-tip="More commit actions"
              aria-label="More commit actions"
            >
              <Icon name="chevron-down" size={13} />
            </button>
          )}
        >
          {(close) => (
            <>
              {COMMIT_ACTIONS.map(({ id, label, hint }) => (
                <MenuItem
                  key={id}
                  label={label}
                  hint={hint}
                  onClick={() => {
                    close();
                    void commit(id);
                  }}
                />
              ))}
              {worktree && workspaceRoot && worktree !== workspaceRoot && (
                <>
                  <MenuLine />
                  <MenuItem
                    label="Bring to my checkout"
                    hint="Commit the work and switch your workspace to this branch"
                    onClick={() => {
                      close();
                      void bringToCheckout(worktree, workspaceRoot);
                    }}
                  />
                </>
              )}
            </>
          )}
        </MenuButton>
      </span>
      {pullRequestMessage !== null && (
        <PullRequestDialog
          root={folder}
          message={pullRequestMessage}
          onClose={() => setPullRequestMessage(null)}
          onCreated={setNote}
        />
      )}
    </span>
  );
}
