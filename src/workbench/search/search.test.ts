import { afterAll, beforeAll, expect, it, test } from "vitest";
import { startTestWorkspace, type TestWorkspace, writeFiles } from "../../services/testing/localService.ts";
import { searchFileNames } from "./fileNames.ts";
import { fuzzyPathScore, rankPaths } from "./fuzzyPathScore.ts";
import { parseGlobField } from "./globs.ts";
import { searchText } from "./textSearch.ts";

test.each([
  ["dist, *.min.js, d.ts", ["dist/**", "*.dist", "*.min.js", "*.d.ts"]],
  ["./src/ .env", ["src/**", "*.env"]],
  ["/ ,", []],
])("%j means %j", (text, globs) => {
  expect(parseGlobField(text)).toEqual(globs);
});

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
    "src/a:1.ts": "const it's = 1;\nlet Lamp = 'x';\n",
    "src/b.ts": "lamp();\r\n",
    "node_modules/x/b.ts": "lamp\n",
    "docs/lamp.md": "lamp\n",
    "docs/long.md": `${"x".repeat(100_000)} lamp\n`,
  });
});
afterAll(() => workspace.close());

const find = async (query: string, more = {}) => {
  const search = { query, regex: false, caseSensitive: false, include: "", exclude: "", ...more };
  const hits = await searchText(search, workspace.folder);
  return hits.map(({ path, line }) => `${path} ${line}`);
};

it("finds text in the files that are wanted", async () => {
  expect(await find("lamp", { include: "src/" })).toEqual(["src/a:1.ts 2", "src/b.ts 1"]);
  expect(await find("lamp", { exclude: "docs, a:1.ts" })).not.toContain("docs/lamp.md 1");
  expect(await find("Lamp")).toEqual(["src/a:1.ts 2"]);
  expect(await find("it's")).toEqual(["src/a:1.ts 1"]);
  expect(await find("l.mp\\(", { regex: true })).toEqual(["src/b.ts 1"]);
  expect(await find("-e lamp")).toEqual([]);
  await expect(find("(", { regex: true })).rejects.toThrow(/regex|unclosed/);
});

it("finds files by their names", async () => {
  const search = { query: "LAMP", include: "", exclude: "" };
  expect(await searchFileNames(search, workspace.folder)).toEqual(["docs/lamp.md"]);
  expect(await searchFileNames({ ...search, exclude: "docs" }, workspace.folder)).toEqual([]);
});
