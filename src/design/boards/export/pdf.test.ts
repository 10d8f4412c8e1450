/*
 * Reads a generated PDF back by its own table, and checks the names that titles give to files.
 */
import { expect, test } from "vitest";
import { exportFileName } from "./exportBoard.ts";
import { buildSinglePagePdf } from "./pdf.ts";

test("every object of the PDF lies where its table says", () => {
  const picture = new Uint8Array([0xff, 0xd8, 0x0a, 0x80, 0xff, 0xd9]);
  // In latin1 each byte becomes one character, so offsets in bytes work as indexes of the string.
  const file = Buffer.from(buildSinglePagePdf(picture, 1080, 1350)).toString("latin1");
  const [, table = ""] = /startxref\n(\d+)\n%%EOF\n$/.exec(file) ?? [];
  // Skips the "xref" line, the "0 6" line and the free entry; five objects remain.
  const entries = file.slice(Number(table)).split("\n").slice(3, 8);
  expect(entries.map((entry) => file.slice(Number(entry.slice(0, 10))).split("\n")[0])).toEqual(
    [1, 2, 3, 4, 5].map((number) => `${number} 0 obj`),
  );
  // An entry has 20 bytes, and split took its line feed.
  expect(entries.every((entry) => entry.length === 19)).toBe(true);
  expect(file).toContain("/MediaBox [0 0 1080 1350]");
  const streams = [...file.matchAll(/\/Length (\d+) >>\nstream\n([\s\S]*?)\nendstream/g)];
  expect(streams.map(([, length, content]) => Number(length) === content?.length)).toEqual([true, true]);
  expect(Buffer.from(streams[0]?.[2] ?? "", "latin1")).toEqual(Buffer.from(picture));
});

test.each([
  ["Sale: 30% off!", "Sale 30 off.png"],
  ["…", "board.png"],
])("the file of %j is called %j", (title, name) => expect(exportFileName(title, "png")).toBe(name));
