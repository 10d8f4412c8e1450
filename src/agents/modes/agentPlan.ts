/** Turns a goal into the agents that work on it. */
import type { AgentSpec } from "../../lib/orchestratorApi.ts";
import { findCustomMode } from "./customModes.ts";
import { resolveModeSpec } from "./modes.ts";

export interface AgentPlan {
  goal: string;
  displayGoal: string;
  agents: AgentSpec[];
  maxConcurrency: number;
}

/** Line breaks, semicolons, the word "and", and the numbers of a numbered list. */
const BETWEEN_TASKS = /[\r\n]+|[ \t]*;[ \t]*|\s+and\s+|^[ \t]*\d+[.)](?!\d)[ \t]*/gim;

/** The separate tasks in a goal, `max` at most; the whole goal when it holds only one. */
export function splitGoalIntoLanes(goal: string, max: number): string[] {
  const tasks = goal
    .split(BETWEEN_TASKS)
    .map((task) => task.trim())
    .filter(Boolean);
  const distinct = [...new Set(tasks)];
  return distinct.length > 1 ? distinct.slice(0, max) : [goal.trim()];
}

const READERS = ["ask", "review"];

export function buildAgentPlan(modeId: string, goal: string): AgentPlan {
  const { label, systemHint, maxConcurrency } = resolveModeSpec(modeId);
  const isCustom = findCustomMode(modeId) !== undefined;
  const agent = (key: string, name: string, task: string): AgentSpec => ({
    key,
    name,
    role: READERS.includes(modeId) ? "reader" : "worker",
    goal: systemHint ? `${systemHint}\n\n${task}` : task,
    depends_on: [],
    // The local service knows the built-in modes only.
    ...(!isCustom && { mode: modeId }),
  });
  const inLanes = modeId === "multitask" || (isCustom && maxConcurrency > 1);
  const agents = inLanes
    ? splitGoalIntoLanes(goal, maxConcurrency).map((task, i) =>
        agent(`lane-${i + 1}`, `Worker ${i + 1}`, task),
      )
    : [agent("main", label, goal)];
  return { goal, displayGoal: goal, agents, maxConcurrency };
}
