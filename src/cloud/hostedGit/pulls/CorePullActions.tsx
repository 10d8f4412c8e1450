/*
 * Offers the actions that fit the state of a pull request: merge or close while it is open, reopen
 * once it is closed, and the merge commit after merging. Every action is handed to onChange as a
 * function of repository id and number, so the parent runs the request and handles its outcome.
 * This component keeps only the choice to delete the source branch.
 */
import type { ReactNode } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { CheckField } from "../../../app/controls/CheckField.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { useDraft } from "../../../app/useDraft.ts";
import type { CorePullRequest } from "../../../lib/hostedGit/records.ts";
import { closeCorePull, mergeCorePull, reopenCorePull } from "../../../services/hostedGit/client.ts";

interface CorePullActionsProps {
  pull: CorePullRequest;
  /** The commit whose changes are on the screen. */
  shownCommit: string | null;
  /**
   * Disables the buttons while a change is under way.
   */
  busy: boolean;
  /**
   * Gets the request to run, not its result; the caller fills in the repository id and the number.
   */
  onChange(change: (repositoryId: string, number: number) => Promise<unknown>): Promise<void>;
}

/** What may become of the pull request, and what is in the way. */
export function CorePullActions({ pull, shownCommit, busy, onChange }: CorePullActionsProps) {
  // mergeable has three answers: true enables the merge button, false means a conflict, and null
  // means that it isn't known. The last two each show a warning and leave the button disabled.
  const { state, mergeable, source_branch, target_branch, merge_commit } = pull;
  const [deletesSource, setDeletesSource] = useDraft(`deletes the branch of ${pull.id}`, true);
  // Wraps mergeCorePull to the same two arguments as closeCorePull and reopenCorePull. The request
  // names the commit on the screen, which may be older than the tip of the branch.
  const merge = (id: string, number: number) =>
    mergeCorePull(id, number, { delete_source: deletesSource, source_commit: shownCommit });
  return (
    <div className="core-actions">
      {state === "open" && mergeable === false && (
        <Warning>
          These branches conflict. Merge {target_branch} into {source_branch} locally, resolve the conflict,
          and push again.
        </Warning>
      )}
      {state === "open" && mergeable === null && (
        <Warning>
          Whether this merges cleanly cannot be determined — the source branch may have been deleted.
        </Warning>
      )}
      {state === "open" && (
        <div className="suite-bar">
          <Button
            variant="primary"
            icon="git-merge"
            disabled={busy || mergeable !== true}
            onClick={() => void onChange(merge)}
          >
            Merge pull request
          </Button>
          <Button disabled={busy} onClick={() => void onChange(closeCorePull)}>
            Close
          </Button>
          <CheckField checked={deletesSource} onChange={setDeletesSource}>
            Delete {source_branch} after merging
          </CheckField>
        </div>
      )}
      {state === "closed" && (
        <Button disabled={busy} onClick={() => void onChange(reopenCorePull)}>
          Reopen
        </Button>
      )}
      {state === "merged" && merge_commit && (
        <p className="core-chips">
          <span>
            <Icon name="git-commit" size={12} />
            merged as <code className="selectable">{merge_commit.slice(0, 7)}</code>
          </span>
        </p>
      )}
    </div>
  );
}

const Warning = ({ children }: { children: ReactNode }) => (
  <p className="core-warning" role="status">
    <Icon name="triangle-alert" size={14} />
    <span>{children}</span>
  </p>
);
