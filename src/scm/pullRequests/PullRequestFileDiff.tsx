/*
 * Draws one file's diff and puts comment threads, and the form for a new comment, below the lines
 * they belong to. `placeOf` turns a diff row into a side and a line number; that pair matches
 * comments to rows and marks the row whose form is open. Threads that match no row go into a
 * section under the table. Texts are kept with `useDraft`, and both forms clear theirs only when
 * the handler they were given answers true.
 */
import { useState } from "react";
import { Button, IconButton } from "../../app/controls/Button.tsx";
import { TextArea, TextField } from "../../app/controls/TextField.tsx";
import { DiffTable } from "../../app/diff/DiffTable.tsx";
import { useDraft } from "../../app/useDraft.ts";
import { sameValue } from "../../lib/sameValue.ts";
import type { ReviewComment } from "../../services/git/reviews.ts";
import type { DiffFile, DiffLine } from "../../services/git/unifiedDiff.ts";
import { CommentText } from "./CommentText.tsx";
import type { Review } from "./useReview.ts";

interface FileDiffProps {
  file: DiffFile;
  /** Whose lines they are. */
  commit: string;
  comments: readonly ReviewComment[];
  review: Review;
  busy: boolean;
}

/** A line as GitHub names it: on the side where it exists. */
const placeOf = ({ type, oldLine, newLine }: DiffLine) =>
  type === "del" ? { side: "LEFT", line: oldLine } : { side: "RIGHT", line: newLine };

/** One file of a pull request, with the comments on its lines. */
export function PullRequestFileDiff({ file, commit, comments, review, busy }: FileDiffProps) {
  // The place of the one open form for a new comment; a click on another row's plus moves it. As a
  // place and not a row object, it still fits after a reload has made new rows.
  const [commented, setCommented] = useState<ReturnType<typeof placeOf> | null>(null);
  // Id of the first comment of the thread being answered, so one reply form is open at a time.
  const [answered, setAnswered] = useState<number | null>(null);
  // Finds the threads that begin on this row. A deleted line with the old number 12 takes comments
  // on `LEFT` 12, not those on `RIGHT` 12. Replies are left to `threadOf`, and outdated comments
  // to the section below the table.
  const threadsAt = (row: DiffLine) => {
    const { side, line } = placeOf(row);
    // Otherwise a comment without a line would match a row without a number.
    if (line === undefined) return [];
    return comments.filter(
      (comment) =>
        !comment.inReplyTo && !comment.isOutdated && comment.line === line && comment.side === side,
    );
  };
  // Replies are looked up one level deep, so each has to name the thread's first comment and not
  // another reply.
  const threadOf = (first: ReviewComment) => (
    <Thread
      key={first.id}
      comments={[first, ...comments.filter(({ inReplyTo }) => inReplyTo === first.id)]}
      busy={busy}
      answering={answered === first.id}
      onAnswer={() => setAnswered(first.id)}
      onReply={async (text) => {
        // Blank text is done at once, without a request, so Cancel and a blank Reply both just
        // close the form.
        const isDone = !text.trim() || (await review.reply(first.id, text));
        // Another thread's form may have been opened while the request ran; that one stays open.
        if (isDone) setAnswered((id) => (id === first.id ? null : id));
        return isDone;
      }}
    />
  );
  const below = (row: DiffLine) => {
    const threads = threadsAt(row);
    const place = placeOf(row);
    // Compared by content, because `placeOf` makes a new object at each call and `===` would never
    // hold.
    const isCommented = sameValue(place, commented);
    if (threads.length === 0 && !isCommented) return null;
    return (
      <>
        {threads.map(threadOf)}
        {isCommented && (
          <LineComposer
            about={`${review.url} ${file.path} ${place.side} ${place.line}`}
            busy={busy}
            onDone={async (body, now) => {
              // `now` posts the comment at once, and a refusal returns false, which leaves form
              // and text as they are. Without `now` it joins the pending review. Cancel sends an
              // empty body, which skips both and only closes the form.
              const comment = { commit, path: file.path, line: place.line ?? 0, side: place.side, body };
              // What GitHub didn't take stays to be sent again.
              if (body && now && !(await review.postNow(comment))) return false;
              if (body && !now) review.addPending(comment);
              // The form may have moved to another line while the post ran, so only this line's
              // form is closed.
              setCommented((open) => (sameValue(open, place) ? null : open));
              return true;
            }}
          />
        )}
      </>
    );
  };
  // Holds the comment objects themselves. The test in `others` goes by identity, which works
  // because both are taken from `comments`. For a file without lines the set is empty, and its
  // threads all land in `others`.
  const shown = new Set(file.lines.flatMap(threadsAt));
  const others = comments.filter((comment) => !comment.inReplyTo && !shown.has(comment));
  return (
    <div className="pr-file">
      {file.lines.length === 0 ? (
        <p>{file.binary ? "Binary file — not shown." : "GitHub shows no lines of this file."}</p>
      ) : (
        <DiffTable
          path={file.path}
          lines={file.lines}
          lineTools={(row) => (
            <IconButton
              icon="plus"
              size={12}
              label="Comment on this line"
              onClick={() => setCommented(placeOf(row))}
            />
          )}
          below={below}
        />
      )}
      {others.length > 0 && (
        <section className="pr-outdated" aria-label="Other comments">
          <h4>On the file, or on lines that have changed since</h4>
          {others.map(threadOf)}
        </section>
      )}
    </div>
  );
}

interface ThreadProps {
  comments: readonly ReviewComment[];
  busy: boolean;
  answering: boolean;
  onAnswer(): void;
  /** Empty when the user cancels. Answers whether the text is done with. */
  onReply(text: string): Promise<boolean>;
}

function Thread({ comments, busy, answering, onAnswer, onReply }: ThreadProps) {
  const [text, setText] = useDraft(`reply to ${comments[0]?.id}`, "");
  // Cancel comes through here with empty text, so it clears the draft in the same way as a reply
  // that was sent.
  const reply = async (words: string) => {
    if (await onReply(words)) setText("");
  };
  return (
    <div className="pr-thread">
      {comments.map((comment, index) => (
        <PrCommentLine key={comment.id} comment={comment} reply={index > 0} />
      ))}
      {answering ? (
        <form
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault();
            void reply(text);
          }}
        >
          <TextField
            autoFocus
            aria-label="Reply"
            placeholder="Reply…"
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
          <Button type="submit" disabled={busy}>
            Reply
          </Button>
          <Button variant="quiet" onClick={() => void reply("")}>
            Cancel
          </Button>
        </form>
      ) : (
        <button type="button" className="text-link" onClick={onAnswer}>
          Reply
        </button>
      )}
    </div>
  );
}

const PrCommentLine = ({ comment, reply }: { comment: ReviewComment; reply: boolean }) => (
  <div className={`pr-comment ${reply ? "is-reply" : ""}`}>
    <strong>{comment.author}</strong>
    <CommentText text={comment.body} />
  </div>
);

interface LineComposerProps {
  /** Names the line. */
  about: string;
  busy: boolean;
  /** Answers whether the text is done with. */
  onDone(body: string, now: boolean): Promise<boolean>;
}

function LineComposer({ about, busy, onDone }: LineComposerProps) {
  const [body, setBody] = useDraft(`comment on ${about}`, "");
  // Blank text disables both sending buttons, so only Cancel reaches `finish` with nothing to
  // send.
  const isEmpty = !body.trim();
  const finish = async (words: string, now: boolean) => {
    if (await onDone(words, now)) setBody("");
  };
  return (
    <div className="pr-composer">
      <TextArea
        autoFocus
        rows={2}
        aria-label="Comment"
        placeholder="Leave a review comment…"
        value={body}
        onChange={(event) => setBody(event.target.value)}
      />
      <Button variant="primary" disabled={busy || isEmpty} onClick={() => void finish(body, false)}>
        Add to review
      </Button>
      <Button disabled={busy || isEmpty} onClick={() => void finish(body, true)}>
        Comment now
      </Button>
      <Button variant="quiet" onClick={() => void finish("", false)}>
        Cancel
      </Button>
    </div>
  );
}
