/*
 * Keeps the sprints of a project and moves them from planned to active to closed, and from closed
 * back to active when a completion is undone. The functions that change the state judge by the
 * record they are given, so callers load it with `requireSprint` just before. Completing notes on
 * each unfinished issue which sprint it left, and resuming uses that note to bring it back.
 */
import type { Sprint as SprintRecord } from "../../../src/lib/manage/it.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";

/**
 * The partial unique index allows one active sprint per project in the database itself, in
 * addition to the check in `requireNoneRunning`.
 */
export const sprintMigrations: Migrations = {
  group: "it-sprints",
  steps: [
    `CREATE TABLE it_sprints (
       id TEXT PRIMARY KEY,
       project_id TEXT NOT NULL REFERENCES it_projects (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       goal TEXT NOT NULL,
       state TEXT NOT NULL,
       ends_on TEXT,
       created_at TEXT NOT NULL
     );
     CREATE INDEX it_sprints_by_project ON it_sprints (project_id, created_at);
     CREATE UNIQUE INDEX it_sprints_running ON it_sprints (project_id) WHERE state = 'active';`,
  ],
};

export interface Sprint extends SprintRecord {
  project_id: string;
}

/**
 * The counts are worked out on each read, so there is no stored total to keep in step. Cancelled
 * issues are left out of `issues`. The join supplies the tenant, which a sprint row doesn't hold.
 */
const SPRINT = `SELECT s.id, s.project_id, s.name, s.goal, s.state, s.ends_on,
    (SELECT count(*) FROM it_issues WHERE sprint_id = s.id AND status <> 'cancelled') AS issues,
    (SELECT count(*) FROM it_issues WHERE sprint_id = s.id AND status = 'done') AS done
  FROM it_sprints s JOIN it_projects p ON p.id = s.project_id`;

/** Newest first: the last planned one is the next to start. */
export const listSprints = (db: Database, projectId: string): Sprint[] =>
  db.all<Sprint>(`${SPRINT} WHERE s.project_id = ? ORDER BY s.created_at DESC, s.rowid DESC`, projectId);

export function requireSprint(db: Database, { tenantId }: Account, id: string): Sprint {
  const sprint = db.get<Sprint>(`${SPRINT} WHERE p.tenant_id = ? AND s.id = ?`, tenantId, id);
  if (!sprint) throw failure(404, "This sprint doesn't exist any more.");
  return sprint;
}

export const runningSprint = (db: Database, projectId: string): string | undefined =>
  db.get<{ id: string }>("SELECT id FROM it_sprints WHERE project_id = ? AND state = 'active'", projectId)
    ?.id;

export function createSprint(db: Database, projectId: string, { name, goal }: Pick<Sprint, "name" | "goal">) {
  const id = newId("sprint");
  const now = new Date().toISOString();
  // Values go in by position, so they must follow the column order of the table. NULL is
  // `ends_on`, which is set only at the start.
  db.run("INSERT INTO it_sprints VALUES (?, ?, ?, ?, 'planned', NULL, ?)", id, projectId, name, goal, now);
  return id;
}

const DAY_MS = 24 * 3600_000;
const SPRINT_DAYS = 14;

function requireNoneRunning(db: Database, { project_id }: Sprint): void {
  if (runningSprint(db, project_id)) throw failure(409, "Another sprint is running. Complete it first.");
}

export function startSprint(db: Database, sprint: Sprint): void {
  if (sprint.state !== "planned") throw failure(409, `${sprint.name} was started before.`);
  requireNoneRunning(db, sprint);
  // The date is in UTC: a start on 1 March at 10:00 UTC gives 15 March.
  const end = new Date(Date.now() + SPRINT_DAYS * DAY_MS).toISOString().slice(0, 10);
  db.run("UPDATE it_sprints SET state = 'active', ends_on = ? WHERE id = ?", end, sprint.id);
}

/** What is unfinished goes to the target, or back to the backlog. */
export function completeSprint(db: Database, sprint: Sprint, target: Sprint | null): void {
  if (sprint.state !== "active") throw failure(409, `${sprint.name} isn't running.`);
  // Requiring a planned target also rules out the sprint itself, which is active at this point.
  if (target && (target.project_id !== sprint.project_id || target.state !== "planned")) {
    throw failure(409, "Unfinished issues can go only to a planned sprint of the same project.");
  }
  db.transaction(() => {
    db.run("UPDATE it_sprints SET state = 'closed' WHERE id = ?", sprint.id);
    // SQL reads the old values on the right-hand side, so `left_sprint_id` gets the sprint being
    // closed even though `sprint_id` changes in the same statement. An issue in A with target B
    // ends with B as its sprint and A as the one it left.
    db.run(
      `UPDATE it_issues SET left_sprint_id = sprint_id, sprint_id = ?
       WHERE sprint_id = ? AND status NOT IN ('done', 'cancelled')`,
      target?.id ?? null,
      sprint.id,
    );
  });
}

/** Takes back a completion by mistake: what was unfinished comes back into the sprint. */
export function resumeSprint(db: Database, sprint: Sprint): void {
  if (sprint.state !== "closed") throw failure(409, `${sprint.name} isn't completed.`);
  requireNoneRunning(db, sprint);
  db.transaction(() => {
    db.run("UPDATE it_sprints SET state = 'active' WHERE id = ?", sprint.id);
    // Finds issues by the note, wherever they are now, and clears it so that they aren't fetched
    // twice. Done and cancelled issues never left the sprint and need no change.
    db.run(
      "UPDATE it_issues SET sprint_id = left_sprint_id, left_sprint_id = NULL WHERE left_sprint_id = ?",
      sprint.id,
    );
  });
}
