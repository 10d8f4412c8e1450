/** How diffs are shown, everywhere in the window. */
import type { editor } from "monaco-editor";
import { useStored } from "../../app/useStored.ts";
import { createLocalStore } from "../../services/localStore.ts";

export interface DiffPrefs {
  layout: "split" | "inline";
  /** The whole file, or only what has changed. */
  scope: "full" | "changes";
}

const prefs = createLocalStore<DiffPrefs>({
  key: "tarnwick.diff.prefs",
  read: (stored) => {
    const { layout, scope } = (stored ?? {}) as Partial<DiffPrefs>;
    return {
      layout: layout === "inline" ? "inline" : "split",
      scope: scope === "changes" ? "changes" : "full",
    };
  },
});

export const setDiffPrefs = (changes: Partial<DiffPrefs>): void =>
  prefs.set((current) => ({ ...current, ...changes }));
export const useDiffPrefs = (): DiffPrefs => useStored(prefs.subscribe, prefs.get);

export const diffEditorOptions = ({ layout, scope }: DiffPrefs): editor.IDiffEditorConstructionOptions => ({
  readOnly: true,
  renderSideBySide: layout === "split",
  // The user has chosen; the widget would change over by itself in a narrow view.
  useInlineViewWhenSpaceIsLimited: false,
  hideUnchangedRegions: {
    enabled: scope === "changes",
    revealLineCount: 3,
    minimumLineCount: 3,
    contextLineCount: 3,
  },
  fontSize: 13,
  minimap: { enabled: false },
  scrollBeyondLastLine: false,
  automaticLayout: true,
});
