import type { Account } from "../../accounts/accounts.ts";
import type { Database } from "../../shared/database.ts";
import { createIssue } from "./issues.ts";
import { listProjects } from "./projects.ts";

/** Makes issues of what HR's checklists leave to IT, also of checklists that were started before IT had a project. */
export function fileItItems(db: Database, account: Account): void {
  const project = listProjects(db, account).find(({ archived }) => !archived);
  if (!project) return;
  const waiting = db.all<{ id: string; title: string; subject_name: string; due_on: string | null }>(
    `SELECT i.id, i.title, c.subject_name, i.due_on FROM hr_checklist_items i
     JOIN hr_checklists c ON c.id = i.checklist_id
     WHERE c.tenant_id = ? AND i.owner = 'it' AND i.it_issue_id IS NULL AND i.done = 0 ORDER BY i.rowid`,
    account.tenantId,
  );
  for (const { id, title, subject_name, due_on } of waiting) {
    const issueId = createIssue(db, project, {
      title: `${title}: ${subject_name}`,
      description: due_on ? `Due on ${due_on}.` : "",
      creator: account,
    });
    db.run("UPDATE hr_checklist_items SET it_issue_id = ? WHERE id = ?", issueId, id);
  }
}

/** What IT has done is done on HR's checklist, until the issue is opened again. */
export const tickItems = (db: Database, issueId: string, isDone: boolean) =>
  db.run("UPDATE hr_checklist_items SET done = ? WHERE it_issue_id = ?", Number(isDone), issueId);
