import type { editor } from "monaco-editor";

/** Until the widget goes. By itself the library would keep them, and with them the widget and its text, for good. */
export function addActions(
  widget: editor.IStandaloneCodeEditor,
  actions: readonly editor.IActionDescriptor[],
): void {
  const added = actions.map((action) => widget.addAction(action));
  widget.onDidDispose(() => {
    for (const action of added) action.dispose();
  });
}
