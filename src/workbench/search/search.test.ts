import { afterAll, beforeAll, expect, it, test } from "vitest";
import { fuzzyPathScore, rankPaths } from "../../services/search/rankPaths.ts";
import { startTestWorkspace, type TestWorkspace, writeFiles } from "../../services/testing/localService.ts";
import { searchFileNames } from "./fileNames.ts";
import { foundIn } from "./foundText.ts";

it("ranks the file that is meant first", () => {
  expect([fuzzyPathScore("ab", "a/b"), fuzzyPathScore("ab", "ba"), fuzzyPathScore("", "a")]).toEqual([
    14, -1, 0,
  ]);
  const paths = ["src/settings/appStore.test.ts", "src/app/settings.ts", "src/settings/appStore.ts"];
  expect(rankPaths("appstore", paths, String)[0]).toBe("src/settings/appStore.ts");
  expect(rankPaths("app/set", paths, String)[0]).toBe("src/app/settings.ts");
});

let workspace: TestWorkspace;
beforeAll(async () => {
  workspace = await startTestWorkspace();
  writeFiles(workspace.folder, {
    "src/b.ts": "",
    "docs/lamp.md": "",
    "node_modules/lamp/b.ts": "",
    "my.pkg/Bulb.TS": "",
  });
});
afterAll(() => workspace.close());

it("finds files by their names", async () => {
  const search = { query: "LAMP", include: "", exclude: "" };
  expect(await searchFileNames(search, workspace.folder)).toEqual(["docs/lamp.md"]);
  expect(await searchFileNames({ ...search, exclude: "docs" }, workspace.folder)).toEqual([]);
  const bulb = { ...search, query: "bulb", include: "my.pkg" };
  expect(await searchFileNames(bulb, workspace.folder)).toEqual(["my.pkg/Bulb.TS"]);
  expect(await searchFileNames({ ...bulb, exclude: "*.ts" }, workspace.folder)).toEqual([]);
});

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
