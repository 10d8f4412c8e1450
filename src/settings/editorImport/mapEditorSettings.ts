/** Translates the settings of other editors into those of the code editor here. */
import { recordOf } from "../../lib/isRecord.ts";
import type { EditorSettings } from "../../services/settings/editorSettings.ts";

export interface MappedSettings {
  editor: Partial<EditorSettings>;
  /** The colour theme that the other editor wears; "" when it names none. */
  themeName: string;
  /** Keys of the other editor that were taken over. */
  taken: string[];
  /** Keys that were set and have no equivalent, in order. */
  skipped: string[];
}

/** Answers undefined for a value that can't be taken. */
type Read<T> = (value: unknown) => T | undefined;

const onOff: Read<boolean> = (value) => {
  if (typeof value === "boolean") return value;
  return value === "on" ? true : value === "off" ? false : undefined;
};
const finite: Read<number> = (value) =>
  typeof value === "number" && Number.isFinite(value) ? value : undefined;
const nonEmpty: Read<string> = (value) => (typeof value === "string" && value ? value : undefined);
const oneOf =
  <T extends string>(...allowed: T[]): Read<T> =>
  (value) =>
    allowed.find((text) => text === value);
const autoSave: Read<EditorSettings["autoSave"]> = (value) => {
  if (typeof value !== "string") return undefined;
  return value === "off" ? "off" : "afterDelay";
};

type Rule = {
  [K in keyof EditorSettings]: [key: string, name: K, read: Read<EditorSettings[K]>];
}[keyof EditorSettings];

const RULES: Rule[] = [
  ["editor.fontSize", "fontSize", finite],
  ["editor.fontFamily", "fontFamily", nonEmpty],
  ["editor.fontLigatures", "fontLigatures", onOff],
  ["editor.lineHeight", "lineHeight", finite],
  ["editor.tabSize", "tabSize", finite],
  ["editor.wordWrap", "wordWrap", oneOf("off", "on", "bounded")],
  ["editor.lineNumbers", "lineNumbers", oneOf("on", "off", "relative")],
  ["editor.minimap.enabled", "minimap", onOff],
  ["editor.stickyScroll.enabled", "stickyScroll", onOff],
  ["editor.bracketPairColorization.enabled", "bracketPairColorization", onOff],
  ["editor.guides.indentation", "guides", onOff],
  ["editor.renderWhitespace", "renderWhitespace", oneOf("none", "selection", "all")],
  ["editor.cursorSmoothCaretAnimation", "cursorSmoothCaretAnimation", onOff],
  ["editor.smoothScrolling", "smoothScrolling", onOff],
  ["editor.folding", "folding", onOff],
  ["editor.linkedEditing", "linkedEditing", onOff],
  ["editor.formatOnSave", "formatOnSave", onOff],
  ["editor.inlineSuggest.enabled", "inlineSuggest", onOff],
  ["breadcrumbs.enabled", "breadcrumbs", onOff],
  ["files.autoSave", "autoSave", autoSave],
  ["files.autoSaveDelay", "autoSaveDelay", finite],
];

const THEME_KEY = "workbench.colorTheme";
/** About the other editor itself, or for one language only: nobody expects these to come along. */
const NOT_MISSED = /^(workbench|window|telemetry|update|security)\.|^\[.*\]$/s;

export function mapEditorSettings(value: unknown): MappedSettings {
  const settings = recordOf(value);
  const editor: Record<string, unknown> = {};
  const taken: string[] = [];
  for (const [key, name, read] of RULES) {
    const accepted = read(settings[key]);
    if (accepted === undefined) continue;
    editor[name] = accepted;
    taken.push(key);
  }
  const theme = settings[THEME_KEY];
  return {
    editor: editor as Partial<EditorSettings>,
    themeName: typeof theme === "string" ? theme : "",
    taken,
    skipped: Object.keys(settings)
      .filter((key) => !taken.includes(key) && !NOT_MISSED.test(key))
      .sort(),
  };
}
