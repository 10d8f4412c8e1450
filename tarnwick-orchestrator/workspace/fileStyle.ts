/** How a project wants a file formatted, as its formatter itself reads the project's settings. */
import { AsyncLocalStorage } from "node:async_hooks";
import { existsSync, readFileSync } from "node:fs";
import { createRequire, registerHooks } from "node:module";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { FileStyle } from "../../src/lib/orchestratorApi.ts";
import { quoteShellArg } from "../../src/lib/quoteShellArg.ts";
import { findStylingLinter } from "./lintedStyle.ts";
import { foldersAbove } from "./roots.ts";

const OTHER_FORMATTERS = ["biome.json", "biome.jsonc", "dprint.json", "deno.json"];
const leftAlone = (reason: string): FileStyle => ({ options: null, reason });

const FORMATTER = path.dirname(createRequire(import.meta.url).resolve("prettier/package.json"));
/**
 * The closing slash keeps out neighbours whose names merely begin alike:
 * “…/node_modules/prettier-plugin-x/index.js” doesn't start with “…/node_modules/prettier/”.
 */
const ownPrograms = `${pathToFileURL(FORMATTER).href}/`;
/**
 * Set only within readFileStyle, so the hook lets the service's other imports through. Each call
 * brings a flag of its own, so that readings at the same time don't mix.
 */
const reading = new AsyncLocalStorage<{ needsProgram: boolean }>();

/**
 * Settings can also be a program, or name one, and the formatter would load it. Nothing of a project runs in this
 * service, so that loads only itself while it reads them.
 */
registerHooks({
  resolve(name, context, next) {
    // The name is resolved first, as only its URL tells where it lies. The flag is raised before
    // the error is thrown: readFileStyle goes by the flag, whatever the formatter makes of the
    // message.
    const found = next(name, context);
    const reader = reading.getStore();
    if (!reader || found.url.startsWith("node:") || found.url.startsWith(ownPrograms)) return found;
    reader.needsProgram = true;
    throw new Error(`${name} is no part of the formatter.`);
  },
});

/**
 * Answers "" where no folder has one of the names, so that readStyle can compare lengths without a
 * special case.
 */
const nearestWith = (names: readonly string[], file: string): string =>
  foldersAbove(file).find((folder) => names.some((name) => existsSync(path.join(folder, name)))) ?? "";

/** Before its third version, the formatter put fewer commas by itself. */
function usualOptions(settings: string): object {
  const manifest = "node_modules/prettier/package.json";
  const folder = nearestWith([manifest], settings);
  if (!folder) return {};
  const { version } = JSON.parse(readFileSync(path.join(folder, manifest), "utf8")) as { version?: unknown };
  // "2.8.8" gives the commas of "es5", "3.0.0" gives nothing.
  return String(version).startsWith("2.") ? { trailingComma: "es5" } : {};
}

export function readFileStyle(file: string, root: string): Promise<FileStyle> {
  const reader = { needsProgram: false };
  return reading.run(reader, async () => {
    const byHand = `Run “npx prettier --write ${quoteShellArg(path.relative(root, file))}” in a terminal.`;
    try {
      return await readStyle(file, root, byHand);
    } catch (error) {
      const [reason] = messageOf(error).split("\n");
      return leftAlone(
        reader.needsProgram
          ? `The settings for formatting are a program of the project, which doesn’t run here. ${byHand}`
          : `The settings for formatting can’t be read: ${reason}`,
      );
    }
  });
}

async function readStyle(file: string, root: string, byHand: string): Promise<FileStyle> {
  const { getFileInfo, resolveConfig, resolveConfigFile } = await import("prettier");
  const settings = await resolveConfigFile(file);
  const folder = settings ? path.dirname(settings) : "";
  // Without settings the folder is "" and drops out; joined all the same, it would name a file in
  // the service's working folder.
  const ignorePath = [root, folder].filter(Boolean).map((place) => path.join(place, ".prettierignore"));
  const { ignored, inferredParser } = await getFileInfo(file, { ignorePath, resolveConfig: false });
  if (ignored) return leftAlone("This file isn’t formatted, as .prettierignore says.");
  const others = nearestWith(OTHER_FORMATTERS, file);
  // Both folders lie above the file, so the longer path is the nearer one: biome.json in /p/web (6
  // letters) wins over settings in /p (2). In the same folder the formatter's own settings win.
  if (others.length > folder.length) {
    const name = OTHER_FORMATTERS.find((name) => existsSync(path.join(others, name)));
    return leftAlone(`The project has another formatter, set up in ${name}. Run that in a terminal.`);
  }
  const linter = settings ? undefined : findStylingLinter(file);
  if (linter) return leftAlone(`The project keeps its style with ${linter}. Run that in a terminal.`);
  // The editor colours some languages as a similar one, whose rules would break them.
  if (!inferredParser) return leftAlone("Files of this kind aren’t formatted here.");
  const found = await resolveConfig(file, { editorconfig: true, useCache: false });
  const { plugins = [], ...wanted } = found ?? {};
  // Later ones win: a trailingComma in the project's settings replaces that of usualOptions, and a
  // parser named there replaces the inferred one. An .editorconfig alone can fill `wanted` while
  // `settings` is null, so isWhole goes by `settings`.
  const options = { parser: inferredParser, ...(settings && usualOptions(settings)), ...wanted };
  const style = { options, isWhole: settings !== null };
  if (plugins.length === 0) return style;
  return { ...style, reason: `The project formats with plugins of its own, which don’t run here. ${byHand}` };
}
