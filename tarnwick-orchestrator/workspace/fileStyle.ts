/** How a project wants a file formatted, as its formatter itself reads the project's settings. */
import { AsyncLocalStorage } from "node:async_hooks";
import { existsSync, readFileSync } from "node:fs";
import { createRequire, registerHooks } from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { FileStyle } from "../../src/lib/orchestratorApi.ts";

const OTHER_FORMATTERS = ["biome.json", "biome.jsonc", "dprint.json", "deno.json"];
const LEFT_ALONE: FileStyle = { options: null, isWhole: true };

const FORMATTER = path.dirname(createRequire(import.meta.url).resolve("prettier/package.json"));
const ownPrograms = `${pathToFileURL(FORMATTER).href}/`;
const reading = new AsyncLocalStorage<true>();

/**
 * Settings can also be a program, or name one, and the formatter would load it. Nothing of a project runs in this
 * service, so that loads only itself while it reads them.
 */
registerHooks({
  resolve(name, context, next) {
    const found = next(name, context);
    if (!reading.getStore() || found.url.startsWith("node:") || found.url.startsWith(ownPrograms))
      return found;
    throw new Error(`${name} is no part of the formatter.`);
  },
});

function nearestWith(names: readonly string[], file: string): string {
  for (let folder = path.dirname(file); ; folder = path.dirname(folder)) {
    if (names.some((name) => existsSync(path.join(folder, name)))) return folder;
    if (folder === path.dirname(folder)) return "";
  }
}

/** Before its third version, the formatter put fewer commas by itself. */
function usualOptions(settings: string): object {
  const manifest = "node_modules/prettier/package.json";
  const folder = nearestWith([manifest], settings);
  if (!folder) return {};
  const { version } = JSON.parse(readFileSync(path.join(folder, manifest), "utf8")) as { version?: unknown };
  return String(version).startsWith("2.") ? { trailingComma: "es5" } : {};
}

export const readFileStyle = (file: string, root: string): Promise<FileStyle> =>
  reading.run(true, () => readStyle(file, root));

async function readStyle(file: string, root: string): Promise<FileStyle> {
  const { getFileInfo, resolveConfig, resolveConfigFile } = await import("prettier");
  try {
    const settings = await resolveConfigFile(file);
    const folder = settings ? path.dirname(settings) : "";
    const ignorePath = [root, folder].filter(Boolean).map((place) => path.join(place, ".prettierignore"));
    const { ignored, inferredParser } = await getFileInfo(file, { ignorePath, resolveConfig: false });
    const isOthers = nearestWith(OTHER_FORMATTERS, file).length > folder.length;
    // The editor colours some languages as a similar one, whose rules would break them.
    if (ignored || isOthers || !inferredParser) return LEFT_ALONE;
    const found = await resolveConfig(file, { editorconfig: true, useCache: false });
    const { plugins = [], ...options } = found ?? {};
    if (plugins.length > 0) return LEFT_ALONE;
    return settings
      ? { options: { parser: inferredParser, ...usualOptions(settings), ...options }, isWhole: true }
      : { options, isWhole: false };
  } catch {
    // The settings are a program, or can't be read, which the project's own formatter would say as well.
    return LEFT_ALONE;
  }
}
