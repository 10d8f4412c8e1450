/** What was done to objects, and what waits until a manager has approved it. */
import { type Account, findAccount } from "../../../accounts/accounts.ts";
import { handOff } from "../../../agent-team/tasks/handOff.ts";
import type { Services } from "../../../group.ts";
import { notify, notifyRole } from "../../../notifications/notifications.ts";
import { mayDecide, membersWith } from "../../../rights/roles.ts";
import type { Database } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { newId } from "../../../shared/ids.ts";
import { createIssue, getIssue } from "../../it/issues.ts";
import { requireProject } from "../../it/projects.ts";
import { putObject, requireObject } from "../objects/objects.ts";
import { requireProperty } from "../types.ts";
import { requireValue, type Value } from "../values.ts";
import { listActions, mayRun, type ObjectAction } from "./actions.ts";

/**
 * The value is the text as it was sent; it gets its type when it is compared with the property, at
 * the request and again when it is applied.
 */
export interface RunInput {
  value?: string | undefined;
  note: string;
}

/** The property that was set, or what else came of it. */
interface RunResult {
  /**
   * For a set property its name, for an issue the issue's key. A run by an agent leaves the whole
   * result empty.
   */
  key?: string;
  new?: Value | null;
}

interface Row {
  id: string;
  action_id: string;
  object_id: number;
  account_id: string;
  status: "pending" | "done" | "rejected";
  input: string;
  result: string | null;
  created_at: string;
}

/**
 * Searches the actions of the object's own type, so the id of another type's action gives a 404.
 */
function requireAction(db: Database, typeId: string, id: string): ObjectAction {
  const action = listActions(db, typeId).find((one) => one.id === id);
  if (!action) throw failure(404, "This action doesn't exist any more.");
  return action;
}

/** At once, or when a manager has approved it. */
export function runAction(
  services: Services,
  account: Account,
  objectId: string,
  actionId: string,
  input: RunInput,
): void {
  const { db } = services;
  // Effect, run and notice belong to one transaction: if apply throws, no run is recorded as done.
  db.transaction(() => {
    const object = requireObject(db, account, objectId);
    const action = requireAction(db, object.type.id, actionId);
    if (!mayRun(db, account, action)) throw failure(403, `This needs the role “${action.min_role}”.`);
    // What could never be approved needn't wait.
    if (action.kind === "set_property") readNewValue(object.type, action.config, input);
    // A waiting run stores the input and leaves the object alone until decideRun applies it.
    const waits = action.requires_approval;
    const result = waits ? null : apply(services, account, objectId, action, input);
    db.run(
      "INSERT INTO data_action_runs VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
      newId("run"),
      account.tenantId,
      action.id,
      objectId,
      account.id,
      waits ? "pending" : "done",
      JSON.stringify(input),
      result && JSON.stringify(result),
      new Date().toISOString(),
    );
    // Managers hear of a run only while it waits for them.
    if (!waits) return;
    notifyRole(db, account.tenantId, "manager", {
      title: `${account.name} asks for approval: ${action.name}`,
      body: object.title || object.key,
      target: { module: "manage", kind: "data-object", id: objectId },
    });
  });
}

/**
 * Turns the text into a value the property takes, or throws. Used when a run is asked for and
 * again when it is applied.
 */
function readNewValue(
  type: Parameters<typeof requireProperty>[0],
  { property: name, allowed }: { property: string; allowed: Value[] },
  { value: text = "" }: RunInput,
): Value | null {
  const property = requireProperty(type, name);
  const value = requireValue(property, text);
  // Strict comparison works because createAction stored the list in the property's type. The list
  // holds no null, so a property can be emptied only where the list is empty and the property
  // isn't required.
  const isAllowed = allowed.length === 0 || allowed.some((one) => one === value);
  if (!isAllowed) throw failure(422, `${property.label} can only be one of: ${allowed.join(", ")}.`);
  if (value === null && property.required) throw failure(422, `${property.label} can't be empty.`);
  return value;
}

/**
 * Carries out the effect for the given account and returns what the history shows. Both callers
 * run it inside their transaction. The object is read afresh, so an approved run works on its
 * present state and not on that of the request.
 */
function apply(
  services: Services,
  account: Account,
  objectId: string,
  action: ObjectAction,
  input: RunInput,
): RunResult {
  const { db } = services;
  const { type, key, title, props } = requireObject(db, account, objectId);
  const name = `${action.name}: ${title || key}`.slice(0, 200);
  const facts = Object.entries(props).map(([property, value]) => `${property}: ${value}`);
  if (action.kind === "set_property") {
    const { property } = action.config;
    // Checked again because property, list and rules may have changed while the run waited.
    const value = readNewValue(type, action.config, input);
    putObject(db, type, key, { [property]: value });
    return { key: property, new: value };
  }
  if (action.kind === "create_issue") {
    // Note and facts are parted by a blank line, and an empty one leaves no gap.
    const description = [input.note, facts.join("\n")].filter(Boolean).join("\n\n");
    // The project is looked up for the account that acts, so a project it can't reach stops the
    // run.
    const project = requireProject(db, account, action.config.project_id);
    // Unlike the description, this leaves out the object's properties and keeps to the action's
    // name and the note.
    const own_words = [action.name, input.note].filter(Boolean).join("\n\n");
    const id = createIssue(db, project, { title: name, description, own_words, creator: account });
    // Stores the key that people see, such as "OPS-1", instead of the internal id.
    return { key: getIssue(db, id)?.key ?? "" };
  }
  // What remains is run_agent; a new kind of effect needs its own branch above this.
  const { agent_id: agentId, instructions } = action.config;
  const brief = [instructions, input.note].filter(Boolean).join("\n\n");
  // The object's properties travel as data, apart from the brief, which holds the instructions and
  // the note.
  handOff(services, account, {
    agentId,
    title: name,
    brief,
    data: [{ title: type.name, text: facts.join("\n") }],
  });
  return {};
}

/** Of one object, the newest first. */
export const listHistory = (db: Database, objectId: string) =>
  db
    .all<Row>(
      "SELECT * FROM data_action_runs WHERE object_id = ? ORDER BY created_at DESC, rowid DESC LIMIT 100",
      objectId,
    )
    .map(({ id, action_id, status, result, created_at }) => ({
      id,
      action_id,
      status,
      result: JSON.parse(result ?? "{}") as RunResult,
      created_at,
    }));

/**
 * The count gives one row even when nothing waits; the fallback is for the type, which allows
 * none.
 */
export const countPending = (db: Database, tenantId: string): number =>
  db.get<{ n: number }>(
    "SELECT count(*) AS n FROM data_action_runs WHERE tenant_id = ? AND status = 'pending'",
    tenantId,
  )?.n ?? 0;

/** The oldest first, with what an approval is about. */
export const listRuns = (db: Database, tenantId: string, status: string) =>
  db
    .all<Row & { action: string; object: string; by: string | null }>(
      `SELECT r.*, a.name AS action, iif(o.title <> '', o.title, o.key) AS object, p.name AS by
       FROM data_action_runs r JOIN data_actions a ON a.id = r.action_id JOIN data_objects o ON o.id = r.object_id
       LEFT JOIN accounts p ON p.id = r.account_id
       WHERE r.tenant_id = ? AND r.status = ? ORDER BY r.created_at, r.rowid LIMIT 500`,
      tenantId,
      status,
    )
    .map(({ id, status, input, created_at, action, object, by }) => ({
      id,
      status,
      input: JSON.parse(input) as RunInput,
      created_at,
      action,
      object,
      by,
    }));

/**
 * Settles a waiting run once. Approval applies the stored input as the requester; rejection
 * changes just the run.
 */
export function decideRun(services: Services, account: Account, id: string, isApproved: boolean): void {
  const { db } = services;
  db.transaction(() => {
    const { tenantId } = account;
    // With the tenant in the condition, the id of another team's run gives the same 404 as an
    // unknown one.
    const run = db.get<Row>("SELECT * FROM data_action_runs WHERE tenant_id = ? AND id = ?", tenantId, id);
    if (!run) throw failure(404, "This request doesn't exist any more.");
    // Read in the same transaction as the update below, so a second decision finds the status
    // changed and the effect isn't applied twice.
    if (run.status !== "pending") throw failure(409, "Somebody has decided about this already.");
    const managers = membersWith(db, tenantId, "manager");
    // Holds for approval alone: requesters may reject, and so withdraw, what they asked for. The
    // present managers are passed along because a sole manager may approve their own.
    if (isApproved && !mayDecide(account, run.account_id, managers)) {
      throw failure(403, "Nobody approves their own request. Another manager can.");
    }
    const objectId = String(run.object_id);
    // Read before the effect, so the notice names the object as it was when the decision was made.
    const { type, title, key } = requireObject(db, account, objectId);
    const action = requireAction(db, type.id, run.action_id);
    const requester = findAccount(db, run.account_id);
    // The rules may have changed since: everything is checked again.
    const input = JSON.parse(run.input) as RunInput;
    // Acts with the requester's rights, and an issue gets the requester as creator. If that
    // account is gone, the one who decides takes its place.
    const result = isApproved ? apply(services, requester ?? account, objectId, action, input) : null;
    db.run(
      "UPDATE data_action_runs SET status = ?, result = ? WHERE id = ?",
      isApproved ? "done" : "rejected",
      result && JSON.stringify(result),
      id,
    );
    // Nobody is told of their own decision, and a requester who is gone can't be.
    if (!requester || requester.id === account.id) return;
    notify(db, requester.id, {
      title: `${account.name} ${isApproved ? "approved" : "rejected"}: ${action.name}`,
      body: title || key,
      target: { module: "manage", kind: "data-object", id: objectId },
    });
  });
}
