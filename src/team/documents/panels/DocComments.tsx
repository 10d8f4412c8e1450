/*
 * Lists a document's comments as threads and lets the user reply, resolve or delete as far as the
 * rights allow. The comments come from the parent, and nothing is changed in place: each change
 * goes through `act`, which loads them anew.
 */
import { useState } from "react";
import { CommentThread, threadsOf } from "../../../app/suite/CommentThread.tsx";
import { addDocComment, type DocThread, deleteDocComment, resolveDocComment } from "../client.ts";

interface DocCommentsProps {
  docId: string;
  thread: DocThread;
  /**
   * Without it no delete handler is passed on at all.
   */
  canDeleteAll: boolean;
  /** Runs a change and loads the comments again; answers whether it worked. */
  act(change: () => Promise<unknown>): Promise<boolean>;
}

export function DocComments({ docId, thread, canDeleteAll, act }: DocCommentsProps) {
  // Lives only as long as the panel, so resolved threads are hidden again after it is reopened.
  const [showsResolved, setShowsResolved] = useState(false);
  const { comments, can_comment } = thread;
  // The first comment decides for its whole thread: once it is resolved, its answers disappear
  // with it.
  const threads = threadsOf(comments).filter(({ first }) => showsResolved || !first.resolved);
  return (
    <aside className="doc-comments" aria-label="Comments">
      <label>
        <input
          type="checkbox"
          checked={showsResolved}
          onChange={(event) => setShowsResolved(event.target.checked)}
        />
        Show resolved
      </label>
      {threads.length === 0 && (
        <p className="doc-hint">
          {can_comment ? "No comments. Select text and choose Comment on selection." : "No comments."}
        </p>
      )}
      {threads.map((one) => (
        <CommentThread
          key={one.first.id}
          thread={one}
          head={one.first.quote && <q>{one.first.quote}</q>}
          {...(can_comment && {
            onReply: (text) => act(() => addDocComment(docId, text, { parentId: one.first.id })),
            onResolve: (resolved) => act(() => resolveDocComment(docId, one.first.id, resolved)),
          })}
          {...(canDeleteAll && {
            // Here `id` is that of the comment to delete, not necessarily the thread's first.
            onDelete: ({ id }, withAnswers) => act(() => deleteDocComment(docId, id, withAnswers)),
          })}
        />
      ))}
    </aside>
  );
}
