/*
 * Stores issues and reads them back singly or as the columns of a board. The reads share one
 * SELECT, which puts the key together from project and number and works out the first answer from
 * the comments. New issues get their number and their rank inside one transaction. Reads by
 * account filter by tenant; the others leave that to their caller.
 */
import type {
  BoardColumn,
  IssuePriority,
  IssueStatus,
  ItIssue,
  ItProject,
} from "../../../src/lib/manage/it.ts";
import type { ColumnPart } from "../../../src/lib/newest.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { type ClosedCard, lastClosed } from "../lastClosed.ts";
import { endOf } from "../ranks.ts";

/**
 * Later steps also fill rows that exist by then. Closed issues take `created_at` as their closing
 * time, and issues whose description looks like a quoted message get empty own words, so that the
 * quotation isn't taken for a colleague's text.
 */
export const issueMigrations: Migrations = {
  group: "it-issues",
  steps: [
    `CREATE TABLE it_issues (
       id TEXT PRIMARY KEY,
       project_id TEXT NOT NULL REFERENCES it_projects (id) ON DELETE CASCADE,
       number INTEGER NOT NULL,
       title TEXT NOT NULL,
       description TEXT NOT NULL,
       status TEXT NOT NULL,
       priority TEXT NOT NULL,
       type TEXT NOT NULL,
       rank REAL NOT NULL,
       creator_id TEXT,
       assignee_user_id TEXT,
       agent_id TEXT,
       sprint_id TEXT,
       requester_email TEXT,
       created_at TEXT NOT NULL,
       UNIQUE (project_id, number)
     );
     CREATE INDEX it_issues_by_status ON it_issues (project_id, status, rank);`,
    "CREATE INDEX it_issues_by_sprint ON it_issues (sprint_id);",
    `ALTER TABLE it_issues ADD COLUMN closed_at TEXT;
     UPDATE it_issues SET closed_at = created_at WHERE status IN ('done', 'cancelled');`,
    `-- What colleagues have written themselves, where the issue quotes others; null: title and description
     ALTER TABLE it_issues ADD COLUMN own_words TEXT;
     UPDATE it_issues SET own_words = '' WHERE description LIKE 'From %, %' || char(10) || char(10) || '%';`,
    `-- The sprint at whose end it was unfinished, until it is put elsewhere by hand
     ALTER TABLE it_issues ADD COLUMN left_sprint_id TEXT;`,
  ],
};

/** With their names on the board and in the history; cancelled issues have no column. */
export const STATUSES = {
  todo: "To do",
  in_progress: "In progress",
  in_review: "In review",
  done: "Done",
  cancelled: "Cancelled",
} satisfies Record<IssueStatus, string>;
/**
 * The board shows its columns in the order of the keys in `STATUSES`, so moving a key there moves
 * a column.
 */
const COLUMNS = (Object.keys(STATUSES) as IssueStatus[]).filter((status) => status !== "cancelled");

/**
 * `sla` is left out because it isn't stored: it depends on the desk's present targets and is
 * worked out by whoever needs it.
 */
export interface Issue extends Omit<ItIssue, "sla"> {
  project_id: string;
  created_at: string;
  /** When whoever waits had the first answer. */
  responded_at: string | null;
  /** Done or cancelled. */
  closed_at: string | null;
}

/**
 * Without a requester's address, the first answer is the earliest comment by somebody other than
 * the creator: if the creator comments at 09:00 and a colleague at 10:00, it is 10:00. With an
 * address, only comments whose mail was sent count. `IS NOT` also compares null, so a missing
 * creator doesn't make the test fail. The text ends before WHERE, which callers add.
 */
const selectIssues = (
  description = "i.description",
) => `SELECT i.id, p.key || '-' || i.number AS key, i.project_id, i.title, ${description} AS description, i.status, i.priority,
    i.type, i.rank, i.assignee_user_id, i.agent_id, i.sprint_id, i.requester_email, i.created_at, i.closed_at,
    (SELECT min(c.created_at) FROM it_comments c WHERE c.issue_id = i.id AND CASE
       WHEN i.requester_email IS NULL THEN coalesce(c.agent_id, c.author_user_id) IS NOT i.creator_id
       ELSE c.email_state = 'sent' END) AS responded_at
  FROM it_issues i JOIN it_projects p ON p.id = i.project_id`;
const ISSUE = selectIssues();

/**
 * Looks at no tenant, so it suits only callers that have settled access already.
 */
export const getIssue = (db: Database, id: string) => db.get<Issue>(`${ISSUE} WHERE i.id = ?`, id);

export function requireIssue(db: Database, { tenantId }: Account, id: string): Issue {
  // The tenant stands in the query itself, so an issue of another tenant looks just like a missing
  // one.
  const issue = db.get<Issue>(`${ISSUE} WHERE p.tenant_id = ? AND i.id = ?`, tenantId, id);
  if (!issue) throw failure(404, "This issue doesn't exist any more.");
  return issue;
}

/** Null: title and description. */
export const readOwnWords = (db: Database, { id, requester_email }: Issue): string | null =>
  requester_email === null
    ? (db.get<{ own_words: string | null }>("SELECT own_words FROM it_issues WHERE id = ?", id)?.own_words ??
      null)
    : "";

/** Cards show no description, and those of a thousand issues are a third of a megabyte. */
const CARD = selectIssues("''");

/** `sprintId`: only what belongs to that sprint. `done`: the part of what is done. */
export function listColumns(
  db: Database,
  projectId: string,
  { sprintId = null, done }: { sprintId?: string | null | undefined; done: ColumnPart },
): (Omit<BoardColumn, "issues"> & { issues: Issue[] })[] {
  return COLUMNS.map((status) => {
    // A null for the sprint or for the ids switches that condition off. An empty list of ids is
    // something else: it becomes "[]" and finds no cards. The ids travel as one JSON value, so
    // their number doesn't change the statement.
    const read = <T>(select: string, only?: readonly ClosedCard[]) =>
      db.all<T>(
        `${select} WHERE i.project_id = ?1 AND i.status = ?2 AND (?3 IS NULL OR i.sprint_id = ?3)
           AND (?4 IS NULL OR i.id IN (SELECT value FROM json_each(?4)))
         ORDER BY i.rank, i.id`,
        projectId,
        status,
        sprintId,
        only ? JSON.stringify(only.map(({ id }) => id)) : null,
      );
    if (status !== "done") return { status, issues: read<Issue>(CARD) };
    // The done column is read in two steps: first only ids and closing times, from which
    // `lastClosed` picks the part to show, then the full cards of that part. This spares reading
    // every finished issue in full.
    const { shown, earlier } = lastClosed(
      read<ClosedCard>("SELECT i.id, i.closed_at FROM it_issues i"),
      done,
    );
    // The cards come back by rank, whatever the order of `shown`.
    return { status, issues: read<Issue>(CARD, shown), earlier };
  });
}

/** The cards among which an issue's rank puts it. */
export const columnOf = (projectId: string, status: IssueStatus) => ({
  table: "it_issues",
  where: "project_id = ? AND status = ?",
  values: [projectId, status],
});

/**
 * Without a type or priority, an issue becomes a "task" of "medium" priority.
 */
interface NewIssue {
  title: string;
  description: string;
  type?: "task" | "request" | "incident";
  priority?: IssuePriority;
  /** Null: somebody without an account. */
  creator: Account | null;
  /**
   * Also decides how the first answer is counted, and makes `readOwnWords` answer an empty string.
   */
  requester_email?: string;
  /** What colleagues have written themselves, where the issue quotes others. Default: title and description. */
  own_words?: string | undefined;
}

/** Stands at the end of its column. Answers its id. */
export const createIssue = (db: Database, project: ItProject, issue: NewIssue): string =>
  db.transaction(() => {
    // Checked before the first write, so an archived project doesn't use up a number.
    if (project.archived) throw failure(409, `${project.name} is archived and takes no new issues.`);
    const id = newId("issue");
    // Has to run before the insert, which reads `last_number` from the same row: from 41 it goes
    // to 42, and the issue becomes number 42. Both stand in one transaction, so two issues can't
    // get the same number.
    db.run("UPDATE it_projects SET last_number = last_number + 1 WHERE id = ?", project.id);
    // The selected `id` is the project's and fills `project_id`; the issue's own id is the first
    // parameter. `closed_at` and the sprint aren't named and so start as null.
    db.run(
      `INSERT INTO it_issues (id, project_id, number, title, description, status, priority, type, rank, creator_id,
         requester_email, own_words, created_at)
       SELECT ?, id, last_number, ?, ?, 'todo', ?, ?, ?, ?, ?, ?, ? FROM it_projects WHERE id = ?`,
      id,
      issue.title,
      issue.description,
      issue.priority ?? "medium",
      issue.type ?? "task",
      endOf(db, columnOf(project.id, "todo")),
      issue.creator?.id ?? null,
      issue.requester_email ?? null,
      issue.own_words ?? null,
      new Date().toISOString(),
      project.id,
    );
    return id;
  });
