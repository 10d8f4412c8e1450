/** What the work of agents costs, and where it has to stop. */
import type { Account } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import type { Agent } from "./agents.ts";
import { runSettingsOf } from "./settings.ts";

export const spendingMigrations: Migrations = {
  group: "run-spending",
  steps: [
    `CREATE TABLE run_spending (
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       agent_id TEXT NOT NULL,
       -- 'task', 'chat'
       kind TEXT NOT NULL,
       usd REAL NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX run_spending_by_tenant ON run_spending (tenant_id, created_at);
     CREATE INDEX run_spending_by_agent ON run_spending (agent_id, created_at);`,
  ],
};

export function recordSpending(
  db: Database,
  { tenantId }: Pick<Account, "tenantId">,
  agentId: string,
  kind: "task" | "chat",
  usd: number,
): void {
  if (usd <= 0) return;
  db.run(
    "INSERT INTO run_spending VALUES (?, ?, ?, ?, ?)",
    tenantId,
    agentId,
    kind,
    usd,
    new Date().toISOString(),
  );
}

/** Months begin at midnight UTC. */
const monthStart = () => new Date().toISOString().slice(0, 7);

export function spentThisMonth(db: Database, of: { agentId: string } | { tenantId: string }): number {
  const [column, id] = "agentId" in of ? ["agent_id", of.agentId] : ["tenant_id", of.tenantId];
  const sum = db.get<{ usd: number | null }>(
    `SELECT sum(usd) AS usd FROM run_spending WHERE ${column} = ? AND created_at >= ?`,
    id,
    monthStart(),
  );
  return sum?.usd ?? 0;
}

/** Asked before each question to the model. */
export function requireAgentBudget(db: Database, tenantId: string, agent: Agent): void {
  const own = agent.monthly_budget_usd;
  if (own !== null && spentThisMonth(db, { agentId: agent.id }) >= own) {
    throw failure(402, `${agent.name} has used its monthly budget.`);
  }
  const ofTeam = runSettingsOf.read(db, tenantId).monthly_budget_usd;
  if (ofTeam !== null && spentThisMonth(db, { tenantId }) >= ofTeam) {
    throw failure(402, "The AI team has used its monthly budget.");
  }
}
