/*
 * Stores flows and decides who may open, change, share or delete them. Each flow is a row in
 * items, which carries owner and shares, and a row in design_flows with the same id, which carries
 * the content. Creating and changing both end in write, which stores the content, records the
 * pictures shown in it and reads the flow back for the account. Reading goes through one SELECT,
 * whose first parameter has to be the account's id.
 */
import type { Flow, Visibility } from "../../../src/lib/design/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { addItem, levelOf, removeItem, requireLevel, shareItem } from "../../rights/items.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { addHeard, type Heard } from "../heard.ts";
import { filesOfAssets, findAssets } from "../library/assets.ts";
import { isText, type Showing, showFiles } from "../shownFiles.ts";

export const flowMigrations: Migrations = {
  group: "design-flows",
  steps: [
    `CREATE TABLE design_flows (
       id TEXT PRIMARY KEY REFERENCES items (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       -- JSON
       graph TEXT NOT NULL,
       is_app INTEGER NOT NULL,
       changed_at TEXT NOT NULL
     );`,
    "ALTER TABLE design_flows ADD COLUMN heard TEXT NOT NULL DEFAULT '{}';",
  ],
};

export type FlowContent = Pick<Flow, "name" | "graph" | "is_app"> & { heard_spans?: Heard };

/**
 * A row as SQLite returns it: graph and heard are JSON text, and the flags are 0 or 1 until toFlow
 * turns them into booleans.
 */
interface Row extends Pick<Flow, "id" | "name"> {
  graph: string;
  heard: string;
  isApp: number;
  isOwn: number;
  isForAll: number;
}

const toFlow = ({ id, name, graph, heard, isApp, isOwn, isForAll }: Row): Flow => ({
  id,
  name,
  graph: JSON.parse(graph),
  heard: JSON.parse(heard),
  is_app: isApp === 1,
  visibility: isForAll ? "workspace" : "private",
  is_own: isOwn === 1,
});

/**
 * The placeholder in isOwn comes before those of any WHERE that is appended, so callers pass the
 * account's id first.
 */
const FLOWS = `SELECT f.id, f.name, f.graph, f.heard, f.is_app AS isApp, i.owner_id = ? AS isOwn,
    EXISTS (SELECT 1 FROM item_shares WHERE item_id = f.id AND account_id = 'workspace') AS isForAll
  FROM design_flows f JOIN items i ON i.id = f.id`;

/** All that the account may open, the one changed last first. */
export function listFlows(db: Database, account: Account): Flow[] {
  // The level is worked out item by item in code, so the ids are filtered before the full rows
  // with their graphs are loaded.
  const open = db
    .all<{ id: string }>("SELECT id FROM design_flows")
    .filter(({ id }) => levelOf(db, account, id) !== null);
  // The ids travel as one JSON parameter, however many there are. Flows changed in the same
  // millisecond are ordered by rowid, the newer one first.
  const sql = `${FLOWS} WHERE f.id IN (SELECT value FROM json_each(?)) ORDER BY f.changed_at DESC, f.rowid DESC`;
  return db.all<Row>(sql, account.id, JSON.stringify(open.map(({ id }) => id))).map(toFlow);
}

/** Fails as if there were no such flow when the account may not open it. */
export function requireFlow(db: Database, account: Account, id: string): Flow {
  const row = db.get<Row>(`${FLOWS} WHERE f.id = ?`, account.id, id);
  // This runs even when no row was found, so an unknown flow and a closed one fail in the same
  // place. The cast below relies on it having thrown.
  requireLevel(db, account, row?.id ?? "", "viewer");
  return toFlow(row as Row);
}

/** The chosen pictures, also those that lie in somebody else's library. */
export const shownAssets = (services: Services, account: Account, flows: readonly Pick<Flow, "graph">[]) =>
  findAssets(services, account, flows.flatMap(chosenAssets));

/**
 * Nodes without a picture add nothing to the list. A picture chosen twice is listed twice here,
 * but the IN of findAssets returns it once.
 */
const chosenAssets = ({ graph }: Pick<Flow, "graph">) =>
  graph.nodes.flatMap(({ data }) => data.asset_id ?? []);

/** The nodes may come from outside. */
export const picturesIn = (db: Database, nodes: readonly { id?: unknown; data?: unknown }[]): Showing[] =>
  nodes.flatMap(({ id, data }) => {
    // Data from outside may be null or no object at all, hence the optional chaining. A node whose
    // id isn't text still yields its files, with an empty list of parts.
    const asset = (data as { asset_id?: unknown } | null | undefined)?.asset_id;
    const files = isText(asset) ? filesOfAssets(db, [asset]) : [];
    return files.map((fileId) => ({ fileId, parts: [id].filter(isText) }));
  });

export function createFlow(
  services: Services,
  account: Account,
  { visibility, ...content }: FlowContent & Pick<Flow, "visibility">,
): Flow {
  const { db } = services;
  const id = newId("flow");
  return db.transaction(() => {
    // The item has to exist first, because design_flows.id references items.
    addItem(db, { id, owner: account });
    // The values follow the order of the columns, with heard last because a later migration step
    // added it. The row is a blank that write fills within the same transaction.
    db.run("INSERT INTO design_flows VALUES (?, '', '{}', 0, '', '{}')", id);
    shareFlow(db, id, visibility);
    return write(services, account, id, content);
  });
}

/**
 * Sharing gives teammates the level of editor, so they can save the flow as well as open it.
 */
const shareFlow = (db: Database, id: string, visibility: Visibility) =>
  shareItem(db, id, "workspace", visibility === "workspace" ? "editor" : null);

/** A decision of its own: an editor that was away would otherwise store the former one with its next save. */
export function setFlowVisibility(db: Database, account: Account, id: string, to: Visibility): Flow {
  // Whoever can't open the flow already fails in requireFlow; the 403 is for teammates who can.
  if (!requireFlow(db, account, id).is_own)
    throw failure(403, "Only the person who made this flow can change who may open it.");
  shareFlow(db, id, to);
  return requireFlow(db, account, id);
}

export function changeFlow(services: Services, account: Account, id: string, content: FlowContent): Flow {
  const { db } = services;
  return db.transaction(() => {
    requireFlow(db, account, id);
    requireLevel(db, account, id, "editor");
    return write(services, account, id, content);
  });
}

function write(services: Services, account: Account, id: string, content: FlowContent): Flow {
  const { db } = services;
  const { name, graph, is_app, heard_spans } = content;
  // The stored spans are read first so that the new ones are added to them, not put in their
  // place. Both callers hold a transaction around this, which keeps another save from coming
  // between reading and writing.
  const stored = db.get<{ heard: string }>("SELECT heard FROM design_flows WHERE id = ?", id);
  db.run(
    "UPDATE design_flows SET name = ?, graph = ?, heard = ?, is_app = ?, changed_at = ? WHERE id = ?",
    name,
    JSON.stringify(graph),
    addHeard(stored?.heard ?? "{}", heard_spans),
    Number(is_app),
    new Date().toISOString(),
    id,
  );
  // Pictures are recorded in the name of the account that saves, which need not be the flow's
  // owner.
  showFiles(services, account, id, picturesIn(db, graph.nodes));
  return requireFlow(db, account, id);
}

export function deleteFlow(db: Database, account: Account, id: string): Flow {
  // The flow is read before it is removed, since the route still needs its name and visibility for
  // the log.
  const flow = requireFlow(db, account, id);
  if (!flow.is_own) throw failure(403, "Only the person who made this flow can delete it.");
  removeItem(db, id);
  return flow;
}
