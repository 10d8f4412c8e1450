/*
 * Reads every style sheet under src and fails when two folders, neither inside the other, style
 * the same class. Each class is bound to the first folder in sorted order that styles it, and
 * later folders are compared with that one.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";

/** The classes that a style sheet gives a look of their own, as `.card { … }` does. */
const classesOf = (css: string): string[] =>
  [...css.replace(/\/\*.*?\*\/|\([^()]*\)/gs, "").matchAll(/(?<=^|[{},;])\s*\.([\w-]+)\s*(?=[,{])/g)].map(
    ([, name]) => name ?? "",
  );

test("no class is drawn by two pages: whichever was opened last would decide for both", () => {
  const homes = new Map<string, string>();
  const shared: string[] = [];
  for (const file of readdirSync("src", { recursive: true, encoding: "utf8" }).sort()) {
    if (!file.endsWith(".css")) continue;
    const folder = path.dirname(file);
    for (const name of new Set(classesOf(readFileSync(path.join("src", file), "utf8")))) {
      const home = homes.get(name) ?? folder;
      // The added slashes compare whole folder names: "app/suite/" starts with "app/", but
      // "app/suite/" doesn't start with "app/suit/".
      const isWithin = `${home}/`.startsWith(`${folder}/`) || `${folder}/`.startsWith(`${home}/`);
      if (!isWithin) shared.push(`.${name}: ${home}, ${folder}`);
      else homes.set(name, home);
    }
  }
  // Without this, a search that finds no classes would pass.
  expect(homes.size).toBeGreaterThan(1000);
  expect(shared).toEqual([]);
});
