import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { requireProject } from "./projects.ts";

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
  ],
};

export interface Issue {
  id: string;
  /** "OPS-12" */
  key: string;
  title: string;
  description: string;
  status: "todo" | "in_progress" | "in_review" | "done" | "cancelled";
  priority: "low" | "medium" | "high" | "urgent";
  type: string;
  rank: number;
  assignee_user_id: string | null;
  agent_id: string | null;
  /** Null: the backlog. */
  sprint_id: string | null;
  /** Of somebody who asked by mail. */
  requester_email: string | null;
}

const ISSUE = `SELECT i.id, p.key || '-' || i.number AS key, i.title, i.description, i.status, i.priority, i.type, i.rank,
    i.assignee_user_id, i.agent_id, i.sprint_id, i.requester_email
  FROM it_issues i JOIN it_projects p ON p.id = i.project_id WHERE p.tenant_id = ?`;

export function requireIssue(db: Database, { tenantId }: Account, id: string): Issue {
  const issue = db.get<Issue>(`${ISSUE} AND i.id = ?`, tenantId, id);
  if (!issue) throw failure(404, "This issue doesn't exist any more.");
  return issue;
}

interface NewIssue {
  project_id: string;
  title: string;
  description: string;
}

/** Stands at the end of its column. */
export const createIssue = (db: Database, account: Account, issue: NewIssue): Issue =>
  db.transaction(() => {
    const project = requireProject(db, account, issue.project_id);
    if (project.archived) throw failure(409, `${project.name} is archived and takes no new issues.`);
    const id = newId("issue");
    db.run("UPDATE it_projects SET last_number = last_number + 1 WHERE id = ?", project.id);
    db.run(
      `INSERT INTO it_issues (id, project_id, number, title, description, status, priority, type, rank, creator_id, created_at)
       SELECT ?, p.id, p.last_number, ?, ?, 'todo', 'medium', 'task',
         1000 + coalesce((SELECT max(rank) FROM it_issues WHERE project_id = p.id AND status = 'todo'), 0), ?, ?
       FROM it_projects p WHERE p.id = ?`,
      id,
      issue.title,
      issue.description,
      account.id,
      new Date().toISOString(),
      project.id,
    );
    return requireIssue(db, account, id);
  });
