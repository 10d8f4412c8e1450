import { getDesktopBridge } from "./desktopBridge.ts";

/** Asks the user for a folder, to open it or to clone into it. Null: none chosen. */
export async function chooseFolder(purpose?: "clone"): Promise<string | null> {
  const bridge = getDesktopBridge();
  if (bridge) {
    try {
      return await bridge.dialog.pickFolder(purpose);
    } catch {
      // Without a working picker the user can still type the path.
    }
  }
  return (
    window.prompt(`Absolute path of the folder to ${purpose === "clone" ? "clone into" : "open"}:`)?.trim() ||
    null
  );
}

/** The shell's pages have no blocking text prompt of their own; the shell shows one for them. */
export function installPromptBridge(): void {
  const promptSync = getDesktopBridge()?.dialog.promptSync;
  if (promptSync) window.prompt = (message, value) => promptSync(message, value);
}
