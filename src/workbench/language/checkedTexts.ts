import type { editor } from "monaco-editor";
import { useCallback, useSyncExternalStore } from "react";
import { createListeners } from "../../lib/listeners.ts";

/** Those that their language server looks at. Otherwise nobody knows whether anything is wrong in them. */
const checked = new WeakSet<editor.ITextModel>();
const changes = createListeners();

export function noteChecked(model: editor.ITextModel, isChecked = true): void {
  if (checked.has(model) === isChecked) return;
  if (isChecked) checked.add(model);
  else checked.delete(model);
  changes.notify();
}

/** About the text that the widget shows. */
export function useIsChecked(widget: editor.IStandaloneCodeEditor | null): boolean {
  const subscribe = useCallback(
    (changed: () => void) => {
      const stop = changes.add(changed);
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
