/** What kinds of work an agent can be sent to do: the built-in modes and the user's own. */
import { findCustomMode } from "./customModes.ts";

export interface AgentModeSpec {
  label: string;
  hint: string;
  /** Put before the goal of each agent; empty for built-in modes, whose instructions the local service holds. */
  systemHint: string;
  /** Agents that may run at once. */
  maxConcurrency: number;
}

const builtIn = (label: string, hint: string, maxConcurrency = 1): AgentModeSpec => ({
  label,
  hint,
  systemHint: "",
  maxConcurrency,
});

/** In menu order. */
export const AGENT_MODES = {
  build: builtIn("Build", "Plan and implement the change end-to-end"),
  plan: builtIn("Plan", "Think first, propose a step-by-step plan"),
  debug: builtIn("Debug", "Reproduce, diagnose and fix a defect"),
  multitask: builtIn("Multitask", "Fan out into parallel agents", 3),
  ask: builtIn("Ask", "Answer questions, read-only"),
  review: builtIn("Review", "Critique a change without rewriting it"),
  refactor: builtIn("Refactor", "Restructure without changing behavior"),
  test: builtIn("Test", "Write tests that earn their place"),
  orchestrate: builtIn("Orchestrate", "Coordinate slices into a whole"),
};
export type AgentModeId = keyof typeof AGENT_MODES;
export const AGENT_MODE_IDS = Object.keys(AGENT_MODES) as AgentModeId[];

const isBuiltIn = (id: string): id is AgentModeId => Object.hasOwn(AGENT_MODES, id);

/** An id that nobody knows any more is treated as the mode that changes nothing. */
export function resolveModeSpec(id: string): AgentModeSpec {
  if (isBuiltIn(id)) return AGENT_MODES[id];
  const custom = findCustomMode(id);
  if (!custom) return AGENT_MODES.plan;
  const { label, hint, instructions, maxConcurrency } = custom;
  return { label, hint, systemHint: instructions, maxConcurrency };
}
