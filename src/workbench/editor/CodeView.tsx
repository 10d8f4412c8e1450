import type { editor } from "monaco-editor";
import { useEffect, useRef, useState } from "react";
import { editorOptionsFromSettings } from "../../app/codeEditor/editorOptions.ts";
import { loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { showError } from "../../app/notices/notices.ts";
import { editorThemeName, onThemeChange } from "../../app/theme/theme.ts";
import { readHeadVersion } from "../../services/git/diff.ts";
import { loadEditorSettings, onEditorSettingsChange } from "../../services/settings/editorSettings.ts";
import { installLanguageServices } from "../language/index.ts";
import { attachGitGutter, type GitGutter } from "./gitGutter.ts";
import type { TextDocument } from "./textDocument.ts";

/** A line to look at; a new object looks at it again. */
export interface LineReveal {
  line: number;
  column?: number;
}

interface CodeViewProps {
  document: TextDocument;
  reveal: LineReveal | undefined;
  /** The file's folder is a git repository. */
  inRepository: boolean;
  /** Its last commit may have changed. */
  refreshKey: unknown;
  onWidget(widget: editor.IStandaloneCodeEditor | null): void;
}

const OPTIONS: editor.IStandaloneEditorConstructionOptions = {
  model: null,
  scrollBeyondLastLine: false,
  automaticLayout: true,
  formatOnPaste: true,
  autoClosingBrackets: "always",
  autoClosingQuotes: "always",
  autoClosingOvertype: "always",
  autoClosingDelete: "always",
  autoSurround: "languageDefined",
  fixedOverflowWidgets: true,
};

/** The dock is narrow: a map of the file would take the text's room. */
const userOptions = () => ({
  ...editorOptionsFromSettings(loadEditorSettings()),
  minimap: { enabled: false },
});

const viewStates = new WeakMap<editor.ITextModel, editor.ICodeEditorViewState | null>();

/** The code-editor widget; it stays while the documents in it change. */
export function CodeView({ document, reveal, inRepository, refreshKey, onWidget }: CodeViewProps) {
  const container = useRef<HTMLDivElement>(null);
  const [widget, setWidget] = useState<editor.IStandaloneCodeEditor | null>(null);
  const gutter = useRef<GitGutter | null>(null);

  useEffect(() => {
    let created: editor.IStandaloneCodeEditor | null = null;
    let left = false;
    const create = async () => {
      const monaco = await loadCodeEditor();
      if (left || !container.current) return;
      installLanguageServices(monaco);
      created = monaco.editor.create(container.current, {
        ...OPTIONS,
        ...userOptions(),
        theme: editorThemeName(),
      });
      gutter.current = attachGitGutter(created);
      setWidget(created);
      onWidget(created);
    };
    create().catch(showError);
    const stopTheme = onThemeChange(async () => (await loadCodeEditor()).editor.setTheme(editorThemeName()));
    const stopSettings = onEditorSettingsChange(() => created?.updateOptions(userOptions()));
    return () => {
      left = true;
      stopTheme();
      stopSettings();
      gutter.current?.dispose();
      onWidget(null);
      created?.dispose();
    };
  }, [onWidget]);

  useEffect(() => {
    if (!widget) return;
    const { model } = document;
    widget.setModel(model);
    widget.restoreViewState(viewStates.get(model) ?? null);
    return () => void viewStates.set(model, widget.saveViewState());
  }, [widget, document]);

  useEffect(() => {
    if (!widget || !reveal) return;
    widget.setPosition({ lineNumber: reveal.line, column: reveal.column ?? 1 });
    widget.revealLineInCenter(reveal.line);
    widget.focus();
  }, [widget, reveal]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new key asks for a new look at the commit
  useEffect(() => {
    if (!widget) return;
    let left = false;
    const { path, root } = document.place;
    const baseline = inRepository ? readHeadVersion(path, root).catch(() => undefined) : undefined;
    void Promise.resolve(baseline).then((text) => !left && gutter.current?.setBaseline(text));
    return () => {
      left = true;
    };
  }, [widget, document, inRepository, refreshKey]);

  return <div ref={container} className="dfe-code" />;
}
