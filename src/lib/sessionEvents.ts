/**
 * Events of an agent session: sent by the local service, folded and stored by the fleet, drawn by the thread.
 * Everything but `id`, `session_id`, `agent_id`, `at` and `type` may be missing in events of another service.
 */
interface EventBase {
  id: string;
  /** Session of the local service; "" for some events that the UI makes itself. */
  session_id: string;
  /** Key of the reporting agent; null at session level. */
  agent_id: string | null;
  /** ISO 8601, rising with every event of a session. */
  at: string;
  /** Milliseconds; used for durations. */
  ts?: number;
}

export interface TodoItem {
  id?: string;
  title: string;
  status: "pending" | "in_progress" | "completed" | "failed";
}
export interface ConfirmOption {
  label: string;
  choice: string;
}
export interface QuestionPrompt {
  question: string;
  options: { label: string; detail?: string }[];
  allow_custom?: boolean;
}
export interface QuestionAnswer {
  /** Index of the option; -1 for a typed answer. */
  choice: number;
  custom?: string;
}
export interface EventImage {
  media_type: string;
  data: string;
}

/** Schema of a form that an MCP server asks the user to fill in. */
export interface ElicitSchema {
  properties?: Record<
    string,
    {
      type?: "string" | "number" | "integer" | "boolean" | "array";
      title?: string;
      description?: string;
      enum?: string[];
      enumNames?: string[];
      /** Choices with titles. */
      oneOf?: { const: string; title?: string }[];
      /** Of a choice of several. */
      items?: { enum?: string[]; anyOf?: { const: string; title?: string }[] };
      format?: string;
      default?: unknown;
    }
  >;
  required?: string[];
}

interface EventFields {
  session_started: { goal: string };
  agent_spawned: { name: string; role: string };
  token: { text: string };
  plan: { steps: string[] };
  thinking: { text: string; duration_ms?: number; done?: boolean };
  /** `report`: what came of one agent's work beside others. */
  intent: { text: string; report?: boolean };
  status: { label: string };
  tool_call: { tool: string; args: Record<string, unknown> };
  tool_result: { tool: string; ok: boolean; output: string; images?: EventImage[] };
  /**
   * `before`, `after`: what the local service keeps the file's states under, null for no file; absent in events of earlier
   * versions. `order` rises from change to change: a command's are told when it ends, those made beside it at once.
   */
  diff: {
    path: string;
    unified: string;
    before?: string | null;
    after?: string | null;
    order?: number;
    /** Before it, the file was as in the last commit. */
    fresh?: true;
    /** Afterwards it was as in the commit before, or a stash has what was there: others' work may only be put aside. */
    aside?: true;
    /** A command put the file here that lay there. Others may have changed it. */
    movedFrom?: string;
  };
  /**
   * Files that changed while a command ran: by others at work there too, or they are too many or too large to tell.
   * Folders end in a slash.
   */
  unclear_changes: { paths: string[] };
  /**
   * Git has finished, or given up, what it had stopped for conflicts in a file: whatever was done to resolve them belongs to
   * that. `conflict`: how git had left the file.
   */
  conflict_ended: { path: string; conflict: string | null; order: number };
  /** The user has undone what the agent had done to a file by then, or has taken that back. */
  changes_undone: { path: string; order: number; isTakenBack?: true };
  operation: {
    tool: "create" | "edit" | "explore" | "search" | "run" | (string & {});
    verb?: string;
    target?: string;
    path?: string;
    symbol?: string;
    icon?: string;
    ok?: boolean;
    inflight?: boolean;
    add?: number;
    del?: number;
  };
  apply_state: { uri: string; symbol?: string; from_lines?: number; to_lines?: number };
  todos: { items: TodoItem[]; done: number; total: number; current?: string };
  /** `id` names the command: all its chunks share it. */
  terminal: {
    command: string;
    chunk: string;
    stream: "stdout" | "stderr";
    exit_code?: number | null;
    done?: boolean;
  };
  handoff: { from: string; to: string; reason: string };
  steered: { message: string };
  /** A plain `git push` or the like is about to run in this folder, and waits for the window's sign-in. */
  git_access: { folder: string };
  /** `id` names the exploration. */
  explore_start: { subagent: string; description: string; model?: string };
  explore_end: { subagent: string; description?: string; model?: string; ok: boolean };
  section_title: { text: string };
  checkpoint: { label: string };
  /** `retracted`: the answer broke off, and what came of it since the last step is said anew. */
  round_summary: { retracted?: boolean };
  confirm_request: {
    title: string;
    detail?: string;
    risk?: "read_only" | "modifies_local" | "modifies_remote";
    command?: string;
    tool?: string;
    args?: Record<string, unknown>;
    options?: ConfirmOption[];
  };
  confirm_resolved: { choice: string };
  question: { prompts: QuestionPrompt[] };
  question_answered: { answers: QuestionAnswer[] };
  iterate_request: { reason: string };
  iterate_resolved: { choice: string };
  mcp_elicit: { server: string; message: string; schema: ElicitSchema };
  mcp_elicit_resolved: { action: "accept" | "decline" | "cancel"; content?: Record<string, unknown> };
  usage: {
    model?: string;
    input_tokens?: number;
    output_tokens?: number;
    total_tokens?: number;
    context_tokens?: number;
    context_window?: number;
    spend_usd?: number;
    reserved_tokens?: number;
    system_tokens?: number;
    tool_def_tokens?: number;
    message_tokens?: number;
    tool_result_tokens?: number;
    file_tokens?: number;
  };
  agent_completed: { name: string; summary: string };
  /**
   * `lasting`: what waits behind it has to wait for the user, since it would fail as well or build on what isn't
   * there. `cut`: the service has ended in the midst of it, and the agent can go on from there. `modelUnavailable`:
   * another model may answer.
   */
  agent_failed: { name: string; error: string; lasting?: boolean; cut?: boolean; modelUnavailable?: boolean };
  session_completed: { merged?: number; rejected?: number };
}

export type SessionEventType = keyof EventFields;
export type SessionEventFields<T extends SessionEventType> = EventFields[T];
export type SessionEventOf<T extends SessionEventType> = EventBase & { type: T } & EventFields[T];
export type SessionEvent = { [T in SessionEventType]: SessionEventOf<T> }[SessionEventType];
