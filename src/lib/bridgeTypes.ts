/** Records that cross the bridge between the shell and the UI: plain data only. */

export interface FetchInit {
  method?: string;
  headers?: Record<string, string>;
  body?: string | null;
}
export interface FetchResult {
  ok: boolean;
  status: number;
  statusText: string;
  /** Names in lower case. */
  headers: Record<string, string>;
  body: string;
}

/** `name` to `os`, and one version text for each component of the platform. */
export type AboutInfo = {
  name: string;
  version: string;
  commit: string;
  channel: "stable";
  buildTime: string;
  os: string;
} & Record<string, string>;

/** Opened by another program, such as a file manager. */
export interface OpenedFile {
  path: string;
  /** The repository around it, else its folder. */
  project: string;
}

/** What menus, tray, deep links and notifications ask the main window to do. */
export type MenuCommand =
  | {
      command:
        | "new-agent"
        | "open-folder"
        | "open-workspace"
        | "add-folder"
        | "save-workspace-as"
        | "close-workspace"
        | "new-terminal"
        | "new-browser"
        | "open-editor"
        | "settings";
      arg?: undefined;
    }
  | { command: "open-path"; arg: string }
  | { command: "open-workspace-file"; arg: string }
  | { command: "open-files"; arg: readonly OpenedFile[] }
  | { command: "open-agent"; arg: string }
  | { command: "open-module"; arg: string }
  /** An address made by `targetLink`. */
  | { command: "show-target"; arg: string }
  | { command: "clone-url"; arg: { url: string; ref: string } }
  | { command: "open-remote-repo"; arg: { owner: string; repo: string; ref: string } }
  | { command: "open-ssh"; arg: { host: string; folder: string } }
  | { command: "use-team-server"; arg: string }
  | { command: "install-mcp"; arg: { name: string; def: Record<string, unknown> } };

export interface RecentAgent {
  id: string;
  name: string;
}

export interface RunningWork {
  agents: number;
  commands: number;
  /** Command lines that end with the page. */
  pageCommands: string[];
  /** Unsaved ones that would end with the page. */
  texts: number;
}

export interface WorkspaceFolderEntry {
  path: string;
  name: string;
}
export interface WorkspaceFileData {
  file: string;
  name: string;
  folders: WorkspaceFolderEntry[];
  settings: Record<string, unknown>;
}
export interface WorkspaceSaveModel {
  folders?: WorkspaceFolderEntry[];
  settings?: Record<string, unknown>;
}
export type WorkspaceSaveResult = { ok: true; file: string; name: string } | { ok: false; error: string };

export interface PtySpawnOptions {
  id: string;
  cmd?: string;
  args?: string[];
  cols?: number;
  rows?: number;
  cwd?: string;
  /** The computer to which it leads: what runs there can't be seen from here. */
  host?: string;
  /** What the window notes down about the place where it shows it. With that the program outlasts its page. */
  tab?: unknown;
}

/** A program that an earlier page has left on its terminal. */
export interface FormerTerminal {
  id: string;
  tab: unknown;
  cols: number;
  rows: number;
}

/** Of the page that a browser pane shows. */
export interface PaneAddress {
  pane: string;
  url: string;
}

export interface HookRunArgs {
  command: string;
  cwd?: string;
  env?: Record<string, string>;
  stdin?: string;
  timeoutMs?: number;
}
export interface HookRunResult {
  /** null when the command was killed, timed out or could not start. */
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
}

export interface UserFsEntry {
  name: string;
  dir: boolean;
}

export interface EditorThemeFile {
  label: string;
  uiTheme: string;
  source: string;
  content: string;
}
export interface EditorImportScan {
  found: boolean;
  settings: string | null;
  keybindings: string | null;
  extensions: string[];
  themes: EditorThemeFile[];
}

export interface NotificationRequest {
  title: string;
  body: string;
  sound?: boolean;
  command?: string;
  arg?: unknown;
}

export interface MailServer {
  host: string;
  port: number;
  secure: boolean;
}
export interface MailAccount {
  id: string;
  email: string;
  name: string;
  user: string;
  imap: MailServer;
  smtp: MailServer;
}
export interface MailAccountInput {
  email: string;
  password: string;
  name?: string;
  user?: string;
  imap: MailServer;
  smtp: MailServer;
}
export interface MailAddress {
  name: string;
  address: string;
}
export interface MailMessageRef {
  account: string;
  box: string;
  uid: number;
  /** Of the folder's numbering: with another one, the number names another message. */
  validity?: string;
}
export interface MailListRequest {
  account: string;
  box: string;
  limit?: number;
  query?: string;
}
export interface MailFlagsRequest extends MailMessageRef {
  seen?: boolean;
  flagged?: boolean;
}
export interface MailSummary extends MailMessageRef {
  messageId: string;
  subject: string;
  from: MailAddress;
  to: MailAddress[];
  date: string;
  seen: boolean;
  flagged: boolean;
}
export interface MailListing {
  messages: MailSummary[];
  /** How many more are unread in the inbox; of other boxes nobody asks. */
  unseenBeside: number;
}
export interface MailMessage extends MailMessageRef {
  messageId: string;
  inReplyTo: string;
  references: string[];
  subject: string;
  date: string;
  from: MailAddress;
  replyTo: MailAddress[];
  to: MailAddress[];
  cc: MailAddress[];
  text: string;
  html: string;
  /** The mail's pictures as "data:" addresses. The page names them "cid:0@page", "cid:1@page" and so on; the others stand below it. */
  pictures: string[];
  attachments: { filename: string; size: number; contentType: string }[];
  /** The mail server found that the sender isn't who the message says. */
  isForged?: boolean;
  /** The text or the pictures were too long to be shown whole. */
  isCut?: boolean;
}
/** What became of a mail that is out. */
export interface MailSent {
  ok: true;
  /** Recipients whom the server didn't take, with its reasons. */
  refused?: { address: string; reason: string }[];
  /** The mail has gone out; its copy will be put into Sent when the server answers again. */
  isUnfiled?: boolean;
}
export interface MailSendRequest {
  /** The mail's own: sent twice with the same one, it reaches people once. */
  id?: string;
  account: string;
  to: string;
  cc?: string;
  subject: string;
  text: string;
  inReplyTo?: string;
  references?: string[];
}

export type UpdateTrack = "stable" | "early";
export type UpdateStatus =
  | { status: "checking" | "up-to-date" }
  | { status: "available" | "downloaded"; version: string }
  | { status: "downloading"; percent: number }
  | { status: "error"; message: string };

export interface OperatorPermissions {
  platform: string;
  screen: string;
  accessibility: boolean;
}
export interface OperatorStartOptions {
  task: string;
  token: string;
  base: string;
  model: Record<string, unknown>;
  autonomy: string;
  blockedApps: string[];
  maxSteps?: number;
}
export interface OperatorLogEntry {
  step: number;
  text: string;
  why: string;
  outcome: string;
}
export interface OperatorState {
  status: "idle" | "running" | "waiting" | "done" | "needs_you" | "stopped" | "failed";
  task: string;
  step: number;
  maxSteps: number;
  log: OperatorLogEntry[];
  current?: { text: string; why: string; risky: boolean };
  message?: string;
}

/** What the shell has to say for as long as it is so. */
export interface ShellNotice {
  /** A later notice of the same subject takes its place. */
  subject: string;
  text: string;
  isError: boolean;
}
