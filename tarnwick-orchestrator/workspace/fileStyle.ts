/** How a project wants a file formatted, as its formatter itself reads the project's settings. */
import { existsSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import path from "node:path";
import type { FileStyle } from "../../src/lib/orchestratorApi.ts";

const OTHER_FORMATTERS = ["biome.json", "biome.jsonc", "dprint.json", "deno.json"];
/** Blanks, comments and the start of the document. */
const PREAMBLE = /^(?:\s+|#.*|\/\/.*|\/\*[\s\S]*?\*\/|---(?=\s))*/;
const LEFT_ALONE: FileStyle = { options: null, isWhole: true };

/** Settings can also be a program, or name a package that is one: nothing of a project runs in this service. */
function isData(settings: string): boolean {
  const name = path.basename(settings);
  if (/\.[cm]?[jt]s$/.test(name)) return false;
  const text = readFileSync(settings, "utf8");
  if (name === "package.json")
    return typeof (JSON.parse(text) as { prettier?: unknown }).prettier === "object";
  return name.endsWith(".toml") || /^(?:\{|["']?\w+["']?\s*:(?:\s|$))/.test(text.replace(PREAMBLE, ""));
}

function nearestWith(names: readonly string[], file: string): string {
  for (let folder = path.dirname(file); ; folder = path.dirname(folder)) {
    if (names.some((name) => existsSync(path.join(folder, name)))) return folder;
    if (folder === path.dirname(folder)) return "";
  }
}

/** Before its third version, the formatter put fewer commas by itself. */
function usualOptions(settings: string): object {
  try {
    const { version } = createRequire(settings)("prettier/package.json") as { version: string };
    return version.startsWith("2.") ? { trailingComma: "es5" } : {};
  } catch {
    return {};
  }
}

export async function readFileStyle(file: string, root: string): Promise<FileStyle> {
  const { getFileInfo, resolveConfig, resolveConfigFile } = await import("prettier");
  try {
    const settings = await resolveConfigFile(file);
    const folder = settings ? path.dirname(settings) : "";
    const ignorePath = [root, folder].filter(Boolean).map((place) => path.join(place, ".prettierignore"));
    const { ignored } = await getFileInfo(file, { ignorePath, resolveConfig: false });
    const isOthers = nearestWith(OTHER_FORMATTERS, file).length > folder.length;
    if (ignored || isOthers || (settings && !isData(settings))) return LEFT_ALONE;
    const found = await resolveConfig(file, { editorconfig: true, useCache: false });
    const { plugins = [], ...options } = found ?? {};
    if (plugins.length > 0) return LEFT_ALONE;
    return settings
      ? { options: { ...usualOptions(settings), ...options }, isWhole: true }
      : { options, isWhole: false };
  } catch {
    // The settings can't be read, which the project's own formatter would say as well.
    return LEFT_ALONE;
  }
}
