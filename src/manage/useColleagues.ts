import { useMemo } from "react";
import { useCloudQuery } from "../app/useCloudQuery.ts";
import type { TeamMember } from "../lib/agentTeam/records.ts";
import { personName } from "../lib/format/person.ts";
import { listPeople, type WorkspacePerson } from "../services/controlPlane/people.ts";
import { listTeamMembers } from "../services/controlPlane/teamMembers.ts";

export interface Colleagues {
  people: readonly WorkspacePerson[];
  /** Team members that are agents and take work. */
  agents: readonly TeamMember[];
  /** "🤖 Mira" for an agent, "Someone" for a person who isn't known. */
  nameOf(userId: string | null | undefined, agentId?: string | null): string;
}

const NOBODY: never[] = [];

/** Who can be given work. The page can also be used without knowing them. */
export function useColleagues(): Colleagues {
  const { data: people = NOBODY } = useCloudQuery(["people"], listPeople);
  const { data: members = NOBODY } = useCloudQuery(["team-members"], listTeamMembers);
  return useMemo(() => {
    const agents = members.filter(({ status }) => status === "active");
    return {
      people,
      agents,
      nameOf: (userId, agentId) =>
        agentId
          ? `🤖 ${agents.find(({ id }) => id === agentId)?.name ?? "AI agent"}`
          : personName(people.find(({ id }) => id === userId)),
    };
  }, [people, members]);
}
