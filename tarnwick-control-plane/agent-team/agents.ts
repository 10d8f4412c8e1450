/** The members of a team that are agents: who was hired, as what, and on which terms. */
import type { MemberVersion, TeamMember } from "../../src/lib/agentTeam/records.ts";
import type { Account } from "../accounts/accounts.ts";
import { can } from "../rights/roles.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { applyChange } from "../shared/joinChanges.ts";
import { listVersions, readVersion, saveVersion } from "../shared/versions.ts";
import { findRole } from "./roles/index.ts";
import { spentThisMonth } from "./spending.ts";

/**
 * All terms share one JSON column, so a new term needs no new column, but rows written earlier
 * will lack it. When the account of whoever hired an agent is deleted, `hired_by` becomes null and
 * only managers can change the agent.
 */
export const agentMigrations: Migrations = {
  group: "run-agents",
  steps: [
    `CREATE TABLE run_agents (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       hired_by TEXT REFERENCES accounts (id) ON DELETE SET NULL,
       role_slug TEXT NOT NULL,
       status TEXT NOT NULL,
       -- What can be changed and restored, as JSON
       terms TEXT NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX run_agents_by_tenant ON run_agents (tenant_id);`,
  ],
};

export interface AgentTerms {
  name: string;
  /** What the agent should know about the business. */
  instructions: string;
  /** Null: no limit. */
  monthly_budget_usd: number | null;
  /** A manager looks at each piece of work before it counts as done. */
  review_required: boolean;
  /**
   * Hours that work may wait for a review before it is escalated.
   */
  review_sla_hours: number;
  /** Another agent, which may hand it parts of its work. */
  reports_to: string | null;
  /** "owner/name" of the repositories that it may change. */
  build_repos: string[];
}

/**
 * Terms lie flat beside the fixed fields. The role stays as hired, and the status isn't part of
 * the terms, so versions don't hold it.
 */
export interface Agent extends AgentTerms {
  id: string;
  role_slug: string;
  status: "active" | "archived";
}

interface Row {
  id: string;
  role_slug: string;
  status: Agent["status"];
  terms: string;
}

const AGENT = "SELECT id, role_slug, status, terms FROM run_agents";
/**
 * The terms are spread last and would win over a column of the same name, so the stored JSON must
 * hold no `id`, `role_slug` or `status`.
 */
const toAgent = ({ terms, ...row }: Row): Agent => ({ ...row, ...(JSON.parse(terms) as AgentTerms) });

/**
 * Leaves out archived agents. `rowid` settles the order of those hired within the same
 * millisecond.
 */
export const listAgents = (db: Database, tenantId: string): Agent[] =>
  db
    .all<Row>(`${AGENT} WHERE tenant_id = ? AND status = 'active' ORDER BY created_at, rowid`, tenantId)
    .map(toAgent);

export const listAllAgents = (db: Database, tenantId: string): Agent[] =>
  db.all<Row>(`${AGENT} WHERE tenant_id = ? ORDER BY created_at, rowid`, tenantId).map(toAgent);

/**
 * Looks in all workspaces. Whoever passes an id that came from a user needs `requireAgent`
 * instead.
 */
export function findAgent(db: Database, id: string): Agent | undefined {
  const row = db.get<Row>(`${AGENT} WHERE id = ?`, id);
  return row && toAgent(row);
}

export function requireAgent(db: Database, { tenantId }: Account, id: string): Agent {
  // An agent of another workspace gives the same 404 as one that doesn't exist, so the answer
  // doesn't tell which it is.
  const row = db.get<Row>(`${AGENT} WHERE id = ? AND tenant_id = ?`, id, tenantId);
  if (!row) throw failure(404, "That agent or role no longer exists.");
  return toAgent(row);
}

/** Fails for an archived agent. Everything that gives agents work asks this first. */
export function requireActive(agent: Agent): void {
  if (agent.status === "archived") throw failure(409, `${agent.name} is archived and takes no more work.`);
}

/** Who hired an agent decides about it, and so do managers. */
export function requireOwnAgent(db: Database, account: Account, id: string): Agent {
  // Comes before the question of rights, so a stranger's agent is 404 and not 403.
  const agent = requireAgent(db, account, id);
  if (!keepsAgent(db, account, id)) {
    throw failure(403, "Only managers and whoever hired this team member can change it.");
  }
  return agent;
}

/**
 * Says yes to a manager whatever the id, so the agent must have been found in the account's
 * workspace first.
 */
export const keepsAgent = (db: Database, account: Account, id: string): boolean =>
  can(db, account, "manager") ||
  db.get("SELECT 1 FROM run_agents WHERE id = ? AND hired_by = ?", id, account.id) !== undefined;

export const describeAgent = (db: Database, agent: Agent): TeamMember => ({
  ...agent,
  spent_this_month_usd: spentThisMonth(db, { agentId: agent.id }),
});

/**
 * The key under which versions are stored; with another value, existing agents would lose their
 * history.
 */
const VERSIONS = "run-agent";

/**
 * One transaction, so no agent exists without its version 1.
 */
export const hireAgent = (db: Database, account: Account, roleSlug: string, terms: AgentTerms): Agent =>
  db.transaction(() => {
    if (!findRole(roleSlug)) throw failure(404, "That agent or role no longer exists.");
    const id = newId("agent");
    // Values go by position and must keep the order of the table's columns.
    db.run(
      "INSERT INTO run_agents VALUES (?, ?, ?, ?, 'active', ?, ?)",
      id,
      account.tenantId,
      account.id,
      roleSlug,
      JSON.stringify(terms),
      new Date().toISOString(),
    );
    saveVersion(db, { kind: VERSIONS, itemId: id, accountId: account.id, data: terms, note: "hired" });
    return requireAgent(db, account, id);
  });

type TermsChange = { [Term in keyof AgentTerms]?: AgentTerms[Term] | undefined };

export const changeAgent = (
  db: Database,
  account: Account,
  id: string,
  {
    status,
    ...change
  }: TermsChange & { status?: Agent["status"] | undefined; read?: TermsChange | undefined },
  note = "",
): Agent =>
  db.transaction(() => {
    // Takes the fixed fields out, so that `terms` holds only what belongs in the JSON and in the
    // version.
    const { id: _id, role_slug: _role, status: present, ...terms } = requireOwnAgent(db, account, id);
    // Makes sure that the other agent is in the same workspace. Null skips this, and circles
    // aren't refused.
    if (change.reports_to) requireAgent(db, account, change.reports_to);
    const next = applyChange(terms, change);
    // Without a status in the change, the present one stays.
    db.run(
      "UPDATE run_agents SET status = ?, terms = ? WHERE id = ?",
      status ?? present,
      JSON.stringify(next),
      id,
    );
    saveVersion(db, { kind: VERSIONS, itemId: id, accountId: account.id, data: next, note });
    return requireAgent(db, account, id);
  });

/** Newest first; the first one is in force. */
export const listAgentVersions = (db: Database, id: string) =>
  listVersions(db, VERSIONS, id).map(
    (version): MemberVersion => ({
      ...version,
      snapshot: readVersion<AgentTerms>(db, VERSIONS, id, version.version) as AgentTerms,
    }),
  );

/**
 * Goes forward, not back: restoring version 1 of 2 saves its terms as a new version, and nothing
 * is lost. Since the status isn't among the terms, an archived agent stays archived. `changeAgent`
 * also checks again that the agent it reports to can be found.
 */
export function restoreAgent(db: Database, account: Account, id: string, version: number): Agent {
  requireOwnAgent(db, account, id);
  const terms = readVersion<AgentTerms>(db, VERSIONS, id, version);
  if (!terms) throw failure(410, "This version isn't kept any more.");
  return changeAgent(db, account, id, terms, `version ${version} restored`);
}
