/** What a workflow consists of. */
import type { StepType, WorkflowStep } from "../../../lib/agentTeam/records.ts";

/** In the order of the buttons that add them. */
export const STEP_TYPE_LABELS: Record<StepType, string> = {
  agent: "Team member does work",
  approval: "Person approves",
  wait: "Wait",
  condition: "Branch on a result",
};

/**
 * Pairs of the stored operator and the words shown for it. The first of each pair must stay as it
 * is, since steps hold it in op.
 */
export const CONDITION_OPS = [
  ["contains", "contains"],
  ["not_contains", "does not contain"],
  ["equals", "equals"],
  ["is_empty", "is empty"],
  ["not_empty", "is not empty"],
] as const;
/**
 * Only the two checks for emptiness go without a value; an operator not listed above counts as
 * taking one.
 */
export const takesValue = (op: string): boolean => op !== "is_empty" && op !== "not_empty";

/**
 * Takes the lowest free number of the type: with "wait_1" and "wait_3" in ids, a new wait becomes
 * "wait_2". The ids must therefore include those of all present steps.
 */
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

/**
 * A name of nothing but spaces also falls back to the id.
 */
export const stepName = ({ name, id }: WorkflowStep): string => name?.trim() || id;
