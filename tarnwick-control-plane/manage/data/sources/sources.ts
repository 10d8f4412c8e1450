/*
 * Keeps the sources from which a tenant's types are filled: creating, listing, changing, deleting
 * and restoring them. Reads go through one query that is bound to the tenant and leaves out
 * deleted rows, so a source that belongs to someone else looks the same as one that is gone. The
 * daily time of a source lives in the clock under the source's id, and has to be set and cancelled
 * together with the row. The import itself happens elsewhere; here only its last status and error
 * are read.
 */
import type { Account } from "../../../accounts/accounts.ts";
import type { Services } from "../../../group.ts";
import type { Database, Migrations } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { newId } from "../../../shared/ids.ts";
import { joinChanges } from "../../../shared/joinChanges.ts";
import { deleteForNow, takeBack } from "../../../shared/takeBack.ts";
import { requireProperty, requireType } from "../types.ts";
import { checkHeader, requireEndpoint } from "./endpoint.ts";
import type { Mapping } from "./imports.ts";
import { SYNC_TIME } from "./sync.ts";

/**
 * The index on object_id is needed besides the primary key, which begins with source_id and so
 * doesn't help to find the imports of an object when that object is deleted.
 */
export const sourceMigrations: Migrations = {
  group: "data-sources",
  steps: [
    `CREATE TABLE data_sources (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       type_id TEXT NOT NULL REFERENCES data_types (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       kind TEXT NOT NULL,
       url TEXT,
       schedule TEXT,
       header_name TEXT,
       -- Sealed
       header_value TEXT,
       mapping TEXT NOT NULL,
       last_status TEXT,
       last_error TEXT
     );`,
    `CREATE TABLE data_imports (
       source_id TEXT NOT NULL REFERENCES data_sources (id) ON DELETE CASCADE,
       object_id INTEGER NOT NULL REFERENCES data_objects (id) ON DELETE CASCADE,
       -- What the source said last
       given TEXT NOT NULL,
       PRIMARY KEY (source_id, object_id)
     ) WITHOUT ROWID;
     CREATE INDEX data_imports_by_object ON data_imports (object_id);`,
    "ALTER TABLE data_sources ADD COLUMN deleted_at INTEGER",
  ],
};

export const SOURCE_KINDS = ["upload", "http"] as const;

export interface DataSource {
  id: string;
  type_id: string;
  name: string;
  kind: (typeof SOURCE_KINDS)[number];
  url: string | null;
  schedule: "daily" | null;
  mapping: Mapping;
  last_status: "synced" | "failed" | null;
  last_error: string | null;
}

/** The secret header is never among them. */
const SOURCE = `SELECT id, type_id, name, kind, url, schedule, mapping, last_status, last_error
  FROM data_sources WHERE deleted_at IS NULL AND tenant_id = ?`;
/**
 * The mapping is stored as JSON text; fromRow turns it into an object, so rows must not be handed
 * out without it.
 */
type Row = Omit<DataSource, "mapping"> & { mapping: string };
const fromRow = (row: Row): DataSource => ({ ...row, mapping: JSON.parse(row.mapping) as Mapping });

/**
 * The id settles the order of sources with equal names, so that the list doesn't shift between two
 * reads.
 */
export const listSources = (db: Database, tenantId: string): DataSource[] =>
  db.all<Row>(`${SOURCE} ORDER BY name COLLATE NOCASE, id`, tenantId).map(fromRow);

export function requireSource(db: Database, tenantId: string, id: string): DataSource {
  const row = db.get<Row>(`${SOURCE} AND id = ?`, tenantId, id);
  if (!row) throw failure(404, "This source doesn't exist any more.");
  return fromRow(row);
}

export interface NewSource {
  type_id: string;
  name: string;
  kind: DataSource["kind"];
  url?: string | undefined;
  schedule?: "daily" | undefined;
  header_name?: string | undefined;
  header_value?: string | undefined;
}

/**
 * Everything is checked before the transaction begins, so a refused address or header leaves no
 * row. An upload keeps no address, schedule or header, even if they were sent.
 */
export function createSource(
  { db, vault, clock }: Services,
  { tenantId }: Account,
  source: NewSource,
): string {
  const type = requireType(db, tenantId, source.type_id);
  const isHttp = source.kind === "http";
  const url = isHttp ? requireEndpoint(source.url ?? "").href : null;
  const { header_name: name, header_value: value } = source;
  // A name without a value, or the reverse, counts as no header at all.
  const header = isHttp && name && value ? { name, value } : null;
  if (header) checkHeader(header);
  const id = newId("source");
  db.transaction(() => {
    db.run(
      `INSERT INTO data_sources (id, tenant_id, type_id, name, kind, url, schedule, header_name, header_value, mapping)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, '{}')`,
      id,
      tenantId,
      type.id,
      source.name,
      source.kind,
      url,
      isHttp ? (source.schedule ?? null) : null,
      header?.name ?? null,
      header && vault.seal(header.value),
    );
    // Read back from the table, so the time is set from the schedule as it was stored.
    keepTime(clock, requireSource(db, tenantId, id));
  });
  return id;
}

function keepTime(clock: Services["clock"], { id, schedule }: DataSource): void {
  const now = new Date();
  // Every day at the minute and hour, in UTC, of this call: a source made at 14:07 UTC gets "7 14
  // * * *". This spreads the syncs over the day, and a restored source gets a new time.
  if (schedule) clock.every(SYNC_TIME, id, `${now.getUTCMinutes()} ${now.getUTCHours()} * * *`);
}

type ChangedFields = Pick<DataSource, "name" | "type_id" | "mapping">;
/** `read`: as they were before. */
type SourceChange = ChangedFields & { read?: ChangedFields | undefined };

export function changeSource(
  db: Database,
  { tenantId }: Account,
  id: string,
  { read, ...sent }: SourceChange,
): DataSource {
  const now = requireSource(db, tenantId, id);
  // Takes three states: what the sender had seen, what is stored now and what was sent.
  const { name, type_id, mapping } = joinChanges(
    read,
    { name: now.name, type_id: now.type_id, mapping: now.mapping },
    sent,
  );
  const type = requireType(db, tenantId, type_id);
  // Checked after joining, against the type that results: a mapping kept from before may name
  // properties that a newly chosen type doesn't have.
  for (const property of Object.values(mapping)) requireProperty(type, property);
  db.run(
    "UPDATE data_sources SET name = ?, type_id = ?, mapping = ? WHERE id = ?",
    name,
    type_id,
    JSON.stringify(mapping),
    id,
  );
  return requireSource(db, tenantId, id);
}

/** What came from it stays. */
export function deleteSource({ db, clock }: Services, { tenantId }: Account, id: string): void {
  // Makes sure that the source is this tenant's, since deleteForNow is given only the table and
  // the id.
  requireSource(db, tenantId, id);
  db.transaction(() => {
    deleteForNow(db, "data_sources", id);
    clock.cancel(SYNC_TIME, id);
  });
}

export const restoreSource = ({ db, clock }: Services, account: Account, id: string): DataSource =>
  db.transaction(() => {
    // Has to come first, as requireSource doesn't find a row while deleted_at is set.
    takeBack(db, "data_sources", account, id);
    const source = requireSource(db, account.tenantId, id);
    // Deleting cancelled the time, so without this a daily source would come back but no longer
    // sync.
    keepTime(clock, source);
    return source;
  });
