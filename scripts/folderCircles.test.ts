/*
 * Fails when folders below a root import each other in a circle at run time. The sources are read
 * as text: a pattern finds their relative imports, and each is reduced to the folder it leads to.
 * From this map, folders without open needs are removed until nothing changes, and the test
 * expects that none remain. Tests and their helpers don't count.
 */
import { globSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";

/** "import … from" and "export … from" that are still there at run time. */
const IMPORT = /^(?:import|export)\s+(?!type\b)([^;"']*?\sfrom\s+)?"(\.[^"]+)";/gm;
/**
 * True for `{ type A, type B }`, false for `{ type A, b }`. An empty name after a last comma is
 * passed over. Without braces the answer is false, so default and bare imports count as needs.
 */
const onlyTypes = (names: string) => {
  const [, list] = /^\s*\{([\s\S]*)\}/.exec(names) ?? [];
  return list?.split(",").every((name) => !name.trim() || /^\s*type\s/.test(name)) ?? false;
};

/** Which folder directly below `root` imports which others. */
function readFolders(root: string): Map<string, Set<string>> {
  // Below `src/conversation`, `src/conversation/a/b.ts` gives "a". Files directly in the root or
  // outside of it give undefined and are left out.
  const folderOf = (file: string) => {
    const parts = path.relative(root, file).split(path.sep);
    return parts.length > 1 && parts[0] !== ".." ? parts[0] : undefined;
  };
  const folders = new Map<string, Set<string>>();
  for (const file of globSync(`${root}/**/*.{ts,tsx}`)) {
    const from = folderOf(file);
    if (!from || from === "testing" || file.includes(".test.") || file.includes("/testing/")) continue;
    const imported = folders.get(from) ?? new Set();
    folders.set(from, imported);
    for (const [, names = "", target = ""] of readFileSync(file, "utf8").matchAll(IMPORT)) {
      const to = folderOf(path.join(path.dirname(file), target));
      if (to && to !== from && !onlyTypes(names)) imported.add(to);
    }
  }
  return folders;
}

/** Takes away, again and again, the folders that need no other; what is left goes round in circles. */
function circlesIn(folders: Map<string, Set<string>>): Record<string, string[]> {
  const left = new Map(folders);
  const isFree = (imported: Set<string>) => ![...imported].some((name) => left.has(name));
  // With a → b → c, the first round removes c, the second b and the third a; a fourth finds the
  // size unchanged and ends. A folder that merely leads into a circle stays too.
  for (let before = -1; before !== left.size; ) {
    before = left.size;
    for (const [name, imported] of left) if (isFree(imported)) left.delete(name);
  }
  return Object.fromEntries(
    [...left].map(([name, imported]) => [name, [...imported].filter((other) => left.has(other))]),
  );
}

test.each(["tarnwick-control-plane", "src/conversation"])("no folders of %s need each other", (root) => {
  const folders = readFolders(root);
  // If the root were moved, no files would be found and the next line would pass on an empty map.
  expect(folders.size).toBeGreaterThan(5);
  expect(circlesIn(folders)).toEqual({});
});
