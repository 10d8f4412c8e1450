/*
 * Finds the objects related to one object by comparing names of properties with the api_name of
 * types; links are worked out at each call, not stored. listLinks looks both ways: from the
 * object's own properties to keys of other types, then from properties of other types back to this
 * object's key.
 */
import type { Database } from "../../../shared/database.ts";
import { listTypes, type ObjectType } from "../types.ts";
import type { Property } from "../values.ts";
import { type DataObject, OBJECT, type ObjectRow } from "./objects.ts";

interface LinkGroup {
  link_type_id: string;
  direction: "out" | "in";
  name: string;
  objects: Pick<DataObject, "id" | "key" | "title">[];
  /** There are others. */
  has_more: boolean;
}

/** Of one kind; more than anybody looks through. */
const MOST = 50;

/** A property "customer" or "customer_id" holds the key of a customer. */
const leadsTo = ({ name }: Property, { api_name }: ObjectType): boolean =>
  name === api_name || name === `${api_name}_id`;

export function listLinks(
  db: Database,
  tenantId: string,
  { key, props, type }: DataObject & { type: ObjectType },
): LinkGroup[] {
  const types = listTypes(db, tenantId);
  // Values are bound in the order of the question marks: the type's id, then those of the
  // condition. One row above MOST is fetched, so 51 rows give 50 objects and has_more.
  const find = (condition: string, ...values: string[]) => {
    const found = db
      .all<ObjectRow>(`${OBJECT} WHERE o.type_id = ? AND ${condition} LIMIT ${MOST + 1}`, ...values)
      .map(({ id, key, title }) => ({ id, key, title }));
    return { objects: found.slice(0, MOST), has_more: found.length > MOST };
  };
  const idOf = (from: ObjectType, { name }: Property) => `${from.id}.${name}`;

  // The key of a type is often called after it: that names the object itself.
  const out = type.properties.flatMap((property) =>
    types
      .filter((other) => other.id !== type.id && leadsTo(property, other))
      .map((other) => ({
        link_type_id: idOf(type, property),
        direction: "out" as const,
        name: other.name,
        ...find("o.key = ?", other.id, String(props[property.name] ?? "")),
      })),
  );
  // The cast is needed because json_extract gives a number for a numeric property while key is
  // text: 42 has to match “42”.
  const incoming = types
    .filter((other) => other.id !== type.id)
    .flatMap((other) =>
      other.properties
        .filter((property) => leadsTo(property, type))
        .map((property) => ({
          link_type_id: idOf(other, property),
          direction: "in" as const,
          name: other.name,
          ...find("CAST(json_extract(o.props, ?) AS TEXT) = ?", other.id, `$.${property.name}`, key),
        })),
    );
  // A group without matches stays in the list, with empty objects.
  return [...out, ...incoming];
}
