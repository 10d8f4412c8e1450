/*
 * Keeps a tenant's deals and the pipeline in which they stand, one column for each stage, ordered
 * by rank. Deals are read through one shared query that adds the company's name, and get their
 * probability from the stage. A new deal goes to the end of the first column; a change works out
 * the new rank from the cards in the target column, saves it and then makes room where ranks have
 * come too close. Those steps share a transaction, since a rank only means something beside the
 * others.
 */
import type { Deal as DealRecord, DealStage, PipelineColumn } from "../../../src/lib/manage/sales.ts";
import type { ColumnPart } from "../../../src/lib/newest.ts";
import type { Spot } from "../../../src/lib/ranks.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { lastClosed } from "../lastClosed.ts";
import { endOf, keepApart, rankIn } from "../ranks.ts";

/**
 * The first step refers to the tables of companies and contacts, and the second alters that of the
 * activities, so those have to exist before. The second also links earlier answers to their tasks,
 * where both the deal and the text agree.
 */
export const dealMigrations: Migrations = {
  group: "sales-deals",
  steps: [
    `CREATE TABLE sales_deals (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       owner_id TEXT NOT NULL,
       account_id TEXT REFERENCES sales_accounts (id) ON DELETE SET NULL,
       contact_id TEXT REFERENCES sales_contacts (id) ON DELETE SET NULL,
       title TEXT NOT NULL,
       amount REAL NOT NULL DEFAULT 0,
       currency TEXT NOT NULL DEFAULT 'USD',
       stage TEXT NOT NULL,
       rank REAL NOT NULL,
       close_date TEXT,
       lost_reason TEXT NOT NULL DEFAULT '',
       created_at TEXT NOT NULL,
       -- Won or lost
       closed_at TEXT
     );
     CREATE INDEX sales_deals_by_stage ON sales_deals (tenant_id, stage, rank);`,
    `-- The agent's task whose result it is
     ALTER TABLE sales_activities ADD COLUMN task_id TEXT;
     WITH answers AS MATERIALIZED (
       SELECT id, next_input ->> 'dealId' AS deal, result FROM run_tasks WHERE next_job = 'sales-agent-answer'
     )
     UPDATE sales_activities SET task_id = a.id FROM answers a
       WHERE agent_id IS NOT NULL AND a.deal = deal_id AND a.result = body;`,
  ],
};

/** In the order of the pipeline, with how likely a deal is won from there, in percent. */
export const STAGES = {
  lead: 10,
  qualified: 25,
  proposal: 50,
  negotiation: 75,
  won: 100,
  lost: 0,
} satisfies Record<DealStage, number>;
export const isOpen = (stage: DealStage): boolean => stage !== "won" && stage !== "lost";

/**
 * A deal as the server handles it. Contact and activity are left out because they are only looked
 * up for the details of a single deal.
 */
export interface Deal extends Omit<DealRecord, "contact" | "activity"> {
  owner_id: string;
  account_id: string | null;
  contact_id: string | null;
  close_date: string | null;
  account_name: string | null;
  lost_reason: string;
  closed_at: string | null;
}

/**
 * The left join keeps deals without a company; their `account_name` is null. Further conditions
 * can be appended, with their values after the tenant.
 */
const DEAL = `SELECT d.id, d.owner_id, d.account_id, d.contact_id, d.title, d.amount, d.currency, d.stage, d.rank,
    d.close_date, a.name AS account_name, d.lost_reason, d.closed_at
  FROM sales_deals d LEFT JOIN sales_accounts a ON a.id = d.account_id WHERE d.tenant_id = ?`;
/**
 * The probability isn't stored, so a new percentage in `STAGES` applies to existing deals at once.
 */
const toDeal = (row: Omit<Deal, "probability">): Deal => ({ ...row, probability: STAGES[row.stage] });

/**
 * Ranks of different stages have nothing to do with each other; the order counts once the deals
 * are grouped by stage.
 */
export const listDeals = (db: Database, { tenantId }: Account): Deal[] =>
  db.all<Deal>(`${DEAL} ORDER BY d.rank, d.id`, tenantId).map(toDeal);

export const listDealsWith = (db: Database, { tenantId }: Account, companyId: string): Deal[] =>
  db.all<Deal>(`${DEAL} AND d.account_id = ? ORDER BY d.rank, d.id`, tenantId, companyId).map(toDeal);

/**
 * Takes the tenant's id rather than an account because the job that files an agent's answer has no
 * account at hand.
 */
export function findDeal(db: Database, tenantId: string, id: string): Deal | undefined {
  const row = db.get<Deal>(`${DEAL} AND d.id = ?`, tenantId, id);
  return row && toDeal(row);
}

export function requireDeal(db: Database, { tenantId }: Account, id: string): Deal {
  const deal = findDeal(db, tenantId, id);
  if (!deal) throw failure(404, "This deal doesn't exist any more.");
  return deal;
}

/** What the deal is probably worth. */
export const weighted = ({ amount, probability }: Deal): number => (amount * probability) / 100;
export const sum = (numbers: number[]): number => numbers.reduce((total, next) => total + next, 0);

/** `parts`: of the columns that don't come whole. */
export function listPipeline(
  db: Database,
  account: Account,
  { onlyMine, parts }: { onlyMine: boolean; parts: Partial<Record<DealStage, ColumnPart>> },
): PipelineColumn[] {
  const deals = listDeals(db, account).filter(({ owner_id }) => !onlyMine || owner_id === account.id);
  // Grouping keeps the order of the list, so each column is still sorted by rank.
  const byStage = Map.groupBy(deals, ({ stage }) => stage);
  // Goes through the stages and not the groups, so that a stage without deals still gets its
  // column, with sums of 0.
  return (Object.keys(STAGES) as DealStage[]).map((stage) => {
    const all = byStage.get(stage) ?? [];
    const amount = sum(all.map((deal) => deal.amount));
    const part = parts[stage];
    // Only the list of cards is shortened. The sums are taken from `all`, so they also cover deals
    // that aren't shown.
    const { shown, earlier } = part ? lastClosed(all, part) : { shown: all };
    return { stage, deals: shown, amount, weighted: sum(all.map(weighted)), earlier };
  });
}

/**
 * `values` fill the question marks of `where` in order. Table and condition become part of the SQL
 * text, so no input may get into them.
 */
const columnOf = ({ tenantId }: Account, stage: DealStage) => ({
  table: "sales_deals",
  where: "tenant_id = ? AND stage = ?",
  values: [tenantId, stage],
});

/** Belongs to the company that its title names, if it names one. */
export const createDeal = (db: Database, account: Account, title: string): string =>
  db.transaction(() => {
    const id = newId("deal");
    // Comes before the insert because the contact depends on it: without a company there is no
    // contact either.
    const companyId = companyNamedIn(db, account, title);
    db.run(
      `INSERT INTO sales_deals (id, tenant_id, owner_id, account_id, contact_id, title, stage, rank, created_at)
       VALUES (?, ?, ?, ?, ?, ?, 'lead', ?, ?)`,
      id,
      account.tenantId,
      account.id,
      companyId,
      companyId && lastContactOf(db, companyId),
      title,
      endOf(db, columnOf(account, "lead")),
      new Date().toISOString(),
    );
    return id;
  });

/**
 * Longer names are tried first: "Acme Labs renewal" goes to "Acme Labs" even if there is an "Acme"
 * too. Among names of equal length, the company added first wins.
 */
function companyNamedIn(db: Database, { tenantId }: Account, title: string): string | null {
  const companies = db.all<{ id: string; name: string }>(
    "SELECT id, name FROM sales_accounts WHERE tenant_id = ? ORDER BY length(name) DESC, created_at",
    tenantId,
  );
  // Leaves lower-case words with one space around each, so that only whole words match. "Renewal:
  // ACME, Inc." becomes " renewal acme inc ", which contains " acme " but not " acm ".
  const words = (text: string) =>
    ` ${text
      .toLocaleLowerCase("en")
      .match(/[\p{L}\p{N}]+/gu)
      ?.join(" ")} `;
  const searched = words(title);
  return companies.find(({ name }) => searched.includes(words(name)))?.id ?? null;
}

/** Whoever of the company was heard of last. */
const lastContactOf = (db: Database, companyId: string): string | null =>
  db.get<{ id: string }>(
    `SELECT c.id FROM sales_contacts c WHERE c.account_id = ?
     ORDER BY coalesce((SELECT max(created_at) FROM sales_activities WHERE contact_id = c.id), c.created_at) DESC`,
    companyId,
  )?.id ?? null;

/**
 * Title, owner and currency can't be changed this way.
 */
export type DealChanges = Partial<
  Pick<Deal, "amount" | "close_date" | "account_id" | "contact_id" | "stage" | "lost_reason">
>;

/** In another stage the deal stands last unless it is put elsewhere. */
export const changeDeal = (
  db: Database,
  account: Account,
  id: string,
  changes: DealChanges,
  spot?: Spot,
): void =>
  db.transaction(() => {
    // Fails for a deal of another tenant, which is why the update below can go by the id alone.
    const before = requireDeal(db, account, id);
    // Fields missing from `changes` keep their value, but one that is present as undefined would
    // overwrite it.
    const deal = { ...before, ...changes };
    const column = columnOf(account, deal.stage);
    const hasMoved = deal.stage !== before.stage;
    // If the last card of the new column has rank 3000, the deal gets 4000; in an empty column it
    // gets 1000.
    const sameOrLast = hasMoved ? endOf(db, column) : before.rank;
    const rank = spot ? rankIn(db, column, id, spot) : sameOrLast;
    // Going from won to lost counts as closing again and gets a new time. Being dragged within the
    // won column doesn't, so the deal stays in its month of the forecast.
    const closedAt = hasMoved ? new Date().toISOString() : before.closed_at;
    // A reason is only kept while the deal is lost, and a closing time only while it is won or
    // lost. Reopening a deal clears both.
    db.run(
      `UPDATE sales_deals SET amount = ?, close_date = ?, account_id = ?, contact_id = ?, stage = ?, lost_reason = ?,
         rank = ?, closed_at = ? WHERE id = ?`,
      deal.amount,
      deal.close_date,
      deal.account_id,
      deal.contact_id,
      deal.stage,
      deal.stage === "lost" ? deal.lost_reason : "",
      rank,
      isOpen(deal.stage) ? null : closedAt,
      id,
    );
    // Has to follow the update, since it measures the gaps with the new rank in place. The column
    // that the deal left needs no check: taking a card out narrows no gap.
    keepApart(db, column);
  });

/**
 * The activities go first by hand, as no foreign key ties them to the deal. Mails logged on the
 * contact or company carry no deal and stay.
 */
export function deleteDeal(db: Database, { id }: Deal): void {
  db.transaction(() => {
    db.run("DELETE FROM sales_activities WHERE deal_id = ?", id);
    db.run("DELETE FROM sales_deals WHERE id = ?", id);
  });
}
