/*
 * Keeps library items in one table and decides for each call which of them an account may see or
 * change. Reads go through one SELECT that holds the visibility rule, and a row becomes a reply in
 * a single place, which adds what depends on the reader. Changes and deletions look the row up
 * through the same rule first, so a hidden item gives 404 and a visible one that may not be edited
 * gives 403. Stacks are rows of this table too, and their documents point back to them by id.
 */
import type { LibraryItem, LibraryKind } from "../../src/lib/chatLibrary/records.ts";
/** Personas, prompts and knowledge stacks: a person's own, and what teammates share. */
import { templateFields } from "../../src/lib/promptTemplate.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { joinChanges, mayOpenRecord } from "../shared/joinChanges.ts";

export const itemMigrations: Migrations = {
  group: "chat-library",
  steps: [
    `CREATE TABLE library_items (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       kind TEXT NOT NULL,
       name TEXT NOT NULL,
       body TEXT NOT NULL,
       data TEXT NOT NULL,
       shared INTEGER NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX library_items_by_tenant ON library_items (tenant_id, account_id);`,
    `-- Of somebody who has left: nobody else could close them
     UPDATE library_items SET account_id =
       (SELECT id FROM accounts WHERE tenant_id = library_items.tenant_id AND role = 'owner')
       WHERE shared = 1 AND account_id IN (SELECT id FROM accounts WHERE ended_at IS NOT NULL);`,
  ],
};

export interface ItemFields {
  name: string;
  body: string;
  data: Record<string, unknown>;
  shared: boolean;
}

/**
 * A row as SQLite gives it: data is JSON text, shared is 0 or 1, and documents is counted by the
 * query, not stored.
 */
interface ItemRow {
  id: string;
  account_id: string;
  kind: LibraryKind;
  name: string;
  body: string;
  data: string;
  shared: number;
  documents: number;
}

/**
 * The brackets matter: without them AND would bind first, and shared items of every tenant would
 * match. The numbered parameters let callers append a condition with ?3, as long as tenant and
 * account stay first.
 */
const VISIBLE = "tenant_id = ?1 AND (account_id = ?2 OR shared = 1)";
const ITEM = `SELECT id, account_id, kind, name, body, data, shared,
  (SELECT count(*) FROM library_documents d WHERE d.stack_id = library_items.id) AS documents
  FROM library_items WHERE ${VISIBLE}`;

const canEdit = (account: Account, row: ItemRow) => row.account_id === account.id || account.role === "owner";

function toReply(account: Account, row: ItemRow): LibraryItem {
  // These three are taken out so that the row's own forms of them don't slip into the reply
  // through the spread.
  const { account_id, shared, documents, ...item } = row;
  return {
    ...item,
    data: JSON.parse(row.data) as LibraryItem["data"],
    shared: shared === 1,
    mine: account_id === account.id,
    can_edit: canEdit(account, row),
    ...(row.kind === "stack" && { documents }),
    ...(row.kind === "prompt" && { variables: templateFields(row.body) }),
  };
}

export const listItems = (db: Database, account: Account) =>
  db
    .all<ItemRow>(`${ITEM} ORDER BY name COLLATE NOCASE, created_at`, account.tenantId, account.id)
    .map((row) => toReply(account, row));

export function createItem(db: Database, account: Account, kind: LibraryKind, fields: ItemFields) {
  const id = newId("lib");
  const { name, body, data, shared } = fields;
  db.run(
    "INSERT INTO library_items VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
    id,
    account.tenantId,
    account.id,
    kind,
    name,
    body,
    JSON.stringify(data),
    Number(shared),
    new Date().toISOString(),
  );
  return toReply(account, findItem(db, account, id));
}

export function updateItem(
  db: Database,
  account: Account,
  id: string,
  { read, ...sent }: ItemFields & { read?: ItemFields | undefined },
) {
  const { account_id, name, body, data, shared } = findEditable(db, account, id);
  const now: ItemFields = { name, body, data: JSON.parse(data), shared: shared === 1 };
  const joined = joinChanges(read, now, sent);
  // An item that was private becomes shared only if mayOpenRecord agrees as well. One that is
  // already shared needs no such consent to stay so.
  const fields = { ...joined, shared: joined.shared && (now.shared || mayOpenRecord({ ...sent, read })) };
  // An owner may edit a teammate's shared item but not make it private: shared going from 1 to
  // false ends here with 403, before anything is written.
  if (account_id !== account.id && fields.shared !== (shared === 1)) {
    throw failure(403, "Only who made this can change who sees it.");
  }
  db.run(
    "UPDATE library_items SET name = ?, body = ?, data = ?, shared = ? WHERE id = ?",
    fields.name,
    fields.body,
    JSON.stringify(fields.data),
    Number(fields.shared),
    id,
  );
  return toReply(account, findItem(db, account, id));
}

export function deleteItem(db: Database, account: Account, id: string): void {
  // Called for its checks alone: it throws for an item that is hidden or not editable, so the
  // DELETE can go by id.
  findEditable(db, account, id);
  db.run("DELETE FROM library_items WHERE id = ?", id);
}

/** What the account can't see doesn't exist for it. */
export function findItem(db: Database, account: Account, id: string): ItemRow {
  const row = db.get<ItemRow>(`${ITEM} AND id = ?3`, account.tenantId, account.id, id);
  if (!row) throw failure(404, "This isn't in the library any more.");
  return row;
}

function findEditable(db: Database, account: Account, id: string): ItemRow {
  const row = findItem(db, account, id);
  if (!canEdit(account, row)) throw failure(403, "Only who made this can change it.");
  return row;
}

export function findStack(db: Database, account: Account, id: string, toEdit: boolean): ItemRow {
  // An item of another kind gives 404 as well, after the checks for access, so callers can rely on
  // having a stack.
  const row = (toEdit ? findEditable : findItem)(db, account, id);
  if (row.kind !== "stack") throw failure(404, "This knowledge stack doesn't exist any more.");
  return row;
}

export const scrubsPersonalDetails = (stack: ItemRow): boolean =>
  (JSON.parse(stack.data) as { pii_scrub?: boolean }).pii_scrub === true;

/**
 * Only shared items move to the heir. Private ones keep their account and stay out of the heir's
 * sight.
 */
export const inheritLibrary = (db: Database, personId: string, heir: Account) =>
  db.run("UPDATE library_items SET account_id = ? WHERE account_id = ? AND shared = 1", heir.id, personId);
