import type { PaletteCommand } from "../app/palette/CommandPalette.tsx";
import { getEditorContext } from "../services/editorContext.ts";

/** What the code editor can do in the text that was used last. */
export const codeCommands = (): PaletteCommand[] =>
  (getEditorContext()?.commands() ?? []).map(({ id, label, run }) => ({
    id: `code-${id}`,
    title: label,
    section: "Code",
    icon: "code",
    // The palette gives the keys back first.
    run: () => setTimeout(run),
  }));
