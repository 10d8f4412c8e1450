/** Bodies of the local service's HTTP interface, shared by the service and its client. */
import type { CompletionItem } from "vscode-languageserver-protocol";
import type { GitOrder } from "./gitOrders.ts";
import type { QuestionAnswer } from "./sessionEvents.ts";

export const DEFAULT_ORCHESTRATOR_URL = "http://localhost:8088";

/** Answers the commands that agents have left running when they had done their work. They end with the service. */
export const LEFT_RUNNING_PATH = "/v1/orchestrator/sessions/left-running";

export interface CommandResult {
  code: number;
  stdout: string;
  stderr: string;
}
/** A command that the user has started and that may take long. */
export interface UserCommand {
  id: string;
  cmd: string;
  /** Folder it belongs to. */
  root: string;
  /** What it was started from: a saved task's id, for instance. */
  source: string;
  startedAt: number;
  /** Absent while it runs. */
  code?: number;
}
export interface UserCommandRequest {
  cmd: string;
  root: string;
  /** Relative to `root`. */
  cwd: string;
  source: string;
}
/** What its stream tells, from the beginning for each reader. */
export type UserCommandEvent = { stream: "stdout" | "stderr"; text: string } | { code: number };

/** One child of a folder; `path` is relative to the root, with "/". */
export interface TreeEntry {
  name: string;
  path: string;
  is_dir: boolean;
}
/** What whoever watches a folder is told. */
export interface FolderNews {
  /** Something has changed that git doesn't ignore. */
  changed: boolean;
  /** Folders that git ignores and in which something has changed, relative to the watched one. */
  ignoredFolders: readonly string[];
  /** The system has no watches left, so changes are found later. */
  lacksWatches?: true;
}
export interface FileContent {
  path: string;
  content: string;
  /** The file is a link to one outside its folder. */
  leads_out?: true;
}
/** How a project wants a file formatted. */
export type FileStyle =
  | {
      /** The options by their names in the project's formatter. */
      options: Record<string, unknown>;
      /** What the options don't say is as the formatter usually has it. */
      isWhole: boolean;
      /** Why only the project itself can format by them. */
      reason?: string;
    }
  /** Why the file is left alone: another formatter, or a program of the project, has the last word on it. */
  | { options: null; reason: string };
/** That one request may ask for. */
export const MAX_FILES_AT_ONCE = 200;

/** Where a frame can show the page that was asked for. */
export interface FramedPage {
  url: string;
}
export interface MemoryFileEntry {
  path: string;
  scope: "user" | "session" | "repo";
  /** Bytes. */
  size: number;
}

export interface AgentSpec {
  key: string;
  name: string;
  role: "worker" | "reader" | (string & {});
  goal: string;
  depends_on: string[];
  /** Id of a built-in agent mode. */
  mode?: string;
}
export type PermissionLevel = "default-approvals" | "bypass-approvals" | "full-auto";
export interface PromptImage {
  media_type: string;
  /** Base64 without a data-URL prefix. */
  data: string;
}

/** Settings of the user that agents follow in every folder. */
export interface AgentWishes {
  /** Standing instructions. */
  rules?: string;
  /** For agents that only look around; absent: the model of the turn. */
  explore_model?: { model_class: string; model_override?: string };
  /** Notes about the project beside those in its own file. */
  notes?: string[];
  /** The agents start without the MCP servers that want a sign-in, and don't ask for it. */
  no_sign_in_wait?: boolean;
  /** The agents search the web without asking. */
  search_freely?: boolean;
  /** Names of built-in tools that they do without. */
  without_tools?: string[];
  /** Files and folders with rules, skills and subagents that don't count, relative to the root or beginning with "~/". */
  without_guidance?: string[];
  /** Searches also leave out what the ignore files in the folders above the root name. */
  ignore_from_parents?: boolean;
  /** Ignore files that are symbolic links don't count. */
  ignore_skips_links?: boolean;
}

/** What a new session and a further turn have in common. */
export interface TurnOptions {
  permission?: PermissionLevel;
  reasoning_effort?: string;
  context_size?: number;
  max_mode?: boolean;
  images?: PromptImage[];
  /** The run pauses each time this many dollars are spent; 0: never. */
  spend_chunk_usd: number;
  model_class: string;
  model_override?: string;
  /** The model gateway must not keep or train on anything of this request. */
  privacy_strict?: boolean;
  wishes?: AgentWishes;
}
export interface SessionSpec extends TurnOptions {
  /** Chosen by the client, a UUID: it knows the session also when the answer is lost. The same spec again does nothing. */
  id?: string;
  goal: string;
  agents: AgentSpec[];
  max_concurrency: number;
  root: string;
  extra_roots?: string[];
  allow: string[];
  deny: string[];
}
export interface ContinueRequest extends TurnOptions {
  message: string;
  /** A UUID of this message. It also names the branch that takes it when the session is busy with another one. */
  id?: string;
  /** What the user wrote before it, and was stopped or failed before the agent got it. */
  unheard?: string[];
  /** The newest message once more, since the work on it was cut off: what was done isn't to be done again. */
  again?: boolean;
  /** Built-in agent mode from this turn on; the session's mode stays when it is absent. */
  mode?: string;
  /** The user's command rules as they are now; those of the turn before hold when they are absent. */
  allow?: string[];
  deny?: string[];
}
/** For a second session with the same past. */
export interface CopyRequest {
  /** The copy's name. */
  id: string;
  /** A message that may have been answered by now, and is left out all the same. */
  without?: string;
  /** Only what came before this prompt, which the id of its `session_started` names. */
  before?: string;
}
export interface SessionReply {
  session_id: string;
}
/** What a stop ends: the agent, also what its turn has left running, or whatever the session has ever started. */
export type StopReach = "agent" | "turn" | "all";

export interface SessionStatusReply {
  /** The newest message that came with an id. */
  message_id?: string;
  status: "running" | (string & {});
  /** Commands that go on although the agent has done its work. */
  left_running?: string[];
}
export type CardDecision =
  | { kind: "confirm"; choice: string }
  | { kind: "iterate"; choice: "continue" | "pause" }
  /** Shell text to stand before the command. */
  | { kind: "git_access"; choice: string }
  | { kind: "question"; answers: QuestionAnswer[] };

export interface ExecRequest {
  cmd: string;
  /** Relative to `root`. */
  cwd: string;
  root: string;
  tty: boolean;
  /** The reply tells events as they come, one a line, in place of the result. */
  stream?: boolean;
  /** The user's own command, or one for a folder that they trust: its programs may lie in the folder itself. */
  isUsers?: boolean;
  /**
   * For commands that look at a repository which may be somebody else's: git starts nothing of it, unless it belongs to
   * this folder, the nearest around that the user trusts. "" for none.
   */
  trusted?: string;
  /** The command may have git run hooks, which may call programs of the folder. */
  runsHooks?: boolean;
  /** What changes in the folder meanwhile doesn't count as the work of an agent's command. */
  changesFiles?: boolean;
  /** Git keeps files by it that may come back later: who may read them is noted. */
  keepsFiles?: boolean;
  /** Names what goes on without its caller, until it is stopped by this name. */
  action?: string;
  /** What an action starts by `"$@"`. */
  program?: GitOrder;
  /** A file in `root`: the command is given text of it, and prints such text, in the encoding that the file has. */
  textOf?: string;
}

export type McpServerState = "connecting" | "needs_auth" | "ready" | "disabled" | "missing_secret" | "failed";

export interface McpPromptInfo {
  name: string;
  title?: string;
  description?: string;
  arguments?: { name: string; required?: boolean }[];
}
export interface McpResourceInfo {
  uri: string;
  name: string;
  title?: string;
  description?: string;
}
export interface McpResourceTemplateInfo {
  uriTemplate: string;
  name: string;
  title?: string;
  description?: string;
}
export interface McpServerStatus {
  name: string;
  state: McpServerState;
  /** The server came with the folder, and the user hasn't agreed to what it runs and gets. */
  needs_consent?: boolean;
  /** Why it failed. */
  error?: string;
  tool_count: number;
  /** "<server>__<tool>", and so are the keys of the next two. */
  tools: string[];
  tool_titles: Record<string, string>;
  /** The server's own names. */
  tool_remote: Record<string, string>;
  prompts: McpPromptInfo[];
  resources: McpResourceInfo[];
  resource_templates: McpResourceTemplateInfo[];
}
/** Body of the 409 answer when a provider doesn't let applications register themselves. */
export interface McpManualClient {
  error: "manual_client_required";
  authorization_server: string;
  redirect_uri: string;
  scopes: string[];
  detail: string;
  message: string;
}

/** This computer's end of a tunnel to another one. */
export interface HostLink {
  /** Where ssh puts the sockets "service" and "control", and finds "models". */
  folder: string;
}
export interface OwnPackage {
  /** Of the service that this computer can bring to hosts; null for kinds of computers that it has none for. */
  sha256: string | null;
  /** By which hosts tell this computer from others of the same user. */
  computer: string;
}
export interface HostPort {
  port: number;
}

/** What a language server offers at a place. It tells more of each when it is asked for by its list and index. */
export interface OfferList {
  list: number;
  items: CompletionItem[];
  /** There are more for the letters that may follow. */
  isIncomplete: boolean;
}

/** From where, how many characters, and what has come in their place. */
export type TextChange = [offset: number, length: number, text: string];

/** A text as a window sends it: whole, or by what has changed since it was sent under the name `base`. */
export interface SentText {
  text: string;
  base?: string | undefined;
  changes?: TextChange[] | undefined;
}
