/** The desktop host: Node.js with windows of an installed Chromium. */
import os from "node:os";
import path from "node:path";
import { findBrowser, isSnap } from "../../system/findBrowser.ts";
import { createSafeStorage } from "../../system/safeStorage.ts";
import { parseAccelerator } from "./accelerator.ts";
import { type ApplicationMenu, createApplicationMenu, type MenuAction } from "./applicationMenu.ts";
import { rootArguments } from "./chromium/browser.ts";
import { createIpcHub } from "./chromium/ipc.ts";
import { createNetwork } from "./chromium/network.ts";
import { recordTrace } from "./chromium/trace.ts";
import { createWindows } from "./chromium/windows.ts";
import { createDialogs } from "./dialogs.ts";
import { APP_ROOT, createHostApp } from "./hostApp.ts";
import { createNotifications } from "./notifications.ts";
import { createScreen } from "./screen.ts";
import { createBusNotifications } from "./system/busNotifications.ts";
import { sayFatal } from "./system/fatal.ts";
import { registerLinkHandler } from "./system/linkHandler.ts";
import { openExternal, openPath, revealFile } from "./system/openers.ts";
import { createStatusItem } from "./system/statusItem.ts";
import { connectToX11, type X11Desktop } from "./system/x11Desktop.ts";
import type { Platform } from "./types.ts";

/**
 * The parts built here refer to each other in a circle: the host application closes the windows,
 * and the windows report to it and to the notifications. This works because they do so inside
 * functions that run later, when every constant has its value. Calling one of these during
 * construction would hit a constant that isn't set yet.
 */
export function createPlatform(): Platform {
  const headless = process.env.TARNWICK_HEADLESS === "1";
  const ipc = createIpcHub();
  const network = createNetwork();
  const screen = createScreen();
  // Empty until `ready` has found the browser, so the windows get it through a function.
  let executable = "";
  let browserVersion = "";
  let menu: ApplicationMenu | null = null;

  let desktop: Promise<X11Desktop | null> | null = null;
  const findDesktop = () => {
    // The promise is kept, not its result, so callers that come at the same time share one
    // connection. Without a display to use, headless mode settles for null.
    desktop ??= headless ? Promise.resolve(null) : connectToX11();
    return desktop;
  };

  const control = createHostApp({
    browserVersion: () => browserVersion,
    ready,
    closeWindows: () => windows.close(),
    registerLinkHandler(scheme, name) {
      if (headless) return;
      // Made absolute, because a link is opened from a working directory that has nothing to do
      // with this launch.
      const entry = process.argv[1] ? [path.resolve(process.argv[1])] : [];
      // What is installed goes away with its version; the launcher beside it stays.
      const command = app.isPackaged
        ? [path.join(APP_ROOT, "../tarnwick")]
        : [process.execPath, ...process.execArgv, ...entry];
      registerLinkHandler({ scheme, name, icon: path.join(APP_ROOT, "public", "logo.png"), command }).catch(
        (error: Error) => console.error(`[shell] ${scheme}: links stay unregistered: ${error.message}`),
      );
    },
  });
  const { app } = control;

  const windows = createWindows({
    ipc,
    network,
    executable: () => executable,
    profile() {
      const folder = app.folder("userData");
      // A browser from a snap is confined and can't use hidden folders in the home directory, such
      // as ~/.config. For a data folder ~/.config/App the profile is then
      // ~/snap/chromium/common/App, otherwise ~/.config/App/browser.
      if (isSnap(executable))
        return path.join(os.homedir(), "snap", "chromium", "common", path.basename(folder));
      return path.join(folder, "browser");
    },
    storageFile: () => path.join(app.folder("userData"), "local-storage.json"),
    headless,
    debugPort: app.isPackaged ? undefined : process.env.TARNWICK_DEBUG_PORT,
    // No menu exists until `setApplicationMenu` is called; a choice or a key before that has no
    // effect.
    menuChosen: (id) => menu?.choose(id),
    keyPressed: (key) => void menu?.press(key),
    windowFocused: () => void control.emit("window-focus"),
    // While the application quits, windows are expected to go, so neither this nor the next event
    // is passed on.
    lost: (reason) => void (control.isQuitting() || control.emit("windows-lost", reason)),
    allClosed: (isAgreed) => void (control.isQuitting() || control.emit("all-windows-closed", isAgreed)),
    downloaded: (file) =>
      notifications.show({
        title: `${path.basename(file)} is downloaded`,
        body: `It lies in ${path.dirname(file)}.`,
        silent: true,
        onClick: () => void revealFile(file),
      }),
    downloadEnded: (name) =>
      notifications.show({
        title: `${name} isn't downloaded`,
        body: "The download ended before all of it had come.",
        silent: true,
        onClick() {},
      }),
    notificationEnded: (id, clicked) => notifications.ended(id, clicked),
    workArea: () => screen.primary().workArea,
    displaysChanged: screen.update,
    started(version) {
      browserVersion = version;
    },
    // Null stands both for a desktop that can't be reached and for a window that isn't found.
    findOnDesktop: async (title, pid) => (await findDesktop())?.findWindow(title, pid) ?? null,
    failed: giveUp,
  });
  // Null if no browser has been started, otherwise a promise. It is asked for at each use, since
  // the browser comes later than this line.
  const companion = () => windows.browser()?.then((running) => running.companion) ?? null;
  const onDesktop =
    headless || process.platform !== "linux"
      ? null
      : createBusNotifications({ name: "Tarnwick", icon: path.join(APP_ROOT, "public", "logo.png") });
  const notifications = createNotifications(companion, onDesktop);
  const dialogs = createDialogs({ headless, windows: windows.all, createWindow: windows.create });

  // Serves a failed start as well as a failure of the windows later. It leaves through `quit`, so
  // the listeners of `before-quit` still run; an error that comes during quitting is not reported.
  function giveUp(error: Error): void {
    if (control.isQuitting()) return;
    sayFatal(error.message);
    control.quit(1);
  }
  async function ready(): Promise<void> {
    try {
      executable = findBrowser();
      // One of the two variables is enough, and headless mode needs neither.
      const hasDisplay = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
      if (process.platform === "linux" && !headless && !hasDisplay) {
        throw new Error(
          "There is no desktop to open a window on: neither DISPLAY nor WAYLAND_DISPLAY is set.",
        );
      }
    } catch (error) {
      // `quit` only begins the end and returns at once, so execution goes on to the next line.
      giveUp(error as Error);
      // Nothing of the application begins while it ends.
      await new Promise(() => {});
    }
  }

  function showAbout(): void {
    const { name, version, commit, credits, copyright } = control.about();
    // Version 1.2 with commit abc reads "Version 1.2 (abc)"; without a commit the brackets are
    // left out.
    const detail = [`Version ${version}${commit ? ` (${commit})` : ""}`, credits, copyright].join("\n");
    const owner = windows.current()?.host ?? null;
    void dialogs.message(owner, { title: `About ${name}`, message: name, detail, buttons: ["OK"] });
  }
  async function askToQuit(): Promise<boolean> {
    // The windows are asked one after the other, so the user faces one question at a time. The
    // first refusal ends the round: the windows after it aren't asked, and nothing quits.
    for (const window of windows.all()) if (!(await window.mayGo())) return false;
    app.quit();
    return true;
  }
  function runMenuAction(action: MenuAction): void {
    // There may be no current window. Quitting and the about dialog work without one; the other
    // actions then do nothing.
    const window = windows.current();
    const host = window?.host;
    if (action === "quit") void askToQuit();
    else if (action === "about") showAbout();
    else if (action === "close") void window?.close();
    else if (action === "minimize") host?.minimize();
    else if (action === "reload" || action === "forceReload")
      void host?.reload({ ignoreCache: action === "forceReload", isByUser: true });
    else if (action === "toggleDevTools") host?.toggleDevTools();
    else if (action === "toggleFullscreen") host?.setFullscreen(!host.isFullscreen());
    else window?.edit(action);
  }

  return {
    app,
    ipc,
    askToQuit,
    createWindow(options) {
      const window = windows.create(options);
      // A window that comes after the menu gets it here, one that was there before gets it from
      // `setApplicationMenu`. So the order of the two calls doesn't matter.
      if (window.hasMenuBar && menu) window.surface.setMenu(menu.items);
      return window.host;
    },
    serveScheme: network.serve,
    rewriteResponseHeaders: network.setRewriter,
    sendSchemeTo: network.sendSchemeTo,
    setApplicationMenu(items) {
      const next = createApplicationMenu(items, runMenuAction);
      // Assigned before the items are sent, because an id that comes back from a window is looked
      // up in this menu.
      menu = next;
      for (const window of windows.all()) if (window.hasMenuBar) window.surface.setMenu(next.items);
    },
    createTray: ({ icon, tooltip }) =>
      headless ? null : createStatusItem({ icon, tooltip, run: runMenuAction }),
    dialogs,
    safeStorage: createSafeStorage("Tarnwick"),
    notifications,
    screen,
    // Resolves with false where there is no X11 desktop to grab the keys on.
    async registerShortcut(accelerator, pressed) {
      const x11 = await findDesktop();
      const grabbed = x11?.grabKeys(parseAccelerator(accelerator), (pointer) => {
        // The pointer is stored first, so that whatever `pressed` does can already ask the screen
        // for the place where the shortcut was used.
        screen.setPointer(pointer);
        pressed();
      });
      return grabbed ?? false;
    },
    unregisterShortcut(accelerator) {
      // The text is parsed just as for the grab, so both calls arrive at the same keys.
      void findDesktop().then((x11) => x11?.releaseKeys(parseAccelerator(accelerator)));
    },
    openExternal(url) {
      // The browser is offered as a spare for web addresses alone. Other schemes, such as mailto,
      // get null, and so does everything in headless mode.
      const hasSpare = !headless && /^https?:/.test(url);
      return openExternal(url, hasSpare ? [executable, ...rootArguments()] : null);
    },
    openPath,
    revealFile: (file) => void revealFile(file),
    downloads: windows.downloads,
    saveStorage: windows.saveStorage,
    // Returns null if no browser runs, as it is the browser's companion that holds the request.
    // Otherwise the caller gets the function that ends it.
    keepAwake() {
      const running = companion();
      if (!running) return null;
      // Calls wait for the browser's start and drop their failures, so the caller can neither
      // await them nor learn that one didn't work.
      const call = (name: string, ...args: unknown[]) =>
        void running.then((found) => found.call(name, ...args)).catch(() => {});
      call("power.requestKeepAwake", "system");
      return () => call("power.releaseKeepAwake");
    },
    async recordTrace(file, durationMs) {
      const running = await windows.browser();
      if (!running) throw new Error("No window is open.");
      // This is the imported function, not a recursion: a method's name isn't a variable inside
      // its own body.
      await recordTrace(running.browser.session, file, durationMs);
    },
  };
}
