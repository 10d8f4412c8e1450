/*
 * Checks how columnForms and readValue together turn a column's text into numbers and days. Each
 * case builds a small two-column file, lets learnColumns see the whole of it, then reads the same
 * cells again through the reader it answers. The expected values therefore depend on a cell's
 * neighbours and on the separator, not on its own text alone.
 */
import { expect, test } from "vitest";
import { readValue } from "../values.ts";
import { learnColumns, TWO_WAYS } from "./columnForms.ts";
import { readCsv } from "./csv.ts";

type Kind = "number" | "date" | "datetime";
/** What becomes of a column's values; undefined for those whose row is refused. */
async function readColumn(file: string, type: Kind) {
  const read = await learnColumns(file);
  const found = [];
  for await (const { cells } of readCsv(file)) found.push(cells[1]);
  // The first row is the head, so its cell becomes the property's name, the same one under which
  // learnColumns keeps the column.
  const [name = "", ...values] = found;
  const property = { name, label: name, type, required: false };
  return values.map((value) => {
    const text = read(name, type, value);
    // The symbol has to be caught before readValue, as importObjects does, since it stands for a
    // refusal and not for a text.
    return text === TWO_WAYS ? text : readValue(property, text);
  });
}
/**
 * A cell that holds the separator is quoted, so "1,200" stays one cell in a file with commas.
 */
const table = (separator: string, ...values: string[]) =>
  [["Key", "Value"], ...values.map((value, index) => [`${index}`, value])]
    .map((row) => row.map((cell) => (cell.includes(separator) ? `"${cell}"` : cell)).join(separator))
    .join("\n");

// With semicolons, 1.500 alone fits both forms, so the separator decides for commas and it becomes
// 1500. Tabs decide nothing: 1.200 is refused until 12,5 in the same column rules out points.
test.each([
  ["German", ";", ["1.500", "12,50", "1.234,56 €"], [1500, 12.5, 1234.56]],
  ["German, thousands alone", ";", ["1.500", "2.000"], [1500, 2000]],
  ["French", ";", ["1 500,5", "1\u202f234"], [1500.5, 1234]],
  ["Swiss", ";", ["1'500.50", "2.25"], [1500.5, 2.25]],
  ["US", ",", ["1,200.50", "$1200.50", "-3"], [1200.5, 1200.5, -3]],
  ["US, thousands alone", ",", ["1,200", "900"], [1200, 900]],
  ["of a program, with semicolons", ";", ["1.5", "2.25"], [1.5, 2.25]],
  ["with tabs, which tell nothing", "\t", ["1.200", "5"], [TWO_WAYS, 5]],
  ["with tabs, by one number", "\t", ["1.200", "12,5"], [1200, 12.5]],
  ["words among them", ";", ["12,5", "ten"], [12.5, undefined]],
] as const)("numbers as a spreadsheet writes them: %s", async (_name, separator, given, numbers) => {
  expect(await readColumn(table(separator, ...given), "number")).toEqual(numbers);
});

// 25/4/2027 tells that days come first, so 3/4/2027 is the 3rd of April. 5/5/2027 is the same day
// either way and needs no such proof.
test.each([
  ["German", ["03.04.2027", "31.12.2026"], ["2027-04-03", "2026-12-31"]],
  ["Japanese", ["2027/4/3", "2027年12月31日"], ["2027-04-03", "2027-12-31"]],
  ["British, by one day", ["3/4/2027", "25/4/2027"], ["2027-04-03", "2027-04-25"]],
  ["US, by one day", ["4/3/2027", "4/25/2027"], ["2027-04-03", "2027-04-25"]],
  ["in two ways", ["3/4/2027", "5/5/2027"], [TWO_WAYS, "2027-05-05"]],
  ["that contradict each other", ["25/4/2027", "4/25/2027"], [TWO_WAYS, TWO_WAYS]],
  ["no day", ["31.02.2027"], [undefined]],
] as const)("dates as a spreadsheet writes them: %s", async (_name, given, days) => {
  expect(await readColumn(table(";", ...given), "date")).toEqual(days);
});
