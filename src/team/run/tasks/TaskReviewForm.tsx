/*
 * Lets a person approve a task, send it back with notes or reject it. All three buttons go through
 * decide, which stores the decision, empties the note and then has the tasks loaded again.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { ReviewDecision, RunTask } from "../../../lib/agentTeam/records.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { reviewTask } from "../client.ts";

interface TaskReviewFormProps {
  task: RunTask;
  /** Loads the tasks again. */
  onDone(): Promise<void>;
}

export function TaskReviewForm({ task: { id, review_due_at, escalated }, onDone }: TaskReviewFormProps) {
  // Keyed by the task's id, so notes for two tasks are kept apart.
  const [note, setNote] = useDraft(`review of ${id}`, "");
  const { busy, error, run } = useAction();
  // The order matters: if reviewTask fails, the lines after it are skipped and the note is still
  // there for another try.
  const decide = (decision: ReviewDecision) =>
    run(async () => {
      // The note is trimmed here and in the test on "Request changes", so blanks alone don't
      // enable that button. Approving or rejecting may send an empty note.
      await reviewTask(id, decision, note.trim());
      setNote("");
      await onDone();
    });
  return (
    <div className="suite-card run-review">
      <TextArea
        aria-label="Notes for the agent"
        placeholder="Notes for the agent (needed to request changes)"
        rows={2}
        maxLength={4000}
        value={note}
        onChange={({ target }) => setNote(target.value)}
      />
      <div className="suite-bar">
        <Button variant="primary" disabled={busy} onClick={() => void decide("approve")}>
          Approve
        </Button>
        <Button disabled={busy || !note.trim()} onClick={() => void decide("changes")}>
          Request changes
        </Button>
        <Button variant="danger" disabled={busy} onClick={() => void decide("reject")}>
          Reject
        </Button>
        {review_due_at && (
          <p>
            {escalated && "Overdue · "}due {formatDateTime(review_due_at)}
          </p>
        )}
      </div>
      <SuiteError text={error} />
    </div>
  );
}
