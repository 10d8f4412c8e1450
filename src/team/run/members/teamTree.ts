import type { TeamMember } from "../../../lib/agentTeam/records.ts";
export interface TeamRow<Member> {
  member: Member;
  /** 0 at the top of the team. */
  depth: number;
}

/** Everybody once, below whom they report to. Of those who report to each other in a circle, the first comes on top. */
export function orderTeamTree<Member extends Pick<TeamMember, "id" | "reports_to">>(
  members: readonly Member[],
): TeamRow<Member>[] {
  const ids = new Set(members.map(({ id }) => id));
  const isTop = ({ reports_to }: Member) => !reports_to || !ids.has(reports_to);
  const rows: TeamRow<Member>[] = [];
  const placed = new Set<string>();
  const place = (member: Member, depth: number) => {
    if (placed.has(member.id)) return;
    placed.add(member.id);
    rows.push({ member, depth });
    for (const report of members) if (report.reports_to === member.id) place(report, depth + 1);
  };
  for (const member of members.filter(isTop)) place(member, 0);
  for (const member of members) place(member, 0);
  return rows;
}
