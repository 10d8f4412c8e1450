/** Procedures of a workspace: a draft that is edited, and the version that runs. */
import type {
  Workflow as DescribedWorkflow,
  WorkflowDefinition,
} from "../../../src/lib/agentTeam/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import { nextTime } from "../../clock/clock.ts";
import type { Services } from "../../group.ts";
import { requireRole } from "../../rights/roles.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { hashSecret, newId, newSecret } from "../../shared/ids.ts";
import { joinChanges } from "../../shared/joinChanges.ts";
import { readVersion, saveVersion } from "../../shared/versions.ts";
import { findProblems } from "./definition.ts";

/**
 * The draft lives in this table, while published versions are kept by the shared version store and
 * found through published_version. Many workflows may have no hook_hash, but two can't share one,
 * so an address leads to a single workflow.
 */
export const workflowMigrations: Migrations = {
  group: "run-workflows",
  steps: [
    `CREATE TABLE run_workflows (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       description TEXT,
       status TEXT NOT NULL,
       -- Schedule and web address are in force
       enabled INTEGER NOT NULL DEFAULT 1,
       -- The draft, as JSON
       definition TEXT NOT NULL,
       published_version INTEGER,
       -- Who pays for runs that nobody started by hand
       published_by TEXT REFERENCES accounts (id) ON DELETE SET NULL,
       hook_hash TEXT UNIQUE,
       created_at TEXT NOT NULL
     );
     CREATE INDEX run_workflows_by_tenant ON run_workflows (tenant_id);`,
  ],
};

/**
 * One workflow as stored. Its definition is the draft, so code that wants what really runs must
 * call publishedDefinition.
 */
export interface Workflow {
  id: string;
  tenant_id: string;
  name: string;
  description: string | null;
  status: "active" | "archived";
  enabled: boolean;
  definition: WorkflowDefinition;
  /**
   * Null until the first publication.
   */
  published_version: number | null;
  published_by: string | null;
  /**
   * Null unless the published version starts by web address.
   */
  hook_hash: string | null;
}

type Row = Omit<Workflow, "enabled" | "definition"> & { enabled: number; definition: string };
const toWorkflow = (row: Row): Workflow => ({
  ...row,
  enabled: row.enabled === 1,
  definition: JSON.parse(row.definition),
});

export const listWorkflows = (db: Database, tenantId: string): Workflow[] =>
  db
    .all<Row>(
      "SELECT * FROM run_workflows WHERE tenant_id = ? AND status = 'active' ORDER BY created_at, rowid",
      tenantId,
    )
    .map(toWorkflow);

/**
 * Looks in every tenant. Code that acts for a person should use requireWorkflow.
 */
export function findWorkflow(db: Database, id: string): Workflow | undefined {
  const row = db.get<Row>("SELECT * FROM run_workflows WHERE id = ?", id);
  return row && toWorkflow(row);
}

/**
 * The secret itself isn't stored, so it is hashed again and the hashes are compared. An archived
 * or switched-off workflow is found too: the caller has to ask isLive.
 */
export function findByHook(db: Database, secret: string): Workflow | undefined {
  const row = db.get<Row>("SELECT * FROM run_workflows WHERE hook_hash = ?", hashSecret(secret));
  return row && toWorkflow(row);
}

/**
 * An unknown id and another tenant's workflow give the same 410, so the answer doesn't reveal that
 * the id exists elsewhere.
 */
export function requireWorkflow(db: Database, { tenantId }: Account, id: string): Workflow {
  const workflow = findWorkflow(db, id);
  if (workflow?.tenant_id !== tenantId) throw failure(410, "This workflow no longer exists.");
  return workflow;
}

/**
 * Saving and reading must use the same kind. With another value, versions already published would
 * no longer be found.
 */
const VERSIONS = "run-workflow";

/** The version that runs; undefined while there is only a draft. */
export const publishedDefinition = (db: Database, { id, published_version }: Workflow) =>
  published_version === null
    ? undefined
    : readVersion<WorkflowDefinition>(db, VERSIONS, id, published_version);

export function describeWorkflow(db: Database, workflow: Workflow): DescribedWorkflow {
  const { id, name, description, status, enabled, definition, published_version } = workflow;
  // False or undefined when the workflow isn't live or has no published schedule, and next_fire_at
  // is then left out.
  const cron = isLive(workflow) && scheduleOf(db, workflow);
  // From the published version, not the draft: after a schedule's draft is changed to manual, this
  // still says "schedule" until the next publication.
  const live_trigger = publishedDefinition(db, workflow)?.trigger.kind;
  return {
    id,
    name,
    status,
    enabled,
    definition,
    ...(description !== null && { description }),
    ...(published_version !== null && { published_version }),
    ...(live_trigger && { live_trigger }),
    ...(cron && { next_fire_at: nextTime(cron, new Date()).toISOString() }),
  };
}

/** Schedule and web address may start it. */
export const isLive = ({ status, enabled }: Workflow): boolean => status === "active" && enabled;

function scheduleOf(db: Database, workflow: Workflow): string | undefined {
  const trigger = publishedDefinition(db, workflow)?.trigger;
  return trigger?.kind === "schedule" ? trigger.cron : undefined;
}

export const SCHEDULE = "run-workflow";

/**
 * Brings the clock in line with the stored workflow, whether it has to start, change or end a
 * schedule. Whatever changes enabled, status or the published version must call this afterwards,
 * or the clock keeps the old state.
 */
function setSchedule({ db, clock }: Services, workflow: Workflow): void {
  const cron = isLive(workflow) && scheduleOf(db, workflow);
  if (cron) clock.every(SCHEDULE, workflow.id, cron);
  else clock.cancel(SCHEDULE, workflow.id);
}

/**
 * Checks no role, since it also serves when no person is acting. A caller that acts for somebody
 * must check first.
 */
export function switchOff(services: Services, workflow: Workflow): void {
  services.db.run("UPDATE run_workflows SET enabled = 0 WHERE id = ?", workflow.id);
  // The workflow passed in was read before the update and still says enabled, so it is corrected
  // in a copy. With the old value the schedule would be set again.
  setSchedule(services, { ...workflow, enabled: false });
}

export interface WorkflowChange {
  name?: string | undefined;
  description?: string | null | undefined;
  definition?: WorkflowDefinition | undefined;
  enabled?: boolean | undefined;
  status?: Workflow["status"] | undefined;
}

/**
 * Stores a draft. The column's default makes it enabled from the start, but without a published
 * version there is no schedule to set and no web address.
 */
export function createWorkflow(
  services: Services,
  account: Account,
  { name, definition, description = null }: WorkflowChange & { name: string; definition: WorkflowDefinition },
): Workflow {
  const { db } = services;
  requireRole(db, account, "manager");
  const id = newId("flow");
  db.run(
    `INSERT INTO run_workflows (id, tenant_id, name, description, status, definition, created_at)
     VALUES (?, ?, ?, ?, 'active', ?, ?)`,
    id,
    account.tenantId,
    name,
    description,
    JSON.stringify(definition),
    new Date().toISOString(),
  );
  return requireWorkflow(db, account, id);
}

/** `read`: the changed fields as they were before. */
export const changeWorkflow = (
  services: Services,
  account: Account,
  id: string,
  { read, ...sent }: WorkflowChange & { read?: WorkflowChange | undefined },
): Workflow =>
  services.db.transaction(() => {
    // Reading, joining and writing share one transaction, so no other change can slip in between
    // and be overwritten.
    const { db } = services;
    requireRole(db, account, "manager");
    const former = requireWorkflow(db, account, id);
    // Nobody would see it any more.
    if (former.status === "archived" && sent.definition && !sent.status)
      throw failure(
        410,
        "This workflow was archived meanwhile. What you entered is kept here: save again to make a new workflow of it.",
      );
    // The stored values of just the fields that were sent. If enabled: false is sent, this is {
    // enabled: true } for a workflow that is on, and the name isn't compared at all.
    const now = Object.fromEntries(
      Object.keys(sent).map((field) => [field, former[field as keyof Workflow]]),
    );
    // Compares three states: what the editor saw, what is stored now and what was sent. Changes to
    // different steps are joined; if both sides changed the same step, this refuses with a 409.
    const change = joinChanges<WorkflowChange>(read, now, sent);
    // Fields that weren't sent keep their stored value, so the update below can write all five
    // columns.
    const { name, description, status, enabled, definition } = { ...former, ...change } as Workflow;
    db.run(
      "UPDATE run_workflows SET name = ?, description = ?, status = ?, enabled = ?, definition = ? WHERE id = ?",
      name,
      description,
      status,
      Number(enabled),
      JSON.stringify(definition),
      id,
    );
    const workflow = requireWorkflow(db, account, id);
    // Follows a change of enabled or status. A new draft alone makes no difference, because the
    // schedule is read from the published version.
    setSchedule(services, workflow);
    return workflow;
  });

export function requireRunnable(db: Database, tenantId: string, definition: WorkflowDefinition): void {
  const problems = findProblems(db, tenantId, definition);
  // Two problems "A" and "B" become "A. B.", so a problem's text should come without its own full
  // stop.
  if (problems.length > 0) throw failure(422, `${problems.join(". ")}.`);
}

/** The address before it stops working. Answers the secret of the new one. */
export function renewHook({ db }: Services, account: Account, id: string): string {
  requireRole(db, account, "manager");
  const { hook_hash } = requireWorkflow(db, account, id);
  // There is no hash before the first publication with a web address, nor after a later
  // publication with another trigger.
  if (!hook_hash) throw failure(409, "Publish the workflow with a URL first.");
  const secret = newSecret("hook");
  // Replaces the one hash there is, so the former address stops working with this line.
  db.run("UPDATE run_workflows SET hook_hash = ? WHERE id = ?", hashSecret(secret), id);
  return secret;
}

/** Answers the secret of a new web address as well: only its hash is kept. */
export function publishWorkflow(services: Services, account: Account, id: string) {
  const { db } = services;
  requireRole(db, account, "manager");
  return db.transaction(() => {
    const { definition, published_version, hook_hash } = requireWorkflow(db, account, id);
    // Before anything is saved, so a draft with problems leaves the running version, its schedule
    // and its address as they were.
    requireRunnable(db, account.tenantId, definition);
    // When this gives no new version number, the update below keeps the former one.
    const version = saveVersion(db, { kind: VERSIONS, itemId: id, accountId: account.id, data: definition });
    const isHook = definition.trigger.kind === "webhook";
    // Made when a web address is first needed. Publishing with a webhook again keeps the hash and
    // answers no secret. Publishing with another trigger clears the hash, so going back to a
    // webhook later gives a new address, and the old one stays dead.
    const secret = isHook && !hook_hash ? newSecret("hook") : undefined;
    db.run(
      "UPDATE run_workflows SET published_version = ?, published_by = ?, hook_hash = ? WHERE id = ?",
      version ?? published_version,
      account.id,
      secret ? hashSecret(secret) : isHook ? hook_hash : null,
      id,
    );
    // Read again after the update, because setSchedule looks up the version by published_version
    // and would otherwise take the cron line of the former one.
    const workflow = requireWorkflow(db, account, id);
    setSchedule(services, workflow);
    return { workflow, secret };
  });
}
