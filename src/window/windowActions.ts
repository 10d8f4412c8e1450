/** What only the shell can do to its window and folders. A refusal changes nothing, and says nothing. */
import { getDesktopBridge } from "../services/desktopBridge.ts";

const quietly = (call: Promise<unknown> | undefined) => void call?.catch(() => {});

export const toggleFullScreen = () => quietly(getDesktopBridge()?.window.toggleFullscreen());
export const toggleDeveloperTools = () => quietly(getDesktopBridge()?.window.toggleDevTools());
export const revealLogsFolder = () => quietly(getDesktopBridge()?.openLogsFolder());
export const revealUserDataFolder = () => quietly(getDesktopBridge()?.openUserDataFolder());
export const recordPerformanceTrace = () => quietly(getDesktopBridge()?.captureTrace());

async function reloadBy(call: "reload" | "forceReload"): Promise<void> {
  const bridge = getDesktopBridge();
  try {
    if (bridge) return await bridge.window[call]();
  } catch {
    // A plain reload is better than none.
  }
  location.reload();
}
export const reloadWindow = () => reloadBy("reload");
export const forceReloadWindow = () => reloadBy("forceReload");
