/** The workspace's team members that are agents: tasks, issues, deals and requests can be handed to them. */
import { cloudRequest } from "./client.ts";

export interface TeamMember {
  id: string;
  name: string;
  /** What it was hired as. */
  role_slug: string;
  /** What it should know about the business. */
  instructions: string;
  /** null: no limit. */
  monthly_budget_usd: number | null;
  spent_this_month_usd: number;
  /** A manager looks at its work before that counts as done. */
  review_required: boolean;
  review_sla_hours: number;
  /** Another member, which may leave parts of its work to it. */
  reports_to: string | null;
  /** "owner/repo" that it may change through a cloud agent. */
  build_repos: string[];
  status: "active" | "archived";
  /** Where people of the workspace can send it work. */
  email?: string;
}

export const listTeamMembers = async (signal?: AbortSignal): Promise<TeamMember[]> =>
  (await cloudRequest<{ agents: TeamMember[] }>("/v1/run/agents", { signal })).agents;
