/** How a file is indented: as its project says, else as its own text is, else as its language usually is. */
import type { editor } from "monaco-editor";
import { baseName } from "../../lib/paths.ts";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import type { FilePlace } from "../documents/textDocument.ts";
import { canFormat } from "./formatter.ts";
import { projectStyle, readEditorConfig } from "./projectStyle.ts";

interface Indentation {
  useTabs: boolean;
  size: number;
}

function usualIndentation(language: string, path: string): Indentation {
  const size = loadEditorSettings().tabSize || 2;
  if (language === "go" || /^(gnu)?makefile$|\.mk$/i.test(baseName(path))) return { useTabs: true, size: 4 };
  return { useTabs: false, size: language === "python" || language === "rust" ? 4 : size };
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
