/** How a project wants its files formatted, as its own settings say. */
import { pathOnHost } from "../../lib/folderAddress.ts";
import { globToRegExp } from "../../lib/globToRegExp.ts";
import type { FileStyle } from "../../lib/orchestratorApi.ts";
import { joinPath, pathWithin } from "../../lib/paths.ts";
import { readFileStyle, readFiles } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import type { FilePlace } from "../documents/textDocument.ts";
import type { FormatterOptions } from "./formatText.ts";

const fits = (glob: string, path: string) =>
  globToRegExp(glob.includes("/") ? glob.replace(/^\//, "") : `**/${glob}`).test(path);

type Settings = Record<string, string>;

/** For the file, relative to the folder in which they stand. `isOutermost`: none above them count. */
function settingsFor(text: string, path: string): { settings: Settings; isOutermost: boolean } {
  const settings: Settings = {};
  let isOutermost = false;
  let section = "";
  for (const line of text.split(/\r?\n/)) {
    section = /^\s*\[(.+)\]\s*$/.exec(line)?.[1] ?? section;
    const [, name, value] = /^\s*([\w-]+)\s*=\s*([^#;]+?)\s*(?:[#;].*)?$/.exec(line.toLowerCase()) ?? [];
    if (!name || !value) continue;
    if (!section) isOutermost ||= name === "root" && value === "true";
    else if (fits(section, path)) settings[name] = value;
  }
  return { settings, isOutermost };
}

/**
 * What the .editorconfig files from the file up to the outermost one say; the nearest has the last word. Those above
 * the opened folder count as far as its repository goes: the service reads none beyond.
 */
async function readSettings({ path, root }: FilePlace): Promise<Settings> {
  const names = (pathWithin("/", joinPath(pathOnHost(root), path)) ?? path).split("/");
  const configs = names.map((_, index) => {
    const config = `${path}/${"../".repeat(index + 1)}.editorconfig`;
    return pathWithin(root, config) ?? config;
  });
  const files = await readFiles(configs, root).catch(() => []);
  let found: Settings = {};
  for (const file of files) {
    const inside = names.slice(-1 - configs.indexOf(file.path)).join("/");
    const { settings, isOutermost } = settingsFor(file.content, inside);
    found = { ...settings, ...found };
    if (isOutermost) break;
  }
  return found;
}

export async function readEditorConfig(place: FilePlace): Promise<Partial<FormatterOptions>> {
  const found = await readSettings(place);
  const { indent_style, indent_size, tab_width } = found;
  const isByTabs = indent_style === "tab" || indent_size === "tab";
  const size = Number((isByTabs && tab_width) || (indent_size ?? tab_width));
  const width = Number(found.max_line_length);
  return {
    ...(found.indent_style && { useTabs: found.indent_style === "tab" }),
    ...(size > 0 && { tabWidth: size }),
    ...(width > 0 && { printWidth: width }),
  };
}

/** What a project wants of each saved file, whatever its language. */
export async function readTidiness(
  place: FilePlace,
): Promise<{ trimsLines: boolean; endsLastLine: boolean }> {
  const found = await readSettings(place);
  return {
    trimsLines: found.trim_trailing_whitespace === "true",
    endsLastLine: found.insert_final_newline === "true",
  };
}

async function readStyle({ path, root }: FilePlace): Promise<FileStyle> {
  if (isVirtualRoot(root))
    throw new Error("This file isn’t on a disk, where its project’s settings could be read.");
  return readFileStyle(path, root);
}

/** What the formatter's settings say counts for whoever types, also where the formatter can't run here. */
export const readFormatterOptions = async (place: FilePlace): Promise<Partial<FormatterOptions>> =>
  (await readStyle(place)).options ?? {};

/** `fallback` holds where the project says nothing. Rejects with the reason when the file is to be left alone. */
export async function projectStyle(
  place: FilePlace,
  fallback: Partial<FormatterOptions>,
): Promise<Partial<FormatterOptions>> {
  const style = await readStyle(place);
  if (!style.options || style.reason) throw new Error(style.reason);
  return style.isWhole ? style.options : { ...fallback, ...style.options };
}
