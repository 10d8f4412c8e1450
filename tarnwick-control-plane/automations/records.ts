/** Agent tasks that the control plane starts by itself. */
import { z } from "zod";
import type { Account } from "../accounts/accounts.ts";
import { nextTime } from "../clock/clock.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";

/**
 * The key is unique per automation, so one event can start several automations, but has one row in
 * each. NOCASE makes comparisons with github_repository ignore case: "Team/App" equals "team/app".
 */
export const automationMigrations: Migrations = {
  group: "automations",
  steps: [
    `CREATE TABLE automations (
       id TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       prompt TEXT NOT NULL,
       trigger TEXT NOT NULL,
       cron TEXT,
       repo_url TEXT,
       -- "owner/name" at GitHub, for the triggers there
       github_repository TEXT COLLATE NOCASE,
       filters TEXT NOT NULL,
       enabled INTEGER NOT NULL DEFAULT 1,
       run_count INTEGER NOT NULL DEFAULT 0,
       last_run_at TEXT,
       created_at TEXT NOT NULL
     );
     CREATE INDEX automations_by_account ON automations (account_id, created_at);
     CREATE INDEX automations_by_trigger ON automations (tenant_id, trigger);
     CREATE TABLE automation_starts (
       automation_id TEXT NOT NULL REFERENCES automations (id) ON DELETE CASCADE,
       -- What happened; the same when a service tells it again
       key TEXT NOT NULL,
       -- What it happened to: a pull request, a branch, a thread
       subject TEXT NOT NULL,
       run_id TEXT,
       -- Where the result goes
       answer_to TEXT NOT NULL,
       created_at TEXT NOT NULL,
       PRIMARY KEY (automation_id, key)
     );
     CREATE INDEX automation_starts_by_run ON automation_starts (run_id);`,
    // GitHub's number of the repository, whose name may change. 0: asked for in vain
    "ALTER TABLE automations ADD COLUMN github_repository_id INTEGER",
    // What a chain began with in which each run made the next occasion happen: its key, or a run
    "ALTER TABLE automation_starts ADD COLUMN root TEXT",
    // Why it doesn't hear what it waits for
    "ALTER TABLE automations ADD COLUMN problem TEXT",
    "ALTER TABLE automations ADD COLUMN deleted_at INTEGER",
  ],
};

/**
 * The prefixes carry meaning: creating an automation asks for a repository where a trigger begins
 * with "github_", and for a Slack installation where it begins with "slack_". A new trigger has to
 * keep to them.
 */
export const TRIGGERS = [
  "schedule",
  "github_issue_comment",
  "github_pr_comment",
  "github_pr_review_comment",
  "github_pr_review",
  "github_review_thread",
  "github_pr_opened",
  "github_workflow_run",
  "github_ci_failure",
  "slack_reaction",
  "slack_mention",
] as const;
export type Trigger = (typeof TRIGGERS)[number];

const text = z.string().trim().max(500);
/**
 * Kept as JSON in one column, so a new filter needs no migration as long as it is optional. A
 * filter left out doesn't narrow anything: without `contains`, the search for it in react.ts looks
 * for an empty text, which is in every text.
 */
export const automationFilters = z.object({
  agent_mode: z.enum(["agent", "ask"]).optional(),
  contains: text.optional(),
  /** With * for any characters. */
  branch: text.optional(),
  emoji: text.optional(),
  deliver: z.object({ slack_channel: text }).optional(),
});
export type AutomationFilters = z.output<typeof automationFilters>;

export interface Automation {
  id: string;
  accountId: string;
  tenantId: string;
  name: string;
  prompt: string;
  trigger: Trigger;
  /**
   * Set for the trigger "schedule"; creation drops it for the others.
   */
  cron: string | null;
  /**
   * Null means that the maker named none. Creation allows that if the default environment has a
   * repository.
   */
  repoUrl: string | null;
  githubRepository: string | null;
  /** The one with a name that may change. Null: not asked yet, or 0 in vain. */
  githubRepositoryId: number | null;
  filters: AutomationFilters;
  enabled: boolean;
  runCount: number;
  lastRunAt: string | null;
  /** Why it doesn't hear what it waits for. */
  problem: string | null;
}

/**
 * A row as SQLite gives it: filters are still JSON text, and enabled is 0 or 1.
 */
type Row = Omit<Automation, "filters" | "enabled"> & { filters: string; enabled: number };

/**
 * Ends within its WHERE clause, so that a reader adds its conditions with AND. The aliases give
 * the columns the names of the fields in Automation. Whatever is built on this doesn't see deleted
 * rows, which stay in the table so that they can be restored.
 */
const AUTOMATION = `SELECT id, account_id AS accountId, tenant_id AS tenantId, name, prompt, trigger, cron,
  repo_url AS repoUrl, github_repository AS githubRepository,
  github_repository_id AS githubRepositoryId, filters, enabled, run_count AS runCount,
  last_run_at AS lastRunAt, problem FROM automations WHERE deleted_at IS NULL`;

const toAutomation = (row: Row): Automation => ({
  ...row,
  filters: JSON.parse(row.filters),
  enabled: row.enabled === 1,
});

export const listAutomations = (db: Database, account: Account): Automation[] =>
  db
    .all<Row>(`${AUTOMATION} AND account_id = ? ORDER BY created_at DESC, rowid DESC`, account.id)
    .map(toAutomation);

/**
 * Undefined stands for a deleted automation as well as for an id that was never given. It doesn't
 * ask whose the automation is; requests from people go through requireAutomation.
 */
export function findAutomation(db: Database, id: string): Automation | undefined {
  const row = db.get<Row>(`${AUTOMATION} AND id = ?`, id);
  return row && toAutomation(row);
}

export function requireAutomation(db: Database, account: Account, id: string): Automation {
  const automation = findAutomation(db, id);
  // A missing automation has the accountId undefined, which differs from the account's id too. So
  // somebody else's automation gets the same 404 as one that doesn't exist, and the answer doesn't
  // tell them apart.
  if (automation?.accountId !== account.id) throw failure(404, "This automation no longer exists.");
  return automation;
}

/** The automations that are on and wait for such an event. */
export const listWaiting = (db: Database, tenantId: string, trigger: Trigger): Automation[] =>
  db
    .all<Row>(`${AUTOMATION} AND enabled = 1 AND tenant_id = ? AND trigger = ?`, tenantId, trigger)
    .map(toAutomation);

/**
 * Goes across all tenants, unlike listWaiting.
 */
export const listWaitingForGithub = (db: Database): Automation[] =>
  db.all<Row>(`${AUTOMATION} AND enabled = 1 AND github_repository IS NOT NULL`).map(toAutomation);

/**
 * What the maker decides. The id, the owner and the time of creation are added on insertion, and
 * the rest comes from the defaults of the table.
 */
export type NewAutomation = Pick<
  Automation,
  "name" | "prompt" | "trigger" | "cron" | "repoUrl" | "githubRepository" | "githubRepositoryId" | "filters"
>;

export function addAutomation(db: Database, account: Account, fields: NewAutomation): Automation {
  const id = newId("auto");
  db.run(
    `INSERT INTO automations (id, account_id, tenant_id, name, prompt, trigger, cron, repo_url, github_repository,
       github_repository_id, filters, created_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    id,
    account.id,
    account.tenantId,
    fields.name,
    fields.prompt,
    fields.trigger,
    fields.cron,
    fields.repoUrl,
    fields.githubRepository,
    fields.githubRepositoryId,
    JSON.stringify(fields.filters),
    new Date().toISOString(),
  );
  // Read back instead of put together here, so that the defaults of the table are in it, such as
  // enabled = 1 and run_count = 0. The row was just written and isn't deleted, hence the cast.
  return findAutomation(db, id) as Automation;
}

/** Answers whether that is news. */
export const noteProblem = (db: Database, id: string, problem: string | null): boolean =>
  db.run("UPDATE automations SET problem = ?1 WHERE id = ?2 AND problem IS NOT ?1", problem, id) > 0;

/** The repository has this name now. What was seen there stays known. */
export function noteRepositoryName(db: Database, id: number, name: string): void {
  // Has to come before the update below, since it finds the paths by the old name that the
  // automations still hold. With team/old renamed to team/new, "/repos/team/old/pulls" becomes
  // "/repos/team/new/pulls". The condition instr(…) = 1 takes paths that begin with the old name.
  // OR REPLACE lets the moved row win where the new path is already taken, instead of failing.
  db.run(
    `UPDATE OR REPLACE github_news SET path = replace(path, '/repos/' || github_repository || '/', ?)
     FROM automations WHERE github_repository_id = ? AND github_repository <> ?
       AND instr(path, '/repos/' || github_repository || '/') = 1`,
    `/repos/${name}/`,
    id,
    name,
  );
  // Both assignments read the row as it was before, so replace() still sees the old name though
  // the same statement changes it. An automation that already has the new name is left alone,
  // which makes a second call harmless.
  db.run(
    `UPDATE automations SET repo_url = replace(repo_url, github_repository, ?), github_repository = ?
     WHERE github_repository_id = ? AND github_repository <> ?`,
    name,
    name,
    id,
    name,
  );
}

/**
 * The form that clients get, with snake_case names. Fields without a value are left out instead of
 * sent as null, except cron. The next time is worked out at each call and isn't stored; a paused
 * automation has none.
 */
export const toRecord = (automation: Automation) => {
  const { id, name, prompt, trigger, cron, enabled, runCount, lastRunAt, problem } = automation;
  return {
    id,
    name,
    prompt,
    trigger,
    cron,
    enabled,
    run_count: runCount,
    ...(lastRunAt && { last_run_at: lastRunAt }),
    ...(problem && { problem }),
    ...(cron && enabled && { next_run_at: nextTime(cron, new Date()).toISOString() }),
  };
};
