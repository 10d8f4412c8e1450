import { getDesktopBridge } from "./desktopBridge.ts";
import { getHost } from "./orchestrator/baseUrl.ts";

let chooseOnHost: (() => Promise<string | null>) | null = null;
/** Given by the window: the shell's dialog shows this computer's disk only. */
export const installHostChooser = (choose: () => Promise<string | null>): void => {
  chooseOnHost = choose;
};

/** Asks the user for a folder where the window works, to open it or to clone into it. Null: none chosen. */
export async function chooseFolder(purpose?: "clone"): Promise<string | null> {
  if (chooseOnHost && getHost()) return chooseOnHost();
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

/** Several at once, where the dialog can do that. */
export async function chooseFolders(): Promise<readonly string[]> {
  if (getHost()) return [await chooseFolder()].filter((folder) => folder !== null);
  return (await getDesktopBridge()?.dialog.pickFolders()) ?? [];
}

/** The shell's pages have no blocking text prompt of their own; the shell shows one for them. */
export function installPromptBridge(): void {
  const promptSync = getDesktopBridge()?.dialog.promptSync;
  if (promptSync) window.prompt = (message, value) => promptSync(message, value);
}
