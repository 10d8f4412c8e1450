/*
 * Covers the parsing of typed properties, the matching of CSV columns to them, and the query
 * string of an object search.
 */
import { expect, test } from "vitest";
import { objectsQueryString } from "../client.ts";
import { mapCsvHeaders, parsePropertyLines, readCsvHeaders, toApiName } from "./reading.ts";

test("properties are read from lines and commas", () => {
  // Mixes commas, a newline and a blank line, which yields no property. A piece without a type
  // becomes a string.
  const properties = parsePropertyLines("Customer ID:number, Due Date:date\n\nactive:boolean\namount");
  expect(properties.map(({ name, label, type }) => [name, label, type])).toEqual([
    ["customer_id", "Customer ID", "number"],
    ["due_date", "Due Date", "date"],
    ["active", "active", "boolean"],
    ["amount", "amount", "string"],
  ]);
  expect(toApiName("Gold Customer!")).toBe("gold_customer");
});

test("columns find their property by name or label", () => {
  const [id, name, due] = parsePropertyLines("Customer ID, name, Due Date");
  // Renamed to "due" while its label stays "Due Date", so the column "due-date" can match by label
  // only.
  const properties = [id, name, due && { ...due, name: "due" }].filter((one) => one !== undefined);
  // The quotes are stripped, and "other" fits no property, so it is missing from the result.
  const headers = readCsvHeaders('"Customer ID",Name,due-date,other\r\n1,2,3,4');
  expect(mapCsvHeaders(headers, properties)).toEqual({
    "Customer ID": "customer_id",
    Name: "name",
    "due-date": "due",
  });
});

test("a search is sent as the cloud reads it", () => {
  const where = [
    { prop: "status", op: "eq", value: "won" },
    { prop: "notes", op: "empty" },
  ] as const;
  // Each condition is a where parameter of its own, with encoded colons; "empty" takes no value
  // and so has two parts.
  expect(objectsQueryString({ type_id: "t1", q: "acme", where, sort: "amount", limit: 200 })).toBe(
    "?type_id=t1&q=acme&where=status%3Aeq%3Awon&where=notes%3Aempty&sort=amount&limit=200",
  );
});
