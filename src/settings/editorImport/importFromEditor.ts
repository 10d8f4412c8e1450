/** Brings settings and colour themes across from another editor on this computer. */
import { setTheme } from "../../app/theme/theme.ts";
import type { EditorImportScan } from "../../lib/bridgeTypes.ts";
import { parseJsonc } from "../../lib/jsonc.ts";
import { getDesktopBridge } from "../../services/desktopBridge.ts";
import { updateEditorSettings } from "../../services/settings/editorSettings.ts";
import { type CustomTheme, saveCustomTheme } from "../../services/themes/customThemes.ts";
import { parseVsCodeTheme } from "../../services/themes/importTheme.ts";
import { type MappedSettings, mapEditorSettings } from "./mapEditorSettings.ts";

export const IMPORT_SOURCES = { vscode: "VS Code", cursor: "Cursor" } as const;
export type ImportSource = keyof typeof IMPORT_SOURCES;

export interface EditorImportSummary {
  /** Keys of the other editor's settings. */
  applied: string[];
  skipped: string[];
  /** Names of the installed themes. */
  themes: string[];
  /** The one that is worn now; "" when the theme stayed. */
  selectedTheme: string;
  extensions: string[];
  hadKeybindings: boolean;
}

/** null when there is nothing of that editor on this computer. */
export async function importFromEditor(source: ImportSource): Promise<EditorImportSummary | null> {
  const scan = await getDesktopBridge()?.editorImport.scan(source);
  if (!scan?.found) return null;
  const { editor, themeName, taken, skipped } = readSettings(scan.settings);
  if (taken.length > 0) updateEditorSettings(editor);
  const { installed, worn } = installThemes(scan.themes, themeName);
  if (worn) setTheme(`custom:${worn.id}`);
  return {
    applied: taken,
    skipped,
    themes: installed.map(({ name }) => name),
    selectedTheme: worn?.name ?? "",
    extensions: scan.extensions,
    hadKeybindings: Boolean(scan.keybindings?.trim()),
  };
}

function readSettings(text: string | null): MappedSettings {
  try {
    return mapEditorSettings(text?.trim() ? parseJsonc(text) : {});
  } catch {
    return { editor: {}, themeName: "", taken: [], skipped: ["settings.json could not be read"] };
  }
}

function installThemes(files: EditorImportScan["themes"], wanted: string) {
  const installed: CustomTheme[] = [];
  let worn: CustomTheme | undefined;
  for (const { label, content, uiTheme } of files) {
    try {
      const theme = parseVsCodeTheme(content, label, { label, uiTheme });
      saveCustomTheme(theme);
      installed.push(theme);
      if (label === wanted) worn = theme;
    } catch {
      // A broken theme of somebody's extension is no matter of the user's.
    }
  }
  return { installed, worn };
}
