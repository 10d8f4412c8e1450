import type { editor } from "monaco-editor";
import { loadEditorSettings } from "../../services/settings/editorSettings.ts";
import { editorThemeName } from "../theme/theme.ts";
import { editorOptionsFromSettings } from "./editorOptions.ts";

const FIXED: editor.IStandaloneEditorConstructionOptions = {
  scrollBeyondLastLine: false,
  automaticLayout: true,
  formatOnPaste: true,
  // The editor would look for ways to paste first, and lose what is pasted when the user types on meanwhile.
  pasteAs: { enabled: false },
  autoClosingBrackets: "languageDefined",
  autoClosingQuotes: "languageDefined",
  autoClosingOvertype: "always",
  autoClosingDelete: "always",
  autoSurround: "languageDefined",
  occurrencesHighlight: "singleFile",
  cursorBlinking: "smooth",
  // Whoever ends a line after a whole word gets a new line, not another word.
  acceptSuggestionOnEnter: "smart",
  wordBasedSuggestions: "off",
  quickSuggestions: { other: true, comments: false, strings: false },
  tabCompletion: "on",
  // By default the editor asks whether to take signs out of the file, before anybody has read it.
  unusualLineTerminators: "off",
  fixedOverflowWidgets: true,
  // The colours of the theme don't reach a menu in there.
  useShadowDOM: false,
};

/** `hasRoom`: a map of the file may stand beside the text. */
export const codeViewOptions = (hasRoom = false): editor.IStandaloneEditorConstructionOptions => {
  const chosen = editorOptionsFromSettings(loadEditorSettings());
  return {
    ...FIXED,
    ...chosen,
    minimap: { ...chosen.minimap, enabled: hasRoom && chosen.minimap?.enabled },
    theme: editorThemeName(),
  };
};
