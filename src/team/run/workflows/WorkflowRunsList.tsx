/*
 * Lists the runs of one workflow, with a form to start another and the details of the one that is
 * open. The form, the list and the details work on one query: starting goes through its act,
 * decisions in the details end with its reload, and it is polled while a run is unfinished. The
 * form checks the typed JSON itself before anything is sent.
 */
import { type FormEvent, useEffect, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { Tag } from "../../../app/controls/Tag.tsx";
import { TextArea } from "../../../app/controls/TextField.tsx";
import { BackButton } from "../../../app/suite/BackButton.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteView } from "../../../app/suite/SuiteView.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type { Workflow, WorkflowRun } from "../../../lib/agentTeam/records.ts";
import { formatUsd } from "../../../lib/format/money.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { isRecord } from "../../../lib/isRecord.ts";
import { listWorkflowRuns, startWorkflowRun } from "../client.ts";
import { isFinal, pendingApprovalStep, runStateLook, versionText, WORKFLOW_RUN_POLL_MS } from "./runs.ts";
import { WorkflowRunDetail } from "./WorkflowRunDetail.tsx";

interface WorkflowRunsListProps {
  workflow: Workflow;
  /** Id of the run that is open at first. */
  focused?: string | undefined;
  onBack(): void;
}

export function WorkflowRunsList({ workflow, focused, onBack }: WorkflowRunsListProps) {
  const runs = useCloudQuery(["run-workflow-runs", workflow.id], () => listWorkflowRuns(workflow.id), {
    // One unfinished run keeps the polling going. For an empty list every() is true, so there is
    // none.
    refreshWhile: (list) => !list.every(isFinal) && WORKFLOW_RUN_POLL_MS,
  });
  // focused is read on the first render only; a later value doesn't change which run is open. Null
  // means that none is.
  const [opened, setOpened] = useState(focused ?? null);
  // Runs can be started here only once a version is published. The id of a started run goes into
  // opened, so its details show as soon as the list contains it.
  return (
    <SuiteView className="run-column" aria-label={workflow.name}>
      <header className="suite-bar">
        <BackButton to="Workflows" onClick={onBack} />
        <h3>{workflow.name}</h3>
        <Tag>{versionText(workflow)}</Tag>
      </header>
      {workflow.published_version !== undefined && (
        <RunForm
          workflowId={workflow.id}
          runs={runs.data}
          onRun={(input) => runs.act(async () => setOpened((await startWorkflowRun(workflow.id, input)).id))}
        />
      )}
      <SuiteError text={runs.error} />
      <ul className="run-list">
        {runs.data?.map((run) => (
          <li key={run.id}>
            <article className="run-card">
              <RunHead
                run={run}
                isOpen={run.id === opened}
                onToggle={() => setOpened(run.id === opened ? null : run.id)}
              />
              {run.id === opened && <WorkflowRunDetail run={run} onChange={runs.reload} />}
            </article>
          </li>
        ))}
      </ul>
    </SuiteView>
  );
}

interface RunHeadProps {
  run: WorkflowRun;
  isOpen: boolean;
  onToggle(): void;
}

/**
 * A run without a readable creation time is named by its id. A pending approval takes the place of
 * the status, since it is what somebody has to act on.
 */
const RunHead = ({ run, isOpen, onToggle }: RunHeadProps) => (
  <button type="button" className="run-open" aria-expanded={isOpen} onClick={onToggle}>
    <strong>{formatDateTime(run.created_at) || run.id}</strong>
    {run.cost_usd > 0 && <small>{formatUsd(run.cost_usd)}</small>}
    <Tag>{run.trigger}</Tag>
    <Tag tone={runStateLook(run)}>{pendingApprovalStep(run) ? "needs approval" : run.status}</Tag>
  </button>
);

const NO_OBJECT = 'Input must be a JSON object, e.g. {"company": "Acme"}';

/** Undefined for what is no object. */
function readInput(text: string): object | undefined {
  // Empty or blank text is allowed and means a run without input fields.
  if (!text.trim()) return {};
  try {
    const value: unknown = JSON.parse(text);
    // Valid JSON isn't enough: 5 parses, but is no object, and ends like broken text in the one
    // message NO_OBJECT.
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

interface RunFormProps {
  workflowId: string;
  runs: readonly WorkflowRun[] | undefined;
  /**
   * True if the run was started. After false, RunForm leaves its draft as it is, so that pressing
   * again repeats the same attempt.
   */
  onRun(input: object): Promise<boolean>;
}

function RunForm({ workflowId, runs, onRun }: RunFormProps) {
  // The text isn't emptied after a start, so the same input can be used again.
  const [text, setText, sendOnce] = useDraft(`input of ${workflowId}`, "");
  const [error, setError] = useState<string | null>(null);
  // The error isn't taken from here: a failed start is shown by the list through runs.error, and
  // the form's own error is about the input alone.
  const { busy, run: attempt } = useAction();
  // Whoever sees what a press without an answer has started, and presses again, wants another run.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when the list has changed
  useEffect(() => setText((now) => now), [runs]);
  const run = (event: FormEvent) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    const input = readInput(text);
    // Also removes the message of an earlier attempt once the input is valid.
    setError(input ? null : NO_OBJECT);
    if (!input) return;
    void attempt(async () => {
      // The next run is another one, also with the same input.
      if (await sendOnce(() => onRun(input))) setText((now) => now);
    });
  };
  return (
    <form className="run-start" onSubmit={run}>
      <TextArea
        aria-label="Input"
        placeholder={'Input (optional JSON), e.g. {"company": "Acme"}'}
        rows={2}
        error={error}
        value={text}
        onChange={({ target }) => setText(target.value)}
      />
      <Button type="submit" variant="primary" icon="play" busy={busy}>
        Run now
      </Button>
    </form>
  );
}
