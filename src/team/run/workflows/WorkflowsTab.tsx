import { useEffect, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { Switch } from "../../../app/controls/Switch.tsx";
import { Tag } from "../../../app/controls/Tag.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { usePlace } from "../../../app/usePlace.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { listWorkflows, patchWorkflow, type TeamMember, type Workflow } from "../client.ts";
import { workflowPlace } from "../places.ts";
import { versionText } from "./runs.ts";
import { useWorkflowFiles } from "./useWorkflowFiles.ts";
import { WorkflowEditor } from "./WorkflowEditor.tsx";
import { WorkflowRunsList } from "./WorkflowRunsList.tsx";
import "./workflows.css";

type Screen =
  | { show: "list" }
  | { show: "editor"; workflow?: Workflow }
  | { show: "runs"; workflow: Workflow; run?: string | undefined };

export function WorkflowsTab({ members }: { members: readonly TeamMember[] }) {
  const workflows = useCloudQuery(["run-workflows"], listWorkflows);
  const [screen, setScreen] = useState<Screen>({ show: "list" });
  const [asked, setAsked] = usePlace(workflowPlace);
  const askedWorkflow = workflows.data?.find(({ id }) => id === asked?.id);
  useEffect(() => {
    if (!asked || !askedWorkflow) return;
    setScreen({ show: "runs", workflow: askedWorkflow, run: asked.run });
    setAsked(null);
  }, [asked, askedWorkflow, setAsked]);
  const backToList = () => {
    setScreen({ show: "list" });
    void workflows.reload();
  };
  if (screen.show === "editor") {
    return (
      <WorkflowEditor
        workflow={screen.workflow}
        members={members}
        onDone={(workflow, run) => {
          backToList();
          if (run) setScreen({ show: "runs", workflow, run: run.id });
        }}
        onCancel={backToList}
      />
    );
  }
  if (screen.show === "runs") {
    return (
      <WorkflowRunsList
        workflow={screen.workflow}
        key={screen.run}
        focused={screen.run}
        onBack={backToList}
      />
    );
  }
  return (
    <WorkflowList
      workflows={workflows}
      onEdit={(workflow) => setScreen({ show: "editor", ...(workflow && { workflow }) })}
      onOpen={(workflow) => setScreen({ show: "runs", workflow })}
    />
  );
}

interface WorkflowListProps {
  workflows: ReturnType<typeof useCloudQuery<Workflow[]>>;
  /** Without a workflow: a new one. */
  onEdit(workflow?: Workflow): void;
  onOpen(workflow: Workflow): void;
}

function WorkflowList({ workflows, onEdit, onOpen }: WorkflowListProps) {
  const { data, act } = workflows;
  const files = useWorkflowFiles(workflows);
  return (
    <div className="run-column">
      <div className="suite-bar">
        <Button variant="primary" icon="plus" onClick={() => onEdit()}>
          New workflow
        </Button>
        <Button
          data-tip="Write each workflow to .tarnwick/workflows in this workspace"
          disabled={files.busy || !data}
          onClick={files.save}
        >
          Save to workspace
        </Button>
        <Button
          data-tip="Load workflow files from .tarnwick/workflows as drafts"
          disabled={files.busy}
          onClick={files.load}
        >
          Load from workspace
        </Button>
      </div>
      <p className="suite-hint">Chain team members, approvals, waits and branches. Managers can edit.</p>
      {files.info && <p role="status">{files.info}</p>}
      <SuiteError text={files.error ?? workflows.error} />
      {data?.length === 0 && (
        <EmptyState icon="list-checks" title="No workflows yet">
          Example: a team member drafts a reply, a manager approves it, then another team member sends the
          follow-up.
        </EmptyState>
      )}
      <ul className="run-list">
        {data?.map((workflow) => (
          <li key={workflow.id}>
            <button type="button" className="run-open" onClick={() => onOpen(workflow)}>
              <span>
                <strong>{workflow.name}</strong>
                <small>{describe(workflow)}</small>
              </span>
              <Tag>{workflow.definition.trigger.kind}</Tag>
            </button>
            {workflow.definition.trigger.kind !== "manual" && workflow.published_version !== undefined && (
              <Switch
                checked={workflow.enabled}
                aria-label={`On: ${workflow.name}`}
                onChange={(enabled) => void act(() => patchWorkflow(workflow.id, { enabled }))}
              />
            )}
            <Button variant="quiet" aria-label={`Edit ${workflow.name}`} onClick={() => onEdit(workflow)}>
              Edit
            </Button>
            <IconButton
              icon="archive"
              label={`Archive ${workflow.name}`}
              tip="Archive"
              onClick={() => void act(() => patchWorkflow(workflow.id, { status: "archived" }))}
            />
          </li>
        ))}
      </ul>
    </div>
  );
}

const describe = (workflow: Workflow): string =>
  [
    versionText(workflow),
    `${workflow.definition.steps.length} steps`,
    workflow.next_fire_at && `next ${formatDateTime(workflow.next_fire_at)}`,
  ]
    .filter(Boolean)
    .join(" · ");
