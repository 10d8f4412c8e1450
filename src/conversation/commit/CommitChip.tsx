/*
 * Offers to commit a session's work and tells how that went. The preferred action is on the button
 * and all of them are in a menu; both lead to `commit`, which reads the repository afresh, settles
 * what stands in the way, and then concludes a merge, commits the agent's own edits or finishes
 * what is committed already. Each step passes through `run`, which turns its outcome into the one
 * note shown. If the folder is on another computer, a note with a way to connect takes the place
 * of all this.
 */
import { useMemo, useState } from "react";
import { sessionDisplayTitle } from "../../agents/session/record.ts";
import type { AgentSession } from "../../agents/types.ts";
import { changesByFile } from "../../agents/undo/agentEdits.ts";
import { commitOwnWork } from "../../agents/undo/commitOwnWork.ts";
import { Button } from "../../app/controls/Button.tsx";
import { saveBeforeGit } from "../../app/documents/saveBeforeGit.ts";
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuButton } from "../../app/menu/MenuButton.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { useAction } from "../../app/useAction.ts";
import { useAwayHost } from "../../app/useHost.ts";
import { useStored } from "../../app/useStored.ts";
import { failureNote } from "../../app/work/failureNote.ts";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { messageOf } from "../../lib/messageOf.ts";
import { checkoutAgentBranch } from "../../services/git/agentBranch.ts";
import { inCommitTurn } from "../../services/git/commit.ts";
import {
  branchNameForTitle,
  type CommitActionResult,
  finishCommitted,
} from "../../services/git/commitActions.ts";
import { underWayText } from "../../services/git/waiting.ts";
import { type CommitAction, loadSettings, onSettingsChange } from "../../services/settings/appSettings.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { useKeptState } from "../state/keptState.tsx";
import { AwayNote } from "./AwayNote.tsx";
import { askAboutDoubts } from "./askAboutDoubts.ts";
import { COMMIT_ACTIONS } from "./commitActionList.ts";
import { concludeMerge } from "./concludeMerge.ts";
import { ensureIdentity } from "./ensureIdentity.ts";
import { offerRepository } from "./offerRepository.ts";
import { PullRequestDialog } from "./PullRequestDialog.tsx";
import { readNextCommit, useNextCommit } from "./useNextCommit.ts";
import { useOwnFiles } from "./useOwnFiles.ts";
import "./commitChip.css";

const readDefaultAction = () => loadSettings().defaultCommitAction;
const ERROR_LENGTH = 160;
const NAMED_FILES = 8;
const NOTHING = "There is nothing to commit.";

/**
 * Nine files give eight names and an ellipsis, which keeps the tip readable.
 */
const shortList = (files: readonly string[]) =>
  files.slice(0, NAMED_FILES).join(", ") + (files.length > NAMED_FILES ? " …" : "");

interface Note {
  text: string;
  /** How many edits of the agent it speaks of; left out: it holds whatever the agent does next. */
  edits?: number;
  /** `text` is what git said when it failed. */
  isFailure?: boolean;
  /** The user has to choose the files, in Source Control. */
  leadsToChanges?: boolean;
}

/**
 * Returned when the agent's edits can't be told from others; `commit` then stops rather than
 * commit somebody else's work.
 */
const UNKNOWN: Note = {
  text: "Which changes are this agent’s isn’t known. Choose what to commit in Source Control.",
  leadsToChanges: true,
};

/**
 * Output takes precedence over the note and makes it a failure. `rest` goes straight after either,
 * so it has to bring its own space.
 */
const noteOf = ({ note, output }: CommitActionResult, rest = ""): Note =>
  output ? { text: output + rest, isFailure: true } : { text: note + rest };

interface CommitChipProps {
  session: AgentSession;
  /** The files that the user sees beside it. */
  listed: readonly string[];
  /** Shows all changes, to choose from. */
  onOpenChanges?: (() => void) | undefined;
}

/** Commits what a session has changed, on the computer where it has. */
export function CommitChip(props: CommitChipProps) {
  // The session's worktree comes first, as the agent worked there if it has one. The buttons are a
  // component of their own so that their hooks don't run for a folder on another computer.
  const folder = props.session.worktree || props.session.workspaceRoot;
  const host = useAwayHost(folder);
  return host && folder ? <AwayNote host={host} folder={folder} /> : <CommitButtons {...props} />;
}

/** In the way that the user prefers; the menu has the other ways. */
function CommitButtons({ session, listed, onOpenChanges }: CommitChipProps) {
  const { worktree, workspaceRoot } = session;
  const folder = worktree || workspaceRoot;
  const title = sessionDisplayTitle(session);
  const defaultAction = useStored(onSettingsChange, readDefaultAction);
  const next = useNextCommit(folder, listed);
  // Without a remote only a plain commit makes sense, whatever the settings say; the same holds
  // until `next` is known.
  const wanted = next?.hasRemote ? defaultAction : "commit";
  const chosen = COMMIT_ACTIONS.find(({ id }) => id === wanted) ?? COMMIT_ACTIONS[0];
  const all = next?.files ?? [];
  // True if the session works in a worktree apart from the user's folder. Only there does a merge
  // under way count as the session's own to conclude.
  const isOwnFolder = Boolean(worktree && worktree !== workspaceRoot);
  const { events } = session;
  const edited = useMemo(() => changesByFile(events, folder ?? ""), [events, folder]);
  // Counts the agent's edits over all files. Notes remember this number to tell whether the agent
  // has gone on working since.
  const edits = edited.reduce((count, { changes }) => count + changes.length, 0);
  // Gives nothing while it isn't known which changes are the agent's. That is different from an
  // empty list, and `commit` relies on the difference.
  const own = useOwnFiles(folder, { events, edited }, next);
  // What it merges there is for its branch.
  const files = (isOwnFolder && next?.status.operation ? next.files : own) ?? [];
  const others = all.filter((file) => !listed.includes(file));
  // Compares without regard to order. If the files match those the user sees beside the button,
  // the count on it would say nothing new and is left out.
  const isListed = files.length === listed.length && files.every((file) => listed.includes(file));
  const { busy, run: attempt } = useAction();
  const [note, setNote] = useKeptState<Note>("commit-note", { text: "" });
  // A note written at 5 edits disappears when the agent makes a sixth. Notes without a number stay
  // until another replaces them.
  const isOutdated = note.edits !== undefined && note.edits !== edits;
  // A current note goes first. Otherwise a clean folder with nothing of the agent's left says that
  // there is nothing to commit.
  const told = (!isOutdated && note.text) || (next?.isClean && files.length === 0 && NOTHING);
  // Null means that the dialog is closed. An empty string opens it without a message, so it has to
  // be compared with null and not tested for truth.
  const [pullRequestMessage, setPullRequestMessage] = useState<string | null>(null);

  const run = (firstNote: string, work: () => Promise<string | Note>) =>
    attempt(async () => {
      setNote({ text: firstNote });
      // Keeps the end of a long message, at most 160 characters. An error becomes a plain note
      // here, so `work` may throw anywhere without leaving the first note standing.
      const end = await work().catch((error: unknown) => messageOf(error).slice(-ERROR_LENGTH));
      setNote(typeof end === "string" ? { text: end } : end);
    });
  const commit = (action: CommitAction) =>
    folder &&
    run("Writing commit message…", async () => {
      // Read again at the click, since the files may have changed after the last render. The order
      // of the checks below matters: without a repository there is no operation to ask about.
      const now = await readNextCommit(folder, listed);
      const { status } = now;
      if (!status.isRepo) return offerRepository(folder);
      const isMerging = isOwnFolder && status.operation !== null;
      // In the user's own folder a merge or similar operation is the user's to end, so the commit
      // is refused with a text saying what is under way.
      if (status.operation && !isMerging) return underWayText(status.operation);
      if (!own && !isMerging) return UNKNOWN;
      // For when there is nothing new to commit, but the chosen action may have more to do with
      // what is committed already. No message was written on this path, so a pull request starts
      // with an empty one.
      const finish = async (): Promise<Note> => {
        const branch = branchNameForTitle(title);
        const result = await inCommitTurn(folder, () => finishCommitted(action, folder, branch, session.id));
        if (!result) return { text: NOTHING, edits };
        notifyWorkspaceChanged();
        if (result.openPr) setPullRequestMessage("");
        return noteOf(result);
      };
      // An empty list of files here doesn't mean that there is no work if the session also changed
      // other folders; `commitOwnWork` then still has to run.
      const isElsewhere = session.extraRoots || now.isElsewhere;
      if (now.files.length === 0 && !isElsewhere && !isMerging) return finish();
      // An empty text clears the note: the user has stopped at the question of who commits, and
      // there is nothing to report. The same goes for `done` below.
      if (!(await ensureIdentity(folder))) return "";
      const user = { status, agreesTo: askAboutDoubts, onWritten: () => setNote({ text: "Working…" }) };
      const done = isMerging
        ? await concludeMerge(session, folder, action, now.files, user.onWritten)
        : await commitOwnWork(session, events, folder, action, user);
      if (!done) return "";
      const { result, message, rest } = done;
      // No result but a `rest` means that something was held back, and that has to be said. With
      // neither, there was simply nothing of the agent's to commit, and the action goes on with
      // earlier commits.
      if (!result) return rest ? { text: `Nothing was committed.${rest}`, edits } : finish();
      if (result.openPr) setPullRequestMessage(message);
      // A success holds until the agent's next edit. A failure gets no number and stays until it
      // is dismissed or replaced.
      return { ...noteOf(result, rest), ...(result.ok && { edits }) };
    });
  const bringToCheckout = (from: string, to: string) =>
    run("Moving the branch to your checkout…", async () => {
      // Switching the checkout replaces files on disk, so open documents there are saved first; if
      // that doesn't succeed, the branch isn't moved.
      if (!(await saveBeforeGit(to))) return "";
      const result = await checkoutAgentBranch(from, to, title);
      if (result.ok) notifyWorkspaceChanged();
      return result.note;
    });

  return (
    <div className="commit-chip">
      {told && note.isFailure ? (
        <NoteLine note={failureNote(told)} onDismiss={() => setNote({ text: "" })} />
      ) : (
        told && (
          <span className="commit-chip-note" role="status">
            {told}
            {note.leadsToChanges && onOpenChanges && (
              <Button variant="quiet" onClick={onOpenChanges}>
                Source Control
              </Button>
            )}
          </span>
        )
      )}
      <span className="commit-chip-buttons">
        <button
          type="button"
          disabled={busy || !next}
          data-tip={
            !folder
              ? "This session has no repository folder to commit in"
              : others.length > 0
                ? `${chosen?.hint}\nLeaves what isn’t surely the agent’s: ${shortList(others)}`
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
          onCreated={(text) => setNote({ text })}
        />
      )}
    </div>
  );
}
