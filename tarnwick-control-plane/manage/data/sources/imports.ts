/*
 * Turns the text of a CSV or JSON file into objects of one type. Both formats are first brought to
 * the same records of names and values, which importObjects gathers into batches. For each record
 * it finds the properties, reads the values and stores them by key through takeOver. A record with
 * a problem is skipped and counted while the others go on; only a JSON text without a usable list
 * fails as a whole. What the source said last is kept per object, so that a later import passes on
 * only the differences.
 */
import { setImmediate as otherWork } from "node:timers/promises";
import type { UploadResult } from "../../../../src/lib/manage/data.ts";
import { messageOf } from "../../../../src/lib/messageOf.ts";
import { sameValue } from "../../../../src/lib/sameValue.ts";
import { changeWhole } from "../../../shared/answerOnce.ts";
import type { Database } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { putObject } from "../objects/objects.ts";
import type { ObjectType } from "../types.ts";
import { isTooLong, misfitText, type Property, readValue, type Value } from "../values.ts";
import { learnColumns, TWO_WAYS } from "./columnForms.ts";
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

/**
 * The first readable row gives the names. A shorter row is fine, its missing cells being
 * undefined, and so is a longer one whose surplus cells are empty; a surplus value makes the row a
 * problem, since it can't be told which column it belongs to.
 */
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

/** Keeps a long number as it stands in the file: read as a number it would be another one. */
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
  // In {"total": 2, "items": [{…}, {…}]} the list is found among the members, one level deep. A
  // list with something in it goes before an empty one; if all are empty, the import has no
  // records but doesn't fail.
  const lists = [content, ...Object.values(content ?? {})].filter(Array.isArray);
  const records = lists.find(({ length }) => length > 0) ?? lists[0];
  if (!records) throw failure(422, "The JSON holds no list of records.");
  for (const [index, record] of records.entries()) {
    const place = `Record ${index + 1}`;
    if (record && typeof record === "object") yield { place, values: Object.entries(record) };
    else yield { place, values: [], problem: "it has no names for its values" };
  }
}

/**
 * "Unit Price", "unit_price" and "unitPrice" all become "unitprice". A name without Latin letters
 * or digits becomes empty, so mapColumns must not compare by an empty word: all such names would
 * be equal.
 */
const plain = (name: string) => name.toLowerCase().replace(/[^a-z0-9]/g, "");

/** Which property takes each column; what the mapping doesn't name is found by its name or label. */
function mapColumns({ properties }: ObjectType, mapping: Mapping, columns: readonly string[]) {
  const mapped = new Map(Object.entries(mapping));
  // The source may name its columns otherwise than it did when they were mapped.
  const taken = new Set(columns.map((column) => mapped.get(column)));
  const find = (column: string): Property | undefined => {
    // A mapped column is never matched by its name, even if the mapping names a property that the
    // type doesn't have; it then counts as unused.
    if (mapped.has(column)) return properties.find(({ name }) => name === mapped.get(column));
    // Properties that the mapping gives to a column of this record are kept out, so a column that
    // merely has a similar name can't overwrite them. A mapping for an absent column holds nothing
    // back.
    const free = properties.filter(({ name }) => !taken.has(name));
    const word = plain(column);
    return (
      free.find(({ name, label }) => name === column || label === column) ??
      free.find(({ name, label }) => word && [plain(name), plain(label)].includes(word))
    );
  };
  return new Map(columns.map((column) => [column, find(column)]));
}

/** Finds the property for a column, and says which columns were of no use. */
function createPropertyFinder(type: ObjectType, mapping: Mapping) {
  const known = new Map<string, ReturnType<typeof mapColumns>>();
  return {
    mapOf(columns: readonly string[]) {
      const names = JSON.stringify(columns);
      const map = known.get(names) ?? mapColumns(type, mapping, columns);
      // Beyond this many shapes the map is worked out anew for each record, and its columns are
      // not among the unused ones. This bounds the memory that a file with ever different members
      // can take.
      if (known.size < MOST_SHAPES) known.set(names, map);
      return map;
    },
    unused: () => [
      ...new Set(
        [...known.values()].flatMap((map) => [...map].flatMap(([column, to]) => (to ? [] : column))),
      ),
    ],
  };
}

/** Each JSON record may have other members. */
const MOST_SHAPES = 100;
const MOST_NAMED = 20;
const AT_ONCE = 500;
const MOST_ERRORS = 100;

/** In pieces, between which other requests get their turn. The same file again changes nothing. */
export async function importObjects(
  db: Database,
  type: ObjectType,
  { text, format }: DataFile,
  { id: sourceId, mapping }: { id: string; mapping: Mapping },
): Promise<UploadResult> {
  const result: UploadResult = { created: 0, updated: 0, skipped: 0, errors: [] };
  const finder = createPropertyFinder(type, mapping);
  // Goes through the whole CSV text once before any record is read, because a column's form is
  // known only from all of its values. JSON values are taken as they are.
  const read =
    format === "csv" ? await learnColumns(text) : (_: string, _type: string, value: unknown) => value;
  const keyLabel = type.properties.find(({ name }) => name === type.key_property)?.label;

  // Answers why the record was refused, or undefined once it is stored. Storing comes last, so a
  // value refused halfway leaves nothing of its record behind.
  const put = ({ values, problem }: SourceRecord): string | undefined => {
    if (problem) return problem;
    const given: Record<string, Value | null> = {};
    const cells = [...values];
    const properties = finder.mapOf(cells.map(([column]) => column));
    for (const [column, written] of cells) {
      const property = properties.get(column);
      if (!property) continue;
      const text = read(column, property.type, written);
      if (text === TWO_WAYS) return `“${written}” can be read in two ways (${property.label})`;
      const value = readValue(property, text);
      if (value === undefined) return misfitText(property, text);
      if (value === null && property.required) return `${property.label} is missing`;
      given[property.name] = value;
    }
    // Covers both a key without a column and an empty one. A key of 0 is kept, as only null and
    // undefined count as missing.
    const key = given[type.key_property] ?? null;
    if (key === null) return `the key (${keyLabel}) is missing`;
    // The answer of takeOver is the name of the counter to raise.
    result[takeOver(db, type, sourceId, String(key), given)]++;
    return undefined;
  };

  const putAll = (records: SourceRecord[]) =>
    changeWhole(db, () => {
      for (const record of records) {
        const problem = put(record);
        if (!problem) continue;
        // Every refused record is counted, but only the first 100 are described, so skipped can be
        // larger than the number of errors.
        result.skipped++;
        if (result.errors.length < MOST_ERRORS) result.errors.push(`${record.place}: ${problem}`);
      }
    });

  let waiting: SourceRecord[] = [];
  for await (const record of format === "csv" ? readCsvRecords(text) : readJsonRecords(text)) {
    // 1,200 records are stored as 500, 500 and, after the loop, 200. Without the last call the
    // remainder would be lost.
    if (waiting.push(record) < AT_ONCE) continue;
    putAll(waiting);
    waiting = [];
    await otherWork();
  }
  putAll(waiting);
  // Columns without a name are left out, as there would be nothing to show for them.
  const unused = finder.unused().filter(Boolean).slice(0, MOST_NAMED);
  return { ...result, ...(unused.length > 0 && { unused }) };
}

/** Only what has changed in the source: what people have changed since stays. */
function takeOver(
  db: Database,
  type: ObjectType,
  sourceId: string,
  key: string,
  given: Record<string, Value | null>,
): "created" | "updated" {
  // What this source gave for the object at its last import, not what the object holds now.
  // Another source that fills the same object has a row of its own.
  const last = db.get<{ given: string }>(
    `SELECT i.given FROM data_imports i JOIN data_objects o ON o.id = i.object_id
     WHERE i.source_id = ? AND o.type_id = ? AND o.key = ?`,
    sourceId,
    type.id,
    key,
  );
  const text = JSON.stringify(given);
  if (last?.given === text) return "updated";
  const before = JSON.parse(last?.given ?? "{}") as typeof given;
  // If the source said 10 before and someone has since made it 12, another 10 is left out and the
  // 12 stays. Once the source says 11, that is passed on.
  const changed = Object.fromEntries(
    Object.entries(given).filter(([name, value]) => !sameValue(value, before[name])),
  );
  // Has to come before the insert, which takes the object's id from data_objects and would find no
  // row for a new key.
  const done = putObject(db, type, key, changed);
  db.run(
    `INSERT OR REPLACE INTO data_imports
     SELECT ?, id, ? FROM data_objects WHERE type_id = ? AND key = ?`,
    sourceId,
    JSON.stringify({ ...before, ...given }),
    type.id,
    key,
  );
  return done;
}
