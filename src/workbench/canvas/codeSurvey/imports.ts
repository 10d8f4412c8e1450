import { parentPath } from "../../../lib/paths.ts";

const QUOTED = String.raw`\s*["']([^"']+)["']`;
const SCRIPT_IMPORT = new RegExp(
  String.raw`(?:import|export)[^"'\x60;]*?from${QUOTED}|(?:require|import)\(${QUOTED}\s*\)`,
  "g",
);
const PYTHON_IMPORT = /^\s*(?:from\s+([\w.]+)\s+import|import\s+([\w.]+))/gm;

/** What a source text imports, in its own words: those of scripts first, then those of Python. */
export const extractImportSpecifiers = (text: string): string[] =>
  [SCRIPT_IMPORT, PYTHON_IMPORT].flatMap((pattern) =>
    Array.from(text.matchAll(pattern), ([, first, second]) => first ?? second ?? ""),
  );

/** Without an extension where the import has none: it then names a file or a folder. */
export function resolveRelativeImport(fromPath: string, specifier: string): string {
  const segments = parentPath(fromPath).split("/").filter(Boolean);
  for (const segment of specifier.split("/")) {
    if (segment === "..") segments.pop();
    else if (segment && segment !== ".") segments.push(segment);
  }
  return segments.join("/");
}
