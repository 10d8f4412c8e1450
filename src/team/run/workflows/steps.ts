/** What a workflow consists of. */

interface StepBase {
  /** "<type>_<n>"; never changes. */
  id: string;
  name?: string;
}
export type AgentStep = StepBase & { type: "agent"; agent_id: string; title: string; instructions: string };
export type ApprovalStep = StepBase & { type: "approval"; message: string; timeout_hours: number };
export type WaitStep = StepBase & { type: "wait"; minutes: number };
export type ConditionStep = StepBase & {
  type: "condition";
  /** Id of the step whose result is looked at. */
  source: string;
  op: string;
  value: string;
  /** Id of a step, or "end". */
  then: string;
  else: string;
};
export type WorkflowStep = AgentStep | ApprovalStep | WaitStep | ConditionStep;
export type StepType = WorkflowStep["type"];

export interface WorkflowDefinition {
  trigger: { kind: "manual" | "schedule" | "webhook"; cron?: string };
  steps: WorkflowStep[];
}

/** In the order of the buttons that add them. */
export const STEP_TYPE_LABELS: Record<StepType, string> = {
  agent: "Team member does work",
  approval: "Person approves",
  wait: "Wait",
  condition: "Branch on a result",
};

export const CONDITION_OPS = [
  ["contains", "contains"],
  ["not_contains", "does not contain"],
  ["equals", "equals"],
  ["is_empty", "is empty"],
  ["not_empty", "is not empty"],
] as const;
export const takesValue = (op: string): boolean => op !== "is_empty" && op !== "not_empty";

export function newWorkflowStep(type: StepType, ids: readonly string[]): WorkflowStep {
  let number = 1;
  while (ids.includes(`${type}_${number}`)) number++;
  const id = `${type}_${number}`;
  if (type === "agent") return { id, type, agent_id: "", title: "", instructions: "" };
  if (type === "approval") return { id, type, message: "", timeout_hours: 24 };
  if (type === "wait") return { id, type, minutes: 60 };
  // biome-ignore lint/suspicious/noThenProperty: the form of stored workflows
  return { id, type, source: "", op: "contains", value: "", then: "end", else: "end" };
}

export const stepName = ({ name, id }: WorkflowStep): string => name?.trim() || id;
