/*
 * Shows the inside of one workflow run: its steps with their output, its error, the approval it
 * waits for and a button to cancel it. Approving, rejecting and cancelling share act, which makes
 * the change, empties the note and waits for the runs to be loaded again. The new state arrives
 * through the run prop; only the note and the action's state are held here.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { TextArea } from "../../../app/controls/TextField.tsx";
import { confirmCancelling } from "../../../app/notices/notices.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import { OutsideText } from "../../../conversation/answer/OutsideText.tsx";
import type { WorkflowRun } from "../../../lib/agentTeam/records.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { cancelWorkflowRun, decideWorkflowApproval } from "../client.ts";
import { isFinal, pendingApprovalStep } from "./runs.ts";

interface WorkflowRunDetailProps {
  run: WorkflowRun;
  /** Loads the runs again. */
  onChange(): Promise<void>;
}

export function WorkflowRunDetail({ run, onChange }: WorkflowRunDetailProps) {
  // The current step is part of the key, so a note begun for one approval doesn't turn up at a
  // later one in the same run.
  const [note, setNote] = useDraft(`decision on ${run.id} ${run.current_step}`, "");
  const { busy, error, run: attempt } = useAction();
  const approval = pendingApprovalStep(run);
  // If the change fails, the note is kept and nothing is reloaded, so the decision can be tried
  // again with the same text.
  const act = (change: () => Promise<unknown>) =>
    attempt(async () => {
      await change();
      setNote("");
      // Until the new state is shown, so that a second press decides on nothing unread.
      await onChange();
    });
  // Names the step whose message was on the screen, and sends the note as typed, which may be
  // empty.
  const decide = (stepId: string, decision: "approve" | "reject") =>
    void act(() => decideWorkflowApproval(run.id, stepId, decision, note));
  // The question comes before act, so the buttons aren't busy while it is open, and answering no
  // changes nothing.
  const cancel = async () => {
    if (await confirmCancelling("Cancel this run?", "run", "It can't go on from here later."))
      await act(() => cancelWorkflowRun(run.id));
  };
  // A deadline is shown only while its step is waiting; beside a finished step it would mislead.
  return (
    <div className="run-card-body">
      <ol className="run-progress">
        {run.steps.map(({ id, name, status, due_at, output }) => (
          <li key={id} data-status={status}>
            <p>
              <strong>{name}</strong> {status}
              {due_at && status === "waiting" && ` until ${formatDateTime(due_at)}`}
            </p>
            {output && (
              <div className="selectable">
                <OutsideText text={output} />
              </div>
            )}
          </li>
        ))}
      </ol>
      {run.error && <p className="run-failed selectable">{run.error}</p>}
      {approval && (
        <div className="suite-card run-review">
          <strong>Waiting for approval: {approval.name}</strong>
          {approval.message && <p className="run-approval selectable">{approval.message}</p>}
          <TextArea
            aria-label="Note"
            placeholder="Note (optional)"
            rows={2}
            maxLength={4000}
            value={note}
            onChange={({ target }) => setNote(target.value)}
          />
          <div className="suite-bar">
            <Button variant="primary" disabled={busy} onClick={() => decide(approval.id, "approve")}>
              Approve
            </Button>
            <Button variant="danger" disabled={busy} onClick={() => decide(approval.id, "reject")}>
              Reject
            </Button>
          </div>
        </div>
      )}
      {!isFinal(run) && (
        <div>
          <Button disabled={busy} onClick={() => void cancel()}>
            Cancel run
          </Button>
        </div>
      )}
      <SuiteError text={error} />
    </div>
  );
}
