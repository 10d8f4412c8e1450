/** Finds what an installed editor offers for import: settings, key bindings, extensions and colour themes. */

import { existsSync, readFileSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";
import type { EditorImportScan, EditorThemeFile } from "../../src/lib/bridgeTypes.ts";
import { isRecord } from "../../src/lib/isRecord.ts";
import { joinTheme } from "../../src/lib/themeIncludes.ts";
import { handle } from "../bridge.ts";
import type { Platform } from "../platform/types.ts";

const MAX_THEMES = 60;
/**
 * The keys are the names the UI may ask for. The app folder lies under the system's settings
 * folder, the dot folder directly under the home folder.
 */
const EDITORS: Record<string, { app: string; dotFolder: string }> = {
  cursor: { app: "Cursor", dotFolder: ".cursor" },
  vscode: { app: "Code", dotFolder: ".vscode" },
};

export function registerEditorImportIpc(platform: Platform): void {
  handle(platform.ipc, "editorimport:scan", (_event, editor) =>
    scanEditor(editor, platform.app.folder("home")),
  );
}

export async function scanEditor(
  editor: unknown,
  home: string,
  system: NodeJS.Platform = process.platform,
): Promise<EditorImportScan> {
  // Object.hasOwn keeps inherited names such as "constructor" from passing as an editor.
  const known = typeof editor === "string" && Object.hasOwn(EDITORS, editor) ? EDITORS[editor] : undefined;
  if (!known) return { found: false, settings: null, keybindings: null, extensions: [], themes: [] };

  const userDir = path.join(home, settingsParent(system), known.app, "User");
  const settings = await readText(path.join(userDir, "settings.json"));
  const keybindings = await readText(path.join(userDir, "keybindings.json"));
  const { extensions, themes } = await readExtensions(path.join(home, known.dotFolder, "extensions"));
  // Compared with null, so an empty settings file still counts as found. A single extension is
  // enough as well.
  const found = settings !== null || keybindings !== null || extensions.length > 0;
  return { found, settings, keybindings, extensions, themes };
}

function settingsParent(system: NodeJS.Platform): string {
  if (system === "darwin") return "Library/Application Support";
  return system === "win32" ? "AppData/Roaming" : ".config";
}

async function readExtensions(extDir: string): Promise<Pick<EditorImportScan, "extensions" | "themes">> {
  // No extensions folder means no extensions, not a failed scan.
  const entries = await readdir(extDir, { withFileTypes: true }).catch(() => []);
  const folders = entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
  const extensions: string[] = [];
  const themes: EditorThemeFile[] = [];
  // Sorting makes the result independent of the order in which the disk lists folders, which also
  // decides whose themes fit under the limit.
  for (const name of folders.sort()) {
    const folder = path.join(extDir, name);
    const manifest = parseRecord(await readText(path.join(folder, "package.json")));
    if (!manifest) continue;
    const source = firstText(manifest.displayName, manifest.name) ?? name;
    extensions.push(source);
    // Hands on what is left of the limit: after 45 themes the next extension may add 15. At 0 it
    // adds none, but the names of later extensions are still collected.
    themes.push(...(await readThemes(folder, manifest, source, MAX_THEMES - themes.length)));
  }
  return { extensions, themes };
}

async function readThemes(
  folder: string,
  manifest: Record<string, unknown>,
  source: string,
  limit: number,
): Promise<EditorThemeFile[]> {
  const listed = asRecord(manifest.contributes)?.themes;
  const themes: EditorThemeFile[] = [];
  // A list that isn't an array counts as empty, and entries that are no records become null, which
  // the path check below skips.
  for (const entry of Array.isArray(listed) ? listed.map(asRecord) : []) {
    if (themes.length >= limit) break;
    if (typeof entry?.path !== "string" || entry.path === "") continue;
    // Resolving removes any ".." first, so the check by prefix sees the real target. The separator
    // at the end of that prefix matters too: without it, the folder "a-theme-2" would pass as part
    // of "a-theme".
    const file = path.resolve(folder, entry.path);
    // Manifests are written by strangers; a theme is only ever read from its own extension.
    const isOwn = (place: string) => place.startsWith(folder + path.sep);
    const text = isOwn(file) && (await readText(file));
    // Skips files outside the extension (false), unreadable ones (null) and empty ones alike; none
    // of them uses up the limit.
    if (!text) continue;
    const content = joinTheme(text, file, (included, from) => {
      // An include is relative to the file that names it, not to the extension's folder, and must
      // stay inside the extension like the theme itself.
      const place = path.resolve(path.dirname(from), included);
      return isOwn(place) && existsSync(place) ? { file: place, text: readFileSync(place, "utf8") } : null;
    });
    themes.push({
      label: firstText(entry.label, entry.id) ?? source,
      uiTheme: typeof entry.uiTheme === "string" ? entry.uiTheme : "vs-dark",
      source,
      content,
    });
  }
  return themes;
}

function readText(file: string): Promise<string | null> {
  return readFile(file, "utf8").catch(() => null);
}

function parseRecord(text: string | null): Record<string, unknown> | null {
  try {
    // Missing or empty text, invalid JSON and JSON that is no record all give null, so the caller
    // needs a single check.
    return text ? asRecord(JSON.parse(text)) : null;
  } catch {
    return null;
  }
}

const asRecord = (value: unknown) => (isRecord(value) ? value : null);

/**
 * Empty text is passed over as well, so a blank displayName falls back to the name.
 */
function firstText(...values: unknown[]): string | undefined {
  return values.find((value): value is string => typeof value === "string" && value !== "");
}
