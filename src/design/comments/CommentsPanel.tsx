/*
 * Shows the comment threads of one board or flow and lets people add, answer, resolve and delete
 * them. The list comes from one cloud query keyed by kind and id, and changes go through its
 * `act`. The parent owns the pin and the refresh number, passes them in, and gets the loaded list
 * back through `onLoaded`. The panel itself keeps just whether resolved threads are shown.
 */
import { useEffect, useRef, useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { useLatest } from "../../app/popup/dismiss.ts";
import { CommentThread, threadsOf } from "../../app/suite/CommentThread.tsx";
import { NoteForm } from "../../app/suite/NoteForm.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { ItemComment } from "../../lib/comments.ts";
import {
  type CommentedKind,
  type CommentPin,
  deleteComment,
  listComments,
  postComment,
  resolveComment,
} from "./client.ts";
import "./comments.css";

export interface CommentsPanelProps {
  kind: CommentedKind;
  id: string;
  /** What the next new thread is about; null: the whole. */
  pin: CommentPin | null;
  /**
   * Called by the clear button and after a new thread is posted; answers leave the pin alone.
   */
  onClearPin(): void;
  /** Another number when others have changed the comments. */
  refresh: number;
  /** Of a layer or node; undefined when it is gone. */
  labelFor(anchor: string): string | undefined;
  /** The user wants to see what a thread is about. */
  onFocus?(comment: ItemComment): void;
  /**
   * Gets the whole list, answers and resolved ones included, whenever the query has new data.
   */
  onLoaded?(comments: readonly ItemComment[]): void;
}

const MAX_BODY = 4000;

/** What people say about a board or flow, beside it. */
export function CommentsPanel(props: CommentsPanelProps) {
  const { kind, id, pin, onClearPin, refresh, labelFor, onFocus } = props;
  const { data, error, reload, act } = useCloudQuery(["design-comments", kind, id], () =>
    listComments(kind, id),
  );
  const [showsResolved, setShowsResolved] = useState(false);
  // The effects below read the callbacks through this ref, so a parent that passes a new function
  // on each render doesn't set off another reload or report.
  const latest = useLatest({ reload, onLoaded: props.onLoaded });
  // 0 means that no change was reported yet, and the query's own load is enough.
  useEffect(() => {
    if (refresh > 0) void latest.current.reload();
  }, [refresh, latest]);
  useEffect(() => {
    if (data) latest.current.onLoaded?.(data);
  }, [data, latest]);

  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (!pin) return;
    // The press that gave the comment its place gives the focus to the canvas only after this.
    const frame = requestAnimationFrame(() => field.current?.focus());
    // A pin that changes, or a panel that closes, before the frame comes must not take the focus
    // any more.
    return () => cancelAnimationFrame(frame);
  }, [pin]);

  const threads = threadsOf(data ?? []);
  // The first comment alone decides whether a thread is resolved.
  const resolved = threads.filter(({ first }) => first.resolved).length;
  const shown = threads.filter(({ first }) => showsResolved || !first.resolved);
  // An anchor whose layer or node is gone has no label and falls through to the test on `x`. That
  // test is against null, so a spot at x = 0 still counts as a spot.
  const placeOf = ({ anchor, x }: ItemComment) =>
    (anchor && labelFor(anchor)) || (x === null ? "General" : "A spot on the board");

  const post = async (body: string) => {
    // The label is for display and isn't sent. A pin { label: "Title", anchor: "n1" } posts the
    // body with anchor "n1"; without a pin the body goes alone and is about the whole.
    const { label: _, ...place } = pin ?? { label: "" };
    const isPosted = await act(() => postComment(kind, id, { body, ...place }));
    // After a failed post the pin stays, so a second try still lands in the same place.
    if (isPosted) onClearPin();
    return isPosted;
  };
  return (
    <aside className="design-comments" aria-label="Comments">
      <header>
        <h3>Comments</h3>
        {resolved > 0 && (
          <Button
            variant="quiet"
            aria-pressed={showsResolved}
            onClick={() => setShowsResolved(!showsResolved)}
          >
            {showsResolved ? "Hide resolved" : `Resolved (${resolved})`}
          </Button>
        )}
      </header>
      <p className="suite-hint">
        {pin ? (
          <>
            On {pin.label}{" "}
            <Button variant="quiet" onClick={onClearPin}>
              clear
            </Button>
          </>
        ) : (
          `On the whole ${kind === "boards" ? "board" : "flow"} — or pick a spot first`
        )}
      </p>
      <NoteForm
        field={field}
        label="Add a comment"
        about={id}
        action="Comment"
        maxLength={MAX_BODY}
        onSend={post}
      />
      <SuiteError text={error} />
      {data && shown.length === 0 && <p className="suite-hint">No open comments.</p>}
      {shown.map((thread, index) => {
        // The number on the button is the position among the shown threads: with the first of
        // three resolved and hidden, the second reads 1.
        const { first } = thread;
        return (
          <CommentThread
            key={first.id}
            thread={thread}
            head={
              <button type="button" className="design-comment-place" onClick={() => onFocus?.(first)}>
                <span>{index + 1}</span>
                {placeOf(first)}
              </button>
            }
            onReply={(body) => act(() => postComment(kind, id, { body, parent_id: first.id }))}
            onResolve={(isResolved) => act(() => resolveComment(kind, id, first.id, isResolved))}
            onDelete={(comment, withAnswers) => act(() => deleteComment(kind, id, comment.id, withAnswers))}
          />
        );
      })}
    </aside>
  );
}
