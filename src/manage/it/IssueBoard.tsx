/*
 * Draws the issues of a project as a board with one column per status. The columns' names and
 * order come from the fixed status list, their cards from the caller, and a moved card is sent to
 * the server through the caller's act.
 */
import { useCallback } from "react";
import { type BoardColumn, CardBoard } from "../../app/suite/cardBoard/CardBoard.tsx";
import type { CloudQuery } from "../../app/useCloudQuery.ts";
import { ISSUE_STATUS_COLUMNS, type ItIssue, PRIORITY_SYMBOLS } from "../../lib/manage/it.ts";
import type { Colleagues } from "../useColleagues.ts";
import { moveItIssue } from "./client.ts";
import { SlaBadge } from "./desk/SlaBadge.tsx";

interface IssueBoardProps {
  /**
   * Without a name, as the board takes it from the status list.
   */
  columns: readonly Omit<BoardColumn<ItIssue>, "name">[];
  nameOf: Colleagues["nameOf"];
  selected: string | null;
  onOpen(id: string): void;
  act: CloudQuery<unknown>["act"];
  onShowEarlier(column: string): void;
}

export function IssueBoard({ columns, nameOf, selected, onOpen, act, onShowEarlier }: IssueBoardProps) {
  // Keeps the same function until nameOf changes, so a redraw of the board alone doesn't hand
  // CardBoard a new one.
  const drawCard = useCallback((issue: ItIssue) => <IssueCard issue={issue} nameOf={nameOf} />, [nameOf]);
  // The order of the spread matters: a status the answer lacks keeps the empty cards, and one it
  // has replaces them.
  return (
    <CardBoard
      label="Issues"
      columns={ISSUE_STATUS_COLUMNS.map(([id, name]) => ({
        cards: [],
        ...columns.find((column) => column.id === id),
        id,
        name,
      }))}
      onShowEarlier={onShowEarlier}
      nameOf={({ key, title }) => `${key} ${title}`}
      selected={selected}
      onOpen={({ id }) => onOpen(id)}
      onMove={({ id }, { column, ...spot }) => act(() => moveItIssue(id, column, spot))}
    >
      {drawCard}
    </CardBoard>
  );
}

/**
 * The type is written out only when it isn't "task", and the name line is left out when neither a
 * person nor an agent has the issue.
 */
function IssueCard({ issue, nameOf }: { issue: ItIssue; nameOf: Colleagues["nameOf"] }) {
  const { key, priority, type, title, assignee_user_id, agent_id } = issue;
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
      <SlaBadge issue={issue} />
      {(agent_id || assignee_user_id) && <small>{nameOf(assignee_user_id, agent_id)}</small>}
    </>
  );
}
