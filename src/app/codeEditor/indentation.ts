/** How a file is indented: as its project says, else as its own text is, else as its language usually is. */
import type { editor } from "monaco-editor";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import type { FilePlace } from "../documents/textDocument.ts";
import type { FormatterOptions } from "./formatText.ts";
import { canFormat } from "./formatter.ts";
import { isMakefile } from "./indentRules.ts";
import { readEditorConfig, readFormatterOptions } from "./projectStyle.ts";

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

/** Where the other kind would be a mistake. Settings for all files of a project often forget these. */
function neededIndentation(language: string, path: string): Pick<Indentation, "useTabs"> | undefined {
  if (isMakefile(path)) return { useTabs: true };
  return language === "yaml" ? { useTabs: false } : undefined;
}

/** What the project's settings said when they were last gone by. */
const known = new WeakMap<editor.ITextModel, string>();
const idOf = ({ useTabs, tabWidth }: Partial<FormatterOptions>) => JSON.stringify([useTabs, tabWidth]);
const readFormatter = (language: string, place: FilePlace) =>
  canFormat(language) ? readFormatterOptions(place) : Promise.resolve({});

/** Ends once the file can be written in: what the formatter knows may take seconds at first, and follows. */
export async function applyIndentation(model: editor.ITextModel, place: FilePlace): Promise<void> {
  const language = model.getLanguageId();
  const usual = usualIndentation(language, place.path);
  model.detectIndentation(!usual.useTabs, usual.size);
  const apply = (wanted: Partial<FormatterOptions>) => {
    const { useTabs, tabWidth } = { ...wanted, ...neededIndentation(language, place.path) };
    if (model.isDisposed()) return;
    if (useTabs !== undefined) model.updateOptions({ insertSpaces: !useTabs });
    if (tabWidth) model.updateOptions({ tabSize: tabWidth, indentSize: tabWidth });
  };
  const formatter = readFormatter(language, place).catch(() => ({}));
  const config = await readEditorConfig(place);
  apply(config);
  void formatter.then((found) => {
    const wanted = { ...config, ...found };
    known.set(model, idOf(wanted));
    apply(wanted);
  });
}

/** Where the project's settings say something else by now. */
export async function followIndentation(model: editor.ITextModel, place: FilePlace): Promise<void> {
  const before = known.get(model);
  if (before === undefined) return;
  const formatter = await readFormatter(model.getLanguageId(), place).catch(() => null);
  if (!formatter) return;
  const wanted = { ...(await readEditorConfig(place)), ...formatter };
  if (idOf(wanted) !== before && !model.isDisposed()) await applyIndentation(model, place);
}
