/*
 * Lists the team as an indented tree, and apart from it the archived members. The tree is flat
 * markup: orderTeamTree gives the rows in order with a depth, and only the left margin shows who
 * is below whom. Opening, archiving and hiring are handed to the parent, which owns the team. The
 * archived members are loaded here, so a restore loads them again, but only after onRestore has
 * answered true.
 */
import { Button, IconButton } from "../../../app/controls/Button.tsx";
import { EmptyState } from "../../../app/controls/EmptyState.tsx";
import { Tag } from "../../../app/controls/Tag.tsx";
import { useCloudQuery } from "../../../app/useCloudQuery.ts";
import type { TeamMember } from "../../../lib/agentTeam/records.ts";
import { listArchivedMembers } from "../client.ts";
import { formatBudgetAmount } from "../figures.ts";
import { orderTeamTree } from "./teamTree.ts";

/** The members who take no more work, with a button that brings them back. */
export function ArchivedMembers({ onRestore }: { onRestore(member: TeamMember): Promise<boolean> }) {
  const { data = [], reload } = useCloudQuery(["archived-members"], listArchivedMembers);
  // Covers loading as well, when data falls back to an empty list, so the heading doesn't appear
  // before there is somebody to show.
  if (data.length === 0) return null;
  return (
    <section className="run-column run-archive" aria-label="Archived">
      <h4>Archived</h4>
      <ul className="run-list">
        {data.map((member) => (
          <li key={member.id} className="run-archived">
            <span>{member.name}</span>
            <Button
              variant="quiet"
              aria-label={`Restore ${member.name}`}
              onClick={async () => (await onRestore(member)) && reload()}
            >
              Restore
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}

/** Pixels for each level below the top. */
const INDENT = 20;

interface TeamListProps {
  /** Undefined until they are loaded. */
  members: readonly TeamMember[] | undefined;
  onOpen(id: string): void;
  onArchive(member: TeamMember): void;
  /**
   * Called only from the empty state; the list of members has no button for it.
   */
  onHire(): void;
}

export function TeamList({ members, onOpen, onArchive, onHire }: TeamListProps) {
  // Undefined isn't a length of 0, so a team that is still loading gets an empty list below and
  // not the invitation to hire.
  if (members?.length === 0) {
    return (
      <EmptyState icon="users" title="No one on your team yet">
        <p>Hire your first AI team member to start handing off work.</p>
        <Button variant="primary" onClick={onHire}>
          Hire
        </Button>
      </EmptyState>
    );
  }
  // A member two levels below the top has depth 2 and so a margin of 40 pixels.
  return (
    <ul className="run-list">
      {orderTeamTree(members ?? []).map(({ member, depth }) => (
        <li key={member.id} className="run-row" style={{ marginLeft: depth * INDENT }}>
          <button type="button" className="run-open" onClick={() => onOpen(member.id)}>
            <span>
              <strong>{member.name}</strong>
              <small>{member.role_slug}</small>
            </span>
            <Tag>
              {formatBudgetAmount(member.spent_this_month_usd)} /{" "}
              {formatBudgetAmount(member.monthly_budget_usd)}
            </Tag>
          </button>
          <IconButton
            icon="archive"
            label={`Archive ${member.name}`}
            tip="Archive"
            onClick={() => onArchive(member)}
          />
        </li>
      ))}
    </ul>
  );
}
