/** The environments of a workspace: everybody in it may use them. Each change of what they hold is a version. */
import type { EnvironmentAuditEntry } from "../../src/lib/cloudRuns/environments.ts";
import type {
  CloudEnvironment,
  EnvironmentSecret,
  EnvironmentSpec,
} from "../../src/lib/cloudRuns/records.ts";
import type { Account } from "../accounts/accounts.ts";
import { audit } from "../shared/audit.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { readiness } from "./buildRecords.ts";

/**
 * The steps build on each other, so their order matters: later ones alter tables that the first
 * creates. Columns added later must cope with rows already there, hence a default or a null, and
 * readers must expect a null account_id on old versions. The step about former addresses also
 * needs the tables git_former_addresses and git_repositories to exist by then. It takes what
 * follows the tenant's id in a repository's URL: a tail of “app.git/” loses the slash, then
 * “.git”, and is kept as “app”. Addresses that a hosted repository still has are removed again.
 */
export const environmentMigrations: Migrations = {
  group: "environments",
  steps: [
    `CREATE TABLE environments (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       description TEXT NOT NULL,
       version INTEGER NOT NULL,
       is_default INTEGER NOT NULL DEFAULT 0,
       archived INTEGER NOT NULL DEFAULT 0,
       created_at TEXT NOT NULL
     );
     CREATE TABLE environment_versions (
       environment_id TEXT NOT NULL REFERENCES environments (id) ON DELETE CASCADE,
       version INTEGER NOT NULL,
       note TEXT NOT NULL,
       spec TEXT NOT NULL,
       PRIMARY KEY (environment_id, version)
     );
     CREATE TABLE environment_secrets (
       environment_id TEXT NOT NULL REFERENCES environments (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       value TEXT NOT NULL,
       hint TEXT NOT NULL,
       build_only INTEGER NOT NULL,
       PRIMARY KEY (environment_id, name)
     );
     CREATE TABLE environment_builds (
       id TEXT PRIMARY KEY,
       environment_id TEXT NOT NULL REFERENCES environments (id) ON DELETE CASCADE,
       -- 'image': asked for once; 'snapshot': to be renewed
       kind TEXT NOT NULL,
       state TEXT NOT NULL,
       version INTEGER NOT NULL,
       -- Whose access to the repositories it was made with
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       commit_sha TEXT,
       error TEXT,
       log TEXT NOT NULL DEFAULT '',
       created_at TEXT NOT NULL,
       finished_at TEXT
     );
     CREATE INDEX environment_builds_by_environment ON environment_builds (environment_id, created_at);
     CREATE TABLE environment_log (
       id INTEGER PRIMARY KEY,
       environment_id TEXT NOT NULL REFERENCES environments (id) ON DELETE CASCADE,
       action TEXT NOT NULL,
       -- '' for the control plane itself
       actor TEXT NOT NULL,
       at TEXT NOT NULL
     );
     CREATE INDEX environment_log_by_environment ON environment_log (environment_id, id);`,
    `-- Who saved it: builds that nobody asks for use their access
     ALTER TABLE environment_versions ADD COLUMN account_id TEXT REFERENCES accounts (id) ON DELETE SET NULL;
     -- Made with access that is one person's
     ALTER TABLE environment_builds ADD COLUMN is_personal INTEGER NOT NULL DEFAULT 0;
     CREATE TABLE environment_setups (
       environment_id TEXT PRIMARY KEY REFERENCES environments (id) ON DELETE CASCADE,
       state TEXT NOT NULL,
       proposal TEXT
     );`,
    `-- Everybody may read its repositories that are hosted elsewhere
     ALTER TABLE environment_versions ADD COLUMN is_open INTEGER NOT NULL DEFAULT 0;`,
    `-- Its setup had other credentials, which may lie in the files that it has left
     ALTER TABLE environment_builds ADD COLUMN is_outdated INTEGER NOT NULL DEFAULT 0;
     UPDATE environment_builds SET is_outdated = 1 WHERE EXISTS (
       SELECT 1 FROM environment_log l WHERE l.environment_id = environment_builds.environment_id
         AND l.at >= environment_builds.created_at AND l.action LIKE '%ed the credential %');`,
    `-- Which repositories the proposal tells of, and with whose access they were read. Of earlier ones it isn't known
     ALTER TABLE environment_setups ADD COLUMN version INTEGER NOT NULL DEFAULT 1;
     ALTER TABLE environment_setups ADD COLUMN account_id TEXT;
     ALTER TABLE environment_setups ADD COLUMN is_personal INTEGER NOT NULL DEFAULT 1;
     UPDATE environment_setups SET
       version = (SELECT version FROM environments e WHERE e.id = environment_id),
       account_id = (SELECT account_id FROM environment_versions v
         WHERE v.environment_id = environment_setups.environment_id AND v.version = 1);`,
    `-- Hosted repositories that were deleted before: whoever made one at such an address would get the credentials
     INSERT OR IGNORE INTO git_former_addresses
       SELECT tenant_id, iif(slug LIKE '%.git', substr(slug, 1, length(slug) - 4), slug), '' FROM (
         SELECT e.tenant_id, rtrim(trim(substr(r.value ->> 'url',
             instr(r.value ->> 'url', e.tenant_id || '/') + length(e.tenant_id) + 1)), '/') AS slug
         FROM environments e JOIN environment_versions v ON v.environment_id = e.id,
           json_each(v.spec, '$.repos') r
         WHERE instr(r.value ->> 'url', e.tenant_id || '/') > 0);
     DELETE FROM git_former_addresses WHERE (tenant_id, slug) IN (SELECT tenant_id, slug FROM git_repositories);`,
    "ALTER TABLE environment_secrets ADD COLUMN not_secret INTEGER NOT NULL DEFAULT 0;",
  ],
};

/**
 * One result of the query below, as SQLite gives it: flags are 0 or 1 and the spec is JSON text.
 * toEnvironment turns these into booleans and an object.
 */
interface Row {
  id: string;
  name: string;
  description: string;
  version: number;
  is_default: number;
  archived: number;
  spec: string;
}

/**
 * It ends in a WHERE with one placeholder, so callers append “AND …” or “ORDER BY …” and pass the
 * tenant's id first. The join takes the spec of the version that the environment points to. An
 * environment whose version number has no row in environment_versions would drop out of every
 * result, so each write of that number must keep the two in step.
 */
const ENVIRONMENT = `SELECT e.id, e.name, e.description, e.version, e.is_default, e.archived, v.spec
  FROM environments e JOIN environment_versions v ON v.environment_id = e.id AND v.version = e.version
  WHERE e.tenant_id = ?`;

/**
 * The three columns that need converting are taken out, and the rest is passed on as it is.
 * Secrets belong to the environment and not to a version, so a rollback doesn't change them.
 * Readiness is worked out from the current spec at each reading. Both are looked up per row, so a
 * list costs further queries for each environment.
 */
function toEnvironment(db: Database, { is_default, archived, spec, ...row }: Row): CloudEnvironment {
  const content = JSON.parse(spec) as EnvironmentSpec;
  return {
    ...row,
    is_default: is_default === 1,
    archived: archived === 1,
    spec: content,
    secrets: listSecrets(db, row.id),
    ...readiness(db, row.id, content),
  };
}

/** All environments, also archived ones, the newest first. */
export const listEnvironments = (db: Database, account: Account): CloudEnvironment[] =>
  db
    .all<Row>(`${ENVIRONMENT} ORDER BY e.created_at DESC, e.rowid DESC`, account.tenantId)
    .map((row) => toEnvironment(db, row));

/**
 * The tenant is part of the query, so an id from another workspace gets the same 404 as one that
 * doesn't exist. Archived environments are returned as well: callers that can't use them have to
 * look at the flag, as chooseEnvironment does.
 */
export function requireEnvironment(db: Database, account: Account, id: string): CloudEnvironment {
  const row = db.get<Row>(`${ENVIRONMENT} AND e.id = ?`, account.tenantId, id);
  if (!row) throw failure(404, "This environment doesn't exist.");
  return toEnvironment(db, row);
}

/**
 * Null is an ordinary answer here: a workspace needs no default, and a run can then go without an
 * environment.
 */
export function findDefaultEnvironment(db: Database, account: Account): CloudEnvironment | null {
  const row = db.get<Row>(`${ENVIRONMENT} AND e.is_default = 1 AND e.archived = 0`, account.tenantId);
  return row ? toEnvironment(db, row) : null;
}

export interface NewEnvironment {
  name: string;
  description: string;
  /**
   * Always the whole content: a later save stores a complete new spec beside the old one, and
   * nothing is merged.
   */
  spec: EnvironmentSpec;
  /** Everybody may read its repositories that are hosted elsewhere. */
  isOpen?: boolean;
}

export function addEnvironment(db: Database, account: Account, fields: NewEnvironment): CloudEnvironment {
  const { name, description, spec, isOpen } = fields;
  return db.transaction(() => {
    const id = newId("env");
    // Version 0 has no row in environment_versions, so the environment can't be read yet.
    // addVersion sets it to 1 within the same transaction, so nobody else sees the state between.
    db.run(
      `INSERT INTO environments (id, tenant_id, name, description, version, created_at)
       VALUES (?, ?, ?, ?, 0, ?)`,
      id,
      account.tenantId,
      name,
      description,
      new Date().toISOString(),
    );
    // Whoever is stored with version 1 counts as the maker for keepsEnvironment, so this call also
    // settles who keeps the environment.
    addVersion(db, account, id, { spec, isOpen, note: "" });
    noteActivity(db, account, { id, name }, "created");
    return requireEnvironment(db, account, id);
  });
}

/**
 * A field left out stays as it is. The note belongs to a new version, so it has an effect only
 * together with a spec.
 */
export type EnvironmentChanges = Partial<NewEnvironment & { note: string; is_default: boolean }>;

/**
 * This checks only that the environment is in the account's workspace. Whether this person may
 * change it is a matter for mayChange, to be asked beforehand. All writes and log entries share
 * one transaction, so a failure leaves none of them behind.
 */
export function changeEnvironment(
  db: Database,
  account: Account,
  id: string,
  { name, description, spec, isOpen, note = "", is_default }: EnvironmentChanges,
): CloudEnvironment {
  return db.transaction(() => {
    const before = requireEnvironment(db, account, id);
    if (is_default && before.archived) throw failure(409, "An archived environment can't be the default.");
    // A field left out arrives as null, and coalesce then keeps the old value. An empty text isn't
    // null, so a description can be cleared.
    db.run(
      "UPDATE environments SET name = coalesce(?, name), description = coalesce(?, description) WHERE id = ?",
      name ?? null,
      description ?? null,
      id,
    );
    // The entry is noted under the old name, since “before” was read ahead of the update. So are
    // the entries further down.
    if (name !== undefined && name !== before.name) noteActivity(db, account, before, `renamed to “${name}”`);
    // Openness is stored per version and not taken over from the last one: a spec saved without
    // isOpen counts as not open.
    if (spec) {
      const version = addVersion(db, account, id, { spec, isOpen, note });
      noteActivity(db, account, before, `saved version ${version}`);
    }
    // The comparison matters for false: the update below clears the flag in the whole workspace,
    // so without it, sending false for an environment that isn't the default would take the flag
    // from the one that is.
    if (is_default !== undefined && is_default !== before.is_default) {
      // One statement sets every row of the workspace, so there is at most one default. With true,
      // the row with this id gets 1 and all others 0; with false, all get 0.
      db.run(
        "UPDATE environments SET is_default = (id = ? AND ?) WHERE tenant_id = ?",
        id,
        Number(is_default),
        account.tenantId,
      );
      noteActivity(db, account, before, is_default ? "made the default" : "no longer the default");
    }
    return requireEnvironment(db, account, id);
  });
}

/** Answers the new version's number. */
function addVersion(
  db: Database,
  account: Account,
  id: string,
  { spec, isOpen = false, note }: Pick<NewEnvironment, "spec" | "isOpen"> & { note: string },
): number {
  // Counted from the stored versions, not from the environment's current one, which a rollback may
  // have set back. With versions 1 to 5 and a rollback to 2, the next is 6; counting on from 2
  // would give 3, which the primary key refuses. Without any versions, max gives null and the
  // first becomes 1.
  const last = db.get<{ version: number | null }>(
    "SELECT max(version) AS version FROM environment_versions WHERE environment_id = ?",
    id,
  );
  const version = (last?.version ?? 0) + 1;
  // The account stored here answers for the version: secretsForCommands and requireTrusted judge
  // other people's runs by what this person may do.
  db.run(
    `INSERT INTO environment_versions (environment_id, version, note, spec, account_id, is_open)
     VALUES (?, ?, ?, ?, ?, ?)`,
    id,
    version,
    note,
    JSON.stringify(spec),
    account.id,
    Number(isOpen),
  );
  // The row has to exist before the environment points to it. Callers wrap both statements in
  // their transaction.
  db.run("UPDATE environments SET version = ? WHERE id = ?", version, id);
  return version;
}

/** Names of those whose credentials wait until somebody else saves what this person saved last. */
export const environmentsLeftBy = (db: Database, accountId: string): string[] =>
  db
    .all<{ name: string }>(
      `SELECT e.name FROM environments e
       JOIN environment_versions v ON v.environment_id = e.id AND v.version = e.version
       WHERE v.account_id = ? AND e.archived = 0
         AND EXISTS (SELECT 1 FROM environment_secrets WHERE environment_id = e.id) ORDER BY e.name`,
      accountId,
    )
    .map(({ name }) => name);

/** Newest first. */
export const listEnvironmentVersions = (db: Database, id: string) =>
  db.all<{ version: number; note: string }>(
    "SELECT version, note FROM environment_versions WHERE environment_id = ? ORDER BY version DESC",
    id,
  );

/**
 * The workspace isn't checked here, so the id should come from requireEnvironment, as in rollBack
 * and environmentForRun.
 */
export function readSpec(db: Database, id: string, version: number): EnvironmentSpec {
  const row = db.get<{ spec: string }>(
    "SELECT spec FROM environment_versions WHERE environment_id = ? AND version = ?",
    id,
    version,
  );
  if (!row) throw failure(404, "This environment has no such version.");
  return JSON.parse(row.spec) as EnvironmentSpec;
}

/**
 * No new version is made: the environment points to the old row again. With the spec, that
 * version's saver and openness apply again, not those of whoever rolls back. Name, description and
 * secrets stay as they are.
 */
export function rollBack(db: Database, account: Account, id: string, version: number): CloudEnvironment {
  const environment = requireEnvironment(db, account, id);
  // Called only for its 404: pointing to a version that has no row would make the environment
  // unreadable.
  readSpec(db, id, version);
  db.run("UPDATE environments SET version = ? WHERE id = ?", version, id);
  noteActivity(db, account, environment, `rolled back to version ${version}`);
  return requireEnvironment(db, account, id);
}

/** Finished runs name the environment, so it stays. */
export function archiveEnvironment(db: Database, account: Account, id: string): void {
  const environment = requireEnvironment(db, account, id);
  // The default flag goes at the same time, so the workspace has no default until somebody chooses
  // one. Restoring doesn't bring the flag back.
  db.run("UPDATE environments SET archived = 1, is_default = 0 WHERE id = ?", id);
  noteActivity(db, account, environment, "archived");
}

export function restoreEnvironment(db: Database, account: Account, id: string): CloudEnvironment {
  const environment = requireEnvironment(db, account, id);
  db.run("UPDATE environments SET archived = 0 WHERE id = ?", id);
  noteActivity(db, account, environment, "restored");
  return requireEnvironment(db, account, id);
}

/**
 * The values themselves aren't selected, so they can't get into what is shown of an environment. A
 * secret with an empty hint has no hint field at all.
 */
const listSecrets = (db: Database, id: string): EnvironmentSecret[] =>
  db
    .all<{ name: string; hint: string; build_only: number }>(
      "SELECT name, hint, build_only FROM environment_secrets WHERE environment_id = ? ORDER BY name",
      id,
    )
    .map(({ name, hint, build_only }) => ({
      name,
      ...(hint && { hint }),
      build_only: build_only === 1,
    }));

/** Null account: the control plane itself. What people do is on the owner's dashboard, too. */
export function noteActivity(
  db: Database,
  account: Account | null,
  { id, name }: Pick<CloudEnvironment, "id" | "name">,
  action: string,
): void {
  // ISO times in UTC sort as text in the order of time, which the migration comparing the log with
  // the builds relies on.
  const at = new Date().toISOString();
  // The actor's name is copied as text, so entries outlast the account and keep the name it had
  // then.
  db.run(
    "INSERT INTO environment_log (environment_id, action, actor, at) VALUES (?, ?, ?, ?)",
    id,
    action,
    account?.name ?? "",
    at,
  );
  if (account) audit(db, account, "changed", `the cloud environment “${name}”`, action);
}

/** Newest first. */
export const listActivity = (db: Database, id: string): EnvironmentAuditEntry[] =>
  db.all<EnvironmentAuditEntry>(
    "SELECT action, actor, at FROM environment_log WHERE environment_id = ? ORDER BY id DESC LIMIT 100",
    id,
  );
