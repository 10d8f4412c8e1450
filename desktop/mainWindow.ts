/** The one main window: creating it, bringing it to the front and sending it commands. */
import type { MenuCommand } from "../src/lib/bridgeTypes.ts";
import { answerWithin } from "../src/lib/wait.ts";
import { emit, listen } from "./bridge.ts";
import { wireCrashRecovery } from "./crashRecovery.ts";
import type { HostWindow, Platform } from "./platform/types.ts";
import { lockDown } from "./security.ts";
import { createZoom, type Zoom } from "./zoom.ts";

/** What isn't in its file by then is kept for the next start. */
const SAVE_MS = 1000;

export interface MainWindowOptions {
  rendererUrl: string;
  isAllowedUrl: (url: string) => boolean;
  isQuitting: () => boolean;
  /** Commands that waited for a page to take them; asked at the first load of every window. */
  takePendingCommands: () => MenuCommand[];
  /** At each load of its page. */
  onLoaded: () => void;
  onClosed: () => void;
}

export interface MainWindow {
  /** null before it exists and after it closed. */
  getWindow(): HostWindow | null;
  /** Whether its page takes commands by now. */
  isLoaded(): boolean;
  /** Does nothing once the application is on its way out. */
  createWindow(): void;
  /** Creates the window when there is none. */
  focusMainWindow(): void;
  /** Does nothing when there is none. */
  focusWindow(): void;
  sendMenuCommand(command: MenuCommand): void;
  /** Before it goes: files get what was saved or, where that happens by itself, typed last, unless it takes too long. */
  saveTexts(): Promise<void>;
  zoom: Zoom;
}

export function createMainWindow(platform: Platform, options: MainWindowOptions): MainWindow {
  let mainWindow: HostWindow | null = null;
  let loaded = false;
  /** Sent to a window whose page is still loading. */
  let queued: MenuCommand[] = [];
  const getWindow = () => (mainWindow && !mainWindow.isDestroyed ? mainWindow : null);
  const zoom = createZoom(platform, getWindow);

  function loadRenderer(window: HostWindow): void {
    loaded = false;
    window.load(options.rendererUrl).catch((error: unknown) => {
      if (!options.isQuitting()) console.error("[shell] the UI did not load:", error);
    });
  }

  function createWindow(): void {
    if (options.isQuitting()) return;
    const window = platform.createWindow({
      title: "Tarnwick",
      width: 1280,
      height: 820,
      minWidth: 880,
      minHeight: 600,
      backgroundColor: "#0a0a0a",
      insetControls: { x: 14, y: 12 },
      bridge: true,
      embeddedViews: true,
    });
    mainWindow = window;
    const offReady = window.on("ready-to-show", () => {
      offReady();
      window.show();
    });
    window.on("closed", () => {
      // A window that was closed before its page could take them must not hand these to the next one.
      queued = [];
      options.onClosed();
    });
    zoom.wireZoom(window);
    lockDown(platform, window, options.isAllowedUrl);
    window.on("page-gone", () => {
      loaded = false;
    });
    wireCrashRecovery(platform, window, {
      isQuitting: options.isQuitting,
      reload: () => loadRenderer(window),
      quit: () => platform.app.quit(),
    });
    window.on("loaded", () => {
      loaded = true;
      options.onLoaded();
      const waiting = [...options.takePendingCommands(), ...queued];
      queued = [];
      for (const command of waiting) emit(window.page, "menu:command", command);
    });
    loadRenderer(window);
  }

  function focusWindow(): void {
    const window = getWindow();
    if (!window) return;
    if (window.isMinimized()) window.restore();
    window.show();
    window.focus();
  }

  function focusMainWindow(): void {
    if (getWindow()) focusWindow();
    else createWindow();
  }

  function sendMenuCommand(command: MenuCommand): void {
    focusMainWindow();
    if (loaded) emit(getWindow()?.page, "menu:command", command);
    else queued.push(command);
  }

  const isLoaded = () => loaded && getWindow() !== null;

  let saving: PromiseWithResolvers<void> | null = null;
  listen(platform.ipc, "window:textsSaved", () => saving?.resolve());
  async function saveTexts(): Promise<void> {
    if (!isLoaded()) return;
    saving ??= Promise.withResolvers();
    emit(getWindow()?.page, "window:saveTexts");
    await answerWithin(SAVE_MS, saving.promise, undefined);
    saving = null;
  }

  return {
    getWindow,
    isLoaded,
    createWindow,
    focusMainWindow,
    focusWindow,
    sendMenuCommand,
    saveTexts,
    zoom,
  };
}
