/*
 * Stores objects as rows whose properties are one JSON text, and reads them back. putObject
 * derives title and search from the properties and the key, so the three columns have to be
 * written together. A row doesn't name its tenant: requireObject and countObjects reach it through
 * data_types, while putObject relies on the type it is given.
 */
import { withoutAccents } from "../../../../src/lib/withoutAccents.ts";
import type { Account } from "../../../accounts/accounts.ts";
import type { Database, Migrations } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { type ObjectType, requireType } from "../types.ts";
import type { Value } from "../values.ts";

/**
 * A key is unique within its type, so objects of two types may both have the key “7”.
 */
export const objectMigrations: Migrations = {
  group: "data-objects",
  steps: [
    `CREATE TABLE data_objects (
       id INTEGER PRIMARY KEY AUTOINCREMENT,
       type_id TEXT NOT NULL REFERENCES data_types (id) ON DELETE CASCADE,
       key TEXT NOT NULL,
       title TEXT NOT NULL,
       -- Title and key in lower case; in this order objects are listed
       search TEXT NOT NULL,
       props TEXT NOT NULL,
       UNIQUE (type_id, key)
     );
     CREATE INDEX data_objects_by_name ON data_objects (type_id, search);`,
    // Without accents as well, so that Łukasz is found as "lukasz".
    "UPDATE data_objects SET search = without_accents(search)",
  ],
};

export type Props = Record<string, Value>;

export interface DataObject {
  id: string;
  key: string;
  /** May be empty. */
  title: string;
  props: Props;
}

/**
 * props is still JSON text here; toObject parses it.
 */
export type ObjectRow = Omit<DataObject, "props"> & { props: string };
/**
 * Ends before WHERE, so that callers can add conditions, which must use the alias o.
 */
export const OBJECT = "SELECT CAST(o.id AS TEXT) AS id, o.key, o.title, o.props FROM data_objects o";
export const toObject = (row: ObjectRow): DataObject => ({ ...row, props: JSON.parse(row.props) as Props });

export function requireObject(
  db: Database,
  { tenantId }: Account,
  id: string,
): DataObject & { type: ObjectType } {
  // The join ties the id to the tenant: an object of another tenant gives the same 404 as one that
  // doesn't exist.
  const row = db.get<ObjectRow & { type_id: string }>(
    `SELECT CAST(o.id AS TEXT) AS id, o.key, o.title, o.props, o.type_id
     FROM data_objects o JOIN data_types t ON t.id = o.type_id WHERE t.tenant_id = ? AND o.id = ?`,
    tenantId,
    id,
  );
  if (!row) throw failure(404, "This object doesn't exist any more.");
  const { type_id, ...object } = row;
  return { ...toObject(object), type: requireType(db, tenantId, type_id) };
}

/**
 * A type without objects has no entry, as GROUP BY makes no row for it; callers must read a
 * missing one as 0.
 */
export const countObjects = (db: Database, tenantId: string): Map<string, number> =>
  new Map(
    db
      .all<{ type_id: string; n: number }>(
        `SELECT type_id, count(*) AS n FROM data_objects
         WHERE type_id IN (SELECT id FROM data_types WHERE tenant_id = ?) GROUP BY type_id`,
        tenantId,
      )
      .map(({ type_id, n }) => [type_id, n]),
  );

/** Made anew or, when the type has an object with this key, changed; what isn't given stays. */
export function putObject(
  db: Database,
  { id: typeId, title_property }: ObjectType,
  key: string,
  given: Record<string, Value | null>,
): "created" | "updated" {
  const known = db.get<{ id: number; props: string }>(
    "SELECT id, props FROM data_objects WHERE type_id = ? AND key = ?",
    typeId,
    key,
  );
  // A null in given removes a property. Stored {a: 1, b: 2} with given {a: null, c: 3} becomes {b:
  // 2, c: 3}.
  const merged = known ? { ...(JSON.parse(known.props) as Props), ...given } : given;
  const kept = Object.fromEntries(Object.entries(merged).filter(([, value]) => value !== null));
  const props = JSON.stringify(kept);
  // Merging keeps the stored order of names, so equal content gives equal text and the write can
  // be skipped.
  if (props === known?.props) return "updated";
  const title = String(kept[title_property] ?? "");
  // The line break keeps title and key apart: searched words hold no white space, so none can
  // match across both.
  const search = withoutAccents(`${title}\n${key}`);
  if (known) {
    db.run(
      "UPDATE data_objects SET title = ?, search = ?, props = ? WHERE id = ?",
      title,
      search,
      props,
      known.id,
    );
    return "updated";
  }
  db.run(
    "INSERT INTO data_objects (type_id, key, title, search, props) VALUES (?, ?, ?, ?, ?)",
    typeId,
    key,
    title,
    search,
    props,
  );
  return "created";
}
