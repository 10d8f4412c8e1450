import { handle } from "../bridge.ts";
import type { HostWindow, Platform } from "../platform/types.ts";

export function registerWindowIpc(platform: Platform, getWindow: () => HostWindow | null): void {
  const { ipc } = platform;
  handle(ipc, "window:toggleFullscreen", () => {
    const window = getWindow();
    window?.setFullscreen(!window.isFullscreen());
  });
  handle(ipc, "window:toggleDevTools", () => getWindow()?.toggleDevTools());
  handle(ipc, "window:reload", () => getWindow()?.reload({ isByUser: true }));
  handle(ipc, "window:forceReload", () => getWindow()?.reload({ ignoreCache: true, isByUser: true }));
  handle(ipc, "window:stopLoading", () => getWindow()?.stopLoading());
  handle(ipc, "window:prepareWebPages", (_event, hostname) => getWindow()?.prepareWebPages(String(hostname)));
  handle(ipc, "window:setTitle", (_event, title) => {
    if (typeof title === "string") getWindow()?.setTitle(title || "Tarnwick");
  });
}
