/** How a project wants its files formatted, as its own settings say. */
import { globToRegExp } from "../../lib/globToRegExp.ts";
import { isRecord } from "../../lib/isRecord.ts";
import { parseJsonc } from "../../lib/jsonc.ts";
import { parentPath } from "../../lib/paths.ts";
import { readFileIfExists } from "../../services/orchestrator/index.ts";
import type { FilePlace } from "../documents/textDocument.ts";
import type { FormatterOptions } from "./formatText.ts";

/** null: another formatter, or one that is set up by a program, has the last word on these files. */
export type ProjectStyle = Partial<FormatterOptions> | null;

const STYLE_FILES = [
  ".prettierrc",
  ".prettierrc.json",
  ".prettierrc.json5",
  ".prettierrc.yaml",
  ".prettierrc.yml",
];
const FOREIGN_FILES = [
  ...["js", "cjs", "mjs", "ts", "mts", "cts"].flatMap((end) => [
    `.prettierrc.${end}`,
    `prettier.config.${end}`,
  ]),
  ".prettierrc.toml",
  "biome.json",
  "biome.jsonc",
  "dprint.json",
  "deno.json",
];
const OPTIONS = ["semi", "singleQuote", "trailingComma", "printWidth", "tabWidth", "useTabs", "endOfLine"];

/** "semi: false" on lines of their own; what is indented belongs to something else. */
const readFlatLines = (text: string): Record<string, unknown> =>
  Object.fromEntries(
    [...text.matchAll(/^(\w+)\s*:\s*["']?([^"'#\n]+?)["']?\s*(?:#.*)?$/gm)].map(
      ([, name = "", value = ""]) => [
        name,
        /^(true|false|\d+)$/.test(value) ? (JSON.parse(value) as unknown) : value,
      ],
    ),
  );

function readSettings(text: string): Record<string, unknown> {
  const parsed: unknown = text.trimStart().startsWith("{") ? parseJsonc(text) : readFlatLines(text);
  return isRecord(parsed) ? parsed : {};
}

const pick = (settings: Record<string, unknown>): Partial<FormatterOptions> =>
  Object.fromEntries(
    OPTIONS.flatMap((name) => (settings[name] === undefined ? [] : [[name, settings[name]]])),
  );

/** The latest of several that fit wins. */
function styleFor(settings: Record<string, unknown>, path: string): Partial<FormatterOptions> {
  const overrides = Array.isArray(settings.overrides) ? settings.overrides.filter(isRecord) : [];
  const fitting = overrides.filter(({ files }) => [files].flat().some((glob) => fits(String(glob), path)));
  return Object.assign(
    pick(settings),
    ...fitting.map(({ options }) => pick(isRecord(options) ? options : {})),
  );
}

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

interface Level {
  /** The file, as it is named from this folder. */
  inside: string;
  read(name: string): Promise<string | null>;
  /** What the .editorconfig files from the file up to here say; the nearest has the last word. */
  editorConfig: Partial<FormatterOptions>;
}

/** The folders above a file, from its own up to the root. */
async function* levelsAbove({ path, root }: FilePlace): AsyncGenerator<Level> {
  let editorConfig: Partial<FormatterOptions> = {};
  for (let folder = parentPath(path); ; folder = parentPath(folder)) {
    const inside = folder ? path.slice(folder.length + 1) : path;
    const read = (name: string) =>
      readFileIfExists(folder ? `${folder}/${name}` : name, root).catch(() => null);
    const text = await read(".editorconfig");
    if (text !== null) editorConfig = { ...editorConfigFor(text, inside), ...editorConfig };
    yield { inside, read, editorConfig };
    if (!folder) return;
  }
}

export async function readEditorConfig(place: FilePlace): Promise<Partial<FormatterOptions>> {
  let found: Partial<FormatterOptions> = {};
  for await (const { editorConfig } of levelsAbove(place)) found = editorConfig;
  return found;
}

/** The nearest settings above the file count. `fallback` holds where a project says nothing. */
export async function projectStyle(place: FilePlace, fallback: FormatterOptions): Promise<ProjectStyle> {
  let style = fallback;
  for await (const { inside, read, editorConfig } of levelsAbove(place)) {
    style = { ...fallback, ...editorConfig };
    const [manifest, ...texts] = await Promise.all(["package.json", ...STYLE_FILES].map(read));
    const inManifest = manifest ? readSettings(manifest).prettier : undefined;
    const own = texts.find((text) => text !== null);
    const settings = own != null ? readSettings(own) : isRecord(inManifest) ? inManifest : null;
    if (settings) return { ...style, ...styleFor(settings, inside) };
    const foreign = await Promise.all(FOREIGN_FILES.map(read));
    if (typeof inManifest === "string" || foreign.some((text) => text !== null)) return null;
  }
  return style;
}
