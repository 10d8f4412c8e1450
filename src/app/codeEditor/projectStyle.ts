/** How a project wants its files formatted, as its own settings say. */
import { globToRegExp } from "../../lib/globToRegExp.ts";
import type { FileStyle } from "../../lib/orchestratorApi.ts";
import { parentPath } from "../../lib/paths.ts";
import { readFileIfExists, readFileStyle } from "../../services/orchestrator/index.ts";
import { isVirtualRoot } from "../../services/orchestrator/virtualFiles.ts";
import type { FilePlace } from "../documents/textDocument.ts";
import type { FormatterOptions } from "./formatText.ts";

const fits = (glob: string, path: string) =>
  globToRegExp(glob.includes("/") ? glob.replace(/^\//, "") : `**/${glob}`).test(path);

/** Of the file, relative to the folder with these settings. */
function editorConfigFor(text: string, path: string): Partial<FormatterOptions> {
  const found: Record<string, string> = {};
  let counts = false;
  for (const line of text.split(/\r?\n/)) {
    const [, glob] = /^\s*\[(.+)\]\s*$/.exec(line) ?? [];
    if (glob) counts = fits(glob, path);
    const [, name, value] = /^\s*([\w-]+)\s*=\s*([^#;]+?)\s*(?:[#;].*)?$/.exec(line) ?? [];
    if (counts && name && value) found[name.toLowerCase()] = value.toLowerCase();
  }
  const size = Number(found.indent_size === "tab" ? found.tab_width : (found.indent_size ?? found.tab_width));
  const width = Number(found.max_line_length);
  return {
    ...(found.indent_style && { useTabs: found.indent_style === "tab" }),
    ...(size > 0 && { tabWidth: size }),
    ...(width > 0 && { printWidth: width }),
  };
}

/** What the .editorconfig files from the file up to the root say; the nearest has the last word. */
export async function readEditorConfig({ path, root }: FilePlace): Promise<Partial<FormatterOptions>> {
  let found: Partial<FormatterOptions> = {};
  for (let folder = parentPath(path); ; folder = parentPath(folder)) {
    const inside = folder ? path.slice(folder.length + 1) : path;
    const name = folder ? `${folder}/.editorconfig` : ".editorconfig";
    const text = await readFileIfExists(name, root).catch(() => null);
    if (text !== null) found = { ...editorConfigFor(text, inside), ...found };
    if (!folder) return found;
  }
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
