/** What a workspace keeps records of, and which properties these have. */
import type { Account } from "../../accounts/accounts.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { failure } from "../../shared/errors.ts";
import { newId } from "../../shared/ids.ts";
import type { Property } from "./values.ts";

/**
 * Properties are kept as one JSON text, so SQL here sees no single property. An api_name is unique
 * within a tenant, not across tenants. createType inserts by position, so the order of these
 * columns has to match its values.
 */
export const typeMigrations: Migrations = {
  group: "data-types",
  steps: [
    `CREATE TABLE data_types (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       api_name TEXT NOT NULL,
       description TEXT NOT NULL,
       properties TEXT NOT NULL,
       key_property TEXT NOT NULL,
       title_property TEXT NOT NULL,
       UNIQUE (tenant_id, api_name)
     );`,
  ],
};

export interface NewObjectType {
  name: string;
  /** "" when the name has no letters for one. */
  api_name: string;
  description: string;
  properties: Property[];
  /** Tells an object from the others, also in the next import. */
  key_property: string;
  title_property: string;
}

export interface ObjectType extends NewObjectType {
  id: string;
}

/**
 * As stored: the same fields, with the properties still as JSON text until fromRow parses them.
 */
type Row = Omit<ObjectType, "properties"> & { properties: string };
/**
 * Ends inside the WHERE clause so that callers can append a further condition or an order. The
 * tenant is therefore the first parameter in each query built on it.
 */
const TYPE = `SELECT id, name, api_name, description, properties, key_property, title_property
  FROM data_types WHERE tenant_id = ?`;
const fromRow = (row: Row): ObjectType => ({ ...row, properties: JSON.parse(row.properties) as Property[] });

export const listTypes = (db: Database, tenantId: string): ObjectType[] =>
  db.all<Row>(`${TYPE} ORDER BY name COLLATE NOCASE, id`, tenantId).map(fromRow);

/**
 * The tenant is part of the query, so the id of another workspace's type gives the same 404 as one
 * that doesn't exist.
 */
export function requireType(db: Database, tenantId: string, id: string): ObjectType {
  const row = db.get<Row>(`${TYPE} AND id = ?`, tenantId, id);
  if (!row) throw failure(404, "This object type doesn't exist any more.");
  return fromRow(row);
}

/** Outside names of properties end here: only what the type has goes on into a query. */
export function requireProperty({ name, properties }: ObjectType, property: string): Property {
  const found = properties.find((one) => one.name === property);
  if (!found) throw failure(422, `${name} has no property “${property}”.`);
  return found;
}

/**
 * Checks the properties before anything is written: no name twice, and both the key and the title
 * have to be among them.
 */
export function createType(db: Database, { tenantId }: Account, type: NewObjectType): void {
  const names = type.properties.map(({ name }) => name);
  // A name is a repeat when its first position isn't its own: in id, status, id the last one has
  // index 2 but is first found at 0.
  const twice = names.find((name, index) => names.indexOf(name) !== index);
  if (twice) throw failure(422, `Two properties have the name “${twice}”.`);
  // The type has no id yet. An empty one satisfies the signature, and requireProperty reads only
  // the name and the properties.
  requireProperty({ id: "", ...type }, type.key_property);
  requireProperty({ id: "", ...type }, type.title_property);
  // Made before the insert because it also stands in for an empty api_name, in lower case and with
  // each run of other characters as one underscore: "Type-A1" would become "type_a1".
  const id = newId("type");
  const added = db.run(
    "INSERT INTO data_types VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (tenant_id, api_name) DO NOTHING",
    id,
    tenantId,
    type.name,
    type.api_name || id.toLowerCase().replace(/[^a-z0-9]+/g, "_"),
    type.description,
    JSON.stringify(type.properties),
    type.key_property,
    type.title_property,
  );
  // The insert skips a taken api_name instead of throwing, so no added row means that this tenant
  // already has it.
  if (added === 0) throw failure(409, "There is already a type with this name.");
}
