/** The real code editor in a test's simulated page: texts with their undo histories, and nothing that is drawn. */
import type { CodeEditor } from "../loadCodeEditor.ts";

export async function loadTestCodeEditor(): Promise<CodeEditor> {
  window.matchMedia ??= (() => ({ matches: false, addEventListener() {} })) as never;
  document.queryCommandSupported ??= () => false;
  globalThis.CSS ??= { escape: (name: string) => name } as typeof CSS;
  // Languages are checked in workers, which a simulated page lacks: these never answer.
  globalThis.Worker ??= class extends EventTarget {
    postMessage() {}
    terminate() {}
  } as never;
  const { loadCodeEditor } = await import("../loadCodeEditor.ts");
  return loadCodeEditor();
}
