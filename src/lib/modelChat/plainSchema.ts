/*
 * Reduces a JSON Schema to type, description, text enums, items, properties and required names.
 * Each call first puts what a reference or choice leads to in its place, then builds its own level
 * and calls itself for items and members. The root goes along unchanged, since references are
 * looked up from there.
 */
import { isRecord, recordOf } from "../isRecord.ts";
import type { Members } from "./members.ts";

/**
 * Nesting and followed references count together, so a schema that refers to itself still comes to
 * an end.
 */
const DEEPEST = 8;

/** What every server understands of a tool's parameters. Those of others' tools hold whatever JSON Schema knows. */
export function plainSchema(schema: unknown, root: unknown = schema, depth = 0): Members {
  const given = recordOf(schema);
  const choices = [given.anyOf, given.oneOf, given.allOf].find(Array.isArray) ?? [];
  const choice = choices.find((one) => recordOf(one).type !== "null");
  const behind = typeof given.$ref === "string" ? referred(root, given.$ref) : choice;
  // The schema's own members, such as its description, win over those behind the reference.
  if (behind && depth < DEEPEST)
    return plainSchema({ ...recordOf(behind), ...without(given) }, root, depth + 1);
  const { description, properties, items, required } = given;
  // A type of ["null", "integer"] becomes "integer".
  const named = [given.type].flat().find((name) => name !== "null");
  const type = named ?? (depth === 0 || isRecord(properties) ? "object" : items ? "array" : "string");
  const texts =
    type === "string" && Array.isArray(given.enum) && given.enum.filter((value) => value !== null);
  const plain: Members = { type, ...(typeof description === "string" && { description }) };
  if (texts && !texts.some((value) => typeof value !== "string")) plain.enum = texts;
  if (type === "array") plain.items = plainSchema(depth < DEEPEST ? items : {}, root, depth + 1);
  if (type !== "object") return plain;
  const members = depth < DEEPEST ? Object.entries(recordOf(properties)) : [];
  plain.properties = Object.fromEntries(
    members.map(([name, value]) => [name, plainSchema(value, root, depth + 1)]),
  );
  // Names without a kept property are dropped.
  const needed = Array.isArray(required)
    ? required.filter((name) => members.some(([known]) => known === name))
    : [];
  if (needed.length > 0) plain.required = needed;
  return plain;
}

const without = ({ $ref: _, anyOf: _any, oneOf: _one, allOf: _all, ...others }: Members): Members => others;

/**
 * "#/$defs/Place" loses its "#", then leads from the root through "$defs" to "Place".
 */
const referred = (root: unknown, reference: string): unknown =>
  reference
    .split("/")
    .slice(1)
    .reduce<unknown>((value, name) => recordOf(value)[name], root);
