/*
 * Renders the row of buttons that act on one pull request, from checkout and labels to merge and
 * close. Commands run through the caller's `work`, which takes the outcome and whose `busy`
 * disables their buttons meanwhile. `act` runs a command at once, `finish` asks first and also
 * refreshes the list, and `add` asks for names before it hands over to `act`. No result is kept
 * here: `act` and `finish` end with `onChanged`, and the new `detail` arrives through the props.
 */
import { askText } from "../../app/controls/askText.ts";
import { Button } from "../../app/controls/Button.tsx";
import { saveBeforeGit } from "../../app/documents/saveBeforeGit.ts";
import { Icon } from "../../app/icons/Icon.tsx";
import { MenuButton } from "../../app/menu/MenuButton.tsx";
import { MenuItem, MenuLine } from "../../app/menu/MenuRows.tsx";
import type { Work } from "../../app/work/useWork.ts";
import { splitLabels, splitLogins } from "../../services/git/nameLists.ts";
import {
  addPullRequestAssignees,
  addPullRequestLabels,
  addPullRequestReviewers,
  checkoutPullRequest,
  closePullRequest,
  disableAutoMerge,
  enableAutoMerge,
  type MergeMethod,
  markPullRequestReady,
  mergePullRequest,
  setPullRequestMilestone,
} from "../../services/git/pullRequestActions.ts";
import type { PullRequestDetail } from "../../services/git/pullRequests.ts";
import type { GitActionResult } from "../../services/git/run.ts";
import { openExternalUrl } from "../../services/openExternal.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { ask } from "../repository/ask.ts";

interface ActionsProps {
  detail: PullRequestDetail;
  /** Of the repository. */
  root: string;
  work: Work;
  onAiReview(): void;
  onChanged(): Promise<void>;
  /**
   * For changes that can take the pull request out of the list of open ones.
   */
  onListChanged(): void;
}

export function PullRequestActions(props: ActionsProps) {
  const { detail, root, work, onAiReview, onChanged, onListChanged } = props;
  const { number, isDraft, url } = detail;
  const isOpen = detail.state === "OPEN";
  // Reads the pull request again whatever `run` came to, as a command reported as failed may have
  // taken effect on GitHub all the same.
  const act = async (action: () => Promise<GitActionResult>, done: string) => {
    await work.run(action, done);
    await onChanged();
  };
  // For commands that need a yes first; a no returns before anything runs or is refreshed. `done`
  // can be a function of the command's output, which `merge` uses.
  const finish = async (
    question: string,
    label: string,
    action: () => Promise<GitActionResult>,
    done: string | ((output: string) => string),
  ) => {
    if (!(await ask(question, label, false))) return;
    await work.run(action, done);
    // Returns nothing to wait for, so the list refreshes alongside the detail.
    onListChanged();
    await onChanged();
  };
  // Gives back a click handler instead of merging, so `merge("squash")` can be called during
  // render. Output that is empty is replaced by “Merged.”.
  const merge = (method: MergeMethod) => () =>
    finish(
      `Merge PR #${number} (${method})?`,
      "Merge",
      () => mergePullRequest(detail, method, root),
      (output) => output || "Merged.",
    );
  // Reviewers, labels and assignees differ only in the wording, in how the typed text is split and
  // in the command that takes the names.
  const add = async (
    question: string,
    split: (text: string) => string[],
    action: (number: number, names: string[], root: string) => Promise<GitActionResult>,
    done: string,
  ) => {
    // A null answer is split like empty text, and nothing is sent when the split yields no names.
    const names = split((await askText(question)) ?? "");
    if (names.length > 0) await act(() => action(number, names, root), done);
  };
  const setMilestone = async () => {
    const title = await askText("Set milestone (title):");
    // Unlike in `add`, an empty title is sent on; only null stops here.
    if (title !== null) await act(() => setPullRequestMilestone(number, title, root), "Milestone updated.");
  };
  const checkOut = async () => {
    // Saving is part of the action given to `work.run`, so it falls under the same `busy` as the
    // checkout. A refused save becomes an ordinary failed result with its own text, and
    // `checkoutPullRequest` isn't called.
    const checkOutSaved = async () =>
      (await saveBeforeGit(root))
        ? checkoutPullRequest(number, root)
        : { ok: false, output: "Nothing was checked out, as your open files aren’t saved." };
    await work.run(checkOutSaved, `Checked out PR #${number}.`);
    // Runs after a failure too, since saving may have changed files even when nothing was checked
    // out.
    notifyWorkspaceChanged();
  };
  // `enabled` adds a button's own condition to the shared `busy`; either one can disable it.
  const button = (label: string, tip: string | undefined, onClick: () => unknown, enabled = true) => (
    <Button disabled={work.busy || !enabled} data-tip={tip} onClick={onClick}>
      {label}
    </Button>
  );
  return (
    <div className="prs-actions">
      <Button
        icon="cloud-download"
        disabled={work.busy}
        data-tip="Check out this PR's branch locally"
        onClick={checkOut}
      >
        Checkout
      </Button>
      <Button
        icon="sparkles"
        disabled={work.busy}
        data-tip="Draft an AI code review of this PR"
        onClick={onAiReview}
      >
        AI Review
      </Button>
      {button("Reviewers", "Add reviewers", () =>
        add(
          "Add reviewers (comma-separated logins):",
          splitLogins,
          addPullRequestReviewers,
          "Reviewers updated.",
        ),
      )}
      {button("Labels", "Add labels", () =>
        add("Add labels (comma-separated):", splitLabels, addPullRequestLabels, "Labels updated."),
      )}
      {button("Assignees", "Set assignees", () =>
        add(
          "Set assignees (comma-separated logins):",
          splitLogins,
          addPullRequestAssignees,
          "Assignees updated.",
        ),
      )}
      {button("Milestone", "Set milestone", setMilestone)}
      {isDraft &&
        button("Mark ready", undefined, () =>
          act(() => markPullRequestReady(number, root), "Marked ready for review."),
        )}
      {button("Squash & merge", undefined, merge("squash"), isOpen)}
      {button("Merge", undefined, merge("merge"), isOpen)}
      <AutoMergeMenu disabled={work.busy || !isOpen} number={number} root={root} act={act} />
      {button(
        "Close",
        undefined,
        () =>
          finish(
            `Close PR #${number} without merging?`,
            "Close Pull Request",
            () => closePullRequest(number, root),
            "Closed.",
          ),
        isOpen,
      )}
      {url && (
        <Button variant="quiet" icon="external-link" onClick={() => void openExternalUrl(url)}>
          Open on GitHub
        </Button>
      )}
    </div>
  );
}

interface AutoMergeMenuProps {
  disabled: boolean;
  number: number;
  root: string;
  /**
   * The parent's `act`, so note and reload work as for the buttons beside the menu.
   */
  act(action: () => Promise<GitActionResult>, done: string): Promise<void>;
}

/**
 * In menu order. Rebase is offered only here, as the direct buttons cover squash and merge.
 */
const METHODS: readonly MergeMethod[] = ["squash", "merge", "rebase"];

function AutoMergeMenu({ disabled, number, root, act }: AutoMergeMenuProps) {
  return (
    <MenuButton
      label="Auto-merge"
      button={(props) => (
        <Button {...props} disabled={disabled} data-tip="Auto-merge once required checks pass">
          Auto-merge <Icon name="chevron-down" size={13} />
        </Button>
      )}
    >
      {(close) => {
        // Called at render, it builds the handler for one menu item. The click closes the menu
        // first and doesn't wait for the action, so the menu isn't left open while GitHub answers.
        const choose = (action: () => Promise<GitActionResult>, done: string) => () => {
          close();
          void act(action, done);
        };
        return (
          <>
            {METHODS.map((method) => (
              <MenuItem
                key={method}
                label={`Enable (${method})`}
                onClick={choose(
                  () => enableAutoMerge(number, method, root),
                  `Auto-merge enabled (${method}). PR will merge once checks pass.`,
                )}
              />
            ))}
            <MenuLine />
            <MenuItem
              label="Disable auto-merge"
              onClick={choose(() => disableAutoMerge(number, root), "Auto-merge disabled.")}
            />
          </>
        );
      }}
    </MenuButton>
  );
}
