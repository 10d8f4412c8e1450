/*
 * Writes whole and damaged files and checks what `mend` leaves of them.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { tempFolder } from "../../system/testing/tempFolder.ts";
import { LineFile } from "./lineFile.ts";

// `ü` takes two bytes, so the first line is 8 characters but 9 bytes long, and the cut has to
// count bytes. A last line without its line break goes, even when it is valid JSON.
test.each([
  ["", ""],
  ['{"ü":1}\n', '{"ü":1}\n'],
  ['{"ü":1}\n{"b":', '{"ü":1}\n'],
  ['{"ü":1}\n{"b":2}', '{"ü":1}\n'],
  ['{"ü":1}\n{"b"\0\0\0\n{"c":3}\n', '{"ü":1}\n'],
  ['{"ü":"\u2028"}\n{"b":2}\n', '{"ü":"\u2028"}\n{"b":2}\n'],
])("of %j, the whole lines at the beginning stay", (text, left) => {
  const file = path.join(tempFolder(), "lines");
  writeFileSync(file, text);
  new LineFile(file).mend();
  expect(readFileSync(file, "utf8")).toBe(left);
});
