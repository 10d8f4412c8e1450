/*
 * Renders the footer in which the user writes the overall review and sends it with one of three
 * events. It holds no state of its own: the text and the pending comments belong to the `Review`
 * passed in. `busy` locks the buttons but not the text, so typing can go on during a submission.
 */
import { Button } from "../../app/controls/Button.tsx";
import { TextArea } from "../../app/controls/TextField.tsx";
import type { Review } from "./useReview.ts";

export function ReviewBar({ review, busy }: { review: Review; busy: boolean }) {
  const count = review.pending.length;
  // 1 gives “1 pending comment”, 2 gives “2 pending comments”; 0 asks for an optional text
  // instead.
  const placeholder = count
    ? `Submit review with ${count} pending comment${count === 1 ? "" : "s"}…`
    : "Overall review comment (optional)…";
  return (
    <footer className="prs-review">
      <TextArea
        aria-label="Review"
        rows={1}
        placeholder={placeholder}
        value={review.text}
        onChange={(event) => review.setText(event.target.value)}
      />
      <Button variant="primary" disabled={busy} onClick={() => review.submit("APPROVE")}>
        Approve
      </Button>
      <Button disabled={busy} onClick={() => review.submit("REQUEST_CHANGES")}>
        Request changes
      </Button>
      <Button disabled={busy} onClick={() => review.submit("COMMENT")}>
        Comment
      </Button>
    </footer>
  );
}
