/** One window: an `--app` window of the browser with its page. */
import type { Protocol } from "puppeteer-core";
import { bridgeTable } from "../../../src/lib/bridge.ts";
import { ASKING_FRAME } from "../../../src/lib/framedPage.ts";
import { answerWithin } from "../../../src/lib/wait.ts";
import type { EditCommand } from "../applicationMenu.ts";
import { createSurface, type Surface } from "../drawn/surface.ts";
import { createEvents } from "../events.ts";
import type { DesktopWindow } from "../system/x11Desktop.ts";
import type {
  CloseGuard,
  HostWindow,
  IpcEvent,
  KeyInput,
  PageGone,
  PagePort,
  Rect,
  WindowEvents,
  WindowOptions,
} from "../types.ts";
import type { Browser, CDPSession } from "./browser.ts";
import type { BrowserWindow, Companion } from "./companion.ts";
import { runEditCommand } from "./editCommand.ts";
import { endLoading, frameNamed, runInHolder } from "./frameHolders.ts";
import { watchFrames } from "./frames.ts";
import type { IpcHub } from "./ipc.ts";
import type { RequestingWindow } from "./network.ts";
import { BLOCKING_PATH, toBrowserUrl, toProductUrl } from "./origins.ts";
import { createPageQuestions, type PageQuestion } from "./pageDialogs.ts";
import { createPageLink, type PageLink } from "./pageLink.ts";
import { type BlockingCall, type PageKey, type PageMessage, pageScript } from "./pageScript.ts";
import type { Popups } from "./popup.ts";
import type { StorageKeeper } from "./storageKeeper.ts";
import type { WebPages } from "./webPages.ts";
import { createWindowFrame } from "./windowFrame.ts";

const PAGE_BINDING = "tarnwickPage";
const PAGE_RECEIVER = "tarnwickPageReceiver";

/** What the browser opened for a window. */
export interface OpenedWindow {
  browser: Browser;
  /** Comes up beside the first window. */
  companion: Promise<Companion>;
  pages: WebPages;
  popups: Popups;
  targetId: string;
  /** The empty page that it began with. */
  blankUrl: string;
  /** null where the window manager can't be talked to. */
  onDesktop: Promise<DesktopWindow | null>;
}

export interface WindowContext {
  ipc: IpcHub;
  storage: StorageKeeper;
  menuChosen(id: number): void;
  keyPressed(key: PageKey): void;
  /** Of the screen. */
  workArea(): Rect;
  focused(): void;
  /** `wasLetGo`: by the shell. The browser closes it alone when a key hits its question before that is taken away. */
  closed(wasLetGo: boolean): void;
}

export interface ChromiumWindow {
  host: HostWindow;
  surface: Surface;
  hasMenuBar: boolean;
  /** Asks once whether the user agrees to what would be lost with the window. */
  mayGo(): Promise<boolean>;
  /** Closes the window like its own button. */
  close(): Promise<void>;
  /** The application ends: nobody is asked any more, but its pages still keep what was typed last. */
  end(): Promise<void>;
  edit(command: EditCommand): void;
  /** For requests of the window's own document; frames in it have no say. */
  ownerOf(frameId: string): RequestingWindow | null;
  /** A page that belongs to no window has opened, and was closed again. */
  newWindowAsked(url: string): void;
  targetChanged(target: Protocol.Target.TargetInfo): void;
  targetCrashed(event: Protocol.Target.TargetCrashedEvent): void;
  /** What a frame was led to became a download. */
  frameStayed(frameId: string): void;
  targetDestroyed(targetId: string): void;
  boundsChanged(window: BrowserWindow): void;
  zoomChanged(tabId: number, factor: number): void;
  onDesktop(): Promise<DesktopWindow | null>;
  /** The browser has ended. */
  browserClosed(): void;
}

interface Connection extends OpenedWindow {
  session: CDPSession;
  windowId: number;
  link: PageLink;
}

/** A window that never stops computing goes all the same. */
const LEAVE_MS = 5000;
const DROP_MS = 1000;
/** Shorter than whoever ends the application waits for all of it. */
const END_MS = 2000;

function toPageGone({ status, errorCode }: Protocol.Target.TargetCrashedEvent): PageGone {
  const reasons: [RegExp, PageGone["reason"]][] = [
    [/oom|memory/, "oom"],
    [/launch/, "launch-failed"],
    [/normal exit|^normal/, "clean-exit"],
    [/killed/, "killed"],
    [/crash/, "crashed"],
  ];
  return { reason: reasons.find(([name]) => name.test(status))?.[1] ?? "abnormal-exit", exitCode: errorCode };
}

/**
 * Bindings exist only while the script domain is on, which also keeps everything that the page writes to its
 * console for a debugger. Nobody looks at that here, so it is let go.
 */
async function enableScripts(session: CDPSession): Promise<void> {
  const KEPT_MESSAGES = 200;
  let kept = 0;
  session.on("Runtime.consoleAPICalled", () => {
    if (++kept % KEPT_MESSAGES > 0) return;
    session.send("Runtime.releaseObjectGroup", { objectGroup: "console" }).catch(() => {});
  });
  await session.send("Runtime.enable");
}

let lastId = 0;

export function createChromiumWindow(
  options: WindowOptions,
  opened: Promise<OpenedWindow>,
  context: WindowContext,
): ChromiumWindow {
  const id = ++lastId;
  const events = createEvents<WindowEvents>();
  const surface = createSurface({
    ...context,
    keyPressed: (key) => void (keyFilter?.(key) || context.keyPressed(key)),
    focusChanged(focused) {
      if (!frame.focusChanged(focused)) return;
      events.emit(focused ? "focus" : "blur");
      if (focused) context.focused();
    },
    edit,
  });
  const questions = createPageQuestions(surface.question);
  let title = options.title;
  let destroyed = false;
  let shown = false;
  /** The document in the window; "" before the first load. */
  let url = "";
  /** The window's page is still loading. */
  let isArriving = false;
  let expectedUrl = "";
  /** Where the bridge is: the origin of the page that the shell itself loaded. */
  let bridgeOrigin = "";
  let installedScript: string | null = null;
  let loading: PromiseWithResolvers<void> | null = null;
  let connected: Connection | null = null;
  let devTools: string | null = null;
  let closeGuard: CloseGuard | null = null;
  /** What the window's own page is about to give way to. The browser tells of that before it asks. */
  let departure: "reload" | "elsewhere" | null = null;
  /** What the user is asked before the window goes, or its page is loaded anew. */
  let question: { isReload: boolean; answer: Promise<boolean> } | null = null;
  /** The window is closing for good: nobody is asked any more. */
  let isLetGo = false;
  const closed = Promise.withResolvers<void>();
  let keyFilter: ((input: KeyInput) => boolean) | null = null;
  let policy: Parameters<HostWindow["setNavigationPolicy"]>[0] | null = null;

  const connection = opened.then(connect);
  connection.catch(() => markClosed());
  const frame = createWindowFrame(options, connection, context.workArea);

  const page: PagePort = {
    id,
    get url() {
      return toProductUrl(url);
    },
    get isDestroyed() {
      return destroyed;
    },
    send: (channel, ...args) => connected?.link.send({ type: "event", channel, args }),
    flushed: async () => connected?.link.flushed(),
  };

  const requesting: RequestingWindow = {
    embeddedViews: options.embeddedViews ?? false,
    async mayNavigate(target) {
      departure = null;
      if (!policy || target === expectedUrl.replace(/#.*/, "")) return true;
      const address = toProductUrl(target);
      if (policy.allowNavigation(address)) return true;
      policy.refused(address);
      return false;
    },
    async answerBlocking(call: BlockingCall) {
      if ("key" in call) return { value: keyFilter?.(call.key) ?? false };
      try {
        return { value: await context.ipc.answerBlocking(ipcEvent(), call.channel, call.args) };
      } catch (error) {
        return { failure: (error as Error).message };
      }
    },
    async maySendAgain(frameId, host) {
      const pages = connected?.pages;
      if (!pages?.isRepeating(frameId)) return true;
      const yes = await askForPage("resend", frameId, host);
      if (!yes) frameStayed(frameId);
      return yes;
    },
    async askFor(frameId, host, question) {
      const pages = connected?.pages;
      const mark = pages?.heldFrameOf(frameId) ?? "";
      const setMark = `this.setAttribute("${ASKING_FRAME}", "${mark}")`;
      if (connected && mark) await runInHolder(connected.session, mark, setMark).catch(() => {});
      const isOnItsWay = question.kind === "leave";
      const answer = await questions.ask(host, question, {
        mark,
        pageNow: () => (pages?.isAt(frameId, host) ? pages.pageOf(frameId) : undefined),
        isLeaving: () => !isOnItsWay && (pages?.isLeaving(frameId) ?? false),
      });
      if (isOnItsWay && !answer) frameStayed(mark || frameId);
      return answer;
    },
  };

  /** Something that the user has asked for would cost what a page holds. */
  async function askForPage(kind: PageQuestion["kind"], frameId: string, host = ""): Promise<boolean> {
    const state = { mark: "", pageNow: () => connected?.pages.pageOf(frameId), isLeaving: () => false };
    return (await questions.ask(host, { kind, message: "", value: "" }, state)) === true;
  }

  function frameStayed(frameId: string): void {
    connected?.pages.stay(frameId);
    if (connected) endLoading(connected.session, frameId).catch(() => {});
  }

  const ipcEvent = (): IpcEvent => ({ page, window: host });

  async function receive(link: PageLink, message: PageMessage, contextId: number): Promise<void> {
    if (message.type === "ready") return link.connect(contextId);
    if (message.type === "new-window") return policy?.refused(toProductUrl(message.url));
    if (message.type === "key") return context.keyPressed(message.key);
    if (!(await link.isBridge(contextId))) return;
    if (message.type === "send") context.ipc.receive(ipcEvent(), message.channel, message.args);
    else if (message.type === "request") {
      link.send(await context.ipc.answer(ipcEvent(), message.id, message.channel, message.args));
    } else {
      link.send({ type: "result", id: message.id, value: await link.droppedPaths(message.count) });
    }
  }

  function listen(session: CDPSession, { targetId, blankUrl }: OpenedWindow, link: PageLink): void {
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name === PAGE_BINDING) void receive(link, JSON.parse(payload), executionContextId);
    });
    const depart = (frameId: string, isReload: boolean) => {
      if (frameId === targetId) departure = isReload ? "reload" : "elsewhere";
    };
    session.on("Page.frameRequestedNavigation", ({ frameId, reason }) =>
      depart(frameId, reason === "reload"),
    );
    session.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
      // The application's own steps back stay within its page.
      if (!/sameDocument$/i.test(navigationType)) depart(frameId, navigationType.startsWith("reload"));
    });
    session.on("Page.javascriptDialogOpening", ({ type, frameId }) => {
      if (type !== "beforeunload") return;
      // A link's address is refused later, and the page stays.
      const accept = isLetGo || departure === "elsewhere" || frameId !== targetId;
      session.send("Page.handleJavaScriptDialog", { accept }).catch(() => {});
      if (accept) return;
      if (departure === "reload") void host.reload({ isByUser: true });
      else void close();
      departure = null;
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== targetId) return;
      departure = null;
      isLetGo = false;
      isArriving = true;
      url = frame.url === blankUrl ? "" : frame.url + (frame.urlFragment ?? "");
      void guardPage();
    });
    session.on("Page.navigatedWithinDocument", (navigated) => {
      if (navigated.frameId === targetId) url = navigated.url;
    });
    session.on("Page.frameStoppedLoading", ({ frameId }) => {
      // Escape has broken it off. The browser takes that key also where no script can keep it away.
      if (frameId === targetId && isArriving) host.reload().catch(() => {});
    });
    session.on("Page.loadEventFired", () => {
      isArriving = false;
      if (!url) return;
      // The mouse's back button would leave the application for the empty page that its window began with.
      session.send("Page.resetNavigationHistory").catch(() => {});
      loading?.resolve();
      if (!shown) events.emit("ready-to-show");
      shown = true;
      events.emit("loaded");
    });
  }

  async function connect(side: OpenedWindow): Promise<Connection> {
    const { browser, targetId } = side;
    const session = await browser.attach(targetId);
    const link = createPageLink(session, PAGE_RECEIVER, () => bridgeOrigin, browser.profile);
    listen(session, side, link);
    const [{ windowId, bounds }] = await Promise.all([
      browser.session.send("Browser.getWindowForTarget", { targetId }),
      session.send("Page.enable"),
      enableScripts(session),
      session.send("Runtime.addBinding", { name: PAGE_BINDING }),
      surface.connect(session),
      watchFrames(session, side.pages, targetId, {
        key: surface.pressInFrame,
        rightClick: surface.showContextMenu,
        words(frameId, host, message) {
          void requesting.askFor(frameId, host, { kind: "alert", message, value: "" }).catch(() => {});
        },
        isWindow: true,
      }),
      options.bridge && context.storage.watch(session, () => bridgeOrigin),
    ]);
    frame.placed(bounds);
    connected = { ...side, session, windowId, link };
    return connected;
  }

  /** The application's own page pastes from its menus. Whatever else is allowed counts for pages in its frames, too. */
  async function allowOwnPage(origin: string): Promise<void> {
    const { browser } = await connection;
    const permission = { name: "clipboard-read" };
    await browser.session.send("Browser.setPermission", { origin, permission, setting: "granted" });
  }

  async function installScript(session: CDPSession): Promise<void> {
    const origin = options.bridge ? new URL(expectedUrl).origin : "";
    if (installedScript && origin === bridgeOrigin) return;
    bridgeOrigin = origin;
    if (origin) await Promise.all([allowOwnPage(origin), context.storage.restore(session, origin)]);
    const config = {
      binding: PAGE_BINDING,
      receiver: PAGE_RECEIVER,
      bridgeOrigin,
      blockingPath: BLOCKING_PATH,
    };
    const source = pageScript(config, bridgeTable);
    const old = installedScript;
    if (old) await session.send("Page.removeScriptToEvaluateOnNewDocument", { identifier: old });
    installedScript = (await session.send("Page.addScriptToEvaluateOnNewDocument", { source })).identifier;
  }

  const applyTitle = () => {
    const expression = `document.title = ${JSON.stringify(title)}`;
    connected?.session.send("Runtime.evaluate", { expression }).catch(() => {});
  };

  function edit(command: EditCommand): void {
    if (connected) runEditCommand(connected.session, command).catch(() => {});
  }

  async function ask(isReload: boolean): Promise<boolean> {
    if (!connected) return true;
    const { pages, popups, targetId } = connected;
    const [held, opened] = await Promise.all([
      pages.unsaved(targetId),
      // Web pages in windows of their own go with this one.
      isReload ? [] : popups.unsaved(targetId),
    ]);
    const put = await closeGuard?.(isReload, [...held.map(({ title }) => title), ...opened]);
    // Once it has gone by itself, whoever ended it is asked in the next one.
    return !destroyed && ((await put?.()) ?? true);
  }
  /** Whoever asks again meanwhile gets the same answer, which says nothing of the other way to go. */
  async function mayGo(isReload = false): Promise<boolean> {
    question ??= {
      isReload,
      answer: ask(isReload).finally(() => {
        question = null;
      }),
    };
    return question.isReload === isReload && question.answer;
  }
  /** A web page that never stops computing would keep the window. */
  async function dropPages(): Promise<void> {
    isLetGo = true;
    const expression = 'for (const frame of document.querySelectorAll("iframe")) frame.remove()';
    const dropped = connected?.session.send("Runtime.evaluate", { expression }).catch(() => {});
    await answerWithin(DROP_MS, Promise.resolve(dropped), undefined);
  }
  /** Closes the window so that its documents learn of their end, which they don't when the whole browser ends. */
  async function go(patience = LEAVE_MS): Promise<void> {
    await dropPages();
    connected?.session.send("Page.close").catch(() => {});
    if (connected) await answerWithin(patience, closed.promise, undefined);
    destroy();
  }
  async function close(): Promise<void> {
    if (await mayGo()) await go();
  }
  /** The system's own button closes the browser's window, which asks only for its page's sake. */
  async function guardPage(): Promise<void> {
    const expression = `window.onbeforeunload = ${closeGuard && "(event) => event.preventDefault()"}`;
    await connected?.session.send("Runtime.evaluate", { expression, userGesture: true }).catch(() => {});
  }

  function markClosed(): void {
    if (destroyed) return;
    destroyed = true;
    frame.dispose();
    connected?.link.disconnect();
    connected?.popups.closeWith(connected.targetId);
    surface.dispose();
    loading?.reject(new Error("The window was closed."));
    closed.resolve();
    events.emit("closed");
    context.closed(isLetGo);
  }
  function destroy(): void {
    isLetGo = true;
    connection
      .then(({ browser, targetId }) => browser.session.send("Target.closeTarget", { targetId }))
      .catch(() => {});
    markClosed();
  }

  const host: HostWindow = {
    id,
    page,
    get isDestroyed() {
      return destroyed;
    },
    on: events.on,
    ...frame.calls,

    async load(address) {
      const { session } = await connection;
      const arrival = Promise.withResolvers<void>();
      arrival.promise.catch(() => {});
      loading = arrival;
      expectedUrl = toBrowserUrl(address);
      await installScript(session);
      const go = () => session.send("Page.navigate", { url: expectedUrl });
      let { errorText } = await go();
      // Escape can break it off here already, but so does a later load.
      while (errorText === "net::ERR_ABORTED" && loading === arrival) ({ errorText } = await go());
      if (errorText) throw new Error(`${address} can't be loaded: ${errorText}`);
      await arrival.promise;
    },
    async reload({ ignoreCache = false, isByUser = false } = {}) {
      if (isByUser && !(await mayGo(true))) return;
      const { session } = await connection;
      await dropPages();
      await session.send("Page.reload", { ignoreCache });
    },
    setNavigationPolicy(next) {
      policy = next;
    },
    setCloseGuard(guard) {
      closeGuard = guard;
      void guardPage();
    },
    setKeyFilter(filter) {
      keyFilter = filter;
    },

    close: destroy,
    destroy,
    setTitle(next) {
      title = next;
      applyTitle();
    },
    toggleDevTools() {
      frame.arrange(async ({ browser, targetId }) => {
        if (devTools) await browser.session.send("Target.closeTarget", { targetId: devTools });
        else devTools = await browser.openDevTools(targetId);
      });
    },
    isDevToolsOpen: () => devTools !== null,
    async unsavedPages(pane) {
      const { session, pages, targetId } = await connection;
      const frameId = pane === undefined ? targetId : await frameNamed(session, pane);
      return frameId ? (await pages.unsaved(frameId)).map(({ title }) => title) : [];
    },
    async mayLeavePage(pane) {
      const { session, pages } = await connection;
      const frameId = await frameNamed(session, pane);
      const [unsaved] = frameId ? await pages.unsaved(frameId) : [];
      return !frameId || !unsaved || askForPage(unsaved.isStuck ? "drop" : "leave", frameId);
    },
    async prepareWebPages(hostname) {
      const { session, pages } = await connection;
      // Others stand still for a reason, until the user has answered or looked.
      if (!questions.isAsking() && !devTools) await pages.endStuck(hostname);
      await pages.prepare(session);
    },
  };

  return {
    host,
    surface,
    hasMenuBar: options.bridge === true && options.frame !== false,
    mayGo,
    close,
    end: () => go(END_MS),
    edit,
    ownerOf: (frameId) => (frameId === connected?.targetId ? requesting : null),
    newWindowAsked: (url) => policy?.refused(toProductUrl(url)),
    targetChanged(target) {
      if (target.targetId !== connected?.targetId || target.title === title || !url) return;
      events.emit("page-title", target.title);
      // Pages without the bridge are not the application's to name the window.
      if (!options.bridge) applyTitle();
    },
    frameStayed,
    targetCrashed(event) {
      if (event.targetId !== connected?.targetId) return;
      connected.link.disconnect();
      loading?.reject(new Error("The page's process ended."));
      events.emit("page-gone", toPageGone(event));
    },
    targetDestroyed(targetId) {
      if (targetId === devTools) devTools = null;
      if (targetId === connected?.targetId) markClosed();
    },
    boundsChanged({ id: windowId, ...now }) {
      if (windowId === connected?.windowId) frame.boundsChanged(now);
    },
    zoomChanged: frame.zoomChanged,
    onDesktop: async () => (await connection).onDesktop,
    browserClosed: () => markClosed(),
  };
}
