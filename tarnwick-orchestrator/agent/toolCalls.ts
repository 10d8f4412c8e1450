import { messageOf } from "../../src/lib/messageOf.ts";
import { shorten } from "../../src/lib/shorten.ts";
import { type AssistantMessage, readArguments, type ToolDefinition } from "../model/conversation.ts";
import { PermissionRefused } from "../permissions/permissionGate.ts";
import { RequestError } from "../requestError.ts";
import { definitionsOf, type Tool, type ToolContext, ToolError, type ToolResult, toolName } from "./tool.ts";

const nameOf = (definition: ToolDefinition): string => definition.function.name;

type Call = { id: string; name: string; text: string };
interface Outcome extends ToolResult {
  ok: boolean;
  /** What the thread says, when the output speaks to the model alone. */
  shown?: string;
}

const calledTools = (message: AssistantMessage): Call[] =>
  (message.tool_calls ?? []).flatMap((call) =>
    call.type === "function"
      ? [{ id: call.id, name: call.function.name, text: call.function.arguments }]
      : [],
  );

/** The thread joins a call and its diff by the path, so both must write it alike. */
function shownArguments(args: Record<string, unknown>, { folders }: ToolContext): Record<string, unknown> {
  const { path } = args;
  if (typeof path !== "string" || path.startsWith("/memories/")) return args;
  return { ...args, path: folders.locate(path).shown };
}

/** All that comes into the conversation from outside comes through here. */
async function runTool(tool: Tool, args: Record<string, unknown>, context: ToolContext): Promise<Outcome> {
  const hide = (text: string) => context.hide(tool.hide?.(text) ?? text);
  try {
    const result = await tool.run(args, context);
    return { ok: true, ...result, output: hide(result.output) };
  } catch (error) {
    context.signal.throwIfAborted();
    const expected = [ToolError, RequestError, PermissionRefused].some((type) => error instanceof type);
    if (!expected) console.error(`[tool] ${toolName(tool)} failed:`, error);
    const shown = error instanceof PermissionRefused && { shown: error.shown };
    return { ok: false, output: hide(messageOf(error)), ...shown };
  }
}

/** Shows a call, does it, and returns how to show its result; that happens in the order of the calls. */
function startCall(
  call: Call,
  tools: readonly Tool[],
  context: ToolContext,
): { result: Promise<Outcome>; longest: number; show: (outcome: Outcome) => void } {
  const named = tools.find((candidate) => toolName(candidate) === call.name);
  const given = readArguments(call.text);
  const { tool, args } = (given && named?.standsFor?.(given)) ?? { tool: named, args: given };
  const isHidden = tool?.hasOwnView && args;
  const shownName = tool?.shownName ?? call.name;
  const { longest = Number.POSITIVE_INFINITY } = tool ?? {};
  if (!isHidden)
    context.emit("tool_call", {
      tool: shownName,
      args: tool?.shownName ? (args ?? {}) : shownArguments(args ?? {}, context),
    });
  const refuse = (output: string) => Promise.resolve<Outcome>({ ok: false, output });
  return {
    result: !tool
      ? refuse(
          `${call.name} can't be used now. These tools can: ${definitionsOf(tools).map(nameOf).join(", ")}.`,
        )
      : args
        ? runTool(tool, args, context)
        : refuse(
            "The arguments aren't valid JSON. A long text may have been cut off: write it in smaller parts.",
          ),
    longest,
    show: ({ ok, output, shown = output, images }) => {
      if (!isHidden)
        context.emit("tool_result", {
          tool: shownName,
          ok,
          output: shorten(shown, longest),
          ...(images?.length && { images }),
        });
    },
  };
}

/** Neighbouring calls that don't disturb each other run side by side. */
function groupCalls(calls: readonly Call[], tools: readonly Tool[]): Call[][] {
  const isParallel = (call: Call | undefined) =>
    tools.some((tool) => tool.isParallel && toolName(tool) === call?.name);
  const groups: Call[][] = [];
  for (const call of calls) {
    const last = groups.at(-1);
    if (last && isParallel(call) && isParallel(last[0])) last.push(call);
    else groups.push([call]);
  }
  return groups;
}

/** A call isn't begun while the user is asked whether it may be done. `before`: the calls before it. */
const askingFirst = (context: ToolContext, before: number): ToolContext => ({
  ...context,
  ask: async (request) => {
    context.history.begin(before);
    const choice = await context.ask(request);
    context.history.begin(before + 1);
    return choice;
  },
});

/** Does everything the model asked for. Each result is kept as soon as it is there, whatever becomes of the others. */
export async function runToolCalls(
  message: AssistantMessage,
  tools: readonly Tool[],
  context: ToolContext,
): Promise<void> {
  const { history, signal } = context;
  let begun = 0;
  for (const group of groupCalls(calledTools(message), tools)) {
    signal.throwIfAborted();
    const first = begun;
    begun += group.length;
    history.begin(begun);
    // Of several side by side, the count can't tell which one waits.
    const own = group.length === 1 ? askingFirst(context, first) : context;
    const started = group.map((call, index) => {
      const { result, longest, show } = startCall(call, tools, own);
      const kept = result.then((outcome) => {
        // By then it is told as interrupted.
        signal.throwIfAborted();
        const output = outcome.ok ? outcome.output : `Error: ${outcome.output}`;
        const told = context.texts.cut(output, longest);
        history.finish(first + index, { output: told, images: outcome.images }, outcome.part);
        return outcome;
      });
      return { kept, show };
    });
    const all = Promise.allSettled(started.map(({ kept }) => kept));
    try {
      for (const { kept, show } of started) show(await kept);
    } finally {
      // Calls that are stopped still tell what they have changed by then.
      await all;
    }
  }
}
