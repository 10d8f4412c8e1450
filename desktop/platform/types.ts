/**
 * What the shell needs of a desktop host.
 *
 * Product code in desktop/ sees only these interfaces; a host implements them (desktop/platform/chromium).
 * What a host cannot do it reports through `null`, `false` or an empty list, never by pretending.
 */
import type { SafeStorage } from "../../system/safeStorage.ts";

export type Unsubscribe = () => void;

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface SchemePrivileges {
  scheme: "app" | "artifact";
  /** Other origins may fetch from it. */
  corsEnabled: boolean;
}

export interface SchemeResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | string;
}

export type HeaderList = [name: string, value: string][];

export interface ResponseInfo {
  /** As the product writes it: `app://…`, `artifact://…`, `http(s)://…`. */
  url: string;
  mainFrame: boolean;
  headers: HeaderList;
}

/** A page as the target and the sender of bridge messages. */
export interface PagePort {
  readonly id: number;
  /** Current address, in the product's own schemes. */
  readonly url: string;
  readonly isDestroyed: boolean;
  /** Dropped without an error when the page is gone. */
  send(channel: string, ...args: unknown[]): void;
  /** Resolves when the page has handled everything sent so far, or is gone. Paces floods such as terminal output. */
  flushed(): Promise<void>;
}

export interface IpcEvent {
  /** Taken from the connection that the message came through, never from the message. */
  page: PagePort;
  window: HostWindow | null;
}

export interface Ipc {
  handle(channel: string, handler: (event: IpcEvent, ...args: unknown[]) => unknown): void;
  on(channel: string, listener: (event: IpcEvent, ...args: unknown[]) => void): void;
  /** The asking page's script stands still until the promise settles. */
  handleBlocking(channel: string, handler: (event: IpcEvent, ...args: unknown[]) => Promise<unknown>): void;
}

export interface KeyInput {
  key: string;
  control: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  x?: number;
  y?: number;
  minWidth?: number;
  minHeight?: number;
  backgroundColor?: string;
  /** Default: true. */
  frame?: boolean;
  resizable?: boolean;
  minimizable?: boolean;
  maximizable?: boolean;
  fullscreenable?: boolean;
  focusable?: boolean;
  skipTaskbar?: boolean;
  alwaysOnTop?: false | "floating" | "screen-saver";
  visibleOnAllDesktops?: boolean;
  /** Left out of screen captures. */
  contentProtection?: boolean;
  /** macOS: hidden title bar with the window controls at this place. */
  insetControls?: { x: number; y: number };
  /** Modal child of this window. */
  parent?: HostWindow;
  /** The page gets the object `tarnwick`. Default: false. */
  bridge?: boolean;
  /** The page may hold embedded browser views. Default: false. */
  embeddedViews?: boolean;
}

export interface PageGone {
  reason: "clean-exit" | "killed" | "crashed" | "oom" | "launch-failed" | "abnormal-exit";
  exitCode: number;
}

/** Events of a window. Every subscription returns its own unsubscribe function. */
export interface WindowEvents {
  "ready-to-show": () => void;
  /** After every completed page load. */
  loaded: () => void;
  closed: () => void;
  focus: () => void;
  blur: () => void;
  "page-gone": (details: PageGone) => void;
  "page-title": (title: string) => void;
}

/**
 * Answers what the user has to be asked before the window goes, null where nothing would be lost. The question answers
 * whether it may go; the window's page has to be able to show it. `isReload`: only the page goes, and comes back.
 * `unsaved`: titles of web pages that would lose what was typed into them.
 */
export type CloseGuard = (isReload: boolean, unsaved: string[]) => Promise<(() => Promise<boolean>) | null>;

/** A window with its page; created hidden. */
export interface HostWindow {
  readonly id: number;
  readonly page: PagePort;
  readonly isDestroyed: boolean;
  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe;

  load(url: string): Promise<void>;
  /** `isByUser`: who is asked first where something would be lost. */
  reload(options?: { ignoreCache?: boolean; isByUser?: boolean }): Promise<void>;
  /** A page asks for a new window, or to leave its own address; answer whether it may. */
  setNavigationPolicy(policy: {
    allowNavigation(url: string): boolean;
    /** Called for each refused navigation and for every refused new window. New windows never open. */
    refused(url: string): void;
  }): void;
  /** Asked before the user closes the window or quits. null: it always may go. */
  setCloseGuard(guard: CloseGuard | null): void;
  /** Sees keys pressed with Control, Command or Alt before the page does; answer true to consume one. */
  setKeyFilter(filter: (input: KeyInput) => boolean): void;

  show(): void;
  showInactive(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  restore(): void;
  close(): void;
  destroy(): void;
  isVisible(): boolean;
  isFocused(): boolean;
  isMinimized(): boolean;

  getBounds(): Rect;
  setBounds(bounds: Partial<Rect>): void;
  isFullscreen(): boolean;
  setFullscreen(on: boolean): void;
  setTitle(title: string): void;
  getZoomLevel(): number;
  setZoomLevel(level: number): void;
  toggleDevTools(): void;
  isDevToolsOpen(): boolean;
  /** Lets frames of the page show web pages as a browser does. Answers when they may. */
  prepareWebPages(hostname: string): Promise<void>;
  /** Titles of the web pages that would lose what was typed into them, in one pane or in all. */
  unsavedPages(pane?: string): Promise<string[]>;
  /** Asks the user before the page in this pane loses what was typed into it. */
  mayLeavePage(pane: string): Promise<boolean>;
}

export type MenuRole =
  | "about"
  | "services"
  | "hide"
  | "hideOthers"
  | "showAll"
  | "quit"
  | "close"
  | "reload"
  | "forceReload"
  | "toggleDevTools"
  | "toggleFullscreen"
  | "editMenu"
  | "windowMenu";

export interface MenuItem {
  label?: string;
  role?: MenuRole;
  type?: "separator" | "radio";
  checked?: boolean;
  enabled?: boolean;
  /** For example "CmdOrCtrl+Alt+O". */
  accelerator?: string;
  /** false: shown, but the key is handled elsewhere. Default: true. */
  registerAccelerator?: boolean;
  click?: () => void;
  submenu?: MenuItem[];
}

export interface Tray {
  setMenu(items: MenuItem[]): void;
  onClick(listener: () => void): Unsubscribe;
  destroy(): void;
}

export interface OpenDialogOptions {
  title: string;
  kind: "file" | "folder";
  multiple?: boolean;
  filter?: { name: string; extensions: string[] };
}
export interface SaveDialogOptions {
  title: string;
  defaultName: string;
  filter?: { name: string; extensions: string[] };
}

export interface Dialogs {
  /** Chosen paths; empty when cancelled. */
  open(owner: HostWindow | null, options: OpenDialogOptions): Promise<string[]>;
  save(owner: HostWindow | null, options: SaveDialogOptions): Promise<string | null>;
  /** Index of the pressed button; -1 when closed without one. */
  message(
    owner: HostWindow | null,
    options: { title: string; message: string; detail?: string; buttons: string[]; kind?: "info" | "error" },
  ): Promise<number>;
}

export interface Notifications {
  isSupported(): boolean;
  show(options: { title: string; body: string; silent: boolean; onClick: () => void }): void;
}

export interface DisplayInfo {
  id: number;
  bounds: Rect;
  /** Without menu bar, dock and task bar. */
  workArea: Rect;
  scaleFactor: number;
}

export interface Screen {
  primary(): DisplayInfo;
  nearestToPointer(): DisplayInfo;
}

export interface AppEvents {
  /** The system asks to open a file with the application. */
  "open-file": (path: string) => void;
  "open-url": (url: string) => void;
  /** macOS: the dock icon was clicked. */
  activate: () => void;
  "window-focus": () => void;
  /** `isAgreed`: whoever would lose something was asked. The browser can let a window go by itself. */
  "all-windows-closed": (isAgreed: boolean) => void;
  /** All windows went away, and nobody has closed them. */
  "windows-lost": (reason: string) => void;
  /** The host waits for the promise, for a few seconds at the most. */
  "before-quit": () => void | Promise<void>;
}

export interface HostApp {
  readonly isPackaged: boolean;
  /** Command line without the executable and the entry script. */
  readonly args: readonly string[];
  /** Name of each component of the host in lower case, with its version. */
  readonly components: Record<string, string>;
  /** Must be called before `whenReady`. */
  setName(name: string): void;
  setUserDataFolder(path: string): void;
  registerSchemes(schemes: SchemePrivileges[]): void;
  folder(name: "userData" | "logs" | "resources" | "home"): string;
  /** Answers false when another instance holds the lock; that one got this launch's arguments. */
  requestSingleInstance(onSecondInstance: (args: string[]) => void): Promise<boolean>;
  whenReady(): Promise<void>;
  on<E extends keyof AppEvents>(event: E, listener: AppEvents[E]): Unsubscribe;
  quit(exitCode?: number): void;
  setAbout(about: {
    name: string;
    version: string;
    commit: string;
    credits: string;
    copyright: string;
  }): void;
  registerLinkHandler(scheme: string): void;
}

export interface Platform {
  app: HostApp;
  ipc: Ipc;
  /** Quits like the menu's "Quit". Answers whether it does: the user may want to keep something. */
  askToQuit(): Promise<boolean>;
  createWindow(options: WindowOptions): HostWindow;
  /** How many files web pages in the windows are putting into the user's folder just now. */
  downloads(): number;
  /** Writes down what the pages store. Answers false where the disk doesn't take it. */
  saveStorage(): Promise<boolean>;
  serveScheme(
    scheme: "app" | "artifact",
    handler: (url: string) => Promise<SchemeResponse | null> | SchemeResponse | null,
  ): void;
  /** Rewrites the headers of every response that reaches the shell's own windows. */
  rewriteResponseHeaders(rewrite: (response: ResponseInfo) => HeaderList): void;
  /** Servers that answer applications by the scheme of their pages. Said before the first window opens. */
  sendSchemeTo(origins: string[]): void;
  setApplicationMenu(menu: MenuItem[]): void;
  /** null when the system has no tray. */
  createTray(options: { icon: string; tooltip: string; template: boolean }): Tray | null;
  dialogs: Dialogs;
  safeStorage: SafeStorage;
  notifications: Notifications;
  screen: Screen;
  /** false when the system refuses the shortcut or has none. */
  registerShortcut(accelerator: string, pressed: () => void): Promise<boolean>;
  unregisterShortcut(accelerator: string): void;
  openExternal(url: string): Promise<void>;
  /** Empty text on success, else the system's error. */
  openPath(path: string): Promise<string>;
  revealFile(path: string): void;
  /** Keeps the system from suspending the application; the display may sleep. null when impossible. */
  keepAwake(): (() => void) | null;
  /** Records every category for the given time into the file. */
  recordTrace(file: string, durationMs: number): Promise<void>;
}
