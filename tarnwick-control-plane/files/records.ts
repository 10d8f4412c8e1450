import type { Account } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { hashSecret, newId, newSecret } from "../shared/ids.ts";

export const fileMigrations: Migrations = {
  group: "files",
  steps: [
    `CREATE TABLE files (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id),
       owner_id TEXT NOT NULL REFERENCES accounts (id),
       name TEXT NOT NULL,
       size_bytes INTEGER NOT NULL,
       content_type TEXT NOT NULL,
       module TEXT NOT NULL,
       visibility TEXT NOT NULL,
       status TEXT NOT NULL,
       created_at TEXT NOT NULL,
       -- Until its bytes have arrived and its owner has said so:
       ticket_hash TEXT UNIQUE,
       has_arrived INTEGER NOT NULL DEFAULT 0,
       expires_at INTEGER NOT NULL
     );`,
    "CREATE INDEX files_pending ON files (expires_at) WHERE status = 'pending';",
  ],
};

export interface NewFile {
  name: string;
  contentType: string;
  /** The module that owns it: "spaces", "design", "drive". */
  module: string;
  visibility: "private" | "workspace";
}

export interface StoredFile extends NewFile {
  id: string;
  tenantId: string;
  ownerId: string;
  sizeBytes: number;
  /** Only a clean file may be opened. "infected" and "failed", when the check itself broke, are final as well. */
  status: "pending" | "scanning" | "clean" | "infected" | "failed";
  createdAt: string;
}

/** A file as the application reads it. */
export const toFileRecord = (file: StoredFile) => ({
  id: file.id,
  name: file.name,
  size_bytes: file.sizeBytes,
  content_type: file.contentType,
  module: file.module,
  visibility: file.visibility,
  status: file.status,
});
export type FileRecord = ReturnType<typeof toFileRecord>;

const HOUR_MS = 3600_000;
/** To start the upload, whose room is kept until then; a large one may take its time. */
const TICKET_MS = HOUR_MS / 6;
const UPLOAD_MS = 24 * HOUR_MS;

export const findFile = (db: Database, id: string) =>
  db.get<StoredFile>(
    `SELECT id, tenant_id AS tenantId, owner_id AS ownerId, name, size_bytes AS sizeBytes,
     content_type AS contentType, module, visibility, status, created_at AS createdAt FROM files WHERE id = ?`,
    id,
  );

/** Answers the new file and the secret with which its bytes may be sent once. */
export function addFile(
  db: Database,
  owner: Account,
  { name, contentType, module, visibility, sizeBytes }: NewFile & { sizeBytes: number },
): { file: StoredFile; ticket: string } {
  const id = newId("file");
  const ticket = newSecret("twfile");
  const now = new Date();
  db.run(
    "INSERT INTO files VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'pending', ?, ?, 0, ?)",
    id,
    owner.tenantId,
    owner.id,
    fileName(name),
    sizeBytes,
    /^[\x20-\x7e]{1,200}$/.test(contentType) ? contentType : "application/octet-stream",
    module,
    visibility,
    now.toISOString(),
    hashSecret(ticket),
    now.getTime() + TICKET_MS,
  );
  return { file: findFile(db, id) as StoredFile, ticket };
}

/** The name without folders and without what could end a header. */
const fileName = (name: string): string =>
  name
    .replace(/^.*[/\\]/, "")
    .replace(/\p{Cc}/gu, "")
    .slice(0, 255) || "file";

export const renameFile = (db: Database, id: string, name: string): void =>
  void db.run("UPDATE files SET name = ? WHERE id = ?", fileName(name), id);

export function useTicket(db: Database, ticket: string): StoredFile {
  return db.transaction(() => {
    const row = db.get<{ id: string }>(
      "SELECT id FROM files WHERE ticket_hash = ? AND expires_at > ?",
      hashSecret(ticket),
      Date.now(),
    );
    if (!row)
      throw failure(403, "This upload address was used already or has expired. Upload the file again.");
    db.run(
      "UPDATE files SET ticket_hash = NULL, expires_at = ? WHERE id = ?",
      Date.now() + UPLOAD_MS,
      row.id,
    );
    return findFile(db, row.id) as StoredFile;
  });
}

/** False when the file was removed meanwhile. */
export const markArrived = (db: Database, id: string, sizeBytes: number): boolean =>
  db.run(
    "UPDATE files SET has_arrived = 1, ticket_hash = NULL, size_bytes = ? WHERE id = ?",
    sizeBytes,
    id,
  ) === 1;

/** False when there is nothing to check yet. */
export const startCheck = (db: Database, id: string): boolean =>
  db.run(
    "UPDATE files SET status = 'scanning' WHERE id = ? AND status = 'pending' AND has_arrived = 1",
    id,
  ) === 1;

export const endCheck = (db: Database, id: string, status: StoredFile["status"], contentType: string) =>
  db.run("UPDATE files SET status = ?, content_type = ? WHERE id = ?", status, contentType, id);

const idsOf = (rows: { id: string }[]) => rows.map(({ id }) => id);

/** Announced and never sent, or sent and never completed. */
export const listAbandoned = (db: Database) =>
  idsOf(db.all("SELECT id FROM files WHERE status = 'pending' AND expires_at < ?", Date.now()));

/** Files that were on their way when the control plane stopped. */
export const listBroken = (db: Database) =>
  idsOf(db.all("SELECT id FROM files WHERE status = 'pending' AND ticket_hash IS NULL AND has_arrived = 0"));
