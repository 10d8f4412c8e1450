/** The workspace's team members that are agents: issues, deals and requests can be handed to them. */
import { cloudRequest } from "./client.ts";

export interface TeamMember {
  id: string;
  name: string;
  status: "active" | "archived";
}

export const listTeamMembers = async (signal?: AbortSignal): Promise<TeamMember[]> =>
  (await cloudRequest<{ agents: TeamMember[] }>("/v1/run/agents", { signal })).agents;
