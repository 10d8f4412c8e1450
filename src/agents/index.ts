/** What views above use of the agent engine. */
export {
  AgentFleetContext,
  AgentFleetProvider,
  useFleet,
} from "./fleet/FleetProvider.tsx";
export { mayClear } from "./fleet/putAway.ts";
export type * from "./types.ts";
