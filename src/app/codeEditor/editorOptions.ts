import type { editor } from "monaco-editor";
import { DEFAULT_EDITOR_SETTINGS, type EditorSettings } from "../../services/settings/editorSettings.ts";

/** The code editor's options that the user can set. How a text is indented belongs to the text, not to the widget. */
export const editorOptionsFromSettings = (
  settings: Readonly<EditorSettings>,
): editor.IEditorOptions & editor.IGlobalEditorOptions => ({
  fontSize: settings.fontSize,
  fontFamily: settings.fontFamily || DEFAULT_EDITOR_SETTINGS.fontFamily,
  fontLigatures: settings.fontLigatures,
  lineHeight: settings.lineHeight,
  wordWrap: settings.wordWrap,
  lineNumbers: settings.lineNumbers,
  renderWhitespace: settings.renderWhitespace,
  smoothScrolling: settings.smoothScrolling,
  folding: settings.folding,
  linkedEditing: settings.linkedEditing,
  cursorSmoothCaretAnimation: settings.cursorSmoothCaretAnimation ? "on" : "off",
  minimap: { enabled: settings.minimap },
  // The default model asks for all symbols of the file again after each key.
  stickyScroll: { enabled: settings.stickyScroll, defaultModel: "indentationModel" },
  bracketPairColorization: { enabled: settings.bracketPairColorization },
  inlineSuggest: { enabled: settings.inlineSuggest },
  guides: {
    bracketPairs: settings.guides,
    indentation: settings.guides,
    highlightActiveIndentation: settings.guides,
  },
});
