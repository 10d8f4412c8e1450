/**
 * Spreadsheets write numbers and dates as their country does. How, is decided for a column as a whole, from all of its
 * values: no single one is guessed. The row of what could still be read in two ways is refused.
 */
import type { Property } from "../values.ts";
import { findSeparator, readCsv } from "./csv.ts";

interface Column {
  /** Whether all of its numbers can be read with this sign before their decimals. */
  isWithPoints: boolean;
  isWithCommas: boolean;
  /** Of dates such as 3/4/2027: some day above 12 has told it. */
  isDayFirst: boolean;
  isMonthFirst: boolean;
}

const grouped = (group: string, decimal: string) =>
  new RegExp(`^[-+]?(\\d+|\\d{1,3}([${group}\\s'’]\\d{3})+)([${decimal}]\\d*)?$`);
const WITH_POINTS = grouped(",", ".");
const WITH_COMMAS = grouped(".", ",");
/** Comes along with amounts. */
const CURRENCY = /^([-+]?)\s*\p{Sc}\s*|\s*\p{Sc}$/gu;

const NAMED_BY_YEAR = /^(\d{4})[/.年-](\d{1,2})[/.月-](\d{1,2})日?(?=$|[\sT])/;
const WITH_DOTS = /^(\d{1,2})\.(\d{1,2})\.(\d{4})(?=$|[\sT])/;
const WITH_SLASHES = /^(\d{1,2})[/-](\d{1,2})[/-](\d{4})(?=$|[\sT])/;
const dateOf = (year = "", month = "", day = "") =>
  `${year}-${month.padStart(2, "0")}-${day.padStart(2, "0")}`;

const bareNumber = (text: string) => text.trim().replace(CURRENCY, "$1");

function look(column: Column, text: string): void {
  const number = bareNumber(text);
  if (number === "") return;
  column.isWithPoints &&= WITH_POINTS.test(number);
  column.isWithCommas &&= WITH_COMMAS.test(number);
  const [, first, second] = WITH_SLASHES.exec(text.trim()) ?? [];
  if (Number(first) > 12) column.isDayFirst = true;
  if (Number(second) > 12) column.isMonthFirst = true;
}

export const TWO_WAYS = Symbol("can be read in two ways");

export type ColumnReader = (name: string, type: Property["type"], text: unknown) => unknown;

/** Answers how the values of each column are written so that they can be read everywhere. */
export async function learnColumns(file: string): Promise<ColumnReader> {
  const separator = findSeparator(file);
  let head: string[] | undefined;
  const columns = new Map<string, Column>();
  for await (const { cells, problem } of readCsv(file)) {
    if (problem) continue;
    if (!head) {
      head = cells.map((name) => name.trim());
      for (const name of head)
        columns.set(name, { isWithPoints: true, isWithCommas: true, isDayFirst: false, isMonthFirst: false });
      continue;
    }
    for (const [index, name] of head.entries()) look(columns.get(name) as Column, cells[index] ?? "");
  }

  const numberOf = (column: Column, text: string): string | typeof TWO_WAYS => {
    const number = bareNumber(text);
    const withPoint = WITH_POINTS.test(number) && number.replace(/[,\s'’]/g, "");
    const withComma = WITH_COMMAS.test(number) && number.replace(/[.\s'’]/g, "").replace(",", ".");
    const isSure = column.isWithPoints !== column.isWithCommas;
    // Where commas part the columns, they can't part numbers; who needs them for that writes semicolons.
    const usesCommas = isSure ? column.isWithCommas : separator === ";";
    if (!isSure && separator === "\t" && Number(withPoint) !== Number(withComma)) return TWO_WAYS;
    return (usesCommas ? withComma : withPoint) || text;
  };
  const dayOf = ({ isDayFirst, isMonthFirst }: Column, text: string): string | typeof TWO_WAYS => {
    const [, one, other] = WITH_SLASHES.exec(text.trim()) ?? [];
    if (one !== other && isDayFirst === isMonthFirst) return TWO_WAYS;
    return text
      .trim()
      .replace(NAMED_BY_YEAR, (_, year, month, day) => dateOf(year, month, day))
      .replace(WITH_DOTS, (_, day, month, year) => dateOf(year, month, day))
      .replace(WITH_SLASHES, (_, first, second, year) =>
        isDayFirst ? dateOf(year, second, first) : dateOf(year, first, second),
      );
  };

  return (name, type, text) => {
    const column = columns.get(name);
    if (!column || typeof text !== "string") return text;
    if (type === "number") return numberOf(column, text);
    return type === "date" || type === "datetime" ? dayOf(column, text) : text;
  };
}
