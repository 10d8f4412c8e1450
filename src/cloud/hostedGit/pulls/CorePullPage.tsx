/*
 * Shows one pull request with its actions, agent panel, diff and conversation. It draws the listed
 * record at once and replaces it when the query for the current one answers. That record's source
 * commit then selects the diff, while comments load on their own. Merging, closing and reopening
 * all run through the act of the first query; if one fails, or the agent finishes, all three
 * queries are read again.
 */
import { LinkedText } from "../../../app/controls/LinkedText.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { BackButton } from "../../../app/suite/BackButton.tsx";
import { NoteForm } from "../../../app/suite/NoteForm.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteHeader } from "../../../app/suite/SuiteHeader.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { CorePullComment, CorePullRequest } from "../../../lib/hostedGit/records.ts";
import {
  addCorePullComment,
  getCorePull,
  getCorePullDiff,
  listCorePullComments,
} from "../../../services/hostedGit/client.ts";
import { coreTimeAgo } from "../coreTimeAgo.ts";
import { CoreDiffView } from "./CoreDiffView.tsx";
import { CorePullActions } from "./CorePullActions.tsx";
import { CorePullAgentPanel } from "./CorePullAgentPanel.tsx";
import { PullStateIcon } from "./PullStateIcon.tsx";

interface CorePullPageProps {
  repositoryId: string;
  /** The pull request as it stood in the list; its branches may have moved since. */
  listed: CorePullRequest;
  onBack(): void;
  /**
   * Called after a merge, close or reopen has succeeded, not after a comment.
   */
  onChanged(): void;
}

export function CorePullPage({ repositoryId, listed, onBack, onChanged }: CorePullPageProps) {
  const { number } = listed;
  // Shared by the three queries. Pull request numbers are combined with the repository id because
  // another repository may use the same number.
  const key = [repositoryId, number];
  // Until the first answer, and if it fails, pull is the listed record, so the code below never
  // has to deal with a missing one. The rest of the query (error, busy, act, reload) stays
  // together in current.
  const { data: pull = listed, ...current } = useCloudQuery(["core-pull", ...key], () =>
    getCorePull(repositoryId, number),
  );
  const { title, body, state, source_branch, target_branch, changed_files, source_commit } = pull;
  // The source commit in the key makes a push fetch a new diff, so no timed refresh is needed. An
  // earlier diff may still be on the screen meanwhile, which is why CorePullActions gets the
  // commit recorded in the diff and falls back to the one in pull.
  const diff = useCloudQuery(
    ["core-diff", ...key, source_commit],
    () => getCorePullDiff(repositoryId, number),
    { refreshEvery: false, keepsAnswer: true },
  );
  const talk = useCloudQuery(["core-comments", ...key], () => listCorePullComments(repositoryId, number));
  // Hides whether the comments have loaded. The "No comments yet." hint therefore tests talk.data
  // itself, or it would also show during loading.
  const comments = talk.data ?? [];
  // The queries are started together and not awaited; each reports its own error in its section.
  const readAgain = () => {
    for (const query of [current, diff, talk]) void query.reload();
  };
  return (
    <>
      <BackButton to="All pull requests" onClick={onBack} />
      <SuiteHeader
        title={
          <>
            {title} <span className="core-number">#{number}</span>
          </>
        }
      />
      <p className="core-chips">
        <span>
          <PullStateIcon state={state} size={12} />
          {state}
        </span>
        <span>
          <Icon name="git-branch" size={12} />
          {source_branch} → {target_branch}
        </span>
        <span>
          +{pull.additions} −{pull.deletions} in {changed_files} file{changed_files === 1 ? "" : "s"}
        </span>
        <span>opened {coreTimeAgo(pull.created_at)}</span>
      </p>
      {body && (
        <p className="suite-text selectable">
          <LinkedText own text={body} />
        </p>
      )}
      <SuiteError text={current.error} />
      <CorePullActions
        pull={pull}
        shownCommit={diff.data?.source_commit ?? source_commit}
        busy={current.busy}
        onChange={async (change) => {
          // act gives a truthy result only if the change went through. The ids are filled in here,
          // so the buttons can pass the client functions as they are.
          if (await current.act(() => change(repositoryId, number))) onChanged();
          // Somebody else was quicker.
          else readAgain();
        }}
      />
      <CorePullAgentPanel repositoryId={repositoryId} pull={pull} onWorkDone={readAgain} />
      <section className="core-section" aria-label="Changes">
        <h3>Changes</h3>
        <SuiteError text={diff.error} />
        {diff.data && <CoreDiffView diff={diff.data} />}
        {!diff.data && !diff.error && <p className="suite-hint">Loading diff…</p>}
      </section>
      <section className="core-section" aria-label="Conversation">
        <h3>Conversation{comments.length > 0 && ` (${comments.length})`}</h3>
        {talk.data?.length === 0 && <p className="suite-hint">No comments yet.</p>}
        {comments.map((comment) => (
          <Comment key={comment.id} comment={comment} />
        ))}
        <SuiteError text={talk.error} />
        <NoteForm
          label="Leave a comment"
          about={`pull request ${repositoryId} ${number}`}
          action="Comment"
          onSend={(text) => talk.act(() => addCorePullComment(repositoryId, number, text))}
        />
      </section>
    </>
  );
}

/**
 * An author of a kind other than "agent" is labelled as a reviewer. A comment on a line shows as
 * path:line, one on a whole file as the path alone, and one without a path shows neither.
 */
function Comment({ comment }: { comment: CorePullComment }) {
  const { body, path, line, created_at, author_kind } = comment;
  const isAgent = author_kind === "agent";
  return (
    <article className={`core-comment ${isAgent ? "is-agent" : ""}`}>
      <p className="core-chips">
        <span>
          <Icon name={isAgent ? "sparkles" : "user"} size={12} />
          {isAgent ? "Agent" : "Reviewer"}
        </span>
        <span>{coreTimeAgo(created_at)}</span>
        {path && <code>{line ? `${path}:${line}` : path}</code>}
      </p>
      <p className="suite-text selectable">
        <LinkedText own text={body} />
      </p>
    </article>
  );
}
