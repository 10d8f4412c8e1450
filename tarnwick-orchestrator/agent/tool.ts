import type { output, ZodObject } from "zod";
import { toJSONSchema } from "zod";
import type {
  EventImage,
  QuestionAnswer,
  QuestionPrompt,
  SessionEventFields,
  SessionEventType,
} from "../../src/lib/sessionEvents.ts";
import type { MemoryStore } from "../memory/memoryStore.ts";
import type { ToolDefinition } from "../model/conversation.ts";
import type { AskForPermission, PermissionGate } from "../permissions/permissionGate.ts";
import type { AgentFolders } from "./agentFolders.ts";
import type { KnownFiles } from "./knownFiles.ts";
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
  files: KnownFiles;
  permissions: PermissionGate;
  memory: MemoryStore;
  terminals: TerminalRuns;
  signal: AbortSignal;
  emit: EmitEvent;
  ask: AskForPermission;
  askQuestions: (prompts: QuestionPrompt[]) => Promise<QuestionAnswer[]>;
  /** Puts the form of an MCP server before the user. */
  fillForm: (form: SessionEventFields<"mcp_elicit">) => Promise<FormAnswer>;
  delegate: (task: DelegatedTask) => Promise<string>;
}

export interface ToolResult {
  output: string;
  images?: EventImage[];
}

/** A call that couldn't be done, in words from which the agent can go on. */
export class ToolError extends Error {}

export interface Tool {
  definition: ToolDefinition;
  /** How the thread names it, when models need another name. */
  shownName?: string;
  /** "read" tools change nothing and run nothing; agents that may only look get no others. */
  access: "read" | "write" | "run";
  /** Shows itself by events of its own instead of a row for the call. */
  hasOwnView?: boolean;
  /** May run beside its neighbours in the same answer. */
  isParallel?: boolean;
  run: (args: Record<string, unknown>, context: ToolContext) => Promise<ToolResult>;
}

interface ToolSpec<S extends ZodObject> extends Omit<Tool, "definition" | "run"> {
  name: string;
  description: string;
  parameters: S;
  run: (args: output<S>, context: ToolContext) => Promise<string | ToolResult>;
}

export function defineTool<S extends ZodObject>({
  name,
  description,
  parameters,
  run,
  ...rest
}: ToolSpec<S>): Tool {
  const { $schema: _, ...schema } = toJSONSchema(parameters, { io: "input" });
  return {
    ...rest,
    definition: { type: "function", function: { name, description, parameters: schema } },
    async run(args, context) {
      const parsed = parameters.safeParse(args);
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

/** Long outputs keep their beginning and end, where the news mostly stands. */
export function shorten(text: string, limit: number): string {
  if (text.length <= limit) return text;
  const head = Math.floor(limit * 0.4);
  const left = text.length - limit;
  return `${text.slice(0, head)}\n… ${left} characters left out …\n${text.slice(head - limit)}`;
}
