/** Where a window stands: its place, size and zoom, and whether it is seen. */
import type { Protocol } from "puppeteer-core";
import type { DesktopWindow } from "../system/x11Desktop.ts";
import type { HostWindow, Rect, WindowOptions } from "../types.ts";
import type { Browser } from "./browser.ts";
import type { BrowserWindow, Companion } from "./companion.ts";

/** Each whole zoom level is this factor. */
const ZOOM_BASE = 1.2;
/** After the last movement of a window's edge. */
const RESIZED_MS = 150;

export interface FramedWindow {
  browser: Browser;
  companion: Promise<Companion>;
  windowId: number;
  onDesktop: Promise<DesktopWindow | null>;
}

type FrameCalls =
  | "show"
  | "showInactive"
  | "hide"
  | "focus"
  | "minimize"
  | "restore"
  | "isVisible"
  | "isFocused"
  | "isMinimized"
  | "getBounds"
  | "setBounds"
  | "isFullscreen"
  | "setFullscreen"
  | "getZoomLevel"
  | "setZoomLevel";

export interface WindowFrame<Window extends FramedWindow> {
  /** The frame's part of what the shell can do with a window. */
  calls: Pick<HostWindow, FrameCalls>;
  /** Steps on the window run one after the other, and not at all once it is gone. */
  arrange(step: (window: Window) => Promise<unknown>): void;
  /** Notes where the browser has opened the window. */
  placed(bounds: Protocol.Browser.Bounds): void;
  /** Answers whether that is news. */
  focusChanged(focused: boolean): boolean;
  boundsChanged(window: Omit<BrowserWindow, "id">): void;
  zoomChanged(tabId: number, factor: number): void;
  /** The window is gone. */
  dispose(): void;
}

const setBrowserBounds = ({ browser, windowId }: FramedWindow, bounds: Protocol.Browser.Bounds) =>
  browser.session.send("Browser.setWindowBounds", { windowId, bounds });

async function reveal(window: FramedWindow): Promise<void> {
  const { browser, windowId } = window;
  const now = await browser.session.send("Browser.getWindowBounds", { windowId });
  if (now.bounds.windowState === "minimized") await setBrowserBounds(window, { windowState: "normal" });
}

export function createWindowFrame<Window extends FramedWindow>(
  options: WindowOptions,
  connection: Promise<Window>,
  workArea: () => Rect,
): WindowFrame<Window> {
  const state = { visible: false, focused: false, minimized: false, fullscreen: false, zoom: 0 };
  let bounds: Rect = { x: options.x ?? 0, y: options.y ?? 0, width: options.width, height: options.height };
  let isGone = false;
  let tabId: number | null = null;
  /** Runs while somebody draws the window's edge. */
  let resizing: NodeJS.Timeout | undefined;

  let steps: Promise<unknown> = connection;
  const arrange: WindowFrame<Window>["arrange"] = (step) => {
    steps = steps
      .then(async () => (isGone ? undefined : step(await connection)))
      .catch((error: unknown) => {
        if (!isGone) console.error(`[window] ${(error as Error).message}`);
      });
  };
  const minimize = () => arrange((window) => setBrowserBounds(window, { windowState: "minimized" }));
  // Unlike the debugger's command this one also places windows that are out of sight.
  const update = (changes: object) =>
    arrange(async ({ companion, windowId }) => (await companion).call("windows.update", windowId, changes));

  /** The browser knows no smallest size, and none that stays. It isn't kept where the screen has no room for it. */
  function keepSize(): void {
    const { minWidth = 0, minHeight = 0, resizable } = options;
    const screen = workArea();
    const least = (size: number, room: number) => (size < room ? size : 0);
    const width = resizable === false ? options.width : Math.max(bounds.width, least(minWidth, screen.width));
    const height =
      resizable === false ? options.height : Math.max(bounds.height, least(minHeight, screen.height));
    if (width !== bounds.width || height !== bounds.height) calls.setBounds({ ...bounds, width, height });
  }

  function followUser(): void {
    if (options.visibleOnAllDesktops)
      arrange(async ({ onDesktop }) => (await onDesktop)?.moveToCurrentWorkspace());
  }

  const calls: WindowFrame<Window>["calls"] = {
    show() {
      state.visible = true;
      state.minimized = false;
      followUser();
      arrange(reveal);
      calls.focus();
    },
    showInactive() {
      state.visible = true;
      followUser();
      arrange(reveal);
    },
    hide() {
      state.visible = false;
      minimize();
    },
    focus() {
      update({ focused: true });
      // By itself the browser doesn't lead the user to another workspace.
      arrange(async ({ onDesktop }) => (await onDesktop)?.activate());
    },
    minimize() {
      state.minimized = true;
      minimize();
    },
    restore() {
      state.minimized = false;
      arrange(reveal);
    },
    isVisible: () => state.visible,
    isFocused: () => state.focused,
    isMinimized: () => state.minimized,
    getBounds: () => ({ ...bounds }),
    setBounds(next) {
      bounds = { ...bounds, ...next };
      const { x: left, y: top, width, height } = next;
      update({ left, top, width, height });
    },
    isFullscreen: () => state.fullscreen,
    setFullscreen(on) {
      state.fullscreen = on;
      arrange(async (window) => {
        const onDesktop = await window.onDesktop;
        // The browser would tell how to leave its own full screen.
        if (onDesktop) await onDesktop.setFullscreen(on);
        else await setBrowserBounds(window, { windowState: on ? "fullscreen" : "normal" });
      });
    },
    getZoomLevel: () => state.zoom,
    setZoomLevel(level) {
      state.zoom = level;
      arrange(async ({ companion, windowId }) => {
        const { call } = await companion;
        tabId ??= (await call<{ id: number }[]>("tabs.query", { windowId }))[0]?.id ?? null;
        await call("tabs.setZoom", tabId, ZOOM_BASE ** level);
      });
    },
  };

  return {
    calls,
    arrange,
    placed({ left = bounds.x, top = bounds.y, width = bounds.width, height = bounds.height }) {
      bounds = { x: left, y: top, width, height };
    },
    focusChanged(focused) {
      if (isGone || focused === state.focused) return false;
      state.focused = focused;
      return true;
    },
    boundsChanged({ left, top, width, height, state: windowState }) {
      bounds = { x: left, y: top, width, height };
      state.minimized = windowState === "minimized";
      // The browser doesn't count it as such when the window manager made the window so large.
      arrange(async ({ onDesktop }) => {
        const found = await onDesktop;
        state.fullscreen = found ? await found.isFullscreen() : windowState === "fullscreen";
      });
      clearTimeout(resizing);
      if (windowState === "normal") resizing = setTimeout(keepSize, RESIZED_MS);
    },
    zoomChanged(zoomedTab, factor) {
      // The mouse wheel zooms as well.
      if (zoomedTab === tabId) state.zoom = Math.log(factor) / Math.log(ZOOM_BASE);
    },
    dispose() {
      isGone = true;
      clearTimeout(resizing);
      Object.assign(state, { visible: false, focused: false });
    },
  };
}
