/** How a file is indented: as its project says, else as its own text is, else as its language usually is. */
import type { editor } from "monaco-editor";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import type { FilePlace } from "../documents/textDocument.ts";
import { canFormat } from "./formatter.ts";
import { isMakefile } from "./indentRules.ts";
import { projectStyle, readEditorConfig } from "./projectStyle.ts";

interface Indentation {
  useTabs: boolean;
  size: number;
}

/** By the rules that their communities have agreed on, whatever else a project is written in. */
const FOUR_WIDE = "apex csharp fsharp java julia kotlin perl php powershell python rust sol swift".split(" ");

function usualIndentation(language: string, path: string): Indentation {
  if (language === "go" || isMakefile(path)) return { useTabs: true, size: 4 };
  const size = FOUR_WIDE.includes(language) ? 4 : loadEditorSettings().tabSize || 2;
  return { useTabs: false, size };
}

export async function applyIndentation(model: editor.ITextModel, place: FilePlace): Promise<void> {
  const usual = usualIndentation(model.getLanguageId(), place.path);
  model.detectIndentation(!usual.useTabs, usual.size);
  const [config, style] = await Promise.all([
    readEditorConfig(place),
    canFormat(model.getLanguageId()) ? projectStyle(place, {}).catch(() => null) : null,
  ]);
  const { useTabs, tabWidth } = { ...config, ...style };
  if (model.isDisposed()) return;
  if (useTabs !== undefined) model.updateOptions({ insertSpaces: !useTabs });
  if (tabWidth) model.updateOptions({ tabSize: tabWidth, indentSize: tabWidth });
}
