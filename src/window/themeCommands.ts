/** Choosing a theme, as the palettes of both views offer it. */
import type { PaletteCommand } from "../app/palette/CommandPalette.tsx";
import { importThemesFromDialog } from "../app/theme/importThemeFiles.ts";
import { setTheme } from "../app/theme/theme.ts";
import { listCustomThemes } from "../services/themes/customThemes.ts";

/**
 * Builds the list anew at each call and reads the custom themes then, so an imported theme appears
 * the next time the commands are asked for. Custom themes stand between the built-in ones and the
 * import: with none there are five commands, with two there are seven.
 */
export function themeCommands(): PaletteCommand[] {
  const section = "Appearance";
  return [
    { id: "theme-light", title: "Light Theme", section, icon: "sun", run: () => setTheme("light") },
    { id: "theme-dark", title: "Dark Theme", section, icon: "moon", run: () => setTheme("dark") },
    {
      id: "theme-grey",
      title: "Grey Theme",
      section,
      icon: "moon",
      keywords: "gray neutral",
      // The title says "Grey", and the keywords add the spelling "gray" for the search.
      run: () => setTheme("grey"),
    },
    {
      id: "theme-system",
      title: "System Theme",
      section,
      icon: "monitor",
      keywords: "auto os follow",
      run: () => setTheme("system"),
    },
    ...listCustomThemes().map(
      (theme): PaletteCommand => ({
        id: `theme-custom-${theme.id}`,
        title: `${theme.name} Theme`,
        section,
        icon: "sparkles",
        keywords: "custom imported vscode",
        // The prefix keeps imported themes apart from the built-in names: one whose id is "dark"
        // is set as "custom:dark".
        run: () => setTheme(`custom:${theme.id}`),
      }),
    ),
    {
      id: "theme-import",
      title: "Import Colour Theme…",
      section,
      icon: "palette",
      keywords: "vsix json vscode color custom",
      tip: "Bring the colours of your editor: a .vsix package or a theme's .json file.",
      run: importThemesFromDialog,
    },
  ];
}
