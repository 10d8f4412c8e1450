import { useRef, useState } from "react";
import { Button } from "../../../app/controls/Button.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { TextField } from "../../../app/controls/TextField.tsx";
import { SuiteError } from "../../../app/suite/SuiteError.tsx";
import { messageOf } from "../../../lib/messageOf.ts";
import { isLocalServerUrl } from "../../../services/browser/localServerUrl.ts";
import { AddressField } from "../AddressField.tsx";
import {
  publishWorkflow,
  saveWorkflow,
  startWorkflowRun,
  type TeamMember,
  type Workflow,
  type WorkflowRun,
} from "../client.ts";
import {
  newWorkflowStep,
  STEP_TYPE_LABELS,
  type StepType,
  type WorkflowDefinition,
  type WorkflowStep,
} from "./steps.ts";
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

export function WorkflowEditor({ workflow, members, onDone, onCancel }: WorkflowEditorProps) {
  // The first save makes the workflow, also when what follows fails: the next one changes it.
  const id = useRef(workflow?.id ?? null);
  const [name, setName] = useState(workflow?.name ?? "");
  const [definition, setDefinition] = useState<WorkflowDefinition>(
    workflow?.definition ?? { trigger: { kind: "manual" }, steps: [] },
  );
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [hookUrl, setHookUrl] = useState<string | null>(null);
  const { trigger, steps } = definition;
  const setTrigger = (change: Partial<WorkflowDefinition["trigger"]>) =>
    setDefinition((now) => ({ ...now, trigger: { ...now.trigger, ...change } }));
  const setSteps = (change: (steps: WorkflowStep[]) => WorkflowStep[]) =>
    setDefinition((now) => ({ ...now, steps: change(now.steps) }));

  const save = async (then: "nothing" | "test" | "publish") => {
    setBusy(true);
    setError(null);
    try {
      const saved = await saveWorkflow(id.current, { name: name.trim(), definition });
      id.current = saved.id;
      if (then === "test") onDone(saved, await startWorkflowRun(saved.id, {}, true));
      else if (then === "publish") {
        const published = await publishWorkflow(saved.id);
        if (published.hook_url) setHookUrl(published.hook_url);
        else onDone(published);
      } else onDone(saved);
    } catch (reason) {
      setError(messageOf(reason));
    }
    setBusy(false);
  };

  if (hookUrl) return <PublishedHook url={hookUrl} onDone={onCancel} />;
  const isIncomplete = busy || !name.trim();
  return (
    <section className="run-column" aria-label={workflow ? "Edit workflow" : "New workflow"}>
      <h3>{workflow ? "Edit workflow" : "New workflow"}</h3>
      <div className="run-trigger">
        <TextField
          label="Name"
          placeholder="Workflow name"
          maxLength={120}
          autoFocus={!workflow}
          value={name}
          onChange={({ target }) => setName(target.value)}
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
        <Button variant="quiet" disabled={busy} onClick={onCancel}>
          Cancel
        </Button>
      </div>
      <p className="suite-hint">
        Test runs use the draft. Published versions are kept; runs always use the version they started with.
      </p>
    </section>
  );
}

const PublishedHook = ({ url, onDone }: { url: string; onDone(): void }) => (
  <section className="run-column" aria-label="Published">
    <h3>Published</h3>
    <p>
      POST JSON to this URL to start the workflow. It is shown once; copy it now. The JSON fields are
      available as {"{{input.<field>}}"}.
    </p>
    <AddressField label="URL" text={url} />
    {isLocalServerUrl(new URL(url).origin) && (
      <p className="suite-hint">Only applications on this computer reach this address.</p>
    )}
    <div>
      <Button variant="primary" onClick={onDone}>
        Done
      </Button>
    </div>
  </section>
);
