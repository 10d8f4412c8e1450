/** The workspace's team members that are agents: tasks, issues, deals and requests can be handed to them. */
import type { TeamMember } from "../../lib/agentTeam/records.ts";
import type { CoreRepository } from "../../lib/hostedGit/records.ts";
import { cloudRequest } from "./client.ts";

export const listTeamMembers = async (signal?: AbortSignal): Promise<TeamMember[]> =>
  (await cloudRequest<{ agents: TeamMember[] }>("/v1/run/agents", { signal })).agents;

/** With those that were archived. */
export const listAllTeamMembers = async (signal?: AbortSignal): Promise<TeamMember[]> =>
  (await cloudRequest<{ agents: TeamMember[] }>("/v1/run/agents?include_archived=true", { signal })).agents;

/** Repositories whose code a team member may be let change: those hosted here, and those that runs reach at GitHub. */
export async function listCodeRepositories(signal?: AbortSignal): Promise<{ name: string; label: string }[]> {
  const [hosted, github] = await Promise.all([
    cloudRequest<CoreRepository[]>("/v1/core/repos", { signal }),
    cloudRequest<{ installations: { repositories: string[] }[] }>("/v1/github", { signal }),
  ]);
  return [
    ...hosted.map(({ tenant_id, slug, name }) => ({ name: `${tenant_id}/${slug}`, label: name })),
    ...github.installations.flatMap(({ repositories }) =>
      repositories.map((name) => ({ name, label: name })),
    ),
  ];
}
