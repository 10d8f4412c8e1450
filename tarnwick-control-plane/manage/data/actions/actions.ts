/** What may be done to the objects of a type. */
import type { Account } from "../../../accounts/accounts.ts";
import { requireAgent } from "../../../agent-team/agents.ts";
import { can } from "../../../rights/roles.ts";
import type { Database, Migrations } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { newId } from "../../../shared/ids.ts";
import { requireProject } from "../../it/projects.ts";
import { requireProperty, requireType } from "../types.ts";
import { requireValue, type Value } from "../values.ts";

/**
 * Deleting a type takes its actions along, and these their runs. A run's account_id has no such
 * reference, so the run outlives the account and readers must expect a requester who is gone.
 */
export const actionMigrations: Migrations = {
  group: "data-actions",
  steps: [
    `CREATE TABLE data_actions (
       id TEXT PRIMARY KEY,
       type_id TEXT NOT NULL REFERENCES data_types (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       -- With its kind
       config TEXT NOT NULL,
       min_role TEXT NOT NULL,
       requires_approval INTEGER NOT NULL
     );
     CREATE INDEX data_actions_by_type ON data_actions (type_id);
     CREATE TABLE data_action_runs (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       action_id TEXT NOT NULL REFERENCES data_actions (id) ON DELETE CASCADE,
       object_id INTEGER NOT NULL REFERENCES data_objects (id) ON DELETE CASCADE,
       account_id TEXT NOT NULL,
       status TEXT NOT NULL,
       input TEXT NOT NULL,
       result TEXT,
       created_at TEXT NOT NULL
     );
     CREATE INDEX data_action_runs_by_object ON data_action_runs (object_id);
     CREATE INDEX data_action_runs_by_status ON data_action_runs (tenant_id, status);`,
  ],
};

/**
 * The kind decides the shape of config. An empty allowed list means that any value of the
 * property's type will do.
 */
export type Effect =
  | { kind: "set_property"; config: { property: string; allowed: Value[] } }
  | { kind: "create_issue"; config: { project_id: string } }
  | { kind: "run_agent"; config: { agent_id: string; instructions: string } };

export type ObjectAction = Effect & {
  id: string;
  type_id: string;
  name: string;
  min_role: "member" | "manager";
  requires_approval: boolean;
};

/**
 * As stored: config is JSON text with both kind and config in it, and requires_approval is 0 or 1.
 */
interface Row {
  id: string;
  type_id: string;
  name: string;
  config: string;
  min_role: ObjectAction["min_role"];
  requires_approval: number;
}
/**
 * The parsed JSON brings back kind and config in place of the text. Its shape isn't checked here,
 * so whatever writes the column must keep to Effect.
 */
const fromRow = ({ config, requires_approval, ...row }: Row): ObjectAction => ({
  ...row,
  ...(JSON.parse(config) as Effect),
  requires_approval: requires_approval === 1,
});

export const listActions = (db: Database, typeId: string): ObjectAction[] =>
  db.all<Row>("SELECT * FROM data_actions WHERE type_id = ? ORDER BY rowid", typeId).map(fromRow);

/**
 * For "member" no role is looked up; the other value needs a manager.
 */
export const mayRun = (db: Database, account: Account, { min_role }: ObjectAction): boolean =>
  min_role === "member" || can(db, account, "manager");

/**
 * Checks that what the effect points to exists for this account before anything is stored. It
 * replaces the allowed list in the config it was given.
 */
export function createAction(
  db: Database,
  account: Account,
  { type_id, name, min_role, requires_approval, ...effect }: Omit<ObjectAction, "id">,
): void {
  const type = requireType(db, account.tenantId, type_id);
  const { kind, config } = effect as Effect;
  if (kind === "set_property") {
    const property = requireProperty(type, config.property);
    // Another key would make another object of it.
    if (property.name === type.key_property) throw failure(422, `${property.label} is the key and stays.`);
    // The values take on the property's type, because a run compares them strictly: "10" for a
    // number must be stored as 10 to match. Empty ones drop out.
    config.allowed = config.allowed.flatMap((value) => requireValue(property, value) ?? []);
  } else if (kind === "create_issue") requireProject(db, account, config.project_id);
  else requireAgent(db, account, config.agent_id);
  // The values go in by position and must keep the order of the columns in the migration.
  db.run(
    "INSERT INTO data_actions VALUES (?, ?, ?, ?, ?, ?)",
    newId("action"),
    type_id,
    name,
    JSON.stringify({ kind, config }),
    min_role,
    Number(requires_approval),
  );
}
