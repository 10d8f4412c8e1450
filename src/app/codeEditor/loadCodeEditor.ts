/**
 * The code-editor widget with its workers, formatter and imported themes, loaded when the first view needs
 * it: it is larger than all the rest of the window.
 */
import { loader } from "@monaco-editor/react";
import type { editor as Editor, IPosition, languages } from "monaco-editor";
import { listCustomThemes } from "../../services/themes/customThemes.ts";
import { colorsForEditor } from "../../services/themes/themeColors.ts";
import { currentThemeBase, onThemeChange } from "../theme/theme.ts";
import { registerDocumentFormatter } from "./formatter.ts";

export type CodeEditor = typeof import("monaco-editor");

let loading: Promise<CodeEditor> | undefined;

export function loadCodeEditor(): Promise<CodeEditor> {
  loading ??= import("monaco-editor").then(setUp).catch((error: unknown) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

function setUp(editor: CodeEditor): CodeEditor {
  self.MonacoEnvironment = { getWorker: (_id, label) => languageWorker(label) };
  loader.config({ monaco: editor });
  registerDocumentFormatter(editor);
  allowOwnStyleRules(editor);
  keepTypedWords(editor);
  leaveWholeWords(editor);
  leaveNewNames(editor);
  const defineThemes = () => {
    takePalette(editor);
    defineCustomEditorThemes(editor);
  };
  defineThemes();
  // A theme imported later becomes usable without a reload.
  onThemeChange(defineThemes);
  return editor;
}

/** Builds bring rules of their own, such as Tailwind's "@theme", and only they know which. */
function allowOwnStyleRules({ css }: CodeEditor): void {
  for (const defaults of [css.cssDefaults, css.scssDefaults, css.lessDefaults]) {
    // The widget's types lack this one.
    const lint = { ...defaults.options.lint, unknownAtRules: "ignore" };
    defaults.setOptions({ ...defaults.options, lint });
  }
}

const PROSE = ["markdown", "mdx", "restructuredtext", "plaintext"];

/**
 * Offers may lack the word that was typed. One is taken once somebody has moved to it: always in prose, and in code after
 * a word that the language itself has, as "fi" would become "file" and "static" the name of some class.
 */
function keepTypedWords({ editor }: CodeEditor): void {
  const isKeyword = (word: string, language: string) => {
    try {
      return Boolean(editor.tokenize(word, language)[0]?.[0]?.type.startsWith("keyword"));
    } catch {
      // It ends a block, as Ruby's "end" does, and here is none.
      return true;
    }
  };
  const endsInKeyword = (model: Editor.ITextModel, { lineNumber, column }: IPosition) => {
    const [, word] = /(?:^|\s)(\w+)$/.exec(model.getLineContent(lineNumber).slice(0, column - 1)) ?? [];
    return word !== undefined && isKeyword(word, model.getLanguageId());
  };
  editor.onDidCreateEditor((widget) => {
    let mode = "";
    const follow = () => {
      const [model, position] = [widget.getModel(), widget.getPosition()];
      if (!model || !position) return;
      const language = model.getLanguageId();
      const keeps = PROSE.includes(language) || endsInKeyword(model, position);
      const selectionMode = keeps ? "never" : "always";
      if (selectionMode === mode) return;
      mode = selectionMode;
      widget.updateOptions({ suggest: { selectionMode } });
    };
    widget.onDidChangeModel(follow);
    widget.onDidChangeModelLanguage(follow);
    widget.onDidChangeModelContent(follow);
  });
}

/**
 * An offer that is there already leaves Enter to the text, unless it has places to fill in. Some languages say that of
 * each of theirs, also of a plain word.
 */
function leaveWholeWords({ languages }: CodeEditor): void {
  const { InsertAsSnippet } = languages.CompletionItemInsertTextRule;
  const register = languages.registerCompletionItemProvider;
  const registerWhole: typeof register = (selector, provider) => {
    const provideCompletionItems: typeof provider.provideCompletionItems = async (...args) => {
      const offered = await provider.provideCompletionItems(...args);
      for (const offer of offered?.suggestions ?? [])
        if (!/[$\\}]/.test(offer.insertText) && offer.insertTextRules)
          offer.insertTextRules &= ~InsertAsSnippet;
      return offered;
    };
    return register(
      selector,
      Object.create(provider, { provideCompletionItems: { value: provideCompletionItems } }),
    );
  };
  Object.assign(languages, { registerCompletionItemProvider: registerWhole });
}

/** What is looked at of the list of offers; the widget's types leave it out. */
interface Offers {
  model: { state: number };
  widget: { value: { getFocusedItem(): FocusedOffer | undefined } };
}
interface FocusedOffer {
  item: {
    textLabel: string;
    completion: Pick<languages.CompletionItem, "filterText" | "kind">;
    editStart: IPosition;
  };
}
const CAME_UNASKED = 2;

/**
 * Enter takes what goes on from the letters that were typed. Something else that only resembles them, as "UserActivation"
 * does a new "user", is taken with Tab, or once somebody has moved to it. So are words gathered from the text where the
 * typed one stands as well: the list lacks that, and "i" would become "id".
 */
function leaveNewNames({ editor, languages, KeyCode }: CodeEditor): void {
  const goesOn = (typed: string, { completion, textLabel }: FocusedOffer["item"]) => {
    const offered = completion.filterText ?? textLabel;
    return offered.startsWith(typed.slice(0, 1)) && offered.toLowerCase().startsWith(typed.toLowerCase());
  };
  const moves = [KeyCode.UpArrow, KeyCode.DownArrow, KeyCode.PageUp, KeyCode.PageDown];
  editor.onDidCreateEditor((widget) => {
    let hasMoved = false;
    widget.onKeyDown(({ keyCode }) => {
      const isChosen = hasMoved;
      hasMoved = moves.includes(keyCode);
      if (keyCode !== KeyCode.Enter || isChosen) return;
      const offers = widget.getContribution("editor.contrib.suggestController") as unknown as Offers | null;
      const position = widget.getPosition();
      const model = widget.getModel();
      const focused = offers?.model.state === CAME_UNASKED && offers.widget.value.getFocusedItem();
      if (!model || !position || !focused) return;
      const { completion, editStart } = focused.item;
      const typed = model
        .getLineContent(position.lineNumber)
        .slice(editStart.column - 1, position.column - 1);
      const isGathered = completion.kind === languages.CompletionItemKind.Text;
      const separators = widget.getOption(editor.EditorOption.wordSeparators);
      const stands = () => model.findMatches(typed, false, false, true, separators, false, 2).length > 1;
      if (!goesOn(typed, focused.item) || (isGathered && stands()))
        widget.trigger("keyboard", "hideSuggestWidget", null);
    });
  });
}

/** Spelled out for the bundler, which makes a file of each. */
function languageWorker(label: string): Worker {
  switch (label) {
    case "json":
      return new Worker(new URL("./json.worker.ts", import.meta.url), { type: "module" });
    case "css":
    case "scss":
    case "less":
      return new Worker(new URL("monaco-editor/language/css/css.worker.js", import.meta.url), {
        type: "module",
      });
    case "html":
    case "handlebars":
    case "razor":
      return new Worker(new URL("monaco-editor/language/html/html.worker.js", import.meta.url), {
        type: "module",
      });
    case "typescript":
    case "javascript":
      return new Worker(new URL("monaco-editor/language/typescript/ts.worker.js", import.meta.url), {
        type: "module",
      });
    default:
      return new Worker(new URL("monaco-editor/editor/editor.worker.js", import.meta.url), {
        type: "module",
      });
  }
}

/** What the editor draws in the window's own colours: the ground of the code, its menus and boxes. */
const PALETTE: Record<string, readonly string[]> = {
  "--bg": ["editor.background", "editorGutter.background", "minimap.background", "input.background"],
  "--panel": ["menu.background", "editorWidget.background", "quickInput.background"],
  "--panel-3": ["menu.selectionBackground", "quickInputList.focusBackground"],
  "--border-strong": ["menu.separatorBackground", "editorWidget.border"],
  "--text": ["menu.foreground", "menu.selectionForeground", "quickInputList.focusForeground"],
};

function takePalette({ editor }: CodeEditor): void {
  const base = currentThemeBase() === "light" ? "vs" : "vs-dark";
  const style = getComputedStyle(document.documentElement);
  const colors = Object.fromEntries(
    Object.entries(PALETTE).flatMap(([name, places]) => {
      const color = style.getPropertyValue(name).trim();
      return /^#[\da-f]{6}$/i.test(color) ? places.map((place) => [place, color]) : [];
    }),
  );
  // The base's green is made for a darker ground.
  const rules =
    document.documentElement.dataset.theme === "grey" ? [{ token: "comment", foreground: "7cab68" }] : [];
  editor.defineTheme(base, { base, inherit: true, rules, colors });
}

function defineCustomEditorThemes({ editor }: CodeEditor): void {
  for (const { id, base, rules, colors } of listCustomThemes()) {
    try {
      editor.defineTheme(`tw-${id}`, {
        base: base === "light" ? "vs" : "vs-dark",
        inherit: true,
        rules,
        colors: colorsForEditor(colors),
      });
    } catch (error) {
      console.warn(`The code editor can't use the theme "${id}":`, error);
    }
  }
}
