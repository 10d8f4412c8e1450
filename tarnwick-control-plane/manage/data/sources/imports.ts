import { setImmediate as otherWork } from "node:timers/promises";
import type { UploadResult } from "../../../../src/lib/manage/data.ts";
import { messageOf } from "../../../../src/lib/messageOf.ts";
import type { Database } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { putObject } from "../objects/objects.ts";
import type { ObjectType } from "../types.ts";
import { isTooLong, misfitText, type Property, readValue, type Value } from "../values.ts";
import { readCsv } from "./csv.ts";

export interface DataFile {
  text: string;
  format: "csv" | "json";
}

/** By the name that a column or member has in the source. */
export type Mapping = Record<string, string>;

interface SourceRecord {
  /** "Line 12" */
  place: string;
  values: Iterable<readonly [name: string, value: unknown]>;
  /** Why it can't be used. */
  problem?: string;
}

async function* readCsvRecords(text: string): AsyncGenerator<SourceRecord> {
  let head: string[] | undefined;
  for await (const { line, cells, problem } of readCsv(text)) {
    const place = `Line ${line}`;
    if (problem) yield { place, values: [], problem };
    else if (!head) head = cells.map((name) => name.trim());
    else if (cells.slice(head.length).some(Boolean)) {
      yield { place, values: [], problem: `there are ${cells.length} values for ${head.length} columns` };
    } else yield { place, values: head.map((name, index) => [name, cells[index]] as const) };
  }
}

/** As it stands in the file: read as a number it would be another one. */
const keepLongNumber = (_name: string, value: unknown, { source }: { source?: string } = {}): unknown =>
  typeof value === "number" && source && isTooLong(source) ? source : value;

/** A list of records, or an object with such a list in it. */
function* readJsonRecords(text: string): Generator<SourceRecord> {
  let content: unknown;
  try {
    content = JSON.parse(text, keepLongNumber);
  } catch (error) {
    throw failure(422, `This isn't valid JSON: ${messageOf(error)}`);
  }
  const lists = [content, ...Object.values(content ?? {})].filter(Array.isArray);
  const records = lists.find(({ length }) => length > 0) ?? lists[0];
  if (!records) throw failure(422, "The JSON holds no list of records.");
  for (const [index, record] of records.entries()) {
    const place = `Record ${index + 1}`;
    if (record && typeof record === "object") yield { place, values: Object.entries(record) };
    else yield { place, values: [], problem: "it has no names for its values" };
  }
}

const plain = (name: string) => name.toLowerCase().replace(/[^a-z0-9]/g, "");

/** Which property takes a column; what the mapping leaves out is found by its name or label. */
function createPropertyFinder({ properties }: ObjectType, mapping: Mapping) {
  const found = new Map<string, Property | undefined>();
  const taken = new Set(Object.values(mapping));
  return (column: string): Property | undefined => {
    if (!found.has(column)) {
      const named = Object.hasOwn(mapping, column) ? mapping[column] : undefined;
      const name = plain(column);
      const property = properties.find((one) =>
        named
          ? one.name === named
          : !taken.has(one.name) &&
            (one.name === column ||
              one.label === column ||
              (name && [plain(one.name), plain(one.label)].includes(name))),
      );
      found.set(column, property);
    }
    return found.get(column);
  };
}

const AT_ONCE = 500;
const MOST_ERRORS = 100;

/** In pieces, between which other requests get their turn. The same file again changes nothing. */
export async function importObjects(
  db: Database,
  type: ObjectType,
  { text, format }: DataFile,
  mapping: Mapping = {},
): Promise<UploadResult> {
  const result: UploadResult = { created: 0, updated: 0, skipped: 0, errors: [] };
  const propertyOf = createPropertyFinder(type, mapping);
  const keyLabel = type.properties.find(({ name }) => name === type.key_property)?.label;

  const put = ({ values, problem }: SourceRecord): string | undefined => {
    if (problem) return problem;
    const given: Record<string, Value | null> = {};
    for (const [column, text] of values) {
      const property = propertyOf(column);
      if (!property) continue;
      const value = readValue(property, text);
      if (value === undefined) return misfitText(property, text);
      if (value === null && property.required) return `${property.label} is missing`;
      given[property.name] = value;
    }
    const key = given[type.key_property] ?? null;
    if (key === null) return `the key (${keyLabel}) is missing`;
    result[putObject(db, type, String(key), given)]++;
    return undefined;
  };

  const putAll = (records: SourceRecord[]) =>
    db.transaction(() => {
      for (const record of records) {
        const problem = put(record);
        if (!problem) continue;
        result.skipped++;
        if (result.errors.length < MOST_ERRORS) result.errors.push(`${record.place}: ${problem}`);
      }
    });

  let waiting: SourceRecord[] = [];
  for await (const record of format === "csv" ? readCsvRecords(text) : readJsonRecords(text)) {
    if (waiting.push(record) < AT_ONCE) continue;
    putAll(waiting);
    waiting = [];
    await otherWork();
  }
  putAll(waiting);
  return result;
}
