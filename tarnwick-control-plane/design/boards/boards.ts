/*
 * Keeps boards in the database and guards each read and change of a single board by the level the
 * account has on it. A change of content runs in one transaction: check the right, keep the old
 * state for the history, then store the new one through `write`, which raises the version by one.
 * Editors save against the version they know, so a save based on an older one is refused and not
 * merged. Open windows are told only after the database work is done.
 */
import { applyLayerOps } from "../../../src/lib/design/boardOps.ts";
import { MAX_LAYERS, MAX_TITLE } from "../../../src/lib/design/layers/index.ts";
import type {
  Board,
  BoardLayer,
  BoardSummary,
  BoardTemplate,
  Visibility,
} from "../../../src/lib/design/records.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { addItem, type Level, levelOf, reaches, removeItem, shareItem } from "../../rights/items.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import { addHeard, type Heard } from "../heard.ts";
import { isText, type Showing, showFiles } from "../shownFiles.ts";
import { forgetBoardVersions, keepBoardVersion } from "./history.ts";
import type { BoardStart } from "./templates/templates.ts";

/**
 * The steps build on each other: the second alters the table that the first creates. `heard` is
 * therefore the last column, and `createBoard`, which inserts by position, depends on this order.
 */
export const boardMigrations: Migrations = {
  group: "design-boards",
  steps: [
    `CREATE TABLE design_boards (
       id TEXT PRIMARY KEY REFERENCES items (id) ON DELETE CASCADE,
       title TEXT NOT NULL,
       width INTEGER NOT NULL,
       height INTEGER NOT NULL,
       background TEXT NOT NULL,
       -- JSON, and how many there are.
       nodes TEXT NOT NULL,
       layers INTEGER NOT NULL,
       version INTEGER NOT NULL,
       is_template INTEGER NOT NULL,
       changed_at TEXT NOT NULL
     );`,
    "ALTER TABLE design_boards ADD COLUMN heard TEXT NOT NULL DEFAULT '{}';",
  ],
};

/** What is edited of a board, and what its versions hold. */
export type BoardContent = Pick<Board, "title" | "background" | "nodes">;

/**
 * A board as the database gives it: layers and `heard` as JSON text, yes and no as 1 and 0.
 * `requireBoard` turns it into a `Board`.
 */
type Row = Omit<Board, "nodes" | "visibility" | "is_template" | "heard"> & {
  nodes: string;
  heard: string;
  isTemplate: number;
  isForAll: number;
  changedAt: string;
};

/**
 * Refers to the board as `b`, so a query that uses it must give `design_boards` that alias. A
 * share with the account id 'workspace' is one with everybody there.
 */
const IS_FOR_ALL =
  "EXISTS (SELECT 1 FROM item_shares WHERE item_id = b.id AND account_id = 'workspace') AS isForAll";
const visibilityOf = ({ isForAll }: { isForAll: number }): Visibility => (isForAll ? "workspace" : "private");

/** The ones changed last first. */
export function listBoards(db: Database, account: Account, scope: "mine" | "workspace"): BoardSummary[] {
  const rows = db.all<Omit<BoardSummary, "visibility"> & { isForAll: number; ownerId: string }>(
    `SELECT b.id, b.title, b.width, b.height, b.layers, i.owner_id AS ownerId, ${IS_FOR_ALL}
     FROM design_boards b JOIN items i ON i.id = b.id WHERE i.tenant_id = ?
     ORDER BY b.changed_at DESC, b.rowid DESC`,
    account.tenantId,
  );
  // "mine" goes by the owner alone, so a board of one's own that is shared with the workspace is
  // in both lists.
  return rows
    .filter(({ ownerId, isForAll }) => (scope === "mine" ? ownerId === account.id : isForAll === 1))
    .map(({ isForAll, ownerId: _, ...board }) => ({ ...board, visibility: visibilityOf({ isForAll }) }));
}

/** Boards that serve as templates for whoever may open them. */
export const listTemplateBoards = (db: Database, account: Account): BoardTemplate[] =>
  db
    .all<BoardTemplate>(
      `SELECT id, title AS name, width, height FROM design_boards
       WHERE is_template = 1 ORDER BY title COLLATE NOCASE`,
    )
    .filter(({ id }) => levelOf(db, account, id) !== null);

/** Fails as if there were no such board when the account may not open it. */
export function requireBoard(db: Database, account: Account, id: string, needed: Level = "viewer"): Board {
  const { isTemplate, isForAll, nodes, heard, changedAt: _, ...board } = requireRow(db, account, id, needed);
  return {
    ...board,
    nodes: JSON.parse(nodes),
    heard: JSON.parse(heard),
    visibility: visibilityOf({ isForAll }),
    is_template: isTemplate === 1,
    is_own: reaches(levelOf(db, account, id), "owner"),
  };
}

function requireRow(db: Database, account: Account, id: string, needed: Level): Row {
  const row = db.get<Row>(
    `SELECT b.id, b.title, b.width, b.height, b.background, b.nodes, b.heard, b.version, b.is_template AS isTemplate,
     b.changed_at AS changedAt, ${IS_FOR_ALL} FROM design_boards b WHERE b.id = ?`,
    id,
  );
  const level = levelOf(db, account, id);
  if (!row || level === null) {
    throw failure(404, "This board doesn't exist, or it isn't shared with you.");
  }
  // Comes after the 404, so that only those who may open the board learn that their level is too
  // low.
  if (!reaches(level, needed)) throw failure(403, "You may look at this board, but not change it.");
  return row;
}

/**
 * Any difference counts, not just an older base. The answer carries the current version, so the
 * editor knows what it has missed.
 */
export function requireVersion({ version }: Pick<Board, "version">, base: number): void {
  if (version !== base) throw failure(409, { version });
}

/** Twice what goes over a live channel at once would be more than anybody can open. */
const MAX_BYTES = 8 * 1024 * 1024;

/** What others can read of the layers; too many or too much is refused, since cutting a board would lose work. */
function checkLayers(nodes: readonly unknown[]): BoardLayer[] {
  // Exactly `MAX_LAYERS` layers still pass. This counts what was sent, before any layer is looked
  // at.
  if (nodes.length > MAX_LAYERS) {
    throw failure(422, `A board holds at most ${MAX_LAYERS} layers. Delete some to save it.`);
  }
  return [
    ...applyLayerOps(
      [],
      nodes.map((layer) => ({ op: "layer", layer })),
    ),
  ];
}

/** The layers may come from outside. */
export const picturesOn = (layers: readonly { [Member in keyof BoardLayer]?: unknown }[]): Showing[] =>
  layers.flatMap(({ id, ref, instance_of, file_id }) =>
    isText(file_id) ? { fileId: file_id, parts: [id, ref, instance_of].filter(isText) } : [],
  );

/**
 * Stores the content and answers the new version. It checks neither rights nor versions and opens
 * no transaction, so its callers must do that first. A title of nothing but spaces becomes
 * "Untitled board".
 */
const write = (
  services: Services,
  account: Account,
  id: string,
  content: BoardContent,
  heard?: Heard,
): number => {
  const { db } = services;
  const { nodes: layers } = content;
  const nodes = JSON.stringify(layers);
  if (nodes.length > MAX_BYTES) throw failure(413, "The board is too large to be saved. Shorten its texts.");
  // What was heard adds up over the saves, so the stored value is needed first. Only `saveBoard`
  // passes anything new.
  const stored = db.get<{ heard: string }>("SELECT heard FROM design_boards WHERE id = ?", id);
  db.run(
    `UPDATE design_boards SET title = ?, background = ?, nodes = ?, layers = ?, version = version + 1,
     heard = ?, changed_at = ? WHERE id = ?`,
    content.title.trim().slice(0, MAX_TITLE) || "Untitled board",
    content.background,
    nodes,
    layers.length,
    addHeard(stored?.heard ?? "{}", heard),
    new Date().toISOString(),
    id,
  );
  // Goes by the account that saves, since whether a picture opens to the board's readers depends
  // on who brought it in.
  showFiles(services, account, id, picturesOn(layers));
  return db.get<{ version: number }>("SELECT version FROM design_boards WHERE id = ?", id)?.version ?? 0;
};

export function createBoard(services: Services, account: Account, start: BoardStart): Board {
  const { db } = services;
  const id = newId("board");
  return db.transaction(() => {
    addItem(db, { id, owner: account });
    // The item has to exist before, as the board's id refers to it. The row starts empty at
    // version 0; `write` then fills it under the same rules as any save and makes it version 1.
    db.run(
      "INSERT INTO design_boards VALUES (?, '', ?, ?, '', '[]', 0, 0, 0, '', '{}')",
      id,
      start.width,
      start.height,
    );
    write(services, account, id, start);
    return requireBoard(db, account, id);
  });
}

/** The regular save of an editor. Answers the new version. */
export const saveBoard = (
  services: Services,
  account: Account,
  id: string,
  {
    base_version,
    heard_spans,
    ...content
  }: Omit<BoardContent, "nodes"> & { nodes: readonly unknown[]; base_version: number; heard_spans?: Heard },
): number =>
  services.db.transaction(() => {
    // Rights come before the version, so somebody who may only look gets a 403 and not a conflict.
    // `row` is also the state that goes into the history, hence it is read before anything is
    // written.
    const row = requireRow(services.db, account, id, "editor");
    requireVersion(row, base_version);
    const nodes = checkLayers(content.nodes);
    keepBoardVersion(services.db, account, row, nodes);
    return write(services, account, id, { ...content, nodes }, heard_spans);
  });

/**
 * Changes the board as a whole, with a way back. All editors that have it open load it again: the one that asked
 * knows it by the version, but its user may have the board in another window, too.
 */
export function replaceBoard(
  services: Services,
  account: Account,
  id: string,
  change: (board: Board) => BoardContent,
): Board {
  // No base version is asked for and the layers aren't checked here: `change` gets the board as it
  // is at this moment and must see to both itself. If it throws, nothing has been written yet.
  const { db, live } = services;
  const board = db.transaction(() => {
    const row = requireRow(db, account, id, "editor");
    const next = change(requireBoard(db, account, id));
    keepBoardVersion(db, account, row);
    write(services, account, id, next);
    return requireBoard(db, account, id);
  });
  // Sent after the transaction, so that a window that loads the board at once finds the new
  // version.
  live.send("boards", id, { type: "saved", reload: true, version: board.version });
  return board;
}

/** Who may open a board, and its end, are its owner's business. */
function requireOwner(db: Database, account: Account, id: string): Board {
  // Whoever can't open the board gets the 404 from here, and only those who can are told that it
  // takes the owner.
  const board = requireBoard(db, account, id);
  if (!reaches(levelOf(db, account, id), "owner")) {
    throw failure(403, "Only the person who made this board can do that.");
  }
  return board;
}

export function setBoardVisibility(
  { db, live }: Services,
  account: Account,
  id: string,
  to: Visibility,
): void {
  requireOwner(db, account, id);
  // Opening a board to the workspace lets everybody there edit it, not just look.
  shareItem(db, id, "workspace", to === "workspace" ? "editor" : null);
  // Has to follow the change of the share: it closes the channels of those who may no longer open
  // the board.
  live.recheck("boards", id);
}

/**
 * An editor may do this, not only the owner. The version stays as it is, so a save that is under
 * way doesn't run into a conflict.
 */
export function setBoardTemplate(db: Database, account: Account, id: string, isTemplate: boolean): void {
  requireRow(db, account, id, "editor");
  db.run("UPDATE design_boards SET is_template = ? WHERE id = ?", Number(isTemplate), id);
}

export function deleteBoard({ db, live }: Services, account: Account, id: string): Board {
  // Read before the removal, since the board is still to be returned afterwards.
  const board = requireOwner(db, account, id);
  // The board and its history go together or not at all; its row goes with the item.
  db.transaction(() => {
    removeItem(db, id);
    forgetBoardVersions(db, id);
  });
  live.end("boards", id);
  return board;
}
