/*
 * Builds and runs the SQL that lists objects of one type by words, filters and order. readFilter
 * splits the text of a filter, conditionOf checks the parts against the type and returns SQL with
 * the values to bind, and searchObjects joins the conditions with AND. The page and the total
 * share one condition, so they count the same objects.
 */
import type { SQLInputValue } from "node:sqlite";
import { FILTER_OPERATORS, type FilterOperator, type ObjectFilter } from "../../../../src/lib/manage/data.ts";
import { withoutAccents } from "../../../../src/lib/withoutAccents.ts";
import type { Database } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { type ObjectType, requireProperty } from "../types.ts";
import { type Property, requireValue, type Value } from "../values.ts";
import { type DataObject, OBJECT, type ObjectRow, toObject } from "./objects.ts";

/** "due:gte:2026-12-31T09:00Z": only the first two colons part. */
export function readFilter(text: string): ObjectFilter {
  // “due:empty” has no second colon and leaves value undefined. A text without a colon doesn't
  // match, so op becomes “” and is refused. Whether the property exists is checked later, in
  // conditionOf.
  const [, prop = "", op = "", value] = /^([^:]*):([^:]*)(?::([\s\S]*))?$/.exec(text) ?? [];
  if (!(FILTER_OPERATORS as readonly string[]).includes(op)) throw failure(422, `“${text}” isn't a filter.`);
  return { prop, op: op as FilterOperator, value };
}

export interface ObjectQuery {
  /** In name and key; every word must be there. */
  q: string;
  where: readonly ObjectFilter[];
  /** A property; without it, by name. */
  sort?: string | undefined;
  desc: boolean;
  limit: number;
  offset: number;
}

/**
 * The values stand in the order of the question marks in sql; joining several conditions depends
 * on it.
 */
interface Condition {
  sql: string;
  values: SQLInputValue[];
}

/**
 * SQLite has no booleans to bind, and json_extract gives 1 for true, so true is compared as 1.
 */
const toSql = (value: Value | null): SQLInputValue => (typeof value === "boolean" ? Number(value) : value);
const pathOf = ({ name }: Property): string => `$.${name}`;

/** All SQL is written here; names and values from outside are bound to it. */
const VALUE = "json_extract(o.props, ?)";
/**
 * Both sides of a comparison have to go through this, or a folded text would be compared with an
 * unfolded one.
 */
const folded = ({ type }: Property, sql: string) => (type === "string" ? `fold(${sql})` : sql);
/**
 * IS and IS NOT treat NULL as a value: with “ne”, an object that lacks the property counts as
 * different, where <> would drop it.
 */
const COMPARISONS = { eq: "IS", ne: "IS NOT", gt: ">", gte: ">=", lt: "<", lte: "<=" } as const;

function conditionOf(type: ObjectType, { prop, op, value = "" }: ObjectFilter): Condition {
  const property = requireProperty(type, prop);
  const path = pathOf(property);
  if (op === "empty") return { sql: `${VALUE} IS NULL`, values: [path] };
  if (op === "not_empty") return { sql: `${VALUE} IS NOT NULL`, values: [path] };
  // instr takes the text literally, so “%” and “_” have no special meaning as they would in LIKE.
  if (op === "contains") {
    return { sql: `instr(without_accents(${VALUE}), without_accents(?)) > 0`, values: [path, value.trim()] };
  }
  if (op === "in") {
    // The list is bound as one JSON array that json_each turns into rows, so one question mark
    // serves however many values there are.
    const wanted = value.split(",").map((one) => toSql(requireValue(property, one)));
    const sql = `${folded(property, VALUE)} IN (SELECT ${folded(property, "value")} FROM json_each(?))`;
    return { sql, values: [path, JSON.stringify(wanted)] };
  }
  return {
    sql: `${folded(property, VALUE)} ${COMPARISONS[op]} ${folded(property, "?")}`,
    values: [path, toSql(requireValue(property, value))],
  };
}

/** Fails with a sentence when the type has no such property, or the value doesn't fit it. */
export const checkFilter = (type: ObjectType, filter: ObjectFilter): void => void conditionOf(type, filter);

export function searchObjects(
  db: Database,
  type: ObjectType,
  { q, where, sort, desc, limit, offset }: ObjectQuery,
): { objects: DataObject[]; total: number } {
  // Splitting an empty q gives one empty text; the filter removes it, and no word condition is
  // added.
  const words = withoutAccents(q).split(/\s+/).filter(Boolean);
  const conditions: Condition[] = [
    { sql: "o.type_id = ?", values: [type.id] },
    ...words.map((word) => ({ sql: "instr(o.search, ?) > 0", values: [word] })),
    ...where.map((filter) => conditionOf(type, filter)),
  ];
  const condition = conditions.map(({ sql }) => sql).join(" AND ");
  const values = conditions.flatMap((one) => one.values);
  const direction = desc ? "DESC" : "ASC";
  const sorting = sort ? requireProperty(type, sort) : null;
  // IS NULL gives 0 or 1 and is sorted upwards, so objects without the property come last in both
  // directions.
  const byProperty = sorting ? `${VALUE} IS NULL, ${folded(sorting, VALUE)} ${direction}, ` : "";
  const path = sorting ? pathOf(sorting) : "";
  // The path is bound twice because the sorting names the property twice. The id settles ties,
  // which keeps the order fixed from page to page.
  const rows = db.all<ObjectRow>(
    `${OBJECT} WHERE ${condition} ORDER BY ${byProperty}o.search ${sort ? "ASC" : direction}, o.id LIMIT ? OFFSET ?`,
    ...values,
    ...(sort ? [path, path] : []),
    limit,
    offset,
  );
  const counted = db.get<{ n: number }>(
    `SELECT count(*) AS n FROM data_objects o WHERE ${condition}`,
    ...values,
  );
  return { objects: rows.map(toObject), total: counted?.n ?? 0 };
}
