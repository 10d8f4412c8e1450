/** Reads colour themes of other editors: a theme file, or a whole `.vsix` package of them. */

import { unzipSync } from "fflate";
import { relativeLuminance } from "../../lib/color.ts";
import { isRecord, recordOf } from "../../lib/isRecord.ts";
import { parseJsonc } from "../../lib/jsonc.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { slug } from "../../lib/slug.ts";
import { joinTheme } from "../../lib/themeIncludes.ts";
import { type CustomTheme, saveCustomTheme } from "./customThemes.ts";
import { hexColorEntries, normalizeHex6, themeColorsToVars, tokenColorsToRules } from "./themeColors.ts";

/** What a theme that doesn't say it is made for: as its package tells, or else as its own background looks. */
function baseOf(colors: Record<string, string>, uiTheme: unknown): "light" | "dark" {
  if (typeof uiTheme === "string") return uiTheme === "vs" || uiTheme === "hc-light" ? "light" : "dark";
  const background = normalizeHex6(colors["editor.background"]);
  return background && relativeLuminance(`#${background}`) > 0.5 ? "light" : "dark";
}

/** How a package describes one of its themes. */
interface PackagedTheme {
  label?: unknown;
  uiTheme?: unknown;
}

/** Files of one package often share the name of the one that they were copied from. "%x%" stands in another file. */
const nameInPackage = ({ label }: PackagedTheme): string =>
  typeof label === "string" && !/^%.*%$/.test(label) ? label : "";

/** Throws an error whose message tells the user what is wrong with the file. */
export function parseVsCodeTheme(
  text: string,
  fallbackName = "Imported theme",
  packaged: PackagedTheme = {},
): CustomTheme {
  const file = parseTheme(text);
  if (!isRecord(file)) throw new Error("That file is not a theme.");
  const colors = recordOf(file.colors);
  const rules = tokenColorsToRules(file.tokenColors);
  if (Object.keys(colors).length === 0 && rules.length === 0)
    throw new Error("That file has no colours in it — a theme needs `colors` or `tokenColors`.");
  const ownName = typeof file.name === "string" ? file.name : "";
  const name = nameInPackage(packaged) || ownName || fallbackName;
  const known = hexColorEntries(colors);
  const isLight = /^(light|hc-?light)$/i.test(String(file.type));
  return {
    id: themeSlug(name),
    name,
    base: file.type ? (isLight ? "light" : "dark") : baseOf(known, packaged.uiTheme),
    vars: themeColorsToVars(colors),
    rules,
    colors: known,
  };
}

function parseTheme(text: string): unknown {
  try {
    return parseJsonc(text);
  } catch {
    throw new Error("That file is not a theme — it is not valid JSON.");
  }
}

/** A name without Latin letters is spelled out by its characters' numbers: two such themes are still two. */
export function themeSlug(name: string): string {
  const numbers = [...name].map((character) => character.codePointAt(0)?.toString(36));
  return slug(name, ["theme", ...numbers].join("-"), Number.POSITIVE_INFINITY);
}

/** Saves every theme of the package that can be read. Throws when there is none. */
export function importVsixThemes(bytes: Uint8Array): CustomTheme[] {
  const archive = openArchive(bytes);
  const manifestPath = archive.names.find(
    (name) => name.endsWith("package.json") && name.split("/").length <= 2,
  );
  if (!manifestPath) throw new Error("That .vsix has no package.json in it.");
  const manifest = readManifest(archive, manifestPath);
  const { themes } = recordOf(manifest.contributes);
  if (!Array.isArray(themes) || themes.length === 0)
    throw new Error("That extension does not contribute any colour themes.");

  const folder = manifestPath.split("/").slice(0, -1).join("/");
  const saved: CustomTheme[] = [];
  const problems: string[] = [];
  const readBeside = (path: string, from: string) => {
    const file = joinZipPath(from.split("/").slice(0, -1).join("/"), path);
    return archive.names.includes(file) ? { file, text: archive.readText(file) } : null;
  };
  for (const packaged of themes.map(recordOf)) {
    const { label, path } = packaged;
    if (typeof path !== "string") continue;
    const file = joinZipPath(folder, path);
    if (!archive.names.includes(file)) {
      problems.push(`${path} is missing from the package`);
      continue;
    }
    try {
      const text = joinTheme(archive.readText(file), file, readBeside);
      const theme = parseVsCodeTheme(text, String(manifest.name ?? "Theme"), packaged);
      saveCustomTheme(theme);
      saved.push(theme);
    } catch (error) {
      problems.push(`${typeof label === "string" ? label : path}: ${messageOf(error)}`);
    }
  }
  if (saved.length === 0)
    throw new Error(["No theme in that extension could be read.", problems.join("; ")].join(" ").trim());
  return saved;
}

function readManifest(archive: Archive, path: string): Record<string, unknown> {
  try {
    return recordOf(parseJsonc(archive.readText(path)));
  } catch {
    throw new Error("That .vsix has a package.json we cannot read.");
  }
}

/** Resolves a path of the manifest inside the archive; it never leaves it. */
export function joinZipPath(base: string, path: string): string {
  const kept: string[] = [];
  for (const segment of `${base}/${path}`.split("/")) {
    if (segment === "..") kept.pop();
    else if (segment && segment !== ".") kept.push(segment);
  }
  return kept.join("/");
}

interface Archive {
  /** Files in the archive's own order. */
  names: string[];
  readText(name: string): string;
}

const STORED = 0;
const DEFLATED = 8;

function openArchive(bytes: Uint8Array): Archive {
  const methods = new Map<string, number>();
  try {
    unzipSync(bytes, {
      filter: ({ name, compression }) => {
        if (!name.endsWith("/")) methods.set(name, compression);
        return false;
      },
    });
  } catch {
    throw new Error("That file is not a .vsix — it is not a zip.");
  }
  return {
    names: [...methods.keys()],
    readText(name) {
      const method = methods.get(name);
      if (method !== STORED && method !== DEFLATED)
        throw new Error(`Unsupported compression in the .vsix (method ${method}).`);
      return new TextDecoder().decode(unzipSync(bytes, { filter: (file) => file.name === name })[name]);
    },
  };
}
