/*
 * Shows one screen of the workflows at a time: the editor, the address of a hook, the runs of one
 * workflow, or the list. WorkflowsTab chooses it: an open editor comes first, then whatever its
 * screen state says. The list raises callbacks, and the tab answers them by changing that state.
 * One query holds the workflows for the list, the runs screen and the file buttons, and changes
 * made from the list go through its act. On the way back from another screen the query is
 * reloaded.
 */
import { useEffect, useState } from "react";
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { Switch } from "../../../app/controls/Switch.tsx";
import { Tag } from "../../../app/controls/Tag.tsx";
import { confirmAction, showUndo } from "../../../app/notices/notices.ts";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteView } from "../../../app/suite/SuiteView.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import { usePlace } from "../../../app/usePlace.ts";
import type { TeamMember, Workflow } from "../../../lib/agentTeam/records.ts";
import { formatDateTime } from "../../../lib/format/time.ts";
import { getRunSettings, listWorkflows, patchWorkflow, renewWorkflowHook } from "../client.ts";
import { editorPlace, workflowPlace } from "../places.ts";
import { HookAddress } from "./HookAddress.tsx";
import { versionText } from "./runs.ts";
import { useWorkflowFiles } from "./useWorkflowFiles.ts";
import { WorkflowEditor } from "./WorkflowEditor.tsx";
import { WorkflowRunsList } from "./WorkflowRunsList.tsx";
import "./workflows.css";

/**
 * What is shown while no editor is open. A run id in "runs" names the run to bring into focus;
 * without it the list of runs opens plainly.
 */
type Screen =
  | { show: "list" }
  | { show: "address"; url: string }
  | { show: "runs"; workflow: Workflow; run?: string | undefined };

export function WorkflowsTab({ members }: { members: readonly TeamMember[] }) {
  // Held here rather than in the list, because the request from another page and the runs screen
  // look workflows up in it too.
  const workflows = useCloudQuery(["run-workflows"], listWorkflows);
  const [screen, setScreen] = useState<Screen>({ show: "list" });
  // Who looks something up on another page finds the editor as it was.
  const [edited, setEdited] = usePlace(editorPlace);
  const [asked, setAsked] = usePlace(workflowPlace);
  const askedWorkflow = workflows.data?.find(({ id }) => id === asked?.id);
  // Another page can ask for a workflow before the list has loaded, so the request waits until its
  // id is found. It is then cleared, or it would reopen the runs at the next change of the list.
  // The editor has to close as well, since it is drawn before any screen and would cover the runs.
  useEffect(() => {
    if (!asked || !askedWorkflow) return;
    setScreen({ show: "runs", workflow: askedWorkflow, run: asked.run });
    setAsked(null);
    setEdited(null);
  }, [asked, askedWorkflow, setAsked, setEdited]);
  // Both states must be reset: with only the screen set, an editor that is still open would stay
  // in front. The reload isn't awaited, so the list appears at once with the data it has.
  const backToList = () => {
    setEdited(null);
    setScreen({ show: "list" });
    void workflows.reload();
  };
  if (edited) {
    return (
      <WorkflowEditor
        workflow={edited.workflow}
        members={members}
        onDone={(workflow, run) => {
          // Going back comes first because it sets the screen to the list; a later setScreen
          // replaces that. A run that comes with the result wins over a hook address, and with
          // neither the list stays.
          backToList();
          if (run) setScreen({ show: "runs", workflow, run: run.id });
          else if (workflow.hook_url) setScreen({ show: "address", url: workflow.hook_url });
        }}
        onCancel={backToList}
      />
    );
  }
  if (screen.show === "address") return <HookAddress url={screen.url} onDone={backToList} />;
  // The workflow is looked up again by id, so that a reload shows its present name and version.
  // The copy in the screen state serves while the list is missing or no longer holds it. The run
  // id is also the key, so focusing another run mounts the view afresh.
  if (screen.show === "runs") {
    return (
      <WorkflowRunsList
        workflow={workflows.data?.find(({ id }) => id === screen.workflow.id) ?? screen.workflow}
        key={screen.run}
        focused={screen.run}
        onBack={backToList}
      />
    );
  }
  return (
    <WorkflowList
      workflows={workflows}
      onEdit={(workflow) => setEdited({ workflow })}
      onAddress={(url) => setScreen({ show: "address", url })}
      onOpen={(workflow) => setScreen({ show: "runs", workflow })}
    />
  );
}

interface WorkflowListProps {
  /**
   * The whole query, not only its data: the list also needs act and error, and useWorkflowFiles
   * needs reload.
   */
  workflows: ReturnType<typeof useCloudQuery<Workflow[]>>;
  /** Without a workflow: a new one. */
  onEdit(workflow?: Workflow): void;
  onOpen(workflow: Workflow): void;
  onAddress(url: string): void;
}

function WorkflowList({ workflows, onEdit, onOpen, onAddress }: WorkflowListProps) {
  const { data, act } = workflows;
  const files = useWorkflowFiles(workflows);
  // False until the settings have arrived, so the controls for editing appear late rather than
  // vanish. Opening runs and saving to the workspace don't depend on it.
  const mayEdit = useCloudQuery(["run-settings"], getRunSettings).data?.can_edit ?? false;
  // Asks first, because whatever still calls the old URL stops working. The new address is shown
  // from inside act, so a renewal that fails leaves the list where it is.
  const renew = async ({ id, name }: Workflow) => {
    const title = `Make a new URL for “${name}”? The present one stops working.`;
    if (!(await confirmAction({ title, confirmLabel: "New URL" }))) return;
    await act(async () => onAddress(await renewWorkflowHook(id)));
  };
  // Needs no question, as the undo sets the status back to "active". The undo is offered only when
  // act answers with something truthy.
  const archive = async ({ id, name }: Workflow) => {
    if (await act(() => patchWorkflow(id, { status: "archived" })))
      showUndo(`“${name}” archived`, () => void act(() => patchWorkflow(id, { status: "active" })));
  };
  // Saving is disabled until the list is there, because it writes that data. Loading fetches the
  // workflows itself and so waits only for a file action that is still going on. An error of the
  // files is shown ahead of one of the query.
  return (
    <SuiteView className="run-column" aria-label="Workflows">
      <div className="suite-bar">
        {mayEdit && (
          <Button variant="primary" icon="plus" onClick={() => onEdit()}>
            New workflow
          </Button>
        )}
        <Button
          data-tip="Write each workflow to .tarnwick/workflows in this workspace"
          disabled={files.busy || !data}
          onClick={files.save}
        >
          Save to workspace
        </Button>
        {mayEdit && (
          <Button
            data-tip="Load workflow files from .tarnwick/workflows as drafts"
            disabled={files.busy}
            onClick={files.load}
          >
            Load from workspace
          </Button>
        )}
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
          <li key={workflow.id} className="run-row">
            <button type="button" className="run-open" onClick={() => onOpen(workflow)}>
              <span>
                <strong>{workflow.name}</strong>
                <small>{describe(workflow)}</small>
              </span>
              <Tag>{triggerOf(workflow)}</Tag>
            </button>
            {mayEdit && (
              <WorkflowActions
                workflow={workflow}
                onEdit={() => onEdit(workflow)}
                onRenew={() => void renew(workflow)}
                onSwitch={(enabled) => void act(() => patchWorkflow(workflow.id, { enabled }))}
                onArchive={() => void archive(workflow)}
              />
            )}
          </li>
        ))}
      </ul>
    </SuiteView>
  );
}

interface WorkflowActionsProps {
  workflow: Workflow;
  onEdit(): void;
  onRenew(): void;
  /**
   * Gets the state that is wanted, not the present one.
   */
  onSwitch(isOn: boolean): void;
  onArchive(): void;
}

const WorkflowActions = ({ workflow, onEdit, onRenew, onSwitch, onArchive }: WorkflowActionsProps) => {
  // Without a live trigger the workflow counts as manual here, whatever its draft says: a draft
  // with a webhook trigger gets neither the URL button nor the switch until a live trigger exists.
  // The tag in the list does show the trigger of the draft.
  const { name, enabled, live_trigger = "manual" } = workflow;
  return (
    <>
      {live_trigger === "webhook" && (
        <Button variant="quiet" aria-label={`New URL for ${name}`} onClick={onRenew}>
          New URL
        </Button>
      )}
      {live_trigger !== "manual" && (
        <span className="run-switch">
          <Switch checked={enabled} aria-label={`On: ${name}`} onChange={onSwitch} />
          On
        </span>
      )}
      <Button variant="quiet" aria-label={`Edit ${name}`} onClick={onEdit}>
        Edit
      </Button>
      <IconButton icon="archive" label={`Archive ${name}`} tip="Archive" onClick={onArchive} />
    </>
  );
};

/** What starts it now; of a draft, what will. */
const triggerOf = ({ live_trigger, definition }: Workflow) => live_trigger ?? definition.trigger.kind;

/**
 * Parts that are missing drop out before joining: without a next time, three steps and no
 * published version give "draft · 3 steps".
 */
const describe = (workflow: Workflow): string =>
  [
    versionText(workflow),
    `${workflow.definition.steps.length} steps`,
    workflow.next_fire_at && `next ${formatDateTime(workflow.next_fire_at)}`,
  ]
    .filter(Boolean)
    .join(" · ");
