/** The workspace's team members that are agents: tasks, issues, deals and requests can be handed to them. */
import type { TeamMember } from "../../lib/agentTeam/records.ts";
import { cloudRequest } from "./client.ts";

export const listTeamMembers = async (signal?: AbortSignal): Promise<TeamMember[]> =>
  (await cloudRequest<{ agents: TeamMember[] }>("/v1/run/agents", { signal })).agents;
