import type { output, ZodObject } from "zod";
import { toJSONSchema } from "zod";
import type {
  EventImage,
  QuestionAnswer,
  QuestionPrompt,
  SessionEventFields,
  SessionEventType,
} from "../../src/lib/sessionEvents.ts";
import type { ChangeRecorder } from "../changes/changeRecorder.ts";
import type { MemoryStore } from "../memory/memoryStore.ts";
import type { ToolDefinition } from "../model/conversation.ts";
import type { AskForPermission, PermissionGate } from "../permissions/permissionGate.ts";
import type { AgentFolders } from "./agentFolders.ts";
import type { History } from "./history.ts";
import type { KnownFiles } from "./knownFiles.ts";
import type { LongTexts } from "./longTexts.ts";
import type { TerminalRuns } from "./terminalRuns.ts";

/** Reports what an agent does; the reporting agent is known already. */
export type EmitEvent = <T extends SessionEventType>(
  type: T,
  fields: SessionEventFields<T>,
  id?: string,
) => void;

export interface DelegatedTask {
  subagent: string;
  description: string;
  prompt: string;
}

export type FormAnswer = SessionEventFields<"mcp_elicit_resolved">;

/** What the tools of one agent work with. */
export interface ToolContext {
  folders: AgentFolders;
  history: History;
  files: KnownFiles;
  texts: LongTexts;
  permissions: PermissionGate;
  memory: MemoryStore;
  terminals: TerminalRuns;
  changes: ChangeRecorder;
  signal: AbortSignal;
  /** Leaves out what the agent's programs know and neither the model nor a file of the conversation may. */
  hide: (text: string) => string;
  /** The user wants no questions about searches of the web. */
  searchesFreely: boolean;
  emit: EmitEvent;
  ask: AskForPermission;
  askQuestions: (prompts: QuestionPrompt[]) => Promise<QuestionAnswer[]>;
  /** Puts the form of an MCP server before the user. */
  fillForm: (form: SessionEventFields<"mcp_elicit">) => Promise<FormAnswer>;
  /** Shell text that lets git sign in to the remotes of a folder as the window's own commands do; "" for none. */
  gitAccess: (folder: string) => Promise<string>;
  delegate: (task: DelegatedTask) => Promise<ToolResult>;
}

export interface ToolResult {
  /** Default: true. */
  ok?: boolean;
  output: string;
  images?: EventImage[];
  /** Of the helper whose work this tells: see `Part`. */
  part?: string;
}

/** A call that couldn't be done, in words from which the agent can go on. */
export class ToolError extends Error {}

export interface Tool {
  definition: ToolDefinition;
  /** How the thread names it, when models need another name. */
  shownName?: string;
  /** No request names it. The model has to find it first, and may then call it like any other. */
  isUntold?: boolean;
  /** "read" tools change nothing and run nothing; agents that may only look get no others. */
  access: "read" | "write" | "run";
  /** Shows itself by events of its own instead of a row for the call. */
  hasOwnView?: boolean;
  /** May run beside its neighbours in the same answer. */
  isParallel?: boolean;
  /** The same call may get further each time, as "next page" does. Only its results then tell whether an agent goes in circles. */
  goesOn?: boolean;
  /** Of a longer result the model gets the beginning and the end, and the name of the file that holds all of it. */
  longest?: number;
  /** Leaves the secrets of the tool's own program out of what it answers. */
  hide?: (text: string) => string;
  /** The other tool's call that some of its own stand for: the user sees that one. */
  standsFor?: (args: Record<string, unknown>) => ToolCall | null;
  run: (args: Record<string, unknown>, context: ToolContext) => Promise<ToolResult>;
}

export interface ToolCall {
  tool: Tool;
  args: Record<string, unknown>;
}

interface ToolSpec<S extends ZodObject> extends Omit<Tool, "definition" | "run" | "standsFor"> {
  name: string;
  description: string;
  parameters: S;
  standsFor?: (args: output<S>) => ToolCall | null;
  run: (args: output<S>, context: ToolContext) => Promise<string | ToolResult>;
}

/** Text that a number, list or record was put into, or the other way round. */
function inOtherForm(value: unknown): unknown {
  if (typeof value !== "string") return JSON.stringify(value, null, 2);
  try {
    return JSON.parse(value);
  } catch {
    return value;
  }
}

/** Models write null for what they leave out, lists as text, and the text of a JSON file as a record. */
function parseArguments<S extends ZodObject>(schema: S, args: Record<string, unknown>) {
  const given = JSON.parse(JSON.stringify(args, (_, value) => value ?? undefined)) as typeof args;
  const parsed = schema.safeParse(given);
  if (parsed.success) return parsed;
  const wrong = new Set(parsed.error.issues.map(({ path }) => path[0]));
  const entries = Object.entries(given).map(([name, value]) => [
    name,
    wrong.has(name) ? inOtherForm(args[name]) : value,
  ]);
  const again = schema.safeParse(Object.fromEntries(entries));
  return again.success ? again : parsed;
}

/** Limits that every number has anyway only cost tokens. */
function withoutSafeLimits({ jsonSchema }: { jsonSchema: { minimum?: number; maximum?: number } }): void {
  if (jsonSchema.minimum === Number.MIN_SAFE_INTEGER) delete jsonSchema.minimum;
  if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
}

export function defineTool<S extends ZodObject>({
  name,
  description,
  parameters,
  standsFor,
  run,
  ...rest
}: ToolSpec<S>): Tool {
  const { $schema: _, ...schema } = toJSONSchema(parameters, { io: "input", override: withoutSafeLimits });
  return {
    ...rest,
    definition: { type: "function", function: { name, description, parameters: schema } },
    ...(standsFor && {
      standsFor(args) {
        const { data } = parseArguments(parameters, args);
        return data ? standsFor(data) : null;
      },
    }),
    async run(args, context) {
      const parsed = parseArguments(parameters, args);
      if (!parsed.success) {
        const issues = parsed.error.issues.map(
          (issue) => `${issue.path.join(".") || "arguments"}: ${issue.message}`,
        );
        throw new ToolError(`The arguments don't fit. ${issues.join("; ")}`);
      }
      const result = await run(parsed.data, context);
      return typeof result === "string" ? { output: result } : result;
    },
  };
}

export const toolName = (tool: Tool): string => tool.definition.function.name;

/** What a request tells the model of them. */
export const definitionsOf = (tools: readonly Tool[]): ToolDefinition[] =>
  tools.flatMap(({ definition, isUntold }) => (isUntold ? [] : [definition]));
