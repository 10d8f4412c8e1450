/*
 * Loads the code editor on demand and shows two texts in it as a diff. A change of path or text
 * disposes of the editor with its two models and builds new ones, while a change of preferences
 * only updates the options of the editor at hand. Because loading is asynchronous, the cleanup
 * raises a flag that the loader checks before it creates anything.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { loadCodeEditor } from "../../app/codeEditor/loadCodeEditor.ts";
import { useLatest } from "../../app/popup/dismiss.ts";
import { editorThemeName, onThemeChange } from "../../app/theme/theme.ts";
import { languageForPath } from "../../lib/languageIds.ts";
import { type DiffPrefs, diffEditorOptions, useDiffPrefs } from "./diffPrefs.ts";
import "./diffEditor.css";

interface Props {
  /** Tells the language. */
  path: string;
  before: string;
  after: string;
  /** In place of the layout that the user prefers. */
  layout?: DiffPrefs["layout"];
}
interface Shown {
  setPrefs(prefs: DiffPrefs): void;
  dispose(): void;
}

/** Two versions of a file in the code editor, shown as the user prefers. */
export function DiffEditor({ path, before, after, layout }: Props) {
  const frame = useRef<HTMLDivElement>(null);
  const shown = useRef<Shown>(undefined);
  const preferred = useDiffPrefs();
  // A layout passed in outweighs the stored one, but the scope remains the user's. The memo keeps
  // the object the same between renders, so the effect on prefs runs only after a real change.
  const prefs = useMemo(() => (layout ? { ...preferred, layout } : preferred), [preferred, layout]);
  const latestPrefs = useLatest(prefs);
  const [failed, setFailed] = useState(false);

  useEffect(() => {
    let isGone = false;
    showDiff(frame, { path, before, after }, latestPrefs.current, () => isGone).then(
      (diff) => {
        shown.current = diff;
        // The preferences may have changed during loading, when the effect below had no editor to
        // update yet.
        diff?.setPrefs(latestPrefs.current);
      },
      () => setFailed(true),
    );
    return () => {
      isGone = true;
      shown.current?.dispose();
      shown.current = undefined;
    };
  }, [path, before, after, latestPrefs]);
  useEffect(() => shown.current?.setPrefs(prefs), [prefs]);
  if (failed) return <p role="alert">The code editor could not be loaded, so there is no diff to see.</p>;
  return <div ref={frame} style={{ height: "100%" }} />;
}

async function showDiff(
  frame: { current: HTMLElement | null },
  { path, before, after }: Props,
  prefs: DiffPrefs,
  isGone: () => boolean,
): Promise<Shown | undefined> {
  const { editor } = await loadCodeEditor();
  // Nothing has been created up to here, so an unmounted component leaves nothing behind to
  // dispose of.
  if (isGone() || !frame.current) return undefined;
  const language = languageForPath(path);
  const original = editor.createModel(before, language);
  const modified = editor.createModel(after, language);
  const diff = editor.createDiffEditor(frame.current, {
    ...diffEditorOptions(prefs),
    theme: editorThemeName(),
  });
  diff.setModel({ original, modified });
  diff.revealFirstDiff();
  const stopTheme = onThemeChange(() => editor.setTheme(editorThemeName()));
  return {
    setPrefs: (next) => diff.updateOptions(diffEditorOptions(next)),
    dispose: () => {
      stopTheme();
      // The diff editor doesn't own models given to it through setModel, so they have to be
      // disposed of separately, after the editor that uses them.
      diff.dispose();
      original.dispose();
      modified.dispose();
    },
  };
}
