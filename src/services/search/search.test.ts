/*
 * Checks how typed file fields become globs, how paths are ranked, and what a text search finds in
 * a real folder. The searches share one workspace, filled before the first test; the last test
 * adds files with a word of their own.
 */
import { beforeAll, expect, it, test } from "vitest";
import { writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { parseGlobField } from "./globs.ts";
import { rankPaths } from "./rankPaths.ts";
import { searchText } from "./textSearch.ts";

// A comma or space within braces doesn't part entries. A trailing slash means a folder only, a dot
// within a name an ending, and a lone "/" nothing.
test.each([
  ["dist, *.min.js, d.ts", ["dist/**", "*.dist", "*.min.js", "*.d.ts"]],
  ["./src/ .env", ["src/**", "*.env"]],
  ["*.{ts, tsx}, {a,b}/**", ["*.{ts,tsx}", "{a,b}/**"]],
  ["/ ,", []],
])("%j means %j", (text, globs) => {
  expect(parseGlobField(text)).toEqual(globs);
});

test("a file from a Mac is found by its name", () => {
  // The name holds its accents as separate characters and the query as composed ones, so they meet
  // only once both are folded.
  const name = "Größe.txt".normalize("NFD");
  expect(rankPaths("größe".normalize("NFC"), ["a.txt", name], (path) => path)).toEqual([name]);
});

const workspace = await openTestWorkspace();
beforeAll(() => {
  writeFiles(workspace.folder, {
    "src/a:1.ts": "const it's = 1;\nlet Lamp = 'x';\n",
    "src/b.ts": "lamp();\r\n",
    "node_modules/x/b.ts": "lamp\n",
    "docs/old/lamp.md": "lamp\n",
    "docs/lamp.md": "lamp\n",
    "docs/long.md": `${"x".repeat(100_000)} lamp\n`,
  });
});

const find = async (query: string, more = {}) => {
  const { hits } = await searchText({ query, ...more }, workspace.folder);
  return hits.map(({ path, line }) => `${path} ${line}`);
};

it("finds text in the files that are wanted", async () => {
  expect(await find("lamp", { include: "src/" })).toEqual(["src/a:1.ts 2", "src/b.ts 1"]);
  expect(await find("lamp", { exclude: "docs, a:1.ts" })).not.toContain("docs/lamp.md 1");
  // A capital in the query makes case count, whereas "lamp" above also found "Lamp".
  expect(await find("Lamp")).toEqual(["src/a:1.ts 2"]);
  expect(await find("it's")).toEqual(["src/a:1.ts 1"]);
  expect(await find("l.mp\\(", { regex: true })).toEqual(["src/b.ts 1"]);
  // Searched for as text, this occurs nowhere; read as an option it would find the lamps.
  expect(await find("-e lamp")).toEqual([]);
  await expect(find("(", { regex: true })).rejects.toThrow(/regex|unclosed/);
});

// A bare "old" is found at any depth, but "./old" only at the top, where there is none.
it.each([
  [{ include: "*.{ts,tsx}" }, ["src/a:1.ts", "src/b.ts"]],
  [{ include: "b.ts" }, ["src/b.ts"]],
  [{ include: "docs/old/lamp.md" }, ["docs/old/lamp.md"]],
  [{ include: "old" }, ["docs/old/lamp.md"]],
  [{ include: "./old" }, []],
  [{ exclude: "old, b.ts, long.md" }, ["docs/lamp.md", "src/a:1.ts"]],
])("of %o searches the files that are named", async (fields, paths) => {
  const { hits } = await searchText({ query: "lamp", ...fields }, workspace.folder);
  expect(hits.map(({ path }) => path).sort()).toEqual(paths);
});

it("tells when there is more than it shows, also where some of it can't be shown", async () => {
  // Five matches are in a.txt and a sixth in b.bin, which its NUL byte makes binary. So even a
  // maximum of 5 has to report a cut, while 8 leaves room for all.
  writeFiles(workspace.folder, {
    "many/a.txt": "moth\n".repeat(5),
    "many/b.bin": `moth\n${"x".repeat(100_000)}\0`,
  });
  const find = async (max: number) => {
    const { hits, isCut } = await searchText({ query: "moth", include: "many", max }, workspace.folder);
    return [hits.length <= max, isCut];
  };
  for (const max of [1, 4, 5]) expect(await find(max)).toEqual([true, true]);
  expect(await find(8)).toEqual([true, false]);
});
