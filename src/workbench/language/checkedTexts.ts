import type { editor } from "monaco-editor";
import { useCallback, useSyncExternalStore } from "react";
import { createListeners } from "../../lib/listeners.ts";

/** "done": what was found is what is wrong now. "running": that may be something else by now. "stuck": the server hangs. */
export type Check = "done" | "running" | "stuck";

/** Of the texts that their language server looks at. Of others nobody knows whether anything is wrong in them. */
const checks = new WeakMap<editor.ITextModel, Check>();
const changes = createListeners();

export const checkOf = (model: editor.ITextModel): Check | undefined => checks.get(model);

export function noteCheck(model: editor.ITextModel, check: Check | undefined): void {
  if (checks.get(model) === check) return;
  if (check) checks.set(model, check);
  else checks.delete(model);
  changes.notify();
}

/** Of the text that the widget shows. */
export function useCheck(widget: editor.IStandaloneCodeEditor | null): Check | undefined {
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
    return model ? checks.get(model) : undefined;
  });
}
