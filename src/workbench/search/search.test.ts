/*
 * Checks the pieces of the search that need no DOM: ranking of paths, finding files by name in a
 * real folder, and cutting a line around its hit. The files are written once before the tests and
 * only read afterwards.
 */
import { beforeAll, expect, it, test } from "vitest";
import { fuzzyPathScore, rankPaths } from "../../services/search/rankPaths.ts";
import { writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { searchFileNames } from "./fileNames.ts";
import { foundIn } from "./foundText.ts";

it("ranks the file that is meant first", () => {
  // The letters must occur in the order of the query: "ba" lacks a b after its a and gives -1. An
  // empty query fits anything with 0.
  expect([fuzzyPathScore("ab", "a/b"), fuzzyPathScore("ab", "ba"), fuzzyPathScore("", "a")]).toEqual([
    14, -1, 0,
  ]);
  const paths = ["src/settings/appStore.test.ts", "src/app/settings.ts", "src/settings/appStore.ts"];
  expect(rankPaths("appstore", paths, String)[0]).toBe("src/settings/appStore.ts");
  expect(rankPaths("app/set", paths, String)[0]).toBe("src/app/settings.ts");
});

const workspace = await openTestWorkspace();
beforeAll(() => {
  writeFiles(workspace.folder, {
    "src/b.ts": "",
    "docs/lamp.md": "",
    "node_modules/lamp/b.ts": "",
    "my.pkg/Bulb.TS": "",
  });
});

it("finds files by their names", async () => {
  const find = async (query: string, more = {}) => {
    const { hits } = await searchFileNames({ query, include: "", exclude: "", ...more }, workspace.folder);
    return hits.map(({ path }) => path);
  };
  // The copy under node_modules contains "lamp" as well, but is not listed.
  expect(await find("LAMP")).toEqual(["docs/lamp.md"]);
  expect(await find("LAMP", { exclude: "docs" })).toEqual([]);
  expect(await find("bulb", { include: "my.pkg" })).toEqual(["my.pkg/Bulb.TS"]);
  // The file ends in .TS, and the pattern *.ts still excludes it.
  expect(await find("bulb", { include: "my.pkg", exclude: "*.ts" })).toEqual([]);
  expect(await find("b", { include: "*.{ts,tsx}", exclude: "lamp" })).toEqual(["my.pkg/Bulb.TS", "src/b.ts"]);
});

// In the third row 25 characters precede the hit, more than the 24 allowed, so the last 16 remain
// behind an ellipsis. The second row has no match and shows the whole line unmarked.
test.each([
  ["const total = 1;", { query: "total" }, ["const ", "total", " = 1;"]],
  ["const Total = 1;", { query: "total", caseSensitive: true }, ["const Total = 1;", "", ""]],
  ['import { sumUp } from "./total.ts";', { query: "total" }, ['…sumUp } from "./', "total", '.ts";']],
  ["a.b(c)", { query: "b(" }, ["a.", "b(", "c)"]],
  ["let x = 12;", { query: "\\d+", regex: true }, ["let x = ", "12", ";"]],
])("shows the hit in %j", (line, search, shown) => {
  const { before, found, after } = foundIn(line, search);
  expect([before, found, after]).toEqual(shown);
});
