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
  WindowEvents,
  WindowOptions,
} from "../types.ts";
import type { Browser, CDPSession } from "./browser.ts";
import type { BrowserWindow, Companion } from "./companion.ts";
import { runEditCommand } from "./editCommand.ts";
import { watchFrames } from "./frames.ts";
import type { IpcHub } from "./ipc.ts";
import type { RequestingWindow } from "./network.ts";
import { BLOCKING_PATH, toBrowserUrl, toProductUrl } from "./origins.ts";
import { createPageQuestions } from "./pageDialogs.ts";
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
  focused(): void;
  /** `wasLetGo`: by the shell. The browser closes it alone when a key hits its question before that is taken away. */
  closed(wasLetGo: boolean): void;
}

export interface ChromiumWindow {
  host: HostWindow;
  surface: Surface;
  hasMenuBar: boolean;
  /** Asks whoever guards the window. */
  mayClose(): Promise<boolean>;
  /** Web pages in it may ask for what was typed. Whether it has closed. */
  leave(): Promise<boolean>;
  /** As its own button does: first whoever guards it may ask, then its web pages. */
  close(): Promise<boolean>;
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

const LEAVE_MS = 5000;
const TELL_MS = 500;
/** A window that never stops computing goes all the same. */
const MAKE_ROOM_MS = 1000;
/** Shorter than whoever ends the application waits for all of it. */
const END_MS = 2000;
const ANSWERED = "This page's own rules let it wait for no answer, so it was told “Cancel”.";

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

/** Remembers that it was asked, until the answer brings a new one. */
const CLOSE_WATCH = `(function watch(event) {
  watch.wasAsked = true;
  event.preventDefault();
})`;

/**
 * The browser asks all documents of a window that closes, but only the one of a frame that is led elsewhere. The
 * window's own one may be busy: it was asked before, so it also answers that first.
 */
async function isAskedToClose(session: CDPSession): Promise<boolean> {
  const expression = "window.onbeforeunload?.wasAsked === true";
  const answer = await session.send("Runtime.evaluate", { expression }).catch(() => null);
  return answer?.result.value === true;
}

/**
 * The browser tells a page nothing when a frame in it stays as it is, after a download for instance, so that it would
 * wait for the frame's next page forever.
 */
const endLoading = (session: CDPSession, frameId: string): Promise<void> =>
  runInHolder(session, frameId, 'this.dispatchEvent(new Event("load"))');

/** Runs a script on the element that holds a frame. */
async function runInHolder(session: CDPSession, frameId: string, script: string): Promise<void> {
  const { backendNodeId } = await session.send("DOM.getFrameOwner", { frameId });
  const { object } = await session.send("DOM.resolveNode", { backendNodeId });
  const functionDeclaration = `function () { ${script}; }`;
  await session.send("Runtime.callFunctionOn", { objectId: object.objectId, functionDeclaration });
}

/** The browser takes all its dialogs away when a frame gets a page in another process. */
const END_DIALOGS = `{
  const frame = document.createElement("iframe");
  Object.assign(frame, { hidden: true, sandbox: "", srcdoc: "<p>", onload: () => frame.remove() });
  document.body.append(frame);
}`;

/** What the user has agreed to lose asks for nothing any more, however busy it is. */
const DROP_PAGES = 'for (const frame of document.querySelectorAll("iframe")) frame.remove()';

/**
 * Whoever asks again meanwhile gets the same answer. It says nothing of the other way to go, closed or loaded anew, which
 * has to wait.
 */
function createDecision() {
  let current: { isReload: boolean; answer: Promise<boolean> } | null = null;
  return {
    isOpen: () => current !== null,
    async make(isReload: boolean, ask: () => Promise<boolean>): Promise<boolean> {
      current ??= {
        isReload,
        answer: ask().finally(() => {
          current = null;
        }),
      };
      return current.isReload === isReload && current.answer;
    },
  };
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
  /** It isn't whole yet. */
  let isArriving = false;
  let expectedUrl = "";
  /** Where the bridge is: the origin of the page that the shell itself loaded. */
  let bridgeOrigin = "";
  let installedScript: string | null = null;
  let loading: PromiseWithResolvers<void> | null = null;
  let connected: Connection | null = null;
  let devTools: string | null = null;
  let closeGuard: CloseGuard | null = null;
  /** The page is about to make room for another one, until that is requested. */
  let isDeparting = false;
  /** Whether the dialog that the browser shows is about that. */
  let isAskedToLeave = false;
  let isDialogOpen = false;
  /** One has come while another was open: the browser goes on showing one of them when both are answered. */
  let isDialogLeft = false;
  /** The window is on its way, which a web page in it may still bar. */
  let attempt: { go(): void; end(hasGone: boolean): void } | null = null;
  let isEnding = false;
  const aboutWork = createDecision();
  const aboutPages = createDecision();
  let keyFilter: ((input: KeyInput) => boolean) | null = null;
  let policy: Parameters<HostWindow["setNavigationPolicy"]>[0] | null = null;

  const connection = opened.then(connect);
  connection.catch(() => markClosed());
  const frame = createWindowFrame(options, connection);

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
      isDeparting = false;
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
      const message = "What it did before, such as an order, may then happen twice.";
      const question = { kind: "resend", message, value: "" } as const;
      const state = { mark: "", pageNow: () => pages.pageOf(frameId), isLeaving: () => false };
      const yes = await questions.ask(host, question, state);
      if (!yes) frameStayed(frameId);
      return yes === true;
    },
    async askFor(frameId, host, question) {
      const pages = connected?.pages;
      const mark = pages?.heldFrameOf(frameId) ?? "";
      const setMark = `this.setAttribute("${ASKING_FRAME}", "${mark}")`;
      if (connected && mark) await runInHolder(connected.session, mark, setMark).catch(() => {});
      return questions.ask(host, question, {
        mark,
        pageNow: () => (pages?.isAt(frameId, host) ? pages.pageOf(frameId) : undefined),
        isLeaving: () => pages?.isLeaving(frameId) ?? false,
      });
    },
  };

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

  function listen(session: CDPSession, { targetId, blankUrl, pages }: OpenedWindow, link: PageLink): void {
    session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
      if (name === PAGE_BINDING) void receive(link, JSON.parse(payload), executionContextId);
    });
    session.on("Page.frameRequestedNavigation", ({ frameId }) => {
      isDeparting ||= frameId === targetId;
    });
    session.on("Page.frameStartedNavigating", ({ frameId, navigationType }) => {
      // The application's own steps back stay within its page.
      isDeparting ||= frameId === targetId && !/sameDocument$/i.test(navigationType);
    });
    session.on("Page.javascriptDialogOpening", ({ type, frameId, url, message }) => {
      isAskedToLeave = type === "beforeunload";
      isDialogLeft ||= isDialogOpen;
      isDialogOpen = true;
      const isWebPage = frameId !== targetId;
      const answer = (accept: boolean) =>
        session.send("Page.handleJavaScriptDialog", { accept }).catch(() => {});
      if (!isAskedToLeave) {
        if (!isWebPage) return;
        // While the browser shows it, the window would close unasked.
        const told = type === "alert" ? message : `${message}\n\n${ANSWERED}`;
        const question = { kind: "alert", message: told, value: "" } as const;
        answer(false)
          .then(() => requesting.askFor(frameId, new URL(url).host, question))
          .catch(() => {});
        return;
      }
      if (isEnding) return void answer(true);
      // The browser would ask for one page after another, and close the window unasked at the next press on its button.
      if (aboutWork.isOpen() || aboutPages.isOpen() || pages.isBehind(frameId)) void refuseDialogs();
      // A page that only leaves its frame asks the user by itself.
      else if (isWebPage) {
        if (isDeparting || !closeGuard) return;
        const isClosing = isAskedToClose(session);
        void isClosing.then((yes) => yes && close());
        // A busy window can't tell yet. Staying does no harm, while the next press would end all.
        void answerWithin(TELL_MS, isClosing, true).then((yes) => (yes ? refuseDialogs() : undefined));
      } else if (isDeparting) void answer(true);
      else void close();
    });
    session.on("Page.javascriptDialogClosed", ({ result, frameId }) => {
      isDialogOpen = false;
      if (result || !isAskedToLeave) return;
      isDeparting = false;
      void guardPage();
      // The window's own document was still to answer an earlier press.
      if (frameId === targetId) attempt?.go();
      else attempt?.end(false);
      // It may be a frame within the page that asked for its text.
      endLoading(session, pages.heldFrameOf(frameId) ?? frameId).catch(() => {});
    });
    session.on("Page.frameNavigated", ({ frame }) => {
      if (frame.id !== targetId) return;
      isDeparting = false;
      isArriving = true;
      attempt?.end(true);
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

  /** What the browser asks would stand before the shell's own questions. */
  async function refuseDialogs(): Promise<void> {
    if (!connected) return;
    const { popups, session } = connected;
    await popups.stay();
    await session.send("Page.handleJavaScriptDialog", { accept: false }).catch(() => {});
    if (!isDialogLeft) return;
    isDialogLeft = false;
    session.send("Runtime.evaluate", { expression: END_DIALOGS }).catch(() => {});
  }
  async function askGuard(isReload: boolean): Promise<boolean> {
    await refuseDialogs();
    const ask = await closeGuard?.(isReload);
    // Once it has gone by itself, whoever ended it is asked in the next one.
    return !destroyed && ((await ask?.()) ?? true);
  }
  /** Whoever asks about web pages has asked about running work before. */
  const mayClose = async (isReload = false) =>
    aboutPages.isOpen() || aboutWork.make(isReload, () => askGuard(isReload));
  const close = async () => (await mayClose()) && leave();
  /**
   * The system's own button closes the browser's window, which asks only for its page's sake: once for all documents
   * in it, so that this one makes room for the others when the window may go or is loaded anew.
   */
  async function guardPage(isGuarded = closeGuard !== null && !attempt): Promise<void> {
    const expression = `window.onbeforeunload = ${isGuarded ? CLOSE_WATCH : "null"}`;
    await connected?.session.send("Runtime.evaluate", { expression, userGesture: true }).catch(() => {});
  }

  function markClosed(wasLetGo = attempt !== null): void {
    if (destroyed) return;
    destroyed = true;
    frame.dispose();
    connected?.link.disconnect();
    connected?.popups.closeWith(connected.targetId);
    surface.dispose();
    loading?.reject(new Error("The window was closed."));
    attempt?.end(true);
    events.emit("closed");
    context.closed(wasLetGo);
  }
  function destroy(): void {
    connection
      .then(({ browser, targetId }) => browser.session.send("Target.closeTarget", { targetId }))
      .catch(() => {});
    markClosed(true);
  }

  /** Its documents learn that they end, unlike those of a browser that ends as a whole. Answers whether it has gone. */
  async function tryToGo(
    { session }: Connection,
    { isReload = false, ignoreCache = false, isAgreed = false },
  ): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const go = () => {
      const gone = isReload ? session.send("Page.reload", { ignoreCache }) : session.send("Page.close");
      gone.catch(() => {});
    };
    attempt = { go, end: resolve };
    const dropped = isAgreed && session.send("Runtime.evaluate", { expression: DROP_PAGES }).catch(() => {});
    await answerWithin(MAKE_ROOM_MS, Promise.all([guardPage(false), dropped]), undefined);
    go();
    const hasGone = await answerWithin(LEAVE_MS, promise, null);
    if (hasGone === null && !isReload) destroy();
    attempt = null;
    void guardPage();
    return hasGone ?? true;
  }
  /** All web pages may bar the way before any of them has gone, and the user is asked once for all of them. */
  async function askPages(way: { isReload: boolean; ignoreCache: boolean }): Promise<boolean> {
    if (!connected || destroyed) {
      destroy();
      return true;
    }
    const { popups, pages, targetId } = connected;
    // Web pages in windows of their own go with this one.
    const titles = way.isReload ? [] : await popups.guardedIn(targetId);
    const canAsk = titles.length === 0 && (await pages.areAwake());
    if ((canAsk && (await tryToGo(connected, way))) || destroyed) return true;
    host.show();
    const names = new Intl.ListFormat("en").format(titles.map((title) => `“${title}”`));
    const button = await surface.message({
      title: "Tarnwick",
      message: names ? `Close ${names} as well?` : "Leave anyway?",
      detail: "Changes you made in web pages may not be saved.",
      buttons: ["Cancel", "Leave"],
    });
    return button === 1 && tryToGo(connected, { ...way, isAgreed: true });
  }
  const leave = (way = { isReload: false, ignoreCache: false }) =>
    aboutPages.make(way.isReload, () => askPages(way));
  async function end(): Promise<void> {
    isEnding = true;
    const patience = setTimeout(destroy, END_MS);
    if (connected && !destroyed) await tryToGo(connected, { isAgreed: true });
    else destroy();
    clearTimeout(patience);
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
      if (isByUser && !(await mayClose(true))) return;
      await connection;
      await leave({ isReload: true, ignoreCache });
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
    async stopLoading() {
      const { session, pages } = await connection;
      // One that is busy hears only later that it was to go, and would ask about it.
      void pages.areAwake();
      await session.send("Page.stopLoading");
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
    mayClose,
    leave,
    close,
    end,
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
