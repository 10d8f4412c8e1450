/*
 * Renders the commit form of one repository: the message box, the option checkboxes and the
 * buttons that start a commit. Message, ticks and busy state live in the repository's shared
 * state, so the parts agree without passing values to each other. A click runs a flow from
 * commitFlows.ts, which reads the draft from that same state. Only the open dialogs are kept
 * locally, in CommitButtons.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuButton } from "../../app/menu/MenuButton.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import { COMMIT_ACTIONS } from "../../conversation/commit/commitActionList.ts";
import { PullRequestDialog } from "../../conversation/commit/PullRequestDialog.tsx";
import type { CommitAction } from "../../services/settings/appSettings.ts";
import { RepositoryPullRequests } from "../pullRequests/RepositoryPullRequests.tsx";
import { type RepositoryProps, useRepositoryState } from "../repository/useRepository.ts";
import { CommitMessageBox } from "./CommitMessageBox.tsx";
import {
  commitBeforePullRequest,
  commitHere,
  commitOnNewBranch,
  commitWithDraftOptions,
  setAmend,
} from "./commitFlows.ts";
import "./commit.css";

/** While "Amend" is ticked its own button stands alone: the others would make a new commit. */
export function CommitArea({ repository }: RepositoryProps) {
  const { busy, draft } = useRepositoryState(repository);
  return (
    <div className="commit">
      <CommitMessageBox
        root={repository.root}
        value={draft.message}
        disabled={busy}
        onChange={(message) => repository.setDraft({ message })}
      />
      <CommitOptions repository={repository} />
      {!draft.amend && <CommitButtons repository={repository} />}
    </div>
  );
}

/**
 * The checkboxes write to the draft at once. Amending goes through setAmend instead of a plain
 * setDraft, because the sha of the last commit has to be remembered with the tick.
 */
function CommitOptions({ repository }: RepositoryProps) {
  const { busy, draft } = useRepositoryState(repository);
  const { message, amend, signoff } = draft;
  const box = (label: string, checked: boolean, set: (checked: boolean) => void) => (
    <label>
      <input type="checkbox" checked={checked} onChange={(event) => set(event.target.checked)} />
      {label}
    </label>
  );
  // The extra button appears as soon as one option is ticked. Amending works with an empty
  // message, while signing off alone needs one. With both ticked, the amend label and rule win.
  return (
    <div className="commit-options">
      {box("Amend", amend, (checked) => void setAmend(repository, checked))}
      {box("Sign off", signoff, (checked) => repository.setDraft({ signoff: checked }))}
      {(amend || signoff) && (
        <Button
          disabled={busy || (!amend && !message.trim())}
          data-tip={amend ? "Amend last commit" : "Commit with sign-off"}
          onClick={() => void commitWithDraftOptions(repository)}
        >
          {amend ? "Amend" : "Commit (signed)"}
        </Button>
      )}
    </div>
  );
}

/**
 * Offers the main button, the menu of other actions, and the dialogs both can lead to. CommitArea
 * unmounts it while "Amend" is ticked, which also discards a dialog that is open here.
 */
function CommitButtons({ repository }: RepositoryProps) {
  const { busy, draft, status } = useRepositoryState(repository);
  const [showsPullRequests, setShowsPullRequests] = useState(false);
  // Null means no dialog. commitBeforePullRequest gives null when it fails, so the dialog opens
  // only after success.
  const [pullRequestMessage, setPullRequestMessage] = useState<string | null>(null);
  const hasMessage = Boolean(draft.message.trim());
  const hasChanges = Boolean(status?.changes.length);
  const commitAndPush = () => commitHere(repository, true);
  // There is nothing yet that a branch or a pull request could begin at.
  const isFirst = status?.isUnborn;
  // In a repository without commits, the branch and pull request actions fall back to commit and
  // push on the current branch. The main button changes its label to match.
  const flows: Record<CommitAction, () => unknown> = {
    "branch-commit-push": isFirst ? commitAndPush : () => commitOnNewBranch(repository),
    "commit-push": commitAndPush,
    commit: () => commitHere(repository),
    "commit-push-pr": isFirst
      ? commitAndPush
      : async () => setPullRequestMessage(await commitBeforePullRequest(repository)),
  };
  // Overrides the listed hint for this one action. `||` also covers an empty branch name, which
  // `??` would let through.
  const hints: Partial<Record<CommitAction, string>> = {
    "commit-push": `Commit on ${status?.branch || "current branch"} · push`,
  };
  // The main button needs a message and changes. In the menu only "commit" needs changes, because
  // commits made earlier may still be waiting: commitBeforePullRequest, for one, handles an empty
  // list of changes. "Pull Requests…" needs neither.
  return (
    <div className="commit-buttons">
      <Button
        variant="primary"
        disabled={busy || !hasMessage || !hasChanges}
        onClick={flows["branch-commit-push"]}
      >
        {isFirst ? "Commit & Push" : "Create Branch & Commit"}
      </Button>
      <MenuButton
        label="Commit actions"
        placement={{ align: "end" }}
        button={(props) => (
          <Button
            {...props}
            variant="primary"
            disabled={busy}
            data-tip="More commit actions"
            aria-label="More commit actions"
          >
            <Icon name="chevron-down" size={14} />
          </Button>
        )}
      >
        {(close) => (
          <>
            {COMMIT_ACTIONS.map(({ id, label, hint }) => (
              <MenuItem
                key={id}
                label={label}
                hint={hints[id] ?? hint}
                disabled={!hasMessage || (id === "commit" && !hasChanges)}
                onClick={() => {
                  // The menu closes before the flow starts, since a flow may go on to ask for a
                  // branch name or open a dialog.
                  close();
                  flows[id]();
                }}
              />
            ))}
            <MenuLine />
            <MenuItem
              label="Pull Requests…"
              hint="Browse & review PRs"
              onClick={() => {
                close();
                setShowsPullRequests(true);
              }}
            />
          </>
        )}
      </MenuButton>
      {showsPullRequests && (
        <RepositoryPullRequests repository={repository} onClose={() => setShowsPullRequests(false)} />
      )}
      {pullRequestMessage !== null && (
        <PullRequestDialog
          root={repository.root}
          message={pullRequestMessage}
          onClose={() => setPullRequestMessage(null)}
          onCreated={async (text) => {
            // allSettled waits for both refreshes and does not reject, so the note about the
            // created pull request appears even if one of them fails.
            await Promise.allSettled([repository.refresh(), repository.refreshPullRequest()]);
            repository.setNote({ kind: "info", text });
          }}
        />
      )}
    </div>
  );
}
