/*
 * Shows an action that VARO proposes, with buttons to confirm or cancel it while it is pending and
 * a sentence on how it ended afterwards. The card keeps no copy of the action: the server's reply
 * goes up through onChange, and the new status comes back down as a prop.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { Icon } from "../../../app/icons/Icon.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useAction } from "../../../app/useAction.ts";
import type { VaroAction } from "../../../lib/varo/records.ts";
import { openTarget } from "../../../services/targets.ts";
import { cancelVaroAction, confirmVaroAction } from "../client.ts";

interface ProposedActionCardProps {
  action: VaroAction;
  onChange(action: VaroAction): void;
}

/** VARO does nothing by itself: the person decides here. */
export function ProposedActionCard({ action, onChange }: ProposedActionCardProps) {
  const { busy, error, run } = useAction();
  const { target } = action;
  // Both buttons share this path and differ only in the request. onChange runs after the reply, so
  // a failed request leaves the action pending and the buttons in place for another try.
  const decide = (call: (id: string) => Promise<VaroAction>) =>
    run(async () => onChange(await call(action.id)));
  return (
    <div className="varo-action">
      <p className="selectable">
        <Icon name="sparkles" size={14} /> {action.summary}
      </p>
      {action.status === "pending" ? (
        <div className="suite-bar">
          <Button variant="primary" disabled={busy} onClick={() => void decide(confirmVaroAction)}>
            Do it
          </Button>
          <Button disabled={busy} onClick={() => void decide(cancelVaroAction)}>
            Cancel
          </Button>
          <span className="suite-hint">Runs as you. Recorded in the audit log.</span>
        </div>
      ) : (
        <p role="status">
          {endingOf(action)}{" "}
          {target && (
            <Button variant="quiet" onClick={() => openTarget(target)}>
              Open
            </Button>
          )}
        </p>
      )}
      <SuiteError text={error} />
    </div>
  );
}

/**
 * Called only once the action is no longer pending. A status other than "done" or "canceled"
 * counts as a failure.
 */
function endingOf({ kind, status }: VaroAction): string {
  if (status === "done") return kind === "run_task" ? "Done: the task is in RUN." : "Done: posted.";
  return status === "canceled" ? "Canceled." : "Couldn't do it.";
}
