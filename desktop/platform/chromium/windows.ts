/** All windows, and the browser that comes and goes with them. */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { type DesktopWindow, needsWindowManager } from "../system/x11Desktop.ts";
import type { Rect, WindowOptions } from "../types.ts";
import { type Browser, type CDPSession, launchBrowser, type TargetInfo } from "./browser.ts";
import { type BrowserDisplay, type Companion, loadCompanion } from "./companion.ts";
import type { IpcHub } from "./ipc.ts";
import type { Network } from "./network.ts";
import type { PageKey } from "./pageScript.ts";
import { createPopups, type Popups } from "./popup.ts";
import { createStorageKeeper } from "./storageKeeper.ts";
import { createWebPages, type WebPages } from "./webPages.ts";
import { type ChromiumWindow, createChromiumWindow, type OpenedWindow } from "./window.ts";

export interface WindowsOptions {
  ipc: IpcHub;
  network: Network;
  executable(): string;
  profile(): string;
  /** Where the pages' local storage is kept a second time. */
  storageFile(): string;
  headless: boolean;
  debugPort?: string;
  menuChosen(id: number): void;
  keyPressed(key: PageKey): void;
  windowFocused(): void;
  /** `isAgreed`: the shell has let the last one go. */
  allClosed(isAgreed: boolean): void;
  /** The browser died, and all windows with it. */
  lost(reason: string): void;
  /** A web page in a window has put a file into the user's folder for that. */
  downloaded(file: string): void;
  /** A download won't arrive: the line broke off, the disk is full, or the user has stopped it. */
  downloadEnded(name: string): void;
  notificationEnded(id: string, clicked: boolean): void;
  started(browserVersion: string): void;
  workArea(): Rect;
  displaysChanged(displays: BrowserDisplay[]): void;
  /** Called while the window's page still bears the given title. */
  findOnDesktop(title: string, pid: number): Promise<DesktopWindow | null>;
  /** No window can be shown. */
  failed(error: Error): void;
}

export interface Windows {
  create(options: WindowOptions): ChromiumWindow;
  all(): ChromiumWindow[];
  /** The one that the user works in, else the oldest. */
  current(): ChromiumWindow | null;
  /** How many files web pages in the windows are putting into the user's folder just now. */
  downloads(): number;
  /** Answers false where the disk doesn't take what the pages store. */
  saveStorage(): Promise<boolean>;
  /** The running browser; null without any. */
  browser(): Promise<{ browser: Browser; companion: Promise<Companion> }> | null;
  close(): Promise<void>;
}

/** At most. The desktop draws it around what the browser takes for the window. */
const TITLE_BAR = 40;

interface RunningBrowser {
  browser: Browser;
  companion: Promise<Companion>;
  pages: WebPages;
  popups: Popups;
  displays: Promise<void>;
}

/** An empty page in the window's colour, by whose title the window is found. */
function blankPage(name: string, color = "#ffffff"): string {
  return `data:text/html,${encodeURIComponent(`<title>${name}</title><body style="background:${color}">`)}`;
}

/** A link in a new window may lead to a download, and then nothing is ever shown there. */
async function closeIfEmpty(session: CDPSession, targetId: string): Promise<void> {
  const { targetInfo } = await session.send("Target.getTargetInfo", { targetId });
  if (!targetInfo.url) await session.send("Target.closeTarget", { targetId });
}

export function createWindows(options: WindowsOptions): Windows {
  let windows: ChromiumWindow[] = [];
  let running: Promise<RunningBrowser> | null = null;
  const storage = createStorageKeeper(options.storageFile);
  /** Names of the files under way. */
  const downloads = new Map<string, string>();

  const current = () => windows.find(({ host }) => host.isFocused()) ?? windows[0] ?? null;

  function launch(firstPage: string, windowOptions: WindowOptions): Promise<RunningBrowser> {
    const former = running;
    const launched: typeof former = (async () => {
      await former?.then(({ browser }) => browser.close()).catch(() => {});
      return start(firstPage, windowOptions, () => running === launched);
    })();
    return launched;
  }

  async function start(
    firstPage: string,
    { width, height, x, y }: WindowOptions,
    isCurrent: () => boolean,
  ): Promise<RunningBrowser> {
    const browser = await launchBrowser({
      executable: options.executable(),
      profile: options.profile(),
      headless: options.headless,
      debugPort: options.debugPort,
      firstPage,
      size: { width, height },
      position: x === undefined || y === undefined ? undefined : { x, y },
      closed(crash) {
        downloads.clear();
        if (!isCurrent()) return;
        running = null;
        const lost = windows;
        if (crash) windows = [];
        for (const window of lost) window.browserClosed();
        if (crash) options.lost(crash);
      },
    });
    const { session } = browser;
    options.started(browser.version);
    const tellAll = (tell: (window: ChromiumWindow) => void) => {
      for (const window of [...windows]) tell(window);
    };
    session.on("Target.targetInfoChanged", ({ targetInfo }) =>
      tellAll((window) => window.targetChanged(targetInfo)),
    );
    const companion = loadCompanion(browser, {
      bounds: (bounds) => tellAll((window) => window.boundsChanged(bounds)),
      zoom: (tabId, factor) => tellAll((window) => window.zoomChanged(tabId, factor)),
      displays: () => void readDisplays(companion),
      notification: options.notificationEnded,
    });
    const pages = createWebPages(session, companion);
    const popups = createPopups(browser, pages);
    // Menus of the browser and links in frames can still open a window of it. A debugger may, too.
    const refused = new Set<string>();
    const refuse = ({ targetInfo }: { targetInfo: TargetInfo }) => {
      const { type, url, targetId, openerId } = targetInfo;
      if (type !== "page") return;
      if (pages.mayOpen(targetInfo)) return popups.opened(targetId);
      // The browser's own pages, such as its settings and a page's source, are closed without a word.
      const isOwnPage = /^(chrome|view-source|edge|brave):/.test(url);
      if (!isOwnPage && (!/^https?:/.test(url) || (options.debugPort && !openerId))) return;
      if (refused.has(targetId) || windows.some((window) => window.ownerOf(targetId))) return;
      refused.add(targetId);
      session.send("Target.closeTarget", { targetId }).catch(() => {});
      if (!isOwnPage) current()?.newWindowAsked(url);
    };
    session.on("Browser.downloadWillBegin", ({ frameId, guid, suggestedFilename }) => {
      downloads.set(guid, suggestedFilename);
      if (pages.hasOpened(frameId)) void closeIfEmpty(session, frameId).catch(() => {});
      else tellAll((window) => window.frameStayed(frameId));
    });
    session.on("Browser.downloadProgress", ({ state, filePath, guid }) => {
      if (state === "inProgress") return;
      const name = downloads.get(guid);
      downloads.delete(guid);
      if (state === "completed" && filePath) options.downloaded(filePath);
      if (state === "canceled" && name !== undefined) options.downloadEnded(name);
    });
    session.send("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true }).catch(() => {});
    session.on("Target.targetCreated", refuse);
    session.on("Target.targetInfoChanged", refuse);
    session.on("Target.targetCrashed", (event) => tellAll((window) => window.targetCrashed(event)));
    session.on("Target.targetDestroyed", ({ targetId }) => {
      pages.closed(targetId);
      popups.closed(targetId);
      tellAll((window) => window.targetDestroyed(targetId));
    });
    await options.network.connect(session, pages, (frameId) => {
      for (const window of windows) {
        const owner = window.ownerOf(frameId);
        if (owner) return owner;
      }
      return null;
    });
    return { browser, companion, pages, popups, displays: readDisplays(companion) };
  }

  async function readDisplays(companion: Promise<Companion>): Promise<void> {
    try {
      options.displaysChanged(await (await companion).call<BrowserDisplay[]>("system.display.getInfo"));
    } catch (error) {
      if (running) console.error("[window] The screens can't be read:", error);
    }
  }

  /** In the middle of its owner, else of the screen, when no place is given; never larger than the screen. */
  function placement({ x, y, parent, ...wanted }: WindowOptions) {
    const screen = options.workArea();
    const width = Math.min(wanted.width, screen.width);
    const height = Math.min(wanted.height, screen.height);
    const area = parent?.getBounds() ?? screen;
    const left = x ?? Math.max(area.x, Math.round(area.x + (area.width - width) / 2));
    const top = y ?? Math.max(area.y, Math.round(area.y + (area.height - height) / 2));
    return { left, top, width, height };
  }

  /** In the middle of the screen, and all over one that is too small for it. */
  async function placeFirst(
    window: ChromiumWindow,
    opened: Promise<OpenedWindow>,
    windowOptions: WindowOptions,
  ) {
    const { browser, targetId } = await opened;
    await (await running)?.displays;
    const screen = options.workArea();
    if (windowOptions.width <= screen.width && windowOptions.height + TITLE_BAR <= screen.height) {
      const { left, top, width, height } = placement(windowOptions);
      return window.host.setBounds({ x: left, y: top, width, height });
    }
    const { windowId } = await browser.session.send("Browser.getWindowForTarget", { targetId });
    await browser.session.send("Browser.setWindowBounds", { windowId, bounds: { windowState: "maximized" } });
  }

  async function open(windowOptions: WindowOptions): Promise<OpenedWindow> {
    // Except on a Mac, a browser without windows is about to end, and would take the next one along.
    const isFirst = running === null || (windows.length === 0 && process.platform !== "darwin");
    // The browser keeps notes on the first window under its address, which therefore stays the same.
    const name = isFirst ? "Tarnwick" : `tarnwick-${randomUUID()}`;
    const url = blankPage(name, windowOptions.backgroundColor);
    const found = isFirst || !running ? launch(url, windowOptions) : running;
    running = found;
    const { browser, companion, pages, popups, displays } = await found;
    if (!isFirst) {
      const { call } = await companion;
      await displays;
      // Out of sight until it is shown. No place can be given along with that.
      const { id } = await call<{ id: number }>("windows.create", { type: "popup", url, state: "minimized" });
      await call("windows.update", id, placement(windowOptions));
    }
    const isOurs = ({ type, url: shown }: { type: string; url: string }) => type === "page" && shown === url;
    const { targetId } = await browser.waitForTarget(isOurs);
    const onDesktop = options.findOnDesktop(name, browser.pid).catch(() => null);
    // Only then does it matter before the window is seen.
    if (needsWindowManager(windowOptions)) await (await onDesktop)?.applyOptions(windowOptions);
    // Under its own title it could not be found any more.
    else if (!isFirst) await onDesktop;
    return { browser, companion, pages, popups, targetId, blankUrl: url, onDesktop };
  }

  return {
    create(windowOptions) {
      const opened = open(windowOptions);
      const isFirst = windows.length === 0;
      opened.catch((error: Error) => {
        if (isFirst) options.failed(error);
        else console.error(`[window] ${error.message}`);
      });
      const window = createChromiumWindow(windowOptions, opened, {
        ipc: options.ipc,
        storage,
        menuChosen: options.menuChosen,
        keyPressed: options.keyPressed,
        workArea: options.workArea,
        focused: options.windowFocused,
        closed(wasLetGo) {
          if (!windows.includes(window)) return;
          windows = windows.filter((other) => other !== window);
          if (windows.length === 0) options.allClosed(wasLetGo);
        },
      });
      windows.push(window);
      // Later on the browser puts it where the user left it.
      if (isFirst && !existsSync(options.profile()))
        placeFirst(window, opened, windowOptions).catch(() => {});
      return window;
    },
    all: () => windows,
    current,
    downloads: () => downloads.size,
    saveStorage: storage.save,
    browser: () => running,
    async close() {
      const closing = await running?.catch(() => null);
      await storage.save();
      await Promise.all(windows.map((window) => window.end()));
      // Pages store their last words as they end.
      await storage.save();
      await closing?.browser.close();
    },
  };
}
