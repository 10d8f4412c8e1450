import { CardBoard } from "../../app/suite/cardBoard/CardBoard.tsx";
import type { CloudQuery } from "../../app/useCloudQuery.ts";
import { personName } from "../../lib/format/person.ts";
import type { WorkspacePerson } from "../../services/cloud/people.ts";
import {
  type BoardColumn,
  ISSUE_STATUS_COLUMNS,
  type ItIssue,
  moveItIssue,
  PRIORITY_SYMBOLS,
} from "./client.ts";

interface IssueBoardProps {
  columns: readonly BoardColumn[];
  people: readonly WorkspacePerson[];
  selected: string | null;
  onOpen(id: string): void;
  act: CloudQuery<unknown>["act"];
}

export const IssueBoard = ({ columns, people, selected, onOpen, act }: IssueBoardProps) => (
  <CardBoard
    label="Issues"
    columns={ISSUE_STATUS_COLUMNS.map(([id, name]) => ({
      id,
      name,
      cards: columns.find(({ status }) => status === id)?.issues ?? [],
    }))}
    nameOf={({ key, title }: ItIssue) => `${key} ${title}`}
    selected={selected}
    onOpen={({ id }) => onOpen(id)}
    onMove={({ id }, status, rank) => act(() => moveItIssue(id, status, rank))}
  >
    {(issue) => <IssueCard issue={issue} people={people} />}
  </CardBoard>
);

function IssueCard({ issue, people }: { issue: ItIssue; people: readonly WorkspacePerson[] }) {
  const { key, priority, type, title, assignee_user_id } = issue;
  return (
    <>
      <small>
        {key}{" "}
        <span role="img" aria-label={`${priority} priority`}>
          {PRIORITY_SYMBOLS[priority]}
        </span>
        {type !== "task" && ` ${type}`}
      </small>
      <span>{title}</span>
      {assignee_user_id && <small>{personName(people.find(({ id }) => id === assignee_user_id))}</small>}
    </>
  );
}
