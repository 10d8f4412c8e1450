/*
 * Shows the log as a list beside the selected commit, with that commit's text and the actions that
 * can be run on it. A click in the list sets the selection; the pane for it then fetches its own
 * text. Actions go through repository.run, and the repository's shared state supplies the busy
 * flag that disables the buttons and the error shown above both panes.
 */
import { useEffect, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { Modal } from "../../app/controls/Modal.tsx";
import { NoteLine } from "../../app/work/NoteLine.tsx";
import { cherryPick, resetTo, revertCommit } from "../../services/git/commit.ts";
import { showCommit } from "../../services/git/diff.ts";
import { type CommitLogEntry, getLog } from "../../services/git/log.ts";
import type { GitActionResult } from "../../services/git/run.ts";
import { ask, askBeforeLoss } from "../repository/ask.ts";
import { type RepositoryProps, useRepositoryList, useRepositoryState } from "../repository/useRepository.ts";
import { CommitList } from "./CommitList.tsx";
import { CommitText } from "./CommitText.tsx";
import "./history.css";

/**
 * Used for the read and for the list alike, so the list's closing line appears just when the read
 * came back full.
 */
const LIMIT = 300;
/**
 * Defined outside the component so that it stays the same function across renders; a hook that
 * compares it would otherwise see a new one each time.
 */
const readLog = (root: string) => getLog({ limit: LIMIT }, root);

interface CommitAction {
  label: string;
  tip: string;
  /**
   * Colours the button and sends the question through askBeforeLoss instead of ask.
   */
  danger?: boolean;
  /** See `saveBeforeGit`. */
  files?: readonly string[];
  /**
   * Receives the short sha, for display only. An action without a question, such as Cherry-pick,
   * starts at once.
   */
  question?(sha: string): string;
  /**
   * Receives the full sha, so what git acts on doesn't depend on an abbreviation.
   */
  run(sha: string, root: string): Promise<GitActionResult>;
}

const ACTIONS: CommitAction[] = [
  { label: "Cherry-pick", tip: "Cherry-pick this commit onto the current branch", run: cherryPick },
  { label: "Revert", tip: "Revert this commit (new inverse commit)", run: revertCommit },
  {
    label: "Reset (soft)",
    tip: "Reset HEAD to this commit, keeping all changes",
    question: (sha) => `Soft reset HEAD to ${sha}? Changes are kept & staged.`,
    run: (sha, root) => resetTo("soft", sha, root),
    files: [],
  },
  {
    label: "Reset (mixed)",
    tip: "Reset HEAD to this commit, unstaging changes",
    question: (sha) => `Mixed reset HEAD to ${sha}? Changes are kept but unstaged.`,
    run: (sha, root) => resetTo("mixed", sha, root),
    files: [],
  },
  {
    label: "Reset (hard)",
    tip: "Reset HEAD to this commit, discarding all changes",
    danger: true,
    question: (sha) => `HARD reset HEAD to ${sha}? ALL changes after it are PERMANENTLY lost.`,
    // A hard reset rewrites files in the working tree, so it names the whole folder as "."; soft
    // and mixed resets leave those files alone and name none.
    run: (sha, root) => resetTo("hard", sha, root),
    files: ["."],
  },
];

/** The newest commits of all branches, with what each of them did. */
export function CommitGraphDialog({ repository, onClose }: RepositoryProps & { onClose(): void }) {
  const { revision, note } = useRepositoryState(repository);
  const commits = useRepositoryList(repository, revision, readLog);
  // Holds the entry itself rather than its place in the list, so the pane keeps its commit when
  // the list is read anew.
  const [selected, setSelected] = useState<CommitLogEntry | null>(null);
  return (
    <Modal title="Commit Graph" width={1100} className="history-dialog" onClose={onClose}>
      {note?.kind === "error" && <NoteLine note={note} onDismiss={() => repository.setNote(null)} />}
      <div className="history">
        {commits.length > 0 ? (
          <CommitList commits={commits} selected={selected?.sha} limit={LIMIT} onSelect={setSelected} />
        ) : (
          <EmptyState title="No history." />
        )}
        {selected ? (
          <SelectedCommit key={selected.sha} repository={repository} commit={selected} />
        ) : (
          <EmptyState icon="git-commit" title="Select a commit to view its diff." />
        )}
      </div>
    </Modal>
  );
}

/**
 * The parent uses the sha as key, so another selection mounts a new instance. It starts with empty
 * text instead of showing the previous commit's diff until the new one arrives.
 */
function SelectedCommit({ repository, commit }: RepositoryProps & { commit: CommitLogEntry }) {
  const { busy } = useRepositoryState(repository);
  const [text, setText] = useState("");
  const { sha, shortSha } = commit;
  const { root } = repository;
  useEffect(() => {
    // Set by the cleanup, so an answer that comes after the pane has gone is dropped. A failed
    // read leaves the text as it was.
    let left = false;
    showCommit(sha, root).then(
      (shown) => !left && setText(shown),
      () => {},
    );
    return () => {
      left = true;
    };
  }, [sha, root]);
  const start = async ({ label, question, danger, run, files }: CommitAction) => {
    if (question) {
      const text = question(shortSha);
      // Either way the answer is awaited below, and a refusal ends the action before anything has
      // been run.
      const isAgreed = danger ? askBeforeLoss(text, label, root, "changed") : ask(text, label, false);
      if (!(await isAgreed)) return;
    }
    await repository.run(() => run(sha, root), { files });
  };
  return (
    <div className="history-commit">
      <header>
        <code className="selectable">{shortSha}</code>
        {ACTIONS.map((action) => (
          <Button
            key={action.label}
            variant={action.danger ? "danger" : "secondary"}
            disabled={busy}
            data-tip={action.tip}
            onClick={() => void start(action)}
          >
            {action.label}
          </Button>
        ))}
      </header>
      <CommitText text={text} />
    </div>
  );
}
