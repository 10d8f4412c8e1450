/** What people change about an issue, and the record of it that everybody can read. */
import type { IssuePriority, IssueStatus, ItIssueDetails } from "../../../src/lib/manage/it.ts";
import type { Spot } from "../../../src/lib/ranks.ts";
import { type Account, findAccount } from "../../accounts/accounts.ts";
import { notify } from "../../notifications/notifications.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { endOf, keepApart, rankIn } from "../ranks.ts";
import { tickItems } from "./checklistItems.ts";
import { columnOf, type Issue, requireIssue, STATUSES } from "./issues.ts";
import { requireSprint } from "./sprints.ts";

/**
 * The ascending ids give the order in which `listChanges` shows the record.
 */
export const changeMigrations: Migrations = {
  group: "it-changes",
  steps: [
    `CREATE TABLE it_changes (
       id INTEGER PRIMARY KEY,
       issue_id TEXT NOT NULL REFERENCES it_issues (id) ON DELETE CASCADE,
       -- Null: an agent or the control plane itself
       user_id TEXT,
       field TEXT NOT NULL,
       new TEXT,
       created_at TEXT NOT NULL
     );
     CREATE INDEX it_changes_by_issue ON it_changes (issue_id, id);`,
  ],
};

/** Null empties a member. */
export interface IssueChanges {
  status?: IssueStatus | undefined;
  priority?: IssuePriority | undefined;
  assignee_user_id?: string | null | undefined;
  sprint_id?: string | null | undefined;
}

interface Change {
  field: string;
  /** The new value as people read it. */
  new: string | null;
}

export const listChanges = (db: Database, issueId: string): ItIssueDetails["activity"] =>
  db.all<Change & { user_id: string | null }>(
    "SELECT user_id, field, new FROM it_changes WHERE issue_id = ? ORDER BY id",
    issueId,
  );

/**
 * Names are stored as they read at the time, not as ids, so an entry stays as it is when a person
 * or sprint is renamed later.
 */
export function recordChange(db: Database, issueId: string, userId: string | null, change: Change): void {
  db.run(
    "INSERT INTO it_changes (issue_id, user_id, field, new, created_at) VALUES (?, ?, ?, ?, ?)",
    issueId,
    userId,
    change.field,
    change.new,
    new Date().toISOString(),
  );
}

export const changeIssue = (db: Database, account: Account, id: string, changes: IssueChanges): void =>
  db.transaction(() => {
    // Read once, before anything is written: every comparison below is with the state before the
    // change, and a value that stays the same leaves neither an entry nor a notification. As all
    // of it is one transaction, a sprint refused at the end also undoes a new status.
    const issue = requireIssue(db, account, id);
    const record = (field: string, value: string | null) =>
      recordChange(db, id, account.id, { field, new: value });
    const { status, priority, assignee_user_id: assignee, sprint_id: sprint } = changes;

    if (status && status !== issue.status) {
      // An issue whose status is changed without a given place goes to the end of its new column.
      putInColumn(db, issue, status, endOf(db, columnOf(issue.project_id, status)));
      record("status", STATUSES[status]);
    }
    if (priority && priority !== issue.priority) {
      db.run("UPDATE it_issues SET priority = ? WHERE id = ?", priority, id);
      record("priority", priority);
    }
    if (assignee !== undefined && assignee !== issue.assignee_user_id) {
      // Null skips the check and takes the issue from whoever had it; the record then holds null
      // instead of a name.
      const person = assignee && requireTeammate(db, account, assignee);
      db.run("UPDATE it_issues SET assignee_user_id = ? WHERE id = ?", assignee, id);
      record("assignee", person ? person.name : null);
      // Whoever takes an issue on themselves isn't notified.
      if (person && person.id !== account.id) {
        notify(db, person.id, {
          title: `${account.name} gave you ${issue.key}`,
          body: issue.title,
          target: { module: "manage", kind: "issue", id },
        });
      }
    }
    if (sprint !== undefined && sprint !== issue.sprint_id) {
      const target = sprint && requireSprint(db, account, sprint);
      // Refuses a closed sprint and one of another project. Null has no target, so it passes and
      // is recorded as "Backlog".
      if (target && (target.project_id !== issue.project_id || target.state === "closed")) {
        throw failure(409, `${target.name} takes no issues of this project.`);
      }
      db.run("UPDATE it_issues SET sprint_id = ?, left_sprint_id = NULL WHERE id = ?", sprint, id);
      record("sprint", target ? target.name : "Backlog");
    }
  });

/** To a place among the others of a column. */
export const moveIssue = (
  db: Database,
  account: Account,
  id: string,
  status: IssueStatus,
  spot: Spot,
): void =>
  db.transaction(() => {
    const issue = requireIssue(db, account, id);
    putInColumn(db, issue, status, rankIn(db, columnOf(issue.project_id, status), id, spot));
    // A move within the same column changes only the rank and isn't recorded.
    if (status !== issue.status) recordChange(db, id, account.id, { field: "status", new: STATUSES[status] });
  });

function putInColumn(
  db: Database,
  { id, project_id, status: former, closed_at }: Issue,
  status: IssueStatus,
  rank: number,
): void {
  const isClosed = status === "done" || status === "cancelled";
  // An issue done on Monday keeps that time when moved within its column. Cancelled on Wednesday,
  // it gets Wednesday's; put back among the open ones, it has none.
  const closedAt = status === former ? closed_at : new Date().toISOString();
  db.run(
    "UPDATE it_issues SET status = ?, rank = ?, closed_at = ? WHERE id = ?",
    status,
    rank,
    isClosed ? closedAt : null,
    id,
  );
  // Has to follow the update, since only then does the column contain the issue with its new rank.
  keepApart(db, columnOf(project_id, status));
  // Runs only when the issue enters or leaves "done": entering passes true, leaving false. Going
  // from open to cancelled leaves the items alone.
  if ((status === "done") !== (former === "done")) tickItems(db, id, status === "done");
}

function requireTeammate(db: Database, { tenantId }: Account, id: string): Account {
  const person = findAccount(db, id);
  // An unknown id ends here too, because its missing workspace never equals the account's.
  if (person?.tenantId !== tenantId) throw failure(404, "This person isn't in your workspace.");
  return person;
}
