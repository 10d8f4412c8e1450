/*
 * Stores what is said on an issue and reads it back for an account. addComment writes a row and
 * answers its id, by which setEmailState later changes nothing but the state of the mail.
 * listComments reads the rows in order of writing and passes each body through readCopy, with the
 * task it came from, so the text shown depends on who asks. tasksInComments gives the ids of those
 * tasks.
 */
import type { ItComment } from "../../../src/lib/manage/it.ts";
import type { Account } from "../../accounts/accounts.ts";
import { readCopy } from "../../agent-team/tasks/tasks.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { newId } from "../../shared/ids.ts";

/**
 * The second step also fills task_id for comments that agents wrote before the column existed: a
 * comment gets the task whose result equals its body and whose next_input names the same issue.
 * Without such a task it stays null.
 */
export const commentMigrations: Migrations = {
  group: "it-comments",
  steps: [
    `CREATE TABLE it_comments (
       id TEXT PRIMARY KEY,
       issue_id TEXT NOT NULL REFERENCES it_issues (id) ON DELETE CASCADE,
       -- Whoever wrote it: a person, an agent, or somebody outside by mail
       author_user_id TEXT,
       agent_id TEXT,
       source TEXT NOT NULL,
       -- Meant for whoever asked by mail as well
       public INTEGER NOT NULL,
       email_state TEXT,
       body TEXT NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX it_comments_by_issue ON it_comments (issue_id, created_at);`,
    `-- The agent's task whose result it is
     ALTER TABLE it_comments ADD COLUMN task_id TEXT;
     WITH answers AS MATERIALIZED (
       SELECT id, next_input ->> 'issueId' AS issue, result FROM run_tasks WHERE next_job = 'it-agent-comment'
     )
     UPDATE it_comments SET task_id = a.id FROM answers a
       WHERE agent_id IS NOT NULL AND a.issue = issue_id AND a.result = body;`,
  ],
};

/** The comments that the account may read. */
export const listComments = (db: Database, account: Account, issueId: string): ItComment[] =>
  db
    .all<Omit<ItComment, "public"> & { public: number; task_id: string | null }>(
      `SELECT id, author_user_id, agent_id, source, public, email_state, body, created_at, task_id
       FROM it_comments WHERE issue_id = ? ORDER BY created_at, rowid`,
      issueId,
    )
    .map(({ task_id, ...comment }) => ({
      ...comment,
      public: comment.public === 1,
      body: readCopy(db, account, comment.body, task_id),
    }));

/** The tasks whose results stand among the comments. */
export const tasksInComments = (db: Database, issueId: string): string[] =>
  db
    .all<{ id: string }>(
      "SELECT task_id AS id FROM it_comments WHERE issue_id = ? AND task_id IS NOT NULL",
      issueId,
    )
    .map(({ id }) => id);

/**
 * Only the body is required. The id and the time can't be given, as addComment makes both.
 */
export type NewComment = Pick<ItComment, "body"> &
  Partial<Omit<ItComment, "id" | "created_at"> & { task_id: string }>;

/**
 * What is left out becomes null, except source, which becomes "app", and public, which becomes 0.
 */
export function addComment(db: Database, issueId: string, comment: NewComment): string {
  const id = newId("comment");
  db.run(
    `INSERT INTO it_comments (id, issue_id, author_user_id, agent_id, source, public, email_state, body, task_id, created_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    id,
    issueId,
    comment.author_user_id ?? null,
    comment.agent_id ?? null,
    comment.source ?? "app",
    comment.public ? 1 : 0,
    comment.email_state ?? null,
    comment.body,
    comment.task_id ?? null,
    new Date().toISOString(),
  );
  return id;
}

/**
 * Null stands for a mail that is still to be tried again, and also for a comment that was never a
 * mail.
 */
export const setEmailState = (db: Database, id: string, state: ItComment["email_state"]) =>
  db.run("UPDATE it_comments SET email_state = ? WHERE id = ?", state, id);
