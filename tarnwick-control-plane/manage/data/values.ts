/** Values of properties, read from files, fields and the answers of models. */
import type { ObjectProperty, PROPERTY_TYPES, PropValue } from "../../../src/lib/manage/data.ts";
import { failure } from "../../shared/errors.ts";

export interface Property extends ObjectProperty {
  type: (typeof PROPERTY_TYPES)[number];
}

export type Value = PropValue;

/**
 * Looked up with the text in lower case, so "Yes" and "TRUE" count as well. The keys 1 and 0 are
 * the texts "1" and "0".
 */
const TRUTHS: Record<string, boolean | undefined> = {
  true: true,
  yes: true,
  1: true,
  false: false,
  no: false,
  0: false,
};

/** In the form in which times compare as texts. */
function readTime(text: string): string | undefined {
  // Without a time it is midnight, without a zone UTC. "2026-12-31 17:30+0200" is rebuilt as
  // 2026-12-31T17:30+02:00 and returned as 2026-12-31T15:30:00.000Z. A text that doesn't match
  // leaves the date undefined.
  const [, date, time = "T00:00", zone = "Z"] =
    /^(\d{4}-\d\d-\d\d)(?:([T ]\d\d:\d\d(?::\d\d(?:\.\d+)?)?)\s?(Z|[+-]\d\d:?\d\d)?)?$/i.exec(text) ?? [];
  if (!date) return undefined;
  // A 30 February would silently become a day in March.
  const day = new Date(`${date}T00:00Z`);
  // The test for NaN has to come first, since toISOString throws on an invalid date.
  if (Number.isNaN(day.getTime()) || !day.toISOString().startsWith(date)) return undefined;
  const moment = new Date(`${date}${time.replace(" ", "T")}${zone.replace(/(\d\d)(\d\d)$/, "$1:$2")}`);
  return Number.isNaN(moment.getTime()) ? undefined : moment.toISOString();
}

/** Two such numbers would become one: "9007199254740993" and the one before it. */
export function isTooLong(number: string): boolean {
  // Fifteen digits always stay below 2^53, so only longer whole numbers need the check.
  // "9007199254740991" still passes.
  return /^[-+]?\d{16,}(\.0*)?$/.test(number) && !Number.isSafeInteger(Number(number));
}

const KINDS: Record<Property["type"], { read(text: string): Value | undefined; isWanted: string }> = {
  string: { read: (text) => text, isWanted: "a text" },
  number: {
    read: (text) =>
      /^[-+]?(\d+(\.\d*)?|\.\d+)(e[-+]?\d{1,2})?$/i.test(text) && !isTooLong(text) ? Number(text) : undefined,
    isWanted: "a number such as 1234.5",
  },
  boolean: { read: (text) => TRUTHS[text.toLowerCase()], isWanted: "yes or no" },
  date: {
    // Takes the day as it was written, not the day in UTC: "2026-12-31T23:30-05:00" stays
    // 2026-12-31 although it is already January in UTC.
    read: (text) => (readTime(text) ? text.slice(0, 10) : undefined),
    isWanted: "a date such as 2026-12-31",
  },
  datetime: { read: readTime, isWanted: "a time such as 2026-12-31T17:30Z" },
};

/**
 * Null and undefined become an empty text, while 0 and false keep theirs, "0" and "false".
 */
const textOf = (given: unknown): string =>
  (given !== null && typeof given === "object" ? JSON.stringify(given) : String(given ?? "")).trim();

/** Null for an empty text, undefined for one that doesn't fit. */
export function readValue({ type }: Property, given: unknown): Value | null | undefined {
  // Emptiness is decided before the type is looked at, so blanks give null for a text property
  // too.
  const text = textOf(given);
  return text === "" ? null : KINDS[type].read(text);
}

/**
 * Leaves out the full stop, which requireValue adds. Only the first 60 characters of the text are
 * quoted.
 */
export function misfitText({ label, type }: Property, given: unknown): string {
  const text = textOf(given);
  const problem =
    type === "number" && isTooLong(text) ? "is too long for a number" : `isn't ${KINDS[type].isWanted}`;
  return `“${text.slice(0, 60)}” ${problem} (${label})`;
}

/**
 * Null passes, so an empty value is no error here. The comparison is with undefined alone because
 * false, 0 and null are valid results.
 */
export function requireValue(property: Property, given: unknown): Value | null {
  const value = readValue(property, given);
  if (value === undefined) throw failure(422, `${misfitText(property, given)}.`);
  return value;
}
