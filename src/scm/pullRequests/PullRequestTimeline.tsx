/*
 * Shows the pull request's description, then its reviews and comments merged into one list by
 * time, then a field for a new comment. The list is built from the props at each render, so a
 * comment sent from here appears once the parent passes it in. The text being written is a draft
 * named by the pull request's URL.
 */
import { Button } from "../../app/controls/Button.tsx";
import { TextArea } from "../../app/controls/TextField.tsx";
import { useDraft } from "../../app/useDraft.ts";
import type { IssueComment } from "../../services/git/issues.ts";
import type { PullRequestDetail } from "../../services/git/pullRequests.ts";
import type { PullRequestReview } from "../../services/git/reviews.ts";
import { CommentText } from "./CommentText.tsx";
import { inWords } from "./reviews.ts";

interface TimelineProps {
  /** Whose description stands first. */
  detail: PullRequestDetail;
  reviews: readonly PullRequestReview[];
  comments: readonly IssueComment[];
  busy: boolean;
  /** Answers whether the comment is on GitHub now. */
  onComment(text: string): Promise<boolean>;
}

/** What was said about the whole pull request, oldest first. */
export function PullRequestTimeline({ detail, reviews, comments, busy, onComment }: TimelineProps) {
  const [text, setText] = useDraft(`comment on ${detail.url}`, "");
  // Both kinds get a common `time`, and a `key` that starts with the kind, as a review and a
  // comment could have the same id. The empty `state` of a comment means no chip. Times are
  // compared with `<`, so both sources must give them in one form that sorts by time, such as ISO
  // 8601 in UTC. At equal times reviews stay before comments, as the sort is stable.
  const items = [
    ...reviews.map((review) => ({ ...review, key: `review ${review.id}`, time: review.submittedAt })),
    ...comments.map((comment) => ({
      ...comment,
      state: "",
      key: `comment ${comment.id}`,
      time: comment.createdAt,
    })),
  ].sort((a, b) => (a.time < b.time ? -1 : a.time > b.time ? 1 : 0));
  return (
    <div className="prs-timeline">
      {detail.body.trim() && (
        <section aria-label="Description">
          <header>
            <strong>{detail.author}</strong>
          </header>
          <CommentText text={detail.body} />
        </section>
      )}
      {items.length === 0 && <p>No conversation yet.</p>}
      {items.map(({ key, author, state, body }) => (
        <section key={key}>
          <header>
            <strong>{author}</strong>
            {state && <span className={`prs-chip is-${state.toLowerCase()}`}>{inWords(state)}</span>}
          </header>
          {body && <CommentText text={body} />}
        </section>
      ))}
      <div className="pr-composer">
        <TextArea
          rows={2}
          aria-label="Comment"
          placeholder="Add a comment to the conversation…"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
        <Button
          disabled={busy || !text.trim()}
          onClick={async () => {
            // A comment that wasn't taken stays in the field to be sent again.
            if (await onComment(text)) setText("");
          }}
        >
          Comment
        </Button>
      </div>
    </div>
  );
}
