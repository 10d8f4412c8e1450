import type { editor } from "monaco-editor";
import { useCallback, useSyncExternalStore } from "react";
import { createListeners } from "../../lib/listeners.ts";

/** Those that their language server has looked at. Until then nobody knows whether anything is wrong in them. */
const checked = new WeakSet<editor.ITextModel>();
const firstAnswers = createListeners();

export function noteChecked(model: editor.ITextModel): void {
  if (checked.has(model)) return;
  checked.add(model);
  firstAnswers.notify();
}

/** About the text that the widget shows. */
export function useIsChecked(widget: editor.IStandaloneCodeEditor | null): boolean {
  const subscribe = useCallback(
    (changed: () => void) => {
      const stop = firstAnswers.add(changed);
      const subscription = widget?.onDidChangeModel(changed);
      return () => {
        stop();
        subscription?.dispose();
      };
    },
    [widget],
  );
  return useSyncExternalStore(subscribe, () => {
    const model = widget?.getModel();
    return Boolean(model && checked.has(model));
  });
}
