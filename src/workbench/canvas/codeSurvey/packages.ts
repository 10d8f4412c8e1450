/** How a project's sources name its own packages: by `package.json`, and by the paths of `tsconfig.json`. */

import type { SourceFile } from "../../../lib/codeSymbols.ts";
import { recordOf } from "../../../lib/isRecord.ts";
import { stripJsonc } from "../../../lib/jsonc.ts";
import { baseName, joinPath, parentPath } from "../../../lib/paths.ts";
import { resolveRelativeImport } from "./imports.ts";

/** A name by which imports begin, and the folder or file that it stands for. */
export interface PackageName {
  name: string;
  place: string;
  /** Only the name alone, without a path behind it. */
  isExact?: boolean;
}

export const isPackageFile = (path: string): boolean =>
  /^(?:package|tsconfig(?:\.[\w-]+)?)\.json$/.test(baseName(path));

function parse(content: string): Record<string, unknown> {
  try {
    return recordOf(JSON.parse(stripJsonc(content)));
  } catch {
    return {};
  }
}

/** The longest names first: the first that fits is the one that counts. */
export function packageNames(files: readonly SourceFile[], paths: readonly string[]): PackageName[] {
  const names = files.flatMap(({ path, content }): PackageName[] => {
    const folder = parentPath(path);
    const json = parse(content);
    if (baseName(path) === "package.json") {
      if (typeof json.name !== "string" || !json.name) return [];
      const sources = joinPath(folder, "src");
      return [
        { name: json.name, place: paths.some((other) => other.startsWith(`${sources}/`)) ? sources : folder },
      ];
    }
    const { baseUrl, paths: aliases } = recordOf(json.compilerOptions);
    const base = resolveRelativeImport(`${folder}/x`, typeof baseUrl === "string" ? baseUrl : ".");
    return Object.entries(recordOf(aliases)).flatMap(([alias, targets]) => {
      const target: unknown = Array.isArray(targets) ? targets[0] : undefined;
      const name = alias.replace(/\/?\*$/, "");
      if (typeof target !== "string" || !name) return [];
      const place = resolveRelativeImport(`${base}/x`, target.replace(/\/?\*$/, ""));
      return [{ name, place, isExact: name === alias }];
    });
  });
  return names.sort((a, b) => b.name.length - a.name.length);
}

/** Without an extension, like the place of a relative import; null for what lies outside the project. */
export function resolvePackageImport(names: readonly PackageName[], specifier: string): string | null {
  const known = names.find(
    ({ name, isExact }) => specifier === name || (!isExact && specifier.startsWith(`${name}/`)),
  );
  if (!known) return null;
  return joinPath(known.place, specifier.slice(known.name.length + 1) || "index");
}
