/** Projects whose settings for the compiler build on those of a package, such as "@tsconfig/node22". */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { recordOf } from "../../src/lib/isRecord.ts";
import { parseJsonc } from "../../src/lib/jsonc.ts";

const PACKAGES = "node_modules";

function read(file: string): Record<string, unknown> {
  try {
    return recordOf(parseJsonc(readFileSync(file, "utf8")));
  } catch {
    return {};
  }
}

const upFrom = (folder: string): string[] =>
  folder === path.dirname(folder) ? [folder] : [folder, ...upFrom(path.dirname(folder))];

/** Settings leave out the end of a name, and may name only the folder or package. */
function findNamed(name: string, user: string): string | undefined {
  const folder = path.dirname(user);
  const isPackage = !path.isAbsolute(name) && !/^\.\.?(\/|$)/.test(name);
  const places = isPackage ? upFrom(folder).map((above) => path.join(above, PACKAGES)) : [folder];
  return places
    .flatMap((place) => ["", ".json", "/tsconfig.json"].map((end) => path.resolve(place, name + end)))
    .find((file) => file.endsWith(".json") && existsSync(file));
}

/** All settings that count for files in the given folders; none where no package has a part in them. */
export function packagedSettings(folders: Iterable<string>): string[] {
  const own = [...folders].flatMap(upFrom).map((folder) => path.join(folder, "tsconfig.json"));
  const found = new Set(own.filter((file) => existsSync(file)));
  for (const file of found) {
    const { extends: bases, references } = read(file);
    const projects = [references].flat().map((project) => recordOf(project).path);
    for (const name of [bases, projects].flat(2)) {
      const next = typeof name === "string" && findNamed(name, file);
      if (next) found.add(next);
    }
  }
  const isPackaged = (file: string) => file.split(path.sep).includes(PACKAGES);
  return [...found].some(isPackaged) ? [...found] : [];
}
