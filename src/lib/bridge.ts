/**
 * The one table of everything the UI can ask of the shell.
 *
 * The bridge script in the page, the types of the shell's handlers and the UI's accessor are all made
 * from it, so a method exists everywhere or nowhere.
 */
import type {
  AboutInfo,
  EditorImportScan,
  FetchInit,
  FetchResult,
  FormerTerminal,
  HookRunArgs,
  HookRunResult,
  MailAccount,
  MailAccountInput,
  MailFlagsRequest,
  MailListing,
  MailListRequest,
  MailMessage,
  MailMessageRef,
  MailSendRequest,
  MailSent,
  MenuCommand,
  NotificationRequest,
  OperatorPermissions,
  OperatorStartOptions,
  OperatorState,
  PaneAddress,
  PtySpawnOptions,
  RecentAgent,
  RunningWork,
  ShellNotice,
  UpdateStatus,
  UpdateTrack,
  UserFsEntry,
  WorkspaceFileData,
  WorkspaceSaveModel,
  WorkspaceSaveResult,
} from "./bridgeTypes.ts";
import type { FoundWords, SessionNotes, StoredSession, StoredText } from "./storedSessions.ts";

// biome-ignore lint/suspicious/noExplicitAny: a signature of any shape
type AnyFunction = (...args: any[]) => any;
export type ChannelKind = "request" | "send" | "blocking" | "event";

export interface BridgeEntry<K extends ChannelKind, C extends string, F extends AnyFunction> {
  readonly kind: K;
  readonly channel: C;
  /** Exists for the type checker only. */
  readonly signature?: F;
}

const entry =
  <K extends ChannelKind>(kind: K) =>
  <C extends string>(channel: C) => ({
    as: <F extends AnyFunction>(): BridgeEntry<K, C, F> => ({ kind, channel }),
  });

const request = entry("request");
const send = entry("send");
const blocking = entry("blocking");
const event = entry("event");

export const bridgeTable = {
  appVersion: request("app:version").as<() => string>(),
  about: request("app:about").as<() => AboutInfo>(),
  orchestratorUrl: request("app:orchestratorUrl").as<() => string>(),
  openExternal: request("app:openExternal").as<(url: string) => boolean>(),
  registerArtifact: request("artifact:register").as<(html: string, mayUseNetwork?: boolean) => string>(),
  openLogsFolder: request("app:openLogsFolder").as<() => string>(),
  openUserDataFolder: request("app:openUserDataFolder").as<() => string>(),
  /** What the user gives to agents in every project. */
  openConfigFolder: request("app:openConfigFolder").as<() => string>(),
  captureTrace: request("app:captureTrace").as<() => string | null>(),
  fetch: request("net:fetch").as<(url: string, init?: FetchInit) => FetchResult>(),

  pty: {
    spawn: request("pty:spawn").as<(options: PtySpawnOptions) => void>(),
    write: send("pty:write").as<(id: string, data: string) => void>(),
    resize: send("pty:resize").as<(id: string, cols: number, rows: number) => void>(),
    kill: send("pty:kill").as<(id: string) => void>(),
    /** The commands that run in it. */
    running: request("pty:running").as<(id: string) => string[]>(),
    /** Whether a program can begin there: it is a folder of this computer. */
    hasFolder: request("pty:hasFolder").as<(folder: string) => boolean>(),
    /**
     * What the page before this one has left running. Spawned under its id, a program goes on in this page, after all
     * that it has shown before. Those without a tab end.
     */
    takeOver: request("pty:takeOver").as<() => FormerTerminal[]>(),
    onData: event("pty:data").as<(id: string, data: string) => void>(),
    onExit: event("pty:exit").as<(id: string) => void>(),
  },
  dialog: {
    pickFolder: request("dialog:pickFolder").as<(purpose?: "clone") => string | null>(),
    pickFile: request("dialog:pickFile").as<() => string | null>(),
    pickWorkspaceFile: request("dialog:pickWorkspaceFile").as<() => string | null>(),
    pickFolders: request("dialog:pickFolders").as<() => string[]>(),
    saveWorkspaceFile: request("dialog:saveWorkspaceFile").as<(defaultName?: string) => string | null>(),
    promptSync: blocking("dialog:promptSync").as<(message?: string, value?: string) => string | null>(),
  },
  remote: {
    machine: request("remote:machine").as<() => { name: string; platform: "mac" | "win" | "linux" | "" }>(),
    keepAwake: request("remote:keepAwake").as<(on: boolean) => boolean>(),
  },
  workspace: {
    readWorkspaceFile: request("workspace:readWorkspaceFile").as<
      (file: string) => WorkspaceFileData | { error: string }
    >(),
    saveWorkspaceFile: request("workspace:saveWorkspaceFile").as<
      (file: string, model: WorkspaceSaveModel) => WorkspaceSaveResult
    >(),
  },
  window: {
    toggleFullscreen: request("window:toggleFullscreen").as<() => void>(),
    toggleDevTools: request("window:toggleDevTools").as<() => void>(),
    /** Both ask first where that would end a program in a terminal. */
    reload: request("window:reload").as<() => void>(),
    forceReload: request("window:forceReload").as<() => void>(),
    resetZoom: request("window:resetZoom").as<() => void>(),
    zoom: request("window:zoom").as<(direction: "in" | "out") => void>(),
    /** Awaited before a frame shows a web page under its own address. */
    prepareWebPages: request("window:prepareWebPages").as<(hostname: string) => void>(),
    /** Titles of the web pages that would lose what was typed into them, in one pane or in all. */
    unsavedPages: request("window:unsavedPages").as<(pane?: string) => string[] | undefined>(),
    /** Asks the user before the page in this pane loses what was typed into it. */
    mayLeavePage: request("window:mayLeavePage").as<(pane: string) => boolean | undefined>(),
    /** For the page that comes after this one, and for it alone. */
    keepAddresses: send("window:keepAddresses").as<(addresses: PaneAddress[]) => void>(),
    takeAddresses: request("window:takeAddresses").as<() => PaneAddress[]>(),
    setTitle: request("window:setTitle").as<(title: string) => void>(),
    /** The page is about to go. It answers with `textsSaved` once its texts are in their files. */
    onSaveTexts: event("window:saveTexts").as<() => void>(),
    textsSaved: send("window:textsSaved").as<() => void>(),
    /** What would be cut off if the application ended now. */
    setWork: send("window:setWork").as<(work: RunningWork) => void>(),
  },
  hooks: {
    run: request("hook:run").as<(args: HookRunArgs) => HookRunResult>(),
  },
  userFs: {
    read: request("userfs:read").as<(rel: string) => string | null>(),
    list: request("userfs:list").as<(rel: string) => UserFsEntry[]>(),
    home: request("userfs:home").as<() => string>(),
  },
  sessions: {
    list: request("sessions:list").as<() => StoredSession[]>(),
    /** null when there is none that could be read. */
    read: request("sessions:read").as<(id: string) => StoredText | null>(),
    /** For the next `list` and `find`; kept only while the files are as they were read. */
    note: request("sessions:note").as<(id: string, stamp: string, notes: SessionNotes) => boolean>(),
    /** The words in lower case. */
    find: request("sessions:find").as<(words: string[]) => FoundWords[]>(),
    /** Long texts come in pieces, so that none holds up the page: `write` brings the last one. */
    writePiece: request("sessions:writePiece").as<(id: string, index: number, piece: string) => boolean>(),
    write:
      request("sessions:write").as<
        (id: string, json: string, pieces?: number, notes?: SessionNotes) => boolean
      >(),
    append: request("sessions:append").as<(id: string, text: string, notes?: SessionNotes) => boolean>(),
    remove: request("sessions:remove").as<(id: string) => boolean>(),
  },
  editorImport: {
    scan: request("editorimport:scan").as<(editor: "cursor" | "vscode") => EditorImportScan>(),
  },
  secrets: {
    get: request("secret:get").as<(name: string) => string | null>(),
    set: request("secret:set").as<(name: string, value: string) => boolean>(),
    list: request("secret:list").as<() => string[]>(),
    delete: request("secret:delete").as<(name: string) => true>(),
  },
  shellNotices: {
    list: request("shell-notices:list").as<() => ShellNotice[]>(),
    onChange: event("shell-notices:change").as<(notices: ShellNotice[]) => void>(),
  },
  notify: {
    supported: request("notify:supported").as<() => boolean>(),
    show: request("notify:show").as<(request: NotificationRequest) => boolean>(),
  },
  /** Shows the window to a user who comes back from another program. */
  comeForward: send("window:come-forward").as<() => void>(),
  /** Moves to a team's server, or back to this computer (null), and loads the window anew. */
  useServer: request("server:use").as<(address: string | null) => void>(),
  orchestrator: {
    setModelAuth: request("orchestrator:setModelAuth").as<(token: string | null) => void>(),
  },
  mail: {
    accounts: request("mail:accounts").as<() => MailAccount[]>(),
    add: request("mail:add").as<(input: MailAccountInput) => MailAccount>(),
    renewPassword: request("mail:password").as<(login: { account: string; password: string }) => true>(),
    remove: request("mail:remove").as<(id: string) => true>(),
    list: request("mail:list").as<(query: MailListRequest) => MailListing>(),
    read: request("mail:read").as<(query: MailMessageRef) => MailMessage>(),
    flags: request("mail:flags").as<(query: MailFlagsRequest) => true>(),
    archive: request("mail:archive").as<(query: MailMessageRef) => true>(),
    send: request("mail:send").as<(mail: MailSendRequest) => MailSent>(),
  },
  update: {
    check: request("update:check").as<() => void>(),
    getChannel: request("update:getChannel").as<() => UpdateTrack>(),
    setChannel: request("update:setChannel").as<(track: string) => UpdateTrack>(),
    install: request("update:install").as<() => void>(),
    getStatus: request("update:getStatus").as<() => UpdateStatus | null>(),
    onStatus: event("update:status").as<(status: UpdateStatus) => void>(),
  },
  operator: {
    permissions: request("operator:permissions").as<() => OperatorPermissions>(),
    request: request("operator:request").as<(kind: string) => OperatorPermissions>(),
    start: request("operator:start").as<(options: OperatorStartOptions) => OperatorState>(),
    state: request("operator:state").as<() => OperatorState>(),
    decide: send("operator:decide").as<(choice: "stop" | "skip" | "approve") => void>(),
    closeHud: send("operator:close-hud").as<() => void>(),
    onState: event("operator:state").as<(state: OperatorState) => void>(),
  },
  menu: {
    onCommand: event("menu:command").as<(command: MenuCommand) => void>(),
  },
  tray: {
    setShown: send("tray:shown").as<(on: boolean) => void>(),
    setRecentAgents: send("tray:recent-agents").as<(agents: RecentAgent[]) => void>(),
  },
  varoOverlay: {
    setEnabled:
      request("varo-overlay:set-enabled").as<(on: boolean) => { active: boolean; accelerator: string }>(),
    hide: send("varo-overlay:hide").as<() => void>(),
    /** On the assistant, or on what the link names. */
    openFull: send("varo-overlay:open-full").as<(link?: string) => void>(),
    onShown: event("varo-overlay:shown").as<() => void>(),
  },
} as const;

type Table = typeof bridgeTable;

type MethodOf<E> =
  E extends BridgeEntry<"request", string, infer F>
    ? (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>
    : E extends BridgeEntry<"event", string, infer F>
      ? (callback: F) => () => void
      : E extends BridgeEntry<"send" | "blocking", string, infer F>
        ? F
        : never;

type MembersOf<T> = {
  [K in keyof T]: T[K] extends { kind: ChannelKind } ? MethodOf<T[K]> : MembersOf<T[K]>;
};

/** The object `tarnwick` as the page sees it. */
export type TarnwickBridge = MembersOf<Table> & {
  /** Absolute path behind a file that the user dropped on the page, "" when it cannot be told. */
  pathForFile(file: File): string;
  readonly __shell: string;
};

type EntriesOf<T> = { [K in keyof T]: T[K] extends { kind: ChannelKind } ? T[K] : EntriesOf<T[K]> }[keyof T];
type AnyEntry = EntriesOf<Table>;

/** Signature by channel, one map for each kind of channel. */
type SignaturesOf<K extends ChannelKind> = {
  [E in Extract<AnyEntry, { kind: K }> as E["channel"]]: E extends BridgeEntry<K, string, infer F>
    ? F
    : never;
};
export type RequestChannels = SignaturesOf<"request">;
export type SendChannels = SignaturesOf<"send">;
export type BlockingChannels = SignaturesOf<"blocking">;
export type EventChannels = SignaturesOf<"event">;
