/*
 * Stores the IT projects of a workspace and turns their rows into the records sent to windows.
 * Reads for an account go through one query that is bound to its tenant, so a project of another
 * workspace looks the same as one that doesn't exist. `setArchived` has no such check and expects
 * a project that was already loaded for the account.
 */
import type { ItProject } from "../../../src/lib/manage/it.ts";
import { type Account, findOwner } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";

export const projectMigrations: Migrations = {
  group: "it-projects",
  steps: [
    `CREATE TABLE it_projects (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       key TEXT NOT NULL COLLATE NOCASE,
       name TEXT NOT NULL,
       archived INTEGER NOT NULL DEFAULT 0,
       -- The number of the newest issue; none is given twice
       last_number INTEGER NOT NULL DEFAULT 0,
       created_at TEXT NOT NULL,
       UNIQUE (tenant_id, key)
     );`,
  ],
};

/**
 * SQLite has no boolean type, so `archived` is read as 0 or 1 and `toProject` converts it.
 */
interface ProjectRow extends Omit<ItProject, "archived"> {
  archived: number;
}

/**
 * Ends inside the WHERE clause, so callers can append a further condition or an order. The tenant
 * id is the first parameter.
 */
const PROJECT = "SELECT id, key, name, archived FROM it_projects WHERE tenant_id = ?";
const toProject = (row: ProjectRow): ItProject => ({ ...row, archived: row.archived === 1 });

export const listProjects = (db: Database, { tenantId }: Account): ItProject[] =>
  db.all<ProjectRow>(`${PROJECT} ORDER BY created_at, rowid`, tenantId).map(toProject);

export function requireProject(db: Database, { tenantId }: Account, id: string): ItProject {
  const row = db.get<ProjectRow>(`${PROJECT} AND id = ?`, tenantId, id);
  if (!row) throw failure(404, "This project doesn't exist any more.");
  return toProject(row);
}

/** In whose name the control plane does what nobody in the workspace has asked for. */
export function ownerOf(db: Database, projectId: string): Account {
  const project = db.get<{ tenant_id: string }>("SELECT tenant_id FROM it_projects WHERE id = ?", projectId);
  return findOwner(db, project?.tenant_id ?? "") as Account;
}

export function createProject(db: Database, account: Account, key: string, name: string): ItProject {
  const id = newId("proj");
  // A key that is taken adds no row instead of raising an error, and the row count of 0 becomes
  // the 409 below. Checking and inserting in one statement leaves no gap for a second request with
  // the same key.
  const added = db.run(
    `INSERT INTO it_projects (id, tenant_id, key, name, created_at) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (tenant_id, key) DO NOTHING`,
    id,
    account.tenantId,
    key.toUpperCase(),
    name,
    new Date().toISOString(),
  );
  if (added === 0) throw failure(409, `There is already a project with the key ${key.toUpperCase()}.`);
  return requireProject(db, account, id);
}

/** An archived project takes no new issues. */
export const setArchived = (db: Database, { id }: ItProject, archived: boolean) =>
  db.run("UPDATE it_projects SET archived = ? WHERE id = ?", Number(archived), id);
