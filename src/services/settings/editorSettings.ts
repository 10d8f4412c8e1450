/** Options of the code editor. */
import { createLocalStore } from "../localStore.ts";

export const DEFAULT_EDITOR_SETTINGS = {
  /** 8 to 28. */
  fontSize: 13,
  fontFamily: 'ui-monospace, SFMono-Regular, "SF Mono", Menlo, Consolas, "Liberation Mono", monospace',
  fontLigatures: true,
  /** 0: automatic. */
  lineHeight: 0,
  tabSize: 2,
  wordWrap: "off" as "off" | "on" | "bounded",
  lineNumbers: "on" as "on" | "off" | "relative",
  minimap: true,
  stickyScroll: true,
  bracketPairColorization: true,
  guides: true,
  renderWhitespace: "selection" as "none" | "selection" | "all",
  cursorSmoothCaretAnimation: true,
  smoothScrolling: true,
  folding: true,
  linkedEditing: true,
  formatOnSave: true,
  autoSave: "afterDelay" as "off" | "afterDelay",
  /** Milliseconds. */
  autoSaveDelay: 900,
  inlineSuggest: true,
  breadcrumbs: true,
  /** Hovers and completions for GitHub users and issues. */
  githubReferences: true,
  /** Language ids in which "#" offers no issues. */
  ignoreIssueCompletionTrigger: [] as string[],
  /** Language ids in which "@" offers no users. */
  ignoreUserCompletionTrigger: [] as string[],
};
export type EditorSettings = typeof DEFAULT_EDITOR_SETTINGS;

const store = createLocalStore<EditorSettings>({
  key: "tarnwick.editor",
  windowEvent: "tarnwick.editor.changed",
  read: (stored) => ({ ...DEFAULT_EDITOR_SETTINGS, ...(stored as Partial<EditorSettings> | null) }),
});

export const loadEditorSettings = (): Readonly<EditorSettings> => store.get();
/** Replaces the whole object: merge an edit into `loadEditorSettings()` first. */
export const updateEditorSettings = (patch: Partial<EditorSettings>): void =>
  store.set((settings) => ({ ...settings, ...patch }));
export const onEditorSettingsChange = (listener: (settings: EditorSettings) => void): (() => void) =>
  store.subscribe(listener);
