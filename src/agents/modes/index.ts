/** The agent modes: catalogue, the user's own, and the plan that a mode makes of a goal. */
export { type AgentPlan, buildAgentPlan, splitGoalIntoLanes } from "./agentPlan.ts";
export {
  type CustomMode,
  type CustomModeDraft,
  deleteCustomMode,
  findCustomMode,
  isCustomModeId,
  listCustomModes,
  saveCustomMode,
  subscribeCustomModes,
} from "./customModes.ts";
export {
  AGENT_MODE_IDS,
  AGENT_MODES,
  type AgentModeId,
  type AgentModeSpec,
  resolveModeSpec,
} from "./modes.ts";
