import { useMemo } from "react";
import { useCloudQuery } from "../app/useCloudQuery.ts";
import type { TeamMember } from "../lib/agentTeam/records.ts";
import { personName } from "../lib/format/person.ts";
import { listEverybody, type WorkspacePerson } from "../services/controlPlane/people.ts";
import { listAllTeamMembers } from "../services/controlPlane/teamMembers.ts";

export interface Colleagues {
  people: readonly WorkspacePerson[];
  /** Team members that are agents and take work. */
  agents: readonly TeamMember[];
  /** "🤖 Mira" for an agent, "Someone" for a person who isn't known. */
  nameOf(userId: string | null | undefined, agentId?: string | null): string;
}

const NOBODY: never[] = [];
const NO_PEOPLE = { people: NOBODY, former: NOBODY };

/** Who can be given work. The page can also be used without knowing them. */
export function useColleagues(): Colleagues {
  const { data: everybody = NO_PEOPLE } = useCloudQuery(["people"], listEverybody);
  const { data: members = NOBODY } = useCloudQuery(["all-team-members"], listAllTeamMembers);
  return useMemo(() => {
    const { people, former } = everybody;
    const known = [...people, ...former];
    const agents = members.filter(({ status }) => status === "active");
    return {
      people,
      agents,
      nameOf: (userId, agentId) =>
        agentId
          ? `🤖 ${members.find(({ id }) => id === agentId)?.name ?? "AI agent"}`
          : personName(known.find(({ id }) => id === userId)),
    };
  }, [everybody, members]);
}
