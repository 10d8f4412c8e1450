/*
 * Keeps one row for each workspace, day, person and model, to which every booked answer is added.
 * The meter in metering.ts looks here before an answer and writes here after it: a model without a
 * set price needs budget as soon as one of its answers has cost something this month. Days are UTC
 * dates as text, whose order is that of the calendar, so plain comparisons select a period.
 */
import type { Usage } from "../../src/lib/modelChat/usage.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";

/** Who used which model on which day, whether it costs something or not. */
export const modelUseMigrations: Migrations = {
  group: "model-use",
  steps: [
    `CREATE TABLE model_use (
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       day TEXT NOT NULL,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       model TEXT NOT NULL,
       answers INTEGER NOT NULL,
       input_tokens INTEGER NOT NULL,
       output_tokens INTEGER NOT NULL,
       used_usd REAL NOT NULL,
       PRIMARY KEY (tenant_id, day, account_id, model)
     );`,
  ],
};

export function recordModelUse(
  db: Database,
  account: Account,
  model: string,
  usage: Usage,
  usd: number,
): void {
  // The values follow the order of the table's columns. The first answer of a day inserts the row
  // with a count of 1; a later one meets the primary key and is added, so 10 and then 5 input
  // tokens make 15.
  db.run(
    `INSERT INTO model_use VALUES (?, ?, ?, ?, 1, ?, ?, ?) ON CONFLICT DO UPDATE SET answers = answers + 1,
     input_tokens = input_tokens + excluded.input_tokens, output_tokens = output_tokens + excluded.output_tokens,
     used_usd = used_usd + excluded.used_usd`,
    account.tenantId,
    new Date().toISOString().slice(0, 10),
    account.id,
    model,
    usage.input_tokens,
    usage.output_tokens,
    usd,
  );
}

/** Whether answers of a model have cost the workspace something this month. */
export const hasCost = (db: Database, { tenantId }: Account, model: string): boolean =>
  db.get(
    "SELECT 1 FROM model_use WHERE tenant_id = ? AND day >= ? AND model = ? AND used_usd > 0",
    tenantId,
    `${new Date().toISOString().slice(0, 7)}-01`,
    model,
  ) !== undefined;

/**
 * Sums for one person and one model. Rows are grouped by account, so two people of the same name
 * stay apart.
 */
export interface ModelUse extends Usage {
  name: string;
  model: string;
  answers: number;
  used_usd: number;
}

/** The sums from a day such as "2026-01-31" on: of everybody for the owner, for members their own. */
export const sumModelUse = (db: Database, { id, tenantId, role }: Account, since: string) =>
  db.all<ModelUse>(
    `SELECT a.name, u.model, sum(u.answers) AS answers, sum(u.input_tokens) AS input_tokens,
       sum(u.output_tokens) AS output_tokens, sum(u.used_usd) AS used_usd
     FROM model_use u JOIN accounts a ON a.id = u.account_id
     WHERE u.tenant_id = ? AND u.day >= ? AND (? = 'owner' OR u.account_id = ?)
     GROUP BY u.account_id, u.model ORDER BY a.name, u.model`,
    tenantId,
    since,
    role,
    id,
  );
