/** What the work of agents costs, and where it has to stop. */
import type { Account } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure, PassingFailure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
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
    `-- Answers that were asked for and aren't paid yet
     CREATE TABLE run_open_answers (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       agent_id TEXT NOT NULL,
       usd REAL NOT NULL,
       created_at TEXT NOT NULL
     );`,
    `-- Who had asked; of older answers it isn't known
     ALTER TABLE run_spending ADD COLUMN account_id TEXT;`,
  ],
};

const now = () => new Date().toISOString();

export function recordSpending(
  db: Database,
  { id, tenantId }: Pick<Account, "id" | "tenantId">,
  agentId: string,
  kind: "task" | "chat",
  usd: number,
): void {
  db.run("INSERT INTO run_spending VALUES (?, ?, ?, ?, ?, ?)", tenantId, agentId, kind, usd, now(), id);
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

/** How many of the last answers tell what one usually costs. */
const USUAL_OF = 20;

/** What a process that died was waiting for counts no longer: else its tasks would wait for themselves. */
export const forgetOpenAnswers = (db: Database) => db.run("DELETE FROM run_open_answers");

/** Null: there is no answer yet from which it could be known. */
function usualPrice(db: Database, tenantId: string, agentId: string): number | null {
  const average = (column: string, id: string) =>
    db.get<{ usd: number | null }>(
      `SELECT avg(usd) AS usd FROM
         (SELECT usd FROM run_spending WHERE ${column} = ? ORDER BY created_at DESC LIMIT ${USUAL_OF})`,
      id,
    )?.usd ?? null;
  return average("agent_id", agentId) ?? average("tenant_id", tenantId);
}

/** What is left when all answers on their way are paid; fails when there is nothing. */
function requireRest(name: string, budget: number | null, spent: number, open: number): number {
  if (budget === null) return Number.POSITIVE_INFINITY;
  if (spent >= budget) throw failure(402, `${name} has used its monthly budget.`);
  if (spent + open >= budget) {
    throw new PassingFailure(429, `${name} has other answers on their way, which may use up its budget.`);
  }
  return budget - spent - open;
}

/**
 * Called before each question to the model: its answer counts from now on, at the usual price, until the function
 * that is returned is called. Without a usual price it may cost all that is left.
 */
export function openAnswer(db: Database, tenantId: string, agent: Agent): () => void {
  const id = newId("answer");
  db.transaction(() => {
    const open = db.get<{ own: number; ofTeam: number }>(
      `SELECT coalesce(sum(usd) FILTER (WHERE agent_id = ?), 0) AS own, coalesce(sum(usd), 0) AS ofTeam
       FROM run_open_answers WHERE tenant_id = ?`,
      agent.id,
      tenantId,
    ) ?? { own: 0, ofTeam: 0 };
    const team = runSettingsOf.read(db, tenantId).monthly_budget_usd;
    const rest = Math.min(
      requireRest(agent.name, agent.monthly_budget_usd, spentThisMonth(db, { agentId: agent.id }), open.own),
      requireRest("The AI team", team, spentThisMonth(db, { tenantId }), open.ofTeam),
    );
    const usd = usualPrice(db, tenantId, agent.id) ?? (Number.isFinite(rest) ? rest : 0);
    db.run("INSERT INTO run_open_answers VALUES (?, ?, ?, ?, ?)", id, tenantId, agent.id, usd, now());
  });
  return () => void db.run("DELETE FROM run_open_answers WHERE id = ?", id);
}
