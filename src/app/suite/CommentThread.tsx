/*
 * Sorts a flat list of comments into threads and draws one thread with its replies, a reply field
 * and the buttons to resolve or delete. The thread's data comes in through props and is never
 * changed here: each action goes to a callback, and its result shows once the caller passes a new
 * thread. Only the reply's text is held by `useSending`. A reply whose parent isn't a first
 * comment lands in no thread.
 */
import type { ReactNode } from "react";
import { personName } from "../../lib/format/person.ts";
import { formatDateTime } from "../../lib/format/time.ts";
import { Button } from "../controls/Button.tsx";
import { LinkedText } from "../controls/LinkedText.tsx";
import { TextField } from "../controls/TextField.tsx";
import { confirmAction } from "../notices/notices.ts";
import "./commentThread.css";
import "./suite.css";
import { useSending } from "./useSending.ts";

export interface Comment {
  id: string;
  /** Null for the first comment of a thread; replies are one level deep. */
  parent_id: string | null;
  body: string;
  author?: string | null;
  created_at?: string | null;
  /** Counts for the first comment. */
  resolved: boolean;
  /** The comment's words are gone; it only holds what others have answered. */
  is_deleted?: boolean;
}

export interface Thread<C extends Comment> {
  first: C;
  replies: C[];
}

/** In the order in which the cloud lists them. */
export const threadsOf = <C extends Comment>(comments: readonly C[]): Thread<C>[] =>
  comments
    .filter(({ parent_id }) => parent_id === null)
    .map((first) => ({ first, replies: comments.filter(({ parent_id }) => parent_id === first.id) }));

export interface CommentThreadProps<C extends Comment> {
  thread: Thread<C>;
  /** What it is about: the place, or the passage. */
  head?: ReactNode;
  /** Without these, the thread can only be read. Each answers whether it worked. */
  onReply?(text: string): Promise<boolean>;
  /**
   * Gets the state that is wanted, not the present one: `false` reopens a resolved thread.
   */
  onResolve?(resolved: boolean): Promise<boolean>;
  /**
   * `withAnswers` is true only for a comment that is already marked as deleted, where the whole
   * thread is meant to go.
   */
  onDelete?(comment: C, withAnswers: boolean): Promise<boolean>;
}

const MAX_REPLY = 4000;

/**
 * Generic, so that `onDelete` gets back the caller's own kind of comment with its further fields.
 */
export function CommentThread<C extends Comment>(props: CommentThreadProps<C>) {
  const { thread, head, onReply, onResolve, onDelete } = props;
  const { first, replies } = thread;
  // The first comment's id is part of the key, which tells this thread's reply from those of
  // others. Without `onReply`, the answer is `false`, as for a reply that failed.
  const reply = useSending(`reply to ${first.id}`, async (text) => (await onReply?.(text)) ?? false);
  const remove = async (comment: C) => {
    const title = "Delete this thread, with what others have answered?";
    // Deleting has two stages. An ordinary comment goes at once and without a question, with
    // `withAnswers` false. One that is already marked as deleted stands for its thread, so the
    // user has to confirm first.
    const { is_deleted: isThread = false } = comment;
    if (!isThread || (await confirmAction({ title, confirmLabel: "Delete thread", danger: true })))
      await onDelete?.(comment, isThread);
  };
  return (
    <article className={`suite-card comments ${first.resolved ? "is-resolved" : ""}`}>
      {head && <header>{head}</header>}
      {[first, ...replies].map((comment) => (
        <div key={comment.id} className="comment">
          <p className="comment-by">
            <strong>{personName({ name: comment.author })}</strong> {formatDateTime(comment.created_at)}
            {onDelete && (
              <Button variant="quiet" onClick={() => void remove(comment)}>
                {comment.is_deleted ? "Delete thread" : "Delete"}
              </Button>
            )}
          </p>
          <p className="comment-body selectable">
            <LinkedText own text={comment.body} />
          </p>
        </div>
      ))}
      {(onReply || onResolve) && (
        <form
          onSubmit={(event) => {
            // Otherwise the browser would send the form itself and load the page anew.
            event.preventDefault();
            reply.submit();
          }}
        >
          {onReply && (
            <TextField
              aria-label="Reply"
              placeholder="Reply"
              hint={reply.waiting}
              maxLength={MAX_REPLY}
              spellCheck
              value={reply.text}
              onChange={(event) => reply.write(event.target.value)}
            />
          )}
          {onResolve && (
            <Button onClick={() => void onResolve(!first.resolved)}>
              {first.resolved ? "Reopen" : "Resolve"}
            </Button>
          )}
        </form>
      )}
    </article>
  );
}
