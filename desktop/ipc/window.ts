import type { PaneAddress } from "../../src/lib/bridgeTypes.ts";
import { handle, listen } from "../bridge.ts";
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
  handle(ipc, "window:unsavedPages", (_event, pane) =>
    getWindow()?.unsavedPages(typeof pane === "string" ? pane : undefined),
  );
  handle(ipc, "window:mayLeavePage", (_event, pane) => getWindow()?.mayLeavePage(String(pane)));
  handle(ipc, "window:prepareWebPages", (_event, hostname) => getWindow()?.prepareWebPages(String(hostname)));

  /** Addresses of a window's browser panes while it reloads. They may hold secrets, so they are kept nowhere else. */
  const addresses = new WeakMap<HostWindow, PaneAddress[]>();
  listen(ipc, "window:keepAddresses", ({ window }, sent) => {
    if (!window) return;
    // The page may have stayed after all. What ends it later must not come back by itself.
    if (!addresses.has(window)) window.on("page-gone", () => addresses.set(window, []));
    addresses.set(window, sent as PaneAddress[]);
  });
  handle(ipc, "window:takeAddresses", ({ window }) => {
    const taken = window && addresses.get(window);
    if (taken) addresses.set(window, []);
    return taken ?? [];
  });

  handle(ipc, "window:setTitle", (_event, title) => {
    if (typeof title === "string") getWindow()?.setTitle(title || "Tarnwick");
  });
}
