/*
 * Shows one run with its steps as checkboxes and lets an open run be cancelled. A ticked step is
 * drawn in its new state at once, while the request is still under way, and falls back to what the
 * query holds when that ends. After a successful change the parent is told through `onChange`, so
 * that its list can follow.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { confirmCancelling } from "../../app/notices/notices.ts";
import { SuiteDrawer } from "../../app/suite/SuiteDrawer.tsx";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import type { ProcessRun } from "../../lib/manage/ops.ts";
import { cancelOpsRun, getOpsRun, toggleOpsRunStep } from "./client.ts";
import { progressOf } from "./texts.ts";

interface ProcessRunDrawerProps {
  id: string;
  onClose(): void;
  /** The run isn't any more as the list shows it. */
  onChange(): void;
}

export function ProcessRunDrawer({ id, onClose, onChange }: ProcessRunDrawerProps) {
  const { data: run, error, act } = useCloudQuery(["ops-run", id], () => getOpsRun(id));
  /** Shown as they will be. */
  const [toggling, setToggling] = useState<string[]>([]);
  // The step is marked first, then sent, then unmarked. The mark goes whether or not `act` reports
  // success, so after a failure the box shows the stored state again.
  const toggle = async (step: string, done: boolean) => {
    // Written as a function of the current list, because several steps can be under way at once
    // and a list kept from an earlier render would drop the others.
    setToggling((steps) => [...steps, step]);
    if (await act(() => toggleOpsRunStep(id, step, done))) onChange();
    setToggling((steps) => steps.filter((other) => other !== step));
  };
  // A declined question or a failed request returns early, so the drawer closes only for a run
  // that was really cancelled.
  const cancel = async ({ title }: ProcessRun) => {
    const cost = "What is ticked goes with it, for everybody.";
    if (!(await confirmCancelling(`Cancel ${title}?`, "run", cost))) return;
    if (!(await act(() => cancelOpsRun(id)))) return;
    // Before closing, so that the parent's list is already being read again when the drawer goes.
    onChange();
    onClose();
  };
  return (
    <SuiteDrawer title={run?.title ?? ""} label={run?.title ?? "Run"} onClose={onClose}>
      {!run && !error && <p className="suite-hint">Loading…</p>}
      {run && (
        <p className="suite-hint">
          {run.status} · {progressOf(run)}
        </p>
      )}
      <SuiteError text={error} />
      {run && (
        <>
          <div className="ops-steps">
            {run.steps.map(({ id: step, title, done }) => {
              // While marked, the box shows the opposite of the stored `done`: a step stored as
              // false appears ticked. Clicks are ignored for that time, so the same step isn't
              // sent twice.
              const isToggling = toggling.includes(step);
              return (
                <CheckField
                  key={step}
                  checked={isToggling ? !done : done}
                  disabled={run.status === "cancelled"}
                  onChange={() => !isToggling && void toggle(step, !done)}
                >
                  {title}
                </CheckField>
              );
            })}
          </div>
          {run.status === "open" && (
            <div>
              <Button variant="quiet" onClick={() => void cancel(run)}>
                Cancel run
              </Button>
            </div>
          )}
        </>
      )}
    </SuiteDrawer>
  );
}
