/*
 * Lists the action runs that are pending and lets a manager approve or reject them. A decision
 * goes through the query's `act`, and after a success the parent is told, so that it can refresh
 * what it shows about approvals.
 */
import { Button } from "../../app/controls/Button.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { formatDateTime } from "../../lib/format/time.ts";
import type { ActionRun } from "../../lib/manage/data.ts";
import { decideActionRun, formatPropValue, listActionRuns } from "./client.ts";

/** What waits for a manager. */
export function ApprovalsQueue({ onChange }: { onChange(): void }) {
  // `busy` disables the buttons of every row, not just of the one being decided.
  const { data, error, busy, act } = useCloudQuery(["data-approvals"], () => listActionRuns("pending"));
  const decide = async (id: string, approve: boolean) => {
    // `onChange` is skipped when the decision fails; the error then shows above the list.
    if (await act(() => decideActionRun(id, approve))) onChange();
  };
  return (
    <>
      <SuiteError text={error} />
      {data?.length === 0 && <p className="suite-hint">Nothing waiting for approval.</p>}
      <ul className="suite-rows">
        {data?.map((run) => (
          <li key={run.id} className="suite-row">
            <span>
              {describe(run)}
              <br />
              <small>{[run.action, run.object, run.by].filter(Boolean).join(" · ")}</small>
            </span>
            <small>{formatDateTime(run.created_at)}</small>
            <span>
              <Button disabled={busy} onClick={() => void decide(run.id, true)}>
                Approve
              </Button>
              <Button variant="quiet" disabled={busy} onClick={() => void decide(run.id, false)}>
                Reject
              </Button>
            </span>
          </li>
        ))}
      </ul>
    </>
  );
}

/**
 * Only an undefined value counts as a plain run, so false still reads as a setting. A value of
 * true with the note “ok” gives “Set to Yes — “ok””, and an empty note adds nothing.
 */
const describe = ({ input: { value, note } }: ActionRun): string =>
  (value === undefined ? "Run action" : `Set to ${formatPropValue(value)}`) + (note ? ` — “${note}”` : "");
