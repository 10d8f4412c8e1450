import { randomUUID } from "node:crypto";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { AgentSpec } from "../../src/lib/orchestratorApi.ts";
import { AgentFolders } from "../agent/agentFolders.ts";
import { type AgentSetup, runAgent } from "../agent/agentRun.ts";
import type { History } from "../agent/history.ts";
import { beginStanding, continueStanding, instructionsOf, type Standing } from "../agent/instructions.ts";
import { KnownFiles } from "../agent/knownFiles.ts";
import { type AgentMode, modeOf } from "../agent/modes.ts";
import { recordTurn } from "../agent/recordChanges.ts";
import { systemPrompt } from "../agent/systemPrompt.ts";
import {
  type DelegatedTask,
  definitionsOf,
  type ToolContext,
  ToolError,
  type ToolResult,
} from "../agent/tool.ts";
import { toolset } from "../agent/toolset.ts";
import { type ToolDefinition, userMessage } from "../model/conversation.ts";
import type { ModelChoice } from "../model/modelClient.ts";
import type { SessionRecord } from "./sessionRecord.ts";
import { eventsOf, type TurnScope } from "./turnScope.ts";
import { userRequests } from "./userRequests.ts";

const PROJECT_NOTES = "/memories/repo/memories.md";
const PROJECT_NOTES_FILE = ".tarnwick/memories.md";
const REPORT_BACK = "Another agent gave you this task. Your last message is your report to it.";

interface AgentWork extends Pick<AgentSetup, "context" | "speaksInPieces"> {
  mode: AgentMode;
  /** Default: the model of the turn. */
  choice?: Pick<ModelChoice, "model_class" | "model_override"> | undefined;
  /** Helpers have no helpers. */
  canDelegate: boolean;
}

function modelChoice(options: SessionRecord["options"]): ModelChoice {
  const { reasoning_effort, model_class, model_override, max_mode, privacy_strict } = options;
  const effort = reasoning_effort === "auto" ? undefined : reasoning_effort;
  return { model_class, model_override, max_mode, privacy_strict, reasoning_effort: effort };
}

/** The text of the project's file, and behind it what stands only elsewhere. */
function withNotes(text: string, others: readonly string[] = []): string {
  const known = new Set(
    text.split("\n").map((line) =>
      line
        .replace(/^\s*-\s+/, "")
        .trim()
        .toLowerCase(),
    ),
  );
  const missing = others.filter((note) => !known.has(note.toLowerCase()));
  return [text.trimEnd(), ...missing.map((note) => `- ${note}`)].filter(Boolean).join("\n");
}

async function work(scope: TurnScope, { mode, canDelegate, choice, ...setup }: AgentWork): Promise<string> {
  const { services, session, guidance, mcpTools, spending } = scope;
  const { record } = session;
  const { history } = setup.context;
  const { memory, model, firstRetryMs } = services;
  const wishes = record.options.wishes ?? {};
  const neverAsk = record.options.permission === "full-auto";
  const memories = await memory.list(record.root);
  const sections = systemPrompt({
    root: record.root,
    extraRoots: record.extraRoots,
    mode,
    guidance,
    memories: memories.filter((file) => file.path !== PROJECT_NOTES),
    projectNotes: wishes.without_guidance?.includes(PROJECT_NOTES_FILE)
      ? ""
      : withNotes(await memory.read(PROJECT_NOTES, record.root).catch(() => ""), wishes.notes),
    userRules: wishes.rules ?? "",
    canDelegate,
    neverAsk,
  });
  const before = history.state.standing;
  const namesIn = (definitions: readonly ToolDefinition[]) => definitions.map((tool) => tool.function.name);
  let told = new Set(namesIn(before?.tools ?? []));
  const tools = () => {
    const usable = toolset({
      access: mode.access,
      neverAsk,
      canDelegate,
      without: wishes.without_tools ?? [],
      mcpTools: mcpTools(),
      told,
    });
    told = new Set([...told, ...namesIn(definitionsOf(usable))]);
    return usable;
  };
  const fresh = beginStanding(sections, definitionsOf(tools()));
  const { standing, news } = before
    ? continueStanding(before, fresh.first, fresh.tools)
    : { standing: fresh, news: "" };
  const keep = (current: Standing) => {
    history.setStanding(current);
    told = new Set(namesIn(current.tools));
    return instructionsOf(current);
  };
  history.preface(news);
  return runAgent({
    ...setup,
    model,
    choice: { ...modelChoice(record.options), ...choice },
    // The user chose the size for the turn's model.
    contextSize: choice ? 0 : (record.options.context_size ?? 0),
    instructions: keep(standing),
    renewInstructions: () => keep(fresh),
    tools,
    firstRetryMs,
    onSpent: ({ costUsd, tokens }) => {
      record.spentUsd += costUsd;
      const totalTokens = (record.usedTokens ?? 0) + tokens;
      record.usedTokens = totalTokens;
      session.save();
      return { totalUsd: record.spentUsd, totalTokens, mayGoOn: spending.book(costUsd) };
    },
  });
}

/** Another agent works on a part; its steps are shown inside the caller's. */
async function delegate(
  scope: TurnScope,
  caller: ToolContext,
  callerMode: AgentMode,
  { subagent, description, prompt }: DelegatedTask,
): Promise<ToolResult> {
  const own = scope.guidance.subagents.find((agent) => agent.name === subagent);
  if (!own && subagent !== "explore" && subagent !== "worker") {
    throw new ToolError(`There is no agent named ${subagent}.`);
  }
  const id = randomUUID();
  const emit = eventsOf(scope.emit, id);
  const { options } = scope.session.record;
  const explorer = subagent === "explore" ? options.wishes?.explore_model : undefined;
  // Both members: another class must not meet the turn's override.
  const choice = explorer && { model_class: explorer.model_class, model_override: explorer.model_override };
  const { model_override, model_class } = choice ?? options;
  caller.emit("explore_start", { subagent, description, model: model_override ?? model_class }, id);
  const part = caller.history.part(subagent);
  part.history.ask(userMessage(prompt), prompt);
  let ok = false;
  try {
    const summary = await work(scope, {
      mode: {
        access: subagent === "explore" || own?.onlyLooks ? "look" : callerMode.access,
        instructions: [own?.prompt, REPORT_BACK].filter(Boolean).join("\n\n"),
      },
      // Questions to the user stay with the caller, where the thread shows that it waits.
      context: { ...caller, history: part.history, files: new KnownFiles(), emit },
      speaksInPieces: true,
      canDelegate: false,
      choice,
    });
    emit("agent_completed", { name: subagent, summary });
    ok = true;
    return { output: summary, part: part.id };
  } catch (error) {
    caller.signal.throwIfAborted();
    return { ok: false, output: `${messageOf(error)}\n\n${part.giveUp()}`, part: part.id };
  } finally {
    caller.emit("explore_end", { subagent, ok }, id);
  }
}

function toolContext(scope: TurnScope, key: string, mode: AgentMode, history: History): ToolContext {
  const { services, session, signal } = scope;
  const { cards, permissions, record, terminals, knownFiles, texts } = session;
  const files = knownFiles.get(key) ?? new KnownFiles();
  knownFiles.set(key, files);
  const emit = eventsOf(scope.emit, key);
  const context: ToolContext = {
    folders: new AgentFolders(record.root, record.extraRoots, permissions, scope.isIgnored, texts.folder),
    texts,
    history,
    files,
    permissions,
    memory: services.memory,
    terminals,
    changes: services.changes,
    signal,
    hide: services.hider.hide,
    searchesFreely: record.options.wishes?.search_freely ?? false,
    emit,
    ...userRequests(cards, emit, signal),
    delegate: (task) => delegate(scope, context, mode, task),
  };
  return context;
}

/**
 * Lets one of the session's agents go on with what its history ends with, and gives its last words. `onSaid`: it has
 * spoken them. What is said to it from then on, while its changes are gathered, it no longer hears.
 */
export function runSessionAgent(
  scope: TurnScope,
  agent: AgentSpec,
  history: History,
  onSaid: () => void,
): Promise<string> {
  const mode = modeOf(agent);
  const context = toolContext(scope, agent.key, mode, history);
  const speaksInPieces = scope.session.record.agents.length === 1;
  return recordTurn(context, () =>
    work(scope, { mode, context, speaksInPieces, canDelegate: true }).finally(onSaid),
  );
}
