/**
 * The code-editor widget with its workers, formatter and imported themes, loaded when the first view needs
 * it: it is larger than all the rest of the window.
 */
import { loader } from "@monaco-editor/react";
import { requestCommands } from "../../services/buses.ts";
import { listCustomThemes } from "../../services/themes/customThemes.ts";
import { colorsForEditor } from "../../services/themes/themeColors.ts";
import { currentThemeBase, onThemeChange } from "../theme/theme.ts";
import { colorJson } from "./colorJson.ts";
import { commentTags } from "./commentTags.ts";
import { endOnce } from "./endOnce.ts";
import { enterInText } from "./enterInText.ts";
import { registerDocumentFormatter } from "./formatter.ts";
import { indentTyped } from "./indentTyped.ts";
import { knowTypedLines } from "./knowTypedLines.ts";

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
  // Before those that ask what is in the lines.
  knowTypedLines(editor);
  endOnce(editor);
  enterInText(editor);
  indentTyped(editor);
  commentTags(editor);
  describeLanguages(editor);
  colorJson(editor);
  // The editor's own list of commands would be a second one, with keys that mean something else in this window.
  editor.editor.registerCommand("editor.action.quickCommand", () => requestCommands());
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

/** The widget knows these of all other languages, and comments no line and closes no bracket where it doesn't. */
function describeLanguages({ languages }: CodeEditor): void {
  const comments = { lineComment: "#" };
  languages.setLanguageConfiguration("dockerfile", { comments });
  languages.register({ id: "toml" });
  const pairs = ["[]", "{}", '""', "''"].map(([open = "", close = ""]) => ({ open, close }));
  const brackets: [string, string][] = [
    ["[", "]"],
    ["{", "}"],
  ];
  languages.setLanguageConfiguration("toml", { comments, brackets, autoClosingPairs: pairs });
  // The editor knows JSON's brackets only once its checks are loaded, seconds after the first letters.
  languages.setLanguageConfiguration("json", { brackets, autoClosingPairs: pairs.slice(0, 3) });
}

/** Spelled out for the bundler, which makes a file of each. */
function languageWorker(label: string): Worker {
  switch (label) {
    case "json":
      return new Worker(new URL("./json.worker.ts", import.meta.url), { type: "module" });
    case "css":
    case "scss":
    case "less":
      return new Worker(new URL("./css.worker.ts", import.meta.url), { type: "module" });
    case "html":
    case "handlebars":
    case "razor":
      return new Worker(new URL("monaco-editor/language/html/html.worker.js", import.meta.url), {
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
  // The base's pale blue is made for a dark row; this is the one that it takes in all others.
  if (base === "vs") colors["list.focusHighlightForeground"] = "#0066bf";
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
