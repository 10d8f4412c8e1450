/*
 * Draws the card for one step in the workflow editor: a head to name, move and remove it, and
 * below it the fields for its type. No state is kept here. A field passes up a copy of the whole
 * step with one value changed, and WorkflowEditor puts it in place of the step with the same id.
 * Checking step.type narrows the type, so each group of fields works with its own kind of step.
 */
import { IconButton } from "../../../app/controls/Button.tsx";
import { ChoiceField } from "../../../app/controls/ChoiceField.tsx";
import { NumberField } from "../../../app/controls/NumberField.tsx";
import { Tag } from "../../../app/controls/Tag.tsx";
import { TextArea, TextField } from "../../../app/controls/TextField.tsx";
import type {
  AgentStep,
  ApprovalStep,
  ConditionStep,
  TeamMember,
  WaitStep,
  WorkflowStep,
} from "../../../lib/agentTeam/records.ts";
import { CONDITION_OPS, STEP_TYPE_LABELS, stepName, takesValue } from "./steps.ts";

interface WorkflowStepCardProps {
  step: WorkflowStep;
  steps: readonly WorkflowStep[];
  members: readonly TeamMember[];
  /**
   * The id has to stay the same, as the editor finds the step to replace by it.
   */
  onChange(step: WorkflowStep): void;
  onRemove(): void;
  /**
   * -1 swaps the step with the one above, 1 with the one below.
   */
  onMove(by: -1 | 1): void;
}

export function WorkflowStepCard({
  step,
  steps,
  members,
  onChange,
  onRemove,
  onMove,
}: WorkflowStepCardProps) {
  // A condition can neither test its own output nor lead to itself. Steps before and after it are
  // both offered.
  const others = steps.filter(({ id }) => id !== step.id);
  // The first and last steps are recognised by identity, so step must be an element of steps
  // itself. With an equal copy both arrows would stay enabled at the ends of the list.
  return (
    <li className="run-step">
      <header className="suite-bar">
        <Tag tone="accent">{STEP_TYPE_LABELS[step.type]}</Tag>
        <TextField
          aria-label="Step name"
          placeholder="Step name"
          maxLength={120}
          value={step.name ?? ""}
          onChange={({ target }) => onChange({ ...step, name: target.value })}
        />
        <span className="run-end">
          <IconButton
            icon="arrow-up"
            label="Move up"
            disabled={step === steps[0]}
            onClick={() => onMove(-1)}
          />
          <IconButton
            icon="arrow-down"
            label="Move down"
            disabled={step === steps.at(-1)}
            onClick={() => onMove(1)}
          />
          <IconButton icon="trash" label="Remove step" onClick={onRemove} />
        </span>
      </header>
      {step.type === "agent" && <AgentFields step={step} members={members} onChange={onChange} />}
      {step.type === "approval" && <ApprovalFields step={step} onChange={onChange} />}
      {step.type === "wait" && <WaitFields step={step} onChange={onChange} />}
      {step.type === "condition" && <ConditionFields step={step} others={others} onChange={onChange} />}
      <small>id: {step.id}</small>
    </li>
  );
}

interface FieldsProps<Step> {
  step: Step;
  onChange(step: Step): void;
}

/**
 * The step stores the member's id and shows the name, so renaming a member doesn't break it. The
 * double braces in the placeholders are plain text for the user, since JSX evaluates nothing
 * inside a quoted attribute.
 */
const AgentFields = ({
  step,
  members,
  onChange,
}: FieldsProps<AgentStep> & { members: readonly TeamMember[] }) => (
  <>
    <ChoiceField
      label="Team member"
      placeholder="Choose a team member…"
      value={step.agent_id}
      choices={members.map(({ id, name }) => [id, name])}
      onChange={(agent_id) => onChange({ ...step, agent_id })}
    />
    <TextField
      aria-label="Task title"
      placeholder="Task title, e.g. Draft intro for {{input.company}}"
      maxLength={200}
      value={step.title}
      onChange={({ target }) => onChange({ ...step, title: target.value })}
    />
    <TextArea
      aria-label="Instructions"
      placeholder="What to do. Use {{input.name}} or {{steps.<step id>.output}}."
      rows={3}
      maxLength={20_000}
      value={step.instructions}
      onChange={({ target }) => onChange({ ...step, instructions: target.value })}
    />
  </>
);

/**
 * A step without timeout_hours shows 24, but that number isn't written into the step until the
 * field is changed. An emptied field gives 0, and because ?? replaces only null and undefined, it
 * stays empty; with || it would jump back to 24. The most is 168 hours, which is 7 × 24, a week.
 */
const ApprovalFields = ({ step, onChange }: FieldsProps<ApprovalStep>) => (
  <>
    <TextArea
      aria-label="What the approver should check"
      placeholder="What the approver should check"
      rows={2}
      maxLength={4000}
      value={step.message}
      onChange={({ target }) => onChange({ ...step, message: target.value })}
    />
    <AmountField
      label="Fail if nobody decides within (hours)"
      most={168}
      value={step.timeout_hours ?? 24}
      onChange={(timeout_hours) => onChange({ ...step, timeout_hours })}
    />
  </>
);

/**
 * Works like the approval's time limit, with 60 shown for a missing value. The most is 10,080
 * minutes, again a week: 7 × 24 × 60.
 */
const WaitFields = ({ step, onChange }: FieldsProps<WaitStep>) => (
  <AmountField
    label="Minutes"
    most={10_080}
    value={step.minutes ?? 60}
    onChange={(minutes) => onChange({ ...step, minutes })}
  />
);

interface AmountFieldProps {
  label: string;
  most: number;
  value: number;
  onChange(value: number): void;
}

/** An emptied field counts as 0, which can't be published. */
const AmountField = ({ label, most, value, onChange }: AmountFieldProps) => (
  <NumberField
    className="run-number"
    label={label}
    min={1}
    max={most}
    value={value ? String(value) : ""}
    onChange={(text) => onChange(Number(text))}
  />
);

/**
 * Edits a rule of the form "if this step's output compares so, go there, otherwise there".
 * Changing the comparison keeps step.value, so text hidden by a comparison that takes none is back
 * when another is chosen.
 */
function ConditionFields({
  step,
  others,
  onChange,
}: FieldsProps<ConditionStep> & { others: readonly WorkflowStep[] }) {
  const steps = others.map((other) => [other.id, stepName(other)] as const);
  // "end" is stored in the same place as a step's id, so no step may have that id. It is offered
  // as a target but not as a source, because it has no output to compare.
  const targets = [...steps, ["end", "End the workflow"] as const];
  return (
    <div className="run-condition">
      <ChoiceField
        label="If"
        placeholder="step…"
        value={step.source}
        choices={steps}
        onChange={(source) => onChange({ ...step, source })}
      />
      <ChoiceField
        label="Comparison"
        value={step.op}
        choices={CONDITION_OPS}
        onChange={(op) => onChange({ ...step, op: op as ConditionStep["op"] })}
      />
      {takesValue(step.op) && (
        <TextField
          label="Text"
          placeholder="text"
          value={step.value}
          onChange={({ target }) => onChange({ ...step, value: target.value })}
        />
      )}
      <ChoiceField
        label="then"
        value={step.then}
        choices={targets}
        // biome-ignore lint/suspicious/noThenProperty: the form of stored workflows
        onChange={(next) => onChange({ ...step, then: next })}
      />
      <ChoiceField
        label="otherwise"
        value={step.else}
        choices={targets}
        onChange={(next) => onChange({ ...step, else: next })}
      />
    </div>
  );
}
