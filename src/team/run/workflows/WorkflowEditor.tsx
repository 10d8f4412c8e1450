/*
 * Edits a workflow's name, trigger and steps, and saves, tests or publishes it. What is written
 * lives in a draft laid over the stored workflow, and each field changes it through setDraft.
 * Every button except Cancel goes through save, which stores the draft first and then, if asked,
 * starts a test run or publishes what was stored. Saving sends along the content that the writing
 * began from, so that changes by somebody else can be noticed. The editor reports it is done only
 * if nothing was written during the save.
 */
import { Button } from "../../../app/controls/Button.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { SuiteView } from "../../../app/suite/SuiteView.tsx";
import { useAction } from "../../../app/useAction.ts";
import { useDraft } from "../../../app/useDraft.ts";
import type {
  StepType,
  TeamMember,
  Workflow,
  WorkflowContent,
  WorkflowDefinition,
  WorkflowRun,
  WorkflowStep,
} from "../../../lib/agentTeam/records.ts";
import { sameValue } from "../../../lib/sameValue.ts";
import { CloudError, conflictIn } from "../../../services/controlPlane/client.ts";
import { publishWorkflow, saveWorkflow, startWorkflowRun } from "../client.ts";
import { newWorkflowStep, STEP_TYPE_LABELS } from "./steps.ts";
import { WorkflowStepCard } from "./WorkflowStepCard.tsx";

const TRIGGERS = [
  ["manual", "When someone runs it"],
  ["schedule", "On a schedule"],
  ["webhook", "When another app calls a URL"],
] as const;

interface WorkflowEditorProps {
  /** Without it, a new one. */
  workflow?: Workflow | undefined;
  members: readonly TeamMember[];
  /** The run is there after a test. */
  onDone(workflow: Workflow, run?: WorkflowRun): void;
  onCancel(): void;
}

interface Draft {
  /** Null until it is saved for the first time. */
  id: string | null;
  name: string;
  definition: WorkflowDefinition;
  /** The workflow as it was when the writing began: somebody else may save meanwhile. */
  read?: WorkflowContent | undefined;
}

/**
 * Picks out just what is edited here, so that comparing with sameValue isn't disturbed by ids or
 * other fields of a workflow.
 */
const contentOf = ({ name, definition }: Pick<Workflow, "name" | "definition">): WorkflowContent => ({
  name,
  definition,
});

/** What is written stays until it is saved or canceled; null ends it. */
function useWorkflowDraft(workflow?: Workflow) {
  // A new workflow has the key "workflow undefined" and keeps it after its first save, when the
  // draft already carries an id.
  const [written, setWritten, sendOnce] = useDraft<Draft | null>(`workflow ${workflow?.id}`, null);
  const stored: Draft = {
    id: workflow?.id ?? null,
    name: workflow?.name ?? "",
    definition: workflow?.definition ?? { trigger: { kind: "manual" }, steps: [] },
    read: workflow && contentOf(workflow),
  };
  // The first change starts from the stored workflow, later ones from the draft. Null, passed or
  // returned, clears the draft, and the stored workflow shows again.
  const setDraft = (change: ((now: Draft) => Draft | null) | null) =>
    setWritten((now) => (change ? change(now ?? stored) : null));
  return [written ?? stored, setDraft, sendOnce] as const;
}

export function WorkflowEditor({ workflow, members, onDone, onCancel }: WorkflowEditorProps) {
  const [draft, setDraft, sendOnce] = useWorkflowDraft(workflow);
  const { id, name, definition } = draft;
  // Changes to the trigger and steps go through here and work on the latest draft, not the
  // rendered one, so two changes before the next render both count.
  const setDefinition = (change: (now: WorkflowDefinition) => WorkflowDefinition) =>
    setDraft((now) => ({ ...now, definition: change(now.definition) }));
  const { busy, error, run: attempt } = useAction();
  const { trigger, steps } = definition;
  // Merging keeps the other fields: switching from "schedule" to "manual" and back brings the same
  // cron text up again.
  const setTrigger = (change: Partial<WorkflowDefinition["trigger"]>) =>
    setDefinition((now) => ({ ...now, trigger: { ...now.trigger, ...change } }));
  const setSteps = (change: (steps: WorkflowStep[]) => WorkflowStep[]) =>
    setDefinition((now) => ({ ...now, steps: change(now.steps) }));

  // An error at any point skips what follows, so a failed save starts no run and publishes
  // nothing.
  const save = (then: "nothing" | "test" | "publish") =>
    attempt(async () => {
      const content = { name: name.trim(), definition };
      const saved = await sendOnce(() => saveWorkflow(id, content, draft.read)).catch((reason) => {
        const conflict = conflictIn<WorkflowContent>(reason);
        // On a conflict the draft takes over what came back as yours, and now becomes the new
        // starting point. The next save is then measured against the version this one collided
        // with.
        if (conflict) setDraft((now) => ({ ...now, ...conflict.yours, read: conflict.now }));
        const isGone = reason instanceof CloudError && reason.status === 410;
        // Status 410 means the workflow is gone. Without id and starting point, the next save
        // creates a new one from the same text.
        if (isGone) setDraft((now) => ({ ...now, id: null, read: undefined }));
        // Thrown on after the draft is adjusted, so that the error is shown and onDone isn't
        // called.
        throw reason;
      });
      // The workflow is stored now, also when what follows fails: the next save changes it.
      const stored = { ...contentOf(saved), id: saved.id, read: contentOf(saved) };
      const isSent = (now: Draft) => sameValue(contentOf(now), contentOf(draft));
      // If nothing was typed during the request, the draft becomes what was stored. Otherwise the
      // newer text stays, and its starting point is what was sent, not what was saved: the saved
      // version may hold somebody else's changes that this text lacks.
      setDraft((now) => (isSent(now) ? stored : { ...now, id: saved.id, read: contentOf(draft) }));
      // Publishing stops if the stored content differs from what was sent, since nobody here has
      // seen it yet. A test run goes ahead with it.
      if (then === "publish" && !sameValue(contentOf(saved), content))
        throw new Error("Saved, with what somebody else has changed meanwhile. Look at it, then publish.");
      const run = then === "test" ? await startWorkflowRun(saved.id, {}, true) : undefined;
      const published = then === "publish" ? await publishWorkflow(saved.id) : saved;
      // Whoever writes on while it is being saved has begun the next change.
      let isDone = true;
      // isDone is set inside the callback and read just after, so the setter has to run it before
      // returning. Text typed during the save, test or publishing keeps the draft and the editor
      // open.
      setDraft((now) => {
        isDone = sameValue(contentOf(now), contentOf(stored));
        return isDone ? null : now;
      });
      if (isDone) onDone(published, run);
    });

  // A name of blanks counts as missing. A draft can be saved without steps, but testing and
  // publishing need at least one.
  const isIncomplete = busy || !name.trim();
  // Moving a step swaps it with its neighbour: in [a, b, c], moving b up first writes a at index
  // 1, then b at index 0, giving [b, a, c]. The card disables the move that would leave the list.
  return (
    <SuiteView className="run-column" aria-label={workflow ? "Edit workflow" : "New workflow"}>
      <h3>{workflow ? "Edit workflow" : "New workflow"}</h3>
      <div className="run-trigger">
        <TextField
          label="Name"
          placeholder="Workflow name"
          maxLength={120}
          autoFocus={!workflow}
          value={name}
          onChange={({ target }) => setDraft((now) => ({ ...now, name: target.value }))}
        />
        <ChoiceField
          label="Starts"
          value={trigger.kind}
          choices={TRIGGERS}
          onChange={(kind) => setTrigger({ kind: kind as typeof trigger.kind })}
        />
        {trigger.kind === "schedule" && (
          <TextField
            label="Schedule"
            placeholder="cron, e.g. 0 9 * * 1 (Mondays 09:00 UTC)"
            value={trigger.cron ?? ""}
            onChange={({ target }) => setTrigger({ cron: target.value })}
          />
        )}
      </div>
      <ol className="run-steps">
        {steps.map((step, index) => (
          <WorkflowStepCard
            key={step.id}
            step={step}
            steps={steps}
            members={members}
            onChange={(next) => setSteps((now) => now.map((one) => (one.id === next.id ? next : one)))}
            onRemove={() => setSteps((now) => now.filter(({ id }) => id !== step.id))}
            onMove={(by) =>
              setSteps((now) => now.with(index, now[index + by] ?? step).with(index + by, step))
            }
          />
        ))}
      </ol>
      <div className="suite-bar">
        <p>Add step:</p>
        {Object.entries(STEP_TYPE_LABELS).map(([type, label]) => (
          <Button
            key={type}
            icon="plus"
            onClick={() =>
              setSteps((now) => [
                ...now,
                newWorkflowStep(
                  type as StepType,
                  now.map(({ id }) => id),
                ),
              ])
            }
          >
            {label}
          </Button>
        ))}
      </div>
      <SuiteError text={error} />
      <div className="suite-bar">
        <Button disabled={isIncomplete} onClick={() => void save("nothing")}>
          Save draft
        </Button>
        <Button disabled={isIncomplete || steps.length === 0} onClick={() => void save("test")}>
          Test run
        </Button>
        <Button
          variant="primary"
          disabled={isIncomplete || steps.length === 0}
          onClick={() => void save("publish")}
        >
          Publish
        </Button>
        <Button
          variant="quiet"
          disabled={busy}
          onClick={() => {
            // Without this the discarded text would be back when the editor is next opened.
            setDraft(null);
            onCancel();
          }}
        >
          Cancel
        </Button>
      </div>
      <p className="suite-hint">
        Test runs use the draft. Published versions are kept; runs always use the version they started with.
      </p>
    </SuiteView>
  );
}
