/*
 * Lets the user pick theme files, turns them into themes and puts one on. The files are read one
 * after another, and a file that fails adds a line to the problems while the rest go on. Only when
 * all are through are the problems shown and the last theme chosen by its id, so the palette
 * changes once however many files were picked.
 */
import { messageOf } from "../../lib/messageOf.ts";
import { type CustomTheme, saveCustomTheme } from "../../services/themes/customThemes.ts";
import { importVsixThemes, parseVsCodeTheme } from "../../services/themes/importTheme.ts";
import { showToast } from "../notices/notices.ts";
import { setTheme } from "./theme.ts";

/** Asks for `.vsix` and `.json` files, saves their themes and puts the last one on. */
export function importThemesFromDialog(): void {
  const input = document.createElement("input");
  input.type = "file";
  input.accept = ".vsix,.json";
  input.multiple = true;
  input.addEventListener("change", () => void importThemeFiles([...(input.files ?? [])]));
  input.click();
}

async function importThemeFiles(files: readonly File[]): Promise<void> {
  const { themes, problems } = await readThemeFiles(files);
  for (const text of problems) showToast({ kind: "error", text });
  const last = themes.at(-1);
  // Without a theme the palette stays as it is, and the problems are all that the user sees.
  if (!last) return;
  setTheme(`custom:${last.id}`);
  const others = themes.length - 1;
  showToast({ kind: "ok", text: `${last.name} is on.${others > 0 ? ` ${others} more imported.` : ""}` });
}

interface ReadThemes {
  /** Saved, in the order of the files. */
  themes: CustomTheme[];
  /** One for each file that is no theme, in words for the user. */
  problems: string[];
}

export async function readThemeFiles(files: readonly File[]): Promise<ReadThemes> {
  const themes: CustomTheme[] = [];
  const problems: string[] = [];
  for (const file of files) {
    try {
      themes.push(...(await readThemes(file)));
    } catch (error) {
      problems.push(`${file.name}: ${messageOf(error)}`);
    }
  }
  return { themes, problems };
}

async function readThemes(file: File): Promise<CustomTheme[]> {
  if (/\.vsix$/i.test(file.name)) return importVsixThemes(new Uint8Array(await file.arrayBuffer()));
  // The file's name without its ending goes along: "Night.JSON" gives "Night".
  const theme = parseVsCodeTheme(await file.text(), file.name.replace(/\.json$/i, ""));
  saveCustomTheme(theme);
  return [theme];
}
