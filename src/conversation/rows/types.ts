/** What the thread draws: the rows that a session's events are folded into. */
import type {
  ConfirmOption,
  ElicitSchema,
  EventImage,
  QuestionAnswer,
  QuestionPrompt,
  SessionEventFields,
  TodoItem,
} from "../../lib/sessionEvents.ts";
import type { TerminalChunk } from "../../lib/terminalChunks.ts";

export type RowType =
  | "text"
  | "sys"
  | "action"
  | "diff"
  | "reasoning"
  | "explore"
  | "todos"
  | "terminal"
  | "confirm"
  | "question"
  | "elicit"
  | "iterate";

/** What a tool does; decides about summaries and the list of changed files. Services may name others. */
export type ActionKind = "explore" | "search" | "create" | "edit" | "run" | "other" | (string & {});

export interface ThreadRow {
  type: RowType;
  /** Name of a `Codicon`; "" for none. */
  icon: string;
  verb: string;
  target: string;
  /** Narration or reasoning. */
  text?: string;
  /** What the user must see, such as what came of one agent's work: never folded away with the steps around it. */
  isReport?: boolean;
  kind?: ActionKind;
  /** Id of the MCP server whose tool was called. */
  mcp?: string;
  /** Waits for its result. */
  inflight?: boolean;
  ok?: boolean;
  /** The turn ended before its result came. */
  unfinished?: boolean;
  images?: EventImage[];
  /** Beginning of a failed call's output. */
  detail?: string;
  /** Line range or pattern. */
  note?: string;
  symbol?: string;
  path?: string;
  add?: number;
  del?: number;
  /** All diffs of the step, one behind the other. */
  unified?: string;
  /** Length of a thought; absent while it goes on. */
  secs?: number;
  card?: ThreadCard;
}

export interface ExploreCard {
  kind: "explore";
  name: string;
  description?: string;
  model?: string;
  children: ThreadRow[];
  done: boolean;
  ok?: boolean;
}
export interface TodosCard {
  kind: "todos";
  items: TodoItem[];
  done: number;
  total: number;
  current?: string;
}
export interface TerminalCard {
  kind: "terminal";
  id: string;
  command: string;
  chunks: TerminalChunk[];
  done: boolean;
  exitCode?: number;
  /** What became of a command whose end nobody reported. */
  outcome?: "stopped" | "left running";
}
interface RequestBase {
  id: string;
  /** Who asks, where several agents work. */
  agent?: string | undefined;
  /** Nobody waits for the answer any more. */
  expired?: boolean;
}
export interface ConfirmCard extends RequestBase {
  kind: "confirm";
  title: string;
  detail?: string;
  risk?: SessionEventFields<"confirm_request">["risk"];
  command?: string;
  tool?: string;
  args?: Record<string, unknown>;
  options?: ConfirmOption[];
  resolved?: string;
}
export interface QuestionCard extends RequestBase {
  kind: "question";
  prompts: QuestionPrompt[];
  answered: boolean;
  answers?: (QuestionAnswer | undefined)[];
}
export interface ElicitCard extends RequestBase {
  kind: "elicit";
  server: string;
  message: string;
  schema: ElicitSchema;
  resolved?: "accept" | "decline" | "cancel";
  sent?: Record<string, unknown>;
}
export interface IterateCard extends RequestBase {
  kind: "iterate";
  reason: string;
  resolved?: string;
}
export type RequestCard = ConfirmCard | QuestionCard | ElicitCard | IterateCard;
export type ThreadCard = ExploreCard | TodosCard | TerminalCard | RequestCard;

export interface ThreadDigest {
  /** Plan steps, status labels and reasoning, for the transcript. */
  thinking: string[];
  /** Top level; the rows of a sub-agent lie in its card. */
  rows: ThreadRow[];
  /** Where the first thing is that the agent created. */
  readyPath?: string;
  /** Files that changed while commands ran, nobody can tell by whom. */
  unclear?: readonly string[];
  /** The answer; "" for none. */
  final: string;
  failed: string;
  /** What the agent does now. */
  liveLabel: string;
  /** The newest request that waits for the user. */
  pendingCard?: RequestCard;
  openBrowserUrl?: string;
}
