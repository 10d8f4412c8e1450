/*
 * Holds the catalogue of metrics as pieces of SQL and decides who may see which. A metric names
 * its table, the time and the value of a record, and the dimensions by which it can be broken
 * down; the pieces all refer to the table by the alias `r`, so one reader can put any of them
 * together. Roles sit on metrics and on dimensions, and `mayRead` judges both alike. The pieces
 * are fixed text of this catalogue, and a caller's input serves to choose among them.
 */
import type { CatalogMetric } from "../../../src/lib/manage/dashboards.ts";
import type { Account } from "../../accounts/accounts.ts";
import { can, type Role } from "../../rights/roles.ts";
import type { Database } from "../../shared/database.ts";

interface Restricted {
  label: string;
  /** Who may see it; without a role, everybody in the workspace. */
  role?: Role;
}

export interface Dimension extends Restricted {
  /** SQL: what the records are told apart by, and how it is called. */
  key: string;
  /**
   * May come out as NULL where it is a subquery and the account, agent or channel no longer
   * exists.
   */
  name: string;
  /** In place of the metric's, where totals are kept by dimension. */
  where?: string;
}

/** SQL over one table, in which a record is `r` and the workspace's id ?1, the first day ?2. */
export interface Metric extends Restricted {
  unit: "usd" | "count";
  /**
   * A table, or a subquery where the table itself has no `tenant_id`: the VARO metrics join it in
   * from the account or the course.
   */
  from: string;
  where?: string;
  /** The day or time at which a record counts. */
  time: string;
  /**
   * An aggregate over the matching records, such as a count or a sum.
   */
  value: string;
  dimensions: Record<string, Dimension>;
}

/**
 * Who did how much is for managers, even where the metric's total is open to everybody. The column
 * differs by table: files have an `owner_id`.
 */
const person = (column = "account_id"): Dimension => ({
  label: "Person",
  role: "manager",
  key: `r.${column}`,
  name: `(SELECT name FROM accounts WHERE id = r.${column})`,
});
const agent: Dimension = {
  label: "Team member",
  key: "r.agent_id",
  name: "(SELECT json_extract(terms, '$.name') FROM run_agents WHERE id = r.agent_id)",
};
/**
 * For columns whose content can be read as it is, so that key and name are the same.
 */
const column = (label: string, name: string): Dimension => ({ label, key: `r.${name}`, name: `r.${name}` });

/**
 * The three AI metrics read the same rows and differ in what they add up, so their numbers agree
 * with each other.
 */
const modelUse = {
  from: "model_use r",
  time: "r.day",
  dimensions: { model: column("Model", "model"), person: person() },
} as const;
/** Parts of a task are no tasks of their own for whoever handed it off. */
const WHOLE_TASKS = "r.parent_task_id IS NULL";

/**
 * `spaces_message_days` holds each message once under its channel and once under its person. The
 * metric therefore counts channel rows alone, and its person dimension replaces that condition;
 * adding up both kinds would double the total.
 */
export const METRICS: Record<string, Metric> = {
  ai_answers: { ...modelUse, label: "AI answers", unit: "count", value: "sum(r.answers)" },
  ai_tokens: {
    ...modelUse,
    label: "AI tokens",
    unit: "count",
    value: "sum(r.input_tokens + r.output_tokens)",
  },
  ai_spend: { ...modelUse, label: "AI spend", role: "manager", unit: "usd", value: "sum(r.used_usd)" },
  run_tasks: {
    label: "Run tasks handed off",
    unit: "count",
    from: "run_tasks r",
    where: WHOLE_TASKS,
    time: "r.created_at",
    value: "count(*)",
    dimensions: { agent, status: column("Status", "status"), person: person() },
  },
  run_tasks_done: {
    label: "Run tasks done",
    unit: "count",
    from: "run_tasks r",
    where: `${WHOLE_TASKS} AND r.status = 'done'`,
    time: "r.ended_at",
    value: "count(*)",
    dimensions: { agent, person: person() },
  },
  run_spend: {
    label: "Run spend",
    role: "manager",
    unit: "usd",
    from: "run_spending r",
    time: "r.created_at",
    value: "sum(r.usd)",
    dimensions: { agent },
  },
  varo_actions: {
    label: "VARO actions done",
    unit: "count",
    from: "(SELECT v.*, a.tenant_id FROM varo_actions v JOIN accounts a ON a.id = v.account_id) r",
    where: "r.status = 'done'",
    time: "r.created_at",
    value: "count(*)",
    dimensions: { person: person() },
  },
  varo_quizzes: {
    label: "VARO quizzes taken",
    unit: "count",
    from: "(SELECT t.*, c.tenant_id FROM varo_attempts t JOIN varo_courses c ON c.id = t.course_id) r",
    time: "r.created_at",
    value: "count(*)",
    dimensions: { person: person() },
  },
  spaces_messages: {
    label: "Messages in public channels",
    unit: "count",
    from: "spaces_message_days r",
    where: "r.n > 0 AND r.dimension = 'channel'",
    time: "r.day",
    value: "sum(r.n)",
    dimensions: {
      channel: {
        label: "Channel",
        key: "r.key",
        name: "(SELECT name FROM spaces_channels WHERE id = r.key)",
      },
      person: {
        ...person("key"),
        name: "coalesce((SELECT name FROM accounts WHERE id = r.key), r.key)",
        where: "r.n > 0 AND r.dimension = 'person'",
      },
    },
  },
  files_added: {
    label: "Files added",
    unit: "count",
    from: "files r",
    where: "r.status = 'clean'",
    time: "r.created_at",
    value: "count(*)",
    dimensions: { module: column("Module", "module"), person: person("owner_id") },
  },
};

export const mayRead = (db: Database, account: Account, { role }: Restricted): boolean =>
  !role || can(db, account, role);

export const listCatalog = (db: Database, account: Account): CatalogMetric[] =>
  Object.entries(METRICS).map(([id, metric]) => {
    // A closed metric closes all its dimensions. An open one can still have a closed dimension:
    // without the manager role, AI answers are offered by model but not by person.
    const allowed = mayRead(db, account, metric);
    return {
      id,
      label: metric.label,
      allowed,
      dimensions: Object.entries(metric.dimensions).map(([id, dimension]) => ({
        id,
        label: dimension.label,
        allowed: allowed && mayRead(db, account, dimension),
      })),
    };
  });
