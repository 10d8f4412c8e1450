import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, test } from "vitest";
import { makeState, textOf } from "./fileState.ts";
import { KeptFiles } from "./keptFiles.ts";
import { WorkAside } from "./workAside.ts";

const folder = mkdtempSync(path.join(tmpdir(), "aside-"));
afterAll(() => rmSync(folder, { recursive: true }));

const LINES = ["1", "2", "3", "4", "5", "6"];
const withLine = (at: number, text: string, lines = LINES) => lines.with(at - 1, text);
const HALF = withLine(5, "half wri");

test.each([
  ["brought back", LINES, HALF, [[HALF, true]]],
  [
    "brought back beside an edit",
    withLine(1, "one"),
    withLine(1, "one", HALF),
    [[withLine(1, "one", HALF), true]],
  ],
  [
    "brought back and edited",
    LINES,
    withLine(1, "one", HALF),
    [
      [withLine(1, "one"), false],
      [withLine(1, "one", HALF), true],
    ],
  ],
  ["still aside", LINES, withLine(1, "one"), [[withLine(1, "one"), false]]],
  ["replaced by other work in the same place", LINES, withLine(5, "five"), [[withLine(5, "five"), false]]],
])("work that was put aside is %s", async (_name, before, after, expected) => {
  const state = (lines: string[]) => makeState(Buffer.from(lines.join("\n")), "");
  // The notes hold only names of states, so both texts must be kept for a merge to find them.
  const kept = new KeptFiles(folder);
  for (const lines of [HALF, LINES]) await kept.keep(state(lines).content);
  // A new name for each case, so that none finds what another has put aside.
  const place = path.join(folder, randomUUID());
  const change = (from: string[], to: string[], order: number) => ({
    before: state(from),
    after: state(to),
    order,
  });
  expect(
    await new WorkAside(kept, place).tellApart("a", change(HALF, LINES, 1), async () => true),
  ).toMatchObject([{ isAside: true }]);
  // The service may have ended in between.
  const parts = await new WorkAside(kept, place).tellApart("a", change(before, after, 2), async () => false);
  expect(parts.map((part) => [textOf(part.after)?.split("\n"), part.isAside === true])).toEqual(expected);
});
