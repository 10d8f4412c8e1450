import { useEffect } from "react";
import { useLatest } from "../../app/popup/dismiss.ts";
import { openActivity, showPreview, togglePane } from "./editorPanes.ts";

export interface EditorKeyTargets {
  openFiles(): void;
  openCommands(): void;
}

/** Nothing happens behind a dialog, where nobody would see it. */
const isCovered = () => document.querySelector('[aria-modal="true"]') !== null;

/** In a shell, Control and a letter belong to the programs in it; the ways out of it are kept. */
const isForShell = ({ target, metaKey, shiftKey, key }: KeyboardEvent) =>
  target instanceof Element &&
  target.closest(".xterm") !== null &&
  !metaKey &&
  !shiftKey &&
  !/^[jp]$/i.test(key);

/** Keys of the editor layout. They are heard before the code editor, which has other uses for some of them. */
export function useEditorKeys(shown: boolean, targets: EditorKeyTargets): void {
  const latest = useLatest(targets);
  useEffect(() => {
    if (!shown) return;
    const onKey = (event: KeyboardEvent) => {
      if (!(event.metaKey || event.ctrlKey) || event.altKey || isCovered() || isForShell(event)) return;
      const keys = `${event.shiftKey ? "shift+" : ""}${event.key.toLowerCase()}`;
      const actions: Record<string, () => void> = {
        p: latest.current.openFiles,
        "shift+p": latest.current.openCommands,
        j: () => togglePane("terminal"),
        "shift+f": () => openActivity("search"),
        i: () => openActivity("agent"),
        "shift+b": () => showPreview(),
      };
      const action = actions[keys];
      if (!action) return;
      event.preventDefault();
      event.stopPropagation();
      action();
    };
    window.addEventListener("keydown", onKey, true);
    return () => window.removeEventListener("keydown", onKey, true);
  }, [shown, latest]);
}
