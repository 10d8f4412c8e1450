/** A host without a screen: records what the shell asks of it and lets a test play the user and the system. */
import path from "node:path";
import { createClosedKeychain } from "../../system/testing/fakeKeychain.ts";
import type {
  AppEvents,
  CloseGuard,
  HostWindow,
  IpcEvent,
  KeyInput,
  MenuItem,
  PagePort,
  Platform,
  Rect,
  ResponseInfo,
  SchemeResponse,
  WindowEvents,
  WindowOptions,
} from "../platform/types.ts";

type Listener = (...args: unknown[]) => unknown;

/** Subscriptions by event name. */
function createEvents<Events extends object>() {
  const listeners = new Map<keyof Events, Set<Listener>>();
  return {
    // A Set holds the listeners, so subscribing the same function twice to one event still calls
    // it once, and a single unsubscribe removes it.
    on<E extends keyof Events>(event: E, listener: Events[E]): () => void {
      const ofEvent = listeners.get(event) ?? new Set();
      listeners.set(event, ofEvent);
      ofEvent.add(listener as unknown as Listener);
      return () => ofEvent.delete(listener as unknown as Listener);
    },
    fire<E extends keyof Events>(
      event: E,
      ...args: Events[E] extends (...args: infer A) => unknown ? A : never
    ): Promise<unknown[]> {
      // The copy keeps the round fixed: a listener that subscribes or unsubscribes others while it
      // runs changes only the next firing. Answers come back in the order of subscription. All
      // listeners start without waiting for each other, and one that throws before returning a
      // promise makes `fire` itself throw instead of rejecting.
      const called = [...(listeners.get(event) ?? [])].map((listener) => listener(...(args as unknown[])));
      return Promise.all(called);
    },
  };
}

export interface FakeWindow extends HostWindow {
  readonly options: WindowOptions;
  /**
   * Addresses in the order of loading, a reload adding the last one again. The page's `url` is the
   * last entry, so it is empty until the first load.
   */
  readonly loads: string[];
  /** Messages to the page. */
  readonly sent: unknown[][];
  title: string;
  fire: ReturnType<typeof createEvents<WindowEvents>>["fire"];
  /** The page tries to leave; answers whether it may. */
  navigate(url: string): boolean;
  /** The page asks for a new window. */
  openWindow(url: string): void;
  /** The user closes the window, in which pages of these titles hold a text; answers whether it is gone. */
  closeByHand(unsaved?: string[]): Promise<boolean>;
  /** Answers whether the shell kept the key from the page. */
  press(key: Partial<KeyInput>): boolean;
}

function createFakeWindow(id: number, options: WindowOptions): FakeWindow {
  const events = createEvents<WindowEvents>();
  const loads: string[] = [];
  const sent: unknown[][] = [];
  let destroyed = false;
  // While no policy is set, `navigate` allows everything and a refused address is reported to
  // nobody.
  let policy: Parameters<HostWindow["setNavigationPolicy"]>[0] | null = null;
  let closeGuard: CloseGuard | null = null;
  let keyFilter: (input: KeyInput) => boolean = () => false;
  const state = { visible: false, focused: false, minimized: false, fullscreen: false, zoom: 0 };
  let bounds: Rect = { x: 0, y: 0, width: options.width, height: options.height };
  const page: PagePort = {
    id,
    get url() {
      return loads.at(-1) ?? "";
    },
    get isDestroyed() {
      return destroyed;
    },
    send: (...message) => void sent.push(message),
    flushed: async () => {},
  };
  // Serves as both `close` and `destroy` and asks no guard; only `closeByHand` does. The flag is
  // set before the event fires, so a listener that closes the window again returns at once and
  // "closed" fires a single time.
  const close = () => {
    if (destroyed) return;
    destroyed = true;
    void events.fire("closed");
  };
  const window: FakeWindow = {
    id,
    page,
    options,
    loads,
    sent,
    title: options.title,
    on: events.on,
    fire: events.fire,
    get isDestroyed() {
      return destroyed;
    },
    // Only asks the policy. An allowed address isn't added to `loads`, so the page's `url` stays
    // as it was.
    navigate(url) {
      const allowed = policy?.allowNavigation(url) ?? true;
      if (!allowed) policy?.refused(url);
      return allowed;
    },
    // Never opens anything: the address goes straight to the policy's `refused`, without
    // `allowNavigation` being asked.
    openWindow: (url) => policy?.refused(url),
    // Fields that the test leaves out count as an empty key and as modifiers that aren't held. `{
    // key: "w", meta: true }` thus reaches the filter with control, alt and shift false.
    press: (key) => keyFilter({ key: "", control: false, meta: false, alt: false, shift: false, ...key }),
    load: async (url) => void loads.push(url),
    reload: async () => void loads.push(loads.at(-1) ?? ""),
    setNavigationPolicy: (next) => {
      policy = next;
    },
    setCloseGuard: (guard) => {
      closeGuard = guard;
    },
    async closeByHand(unsaved = []) {
      // Two steps: the guard is asked first, and what it resolves to is then called for the
      // verdict. With no guard, or with nothing to call, the chain gives undefined, `?? true`
      // turns that into consent and the window closes. A verdict of false keeps it open, and the
      // answer is then false unless the window was already gone.
      if ((await (await closeGuard?.(false, unsaved))?.()) ?? true) close();
      return destroyed;
    },
    setKeyFilter: (filter) => {
      keyFilter = filter;
    },
    show: () => {
      state.visible = true;
    },
    showInactive: () => {
      state.visible = true;
    },
    hide: () => {
      state.visible = false;
      // A hidden window can't keep the focus. Showing it again doesn't give the focus back; that
      // takes a call of `focus`.
      state.focused = false;
    },
    focus: () => {
      state.focused = true;
    },
    minimize: () => {
      state.minimized = true;
    },
    restore: () => {
      state.minimized = false;
    },
    close,
    destroy: close,
    isVisible: () => state.visible,
    isFocused: () => state.focused,
    isMinimized: () => state.minimized,
    getBounds: () => bounds,
    setBounds: (next) => {
      // Merges, so a caller may pass only a position or only a size: `{ x: 10 }` moves the window
      // and leaves its width and height alone.
      bounds = { ...bounds, ...next };
    },
    isFullscreen: () => state.fullscreen,
    setFullscreen: (on) => {
      state.fullscreen = on;
    },
    setTitle: (title) => {
      window.title = title;
    },
    getZoomLevel: () => state.zoom,
    setZoomLevel: (level) => {
      state.zoom = level;
    },
    toggleDevTools: () => {},
    isDevToolsOpen: () => false,
    prepareWebPages: async () => {},
    unsavedPages: async () => [],
    mayLeavePage: async () => true,
  };
  return window;
}

export interface FakeHost {
  platform: Platform;
  windows: FakeWindow[];
  fire: ReturnType<typeof createEvents<AppEvents>>["fire"];
  /** Whether the shell answers this channel. */
  handles(channel: string): boolean;
  /** A page calls the shell. */
  invoke(window: FakeWindow | null, channel: string, ...args: unknown[]): Promise<unknown>;
  secondInstance(args: string[]): void;
  openedUrls: string[];
  messages: { message: string; detail?: string }[];
  shortcuts: Map<string, () => void>;
  menu: MenuItem[];
  trayMenu: MenuItem[];
  request(url: string): Promise<SchemeResponse | null>;
  rewrite(response: ResponseInfo): [string, string][];
  hasQuit: boolean;
  hasFullDisk: boolean;
}

export interface FakeHostOptions {
  userData: string;
  isPackaged?: boolean;
  args?: string[];
  /** Another application holds every shortcut. */
  refuseShortcuts?: boolean;
  /** What the user chooses in file dialogs. */
  choose?: string[];
}

export function createFakeHost(options: FakeHostOptions): FakeHost {
  const { userData, isPackaged = false, args = [], choose = [] } = options;
  const events = createEvents<AppEvents>();
  const handlers = new Map<string, (event: IpcEvent, ...args: unknown[]) => unknown>();
  const schemes = new Map<string, Parameters<Platform["serveScheme"]>[1]>();
  // Does nothing until the shell asks for the single instance, so a test may call `secondInstance`
  // earlier without harm.
  let onSecondInstance: (args: string[]) => void = () => {};
  let rewriteHeaders: Parameters<Platform["rewriteResponseHeaders"]>[0] = ({ headers }) => headers;
  const display = {
    id: 1,
    bounds: { x: 0, y: 0, width: 1920, height: 1080 },
    workArea: { x: 0, y: 40, width: 1920, height: 1040 },
    scaleFactor: 1,
  };
  const register = (channel: string, handler: (event: IpcEvent, ...args: unknown[]) => unknown) => {
    // Plain, one-way and blocking channels share this one map. A name registered twice throws even
    // when the two registrations are of different kinds, where a plain `set` would silently drop
    // the first handler.
    if (handlers.has(channel)) throw new Error(`${channel} has two handlers`);
    handlers.set(channel, handler);
  };

  const platform: Platform = {
    app: {
      isPackaged,
      args,
      components: { engine: "1.0" },
      setName: () => {},
      setUserDataFolder: () => {},
      registerSchemes: () => {},
      folder: (name) => (name === "userData" ? userData : path.join(userData, name)),
      requestSingleInstance: async (listener) => {
        onSecondInstance = listener;
        return true;
      },
      whenReady: async () => {},
      on: events.on,
      quit: () => {
        // `host` is declared further down. That works because these methods run only after
        // `createFakeHost` has reached its declaration; nothing here may touch it while the object
        // is being built.
        host.hasQuit = true;
      },
      setAbout: () => {},
      registerLinkHandler: () => {},
    },
    ipc: { handle: register, on: register, handleBlocking: register },
    askToQuit: async () => {
      // Asks one window after the other and stops at the first that stays open. Windows before it
      // are closed by then, and `hasQuit` remains false.
      for (const window of host.windows) if (!(await window.closeByHand())) return false;
      host.hasQuit = true;
      return true;
    },
    createWindow: (windowOptions) => {
      // Closed windows stay in the list, so its length still gives a fresh number: the first
      // window gets 1, the next 2, even when the first is gone.
      const window = createFakeWindow(host.windows.length + 1, windowOptions);
      host.windows.push(window);
      return window;
    },
    serveScheme: (scheme, handler) => void schemes.set(scheme, handler),
    rewriteResponseHeaders: (rewrite) => {
      rewriteHeaders = rewrite;
    },
    sendSchemeTo: () => {},
    setApplicationMenu: (menu) => {
      host.menu = menu;
    },
    createTray: () => ({
      setMenu: (menu) => {
        host.trayMenu = menu;
      },
      onClick: () => () => {},
      destroy: () => {
        host.trayMenu = [];
      },
    }),
    dialogs: {
      open: async () => choose,
      // Saving ignores `choose` and accepts the proposed name as the user's answer.
      save: async (_owner, { defaultName }) => defaultName,
      message: async (_owner, message) => {
        host.messages.push(message);
        return 0;
      },
    },
    safeStorage: createClosedKeychain(),
    notifications: { isSupported: () => false, show: () => {} },
    screen: { primary: () => display, nearestToPointer: () => display },
    registerShortcut: async (accelerator, pressed) => {
      // A refused shortcut isn't recorded, so `host.shortcuts` holds just those that a test can
      // press.
      if (options.refuseShortcuts) return false;
      host.shortcuts.set(accelerator, pressed);
      return true;
    },
    unregisterShortcut: (accelerator) => void host.shortcuts.delete(accelerator),
    openExternal: async (url) => void host.openedUrls.push(url),
    openPath: async () => "",
    revealFile: () => {},
    downloads: () => 0,
    // Reads the flag at each call, so a test can fill the disk and free it again while the shell
    // runs.
    saveStorage: async () => !host.hasFullDisk,
    keepAwake: () => () => {},
    recordTrace: async () => {},
  };

  const host: FakeHost = {
    platform,
    windows: [],
    fire: events.fire,
    handles: (channel) => handlers.has(channel),
    invoke: async (window, channel, ...callArgs) => {
      const handler = handlers.get(channel);
      if (!handler) throw new Error(`no handler for ${channel}`);
      // A call without a window comes from a page with id -1 and an empty address, which lets
      // handlers read `page` without a check.
      const page = window?.page ?? { id: -1, url: "", isDestroyed: false, send() {}, async flushed() {} };
      return handler({ page, window }, ...callArgs);
    },
    secondInstance: (launchArgs) => onSecondInstance(launchArgs),
    openedUrls: [],
    messages: [],
    shortcuts: new Map(),
    menu: [],
    trayMenu: [],
    request: async (url) => (await schemes.get(new URL(url).protocol.slice(0, -1))?.(url)) ?? null,
    rewrite: (response) => rewriteHeaders(response),
    hasQuit: false,
    hasFullDisk: false,
  };
  return host;
}
