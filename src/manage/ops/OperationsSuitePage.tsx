/*
 * Shows the open runs or the processes of the operations suite, with a line of totals above both.
 * Three queries supply the data, and every change made here ends in one reload of all three.
 * Starting a process joins the two views: the new run's id goes into its place and the view
 * switches to the runs, where the drawer for that id is drawn. The view and the opened run live in
 * places outside the component, while the filter is state of its own.
 */
import { useState } from "react";
import { Button } from "../../app/controls/Button.tsx";
import { CheckField } from "../../app/controls/CheckField.tsx";
import { EmptyState } from "../../app/controls/EmptyState.tsx";
import { confirmAction } from "../../app/notices/notices.ts";
import { SuiteError } from "../../app/suite/SuiteError.tsx";
import { SuiteList } from "../../app/suite/SuiteList.tsx";
import { SuiteTabs } from "../../app/suite/SuiteTabs.tsx";
import { useCloudQuery } from "../../app/useCloudQuery.ts";
import { usePlace } from "../../app/usePlace.ts";
import { formatDateTime } from "../../lib/format/time.ts";
import type { OpsOverview, ProcessDefinition } from "../../lib/manage/ops.ts";
import { opsViewPlace, processRunPlace } from "../places.ts";
import { askProcess } from "./askProcess.ts";
import {
  createOpsProcess,
  getOpsOverview,
  listOpsProcesses,
  listOpsRuns,
  startOpsRun,
  stopOpsProcess,
} from "./client.ts";
import { ProcessRunDrawer } from "./ProcessRunDrawer.tsx";
import { progressOf } from "./texts.ts";
import "./ops.css";

export function OperationsSuitePage() {
  const [view, setView] = usePlace(opsViewPlace);
  const [onlyMine, setOnlyMine] = useState(false);
  // The drawer depends on this id alone and not on the list, so a run stays open even when the
  // filter leaves it out.
  const [opened, setOpened] = usePlace(processRunPlace);
  // `onlyMine` is in the key because the answer depends on it. Without it, both lists would go
  // under the same key.
  const runs = useCloudQuery(["ops-runs", onlyMine], () => listOpsRuns("open", onlyMine));
  const processes = useCloudQuery(["ops-processes"], listOpsProcesses);
  const overview = useCloudQuery(["ops-overview"], getOpsOverview);
  // One change can touch all three: a started run adds to the open runs and to the totals, and a
  // stopped process loses its schedule. The drawer calls this as well.
  const reload = () => Promise.all([runs.reload(), processes.reload(), overview.reload()]);

  // The reload is chained to the request inside the callback, so the promise given to askProcess
  // settles only once the lists are new. A failed request skips the reload and rejects.
  const add = () => askProcess((process) => createOpsProcess(process).then(reload));
  // Each step waits for the one before: a declined question sends nothing, and a failed request
  // reloads nothing.
  const stop = async ({ id, name }: ProcessDefinition) => {
    const question = { title: `Stop repeating ${name}?`, confirmLabel: "Stop repeating" };
    // Only a new process can repeat again.
    if ((await confirmAction(question)) && (await runs.act(() => stopOpsProcess(id)))) await reload();
  };
  // Goes through `act` of the runs query, as `stop` does, so `runs.busy` can disable the buttons
  // of both and SuiteError has one error to show for them.
  const start = async ({ id }: ProcessDefinition) => {
    const isStarted = await runs.act(async () => {
      // The id exists only once the server has answered. When the request fails, neither this nor
      // the next line takes effect and the user stays with the processes.
      setOpened((await startOpsRun(id)).id);
      // Needed besides the id, since the drawer is drawn only in the branch for the runs.
      setView("runs");
    });
    // The list was read before the run existed, so it's read again along with the totals.
    if (isStarted) await reload();
  };
  return (
    <div className="suite-page">
      <div className="suite-bar">
        <SuiteTabs
          label="Operations views"
          tabs={[
            ["runs", "Open runs"],
            ["processes", "Processes"],
          ]}
          value={view}
          onChange={setView}
        />
        {overview.data && <p className="ops-overview">{overviewText(overview.data)}</p>}
      </div>
      <SuiteError text={runs.error} />
      {view === "processes" ? (
        <>
          <div className="suite-bar">
            <Button variant="primary" icon="plus" onClick={() => void add()}>
              Process
            </Button>
          </div>
          {processes.data?.length === 0 && (
            <p className="suite-hint">No processes yet. Add one for anything your team repeats.</p>
          )}
          <ul className="suite-rows">
            {processes.data?.map((process) => (
              <li key={process.id} className="suite-row">
                <div>
                  {process.name}
                  <br />
                  <small>{processText(process)}</small>
                </div>
                {process.schedule !== "none" && (
                  <Button variant="quiet" disabled={runs.busy} onClick={() => void stop(process)}>
                    Stop repeating
                  </Button>
                )}
                <Button disabled={runs.busy} onClick={() => void start(process)}>
                  Start run
                </Button>
              </li>
            ))}
          </ul>
        </>
      ) : (
        <>
          <CheckField checked={onlyMine} onChange={setOnlyMine}>
            Assigned to me
          </CheckField>
          <div className="suite-split">
            {runs.data?.length === 0 ? (
              <EmptyState icon="list-checks" title="No open runs.">
                <p>A run begins with its process, by hand or on a schedule.</p>
                <Button onClick={() => setView("processes")}>Show processes</Button>
              </EmptyState>
            ) : (
              <SuiteList
                entries={
                  runs.data?.map((run) => ({ id: run.id, name: run.title, note: progressOf(run) })) ?? []
                }
                selected={opened}
                onOpen={setOpened}
                emptyText=""
              />
            )}
            {opened && (
              <ProcessRunDrawer
                key={opened}
                id={opened}
                onClose={() => setOpened(null)}
                onChange={() => void reload()}
              />
            )}
          </div>
        </>
      )}
    </div>
  );
}

/**
 * Only null leaves out the share on time; 0 is still written as "0% on time". With 4 open, 1
 * overdue, 9 done and 90 it reads "4 open · 1 overdue · 9 done in 30 days · 90% on time".
 */
const overviewText = ({ open, overdue, done_30d, on_time_pct }: OpsOverview) =>
  `${open} open · ${overdue} overdue · ${done_30d} done in 30 days${on_time_pct === null ? "" : ` · ${on_time_pct}% on time`}`;

/**
 * Parts that don't apply turn out falsy and are filtered away before joining, so no separator is
 * left over. Three steps with an SLA of 72, the schedule "none" and no next run give "3 steps ·
 * SLA 72h".
 */
const processText = ({ steps, sla_hours, schedule, next_run_at }: ProcessDefinition) =>
  [
    steps.length === 1 ? "1 step" : `${steps.length} steps`,
    sla_hours && `SLA ${sla_hours}h`,
    schedule !== "none" && schedule,
    next_run_at && `next ${formatDateTime(next_run_at)}`,
  ]
    .filter(Boolean)
    .join(" · ");
