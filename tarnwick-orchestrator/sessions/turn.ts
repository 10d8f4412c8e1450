import { randomUUID } from "node:crypto";
import type { AgentSpec, PromptImage } from "../../src/lib/orchestratorApi.ts";
import type { QuestionAnswer, SessionEventFields, SessionEventType } from "../../src/lib/sessionEvents.ts";
import { AgentFolders } from "../agent/agentFolders.ts";
import { runAgent } from "../agent/agentRun.ts";
import { type Guidance, loadGuidance } from "../agent/guidance.ts";
import { KnownFiles } from "../agent/knownFiles.ts";
import { type AgentMode, agentMode } from "../agent/modes.ts";
import { systemPrompt } from "../agent/systemPrompt.ts";
import type { TerminalRuns } from "../agent/terminalRuns.ts";
import type { DelegatedTask, EmitEvent, FormAnswer, Tool, ToolContext } from "../agent/tool.ts";
import { ToolError } from "../agent/tool.ts";
import { toolset } from "../agent/toolset.ts";
import type { MemoryStore } from "../memory/memoryStore.ts";
import { type Message, userMessage } from "../model/conversation.ts";
import type { ModelClient, ModelReply } from "../model/modelClient.ts";
import type { PermissionGate } from "../permissions/permissionGate.ts";
import type { PendingCards } from "./cards.ts";
import type { EventLog } from "./eventLog.ts";
import { runLanes } from "./lanes.ts";
import type { SessionRecord } from "./sessionRecord.ts";

/** What agents of all sessions share. */
export interface AgentServices {
  model: ModelClient;
  memory: MemoryStore;
  /** Tools of the MCP servers that are set up for a folder. */
  mcpTools: (root: string) => Promise<Tool[]>;
  firstRetryMs: number;
}

/** What belongs to one session and stays from turn to turn. */
export interface SessionParts {
  record: SessionRecord;
  log: EventLog;
  cards: PendingCards;
  permissions: PermissionGate;
  terminals: TerminalRuns;
  /** By agent key. */
  knownFiles: Map<string, KnownFiles>;
  /** Keeps the record as it is now, for a process that may not live to the end. */
  save: () => void;
}

/** The user chose to stop at a spending limit. The message is the turn's last word. */
export class TurnPaused extends Error {}

const dollars = (amount: number): string => `$${amount.toFixed(2)}`;
const MAIN_NOTES = "/memories/repo/memories.md";

/** The work on one prompt, by one agent or by several side by side. */
export class Turn {
  readonly #services: AgentServices;
  readonly #session: SessionParts;
  readonly #images: readonly PromptImage[];
  readonly #abort = new AbortController();
  readonly #inboxes = new Set<string[]>();
  #spentUsd = 0;
  #nextPauseUsd: number;
  #pause: Promise<void> | null = null;
  #isOpen = true;

  constructor(services: AgentServices, session: SessionParts, images: readonly PromptImage[]) {
    this.#services = services;
    this.#session = session;
    this.#images = images;
    this.#nextPauseUsd = session.record.options.spend_chunk_usd;
  }

  /** Puts the prompt into the conversation. */
  prepare(goal: string): void {
    const { record } = this.#session;
    const tasks = record.agents.map(({ name, goal }) =>
      record.agents.length > 1 ? `${name}: ${goal}` : goal,
    );
    const prompt = (record.conversation.length === 0 && tasks.join("\n\n")) || goal;
    record.conversation = [...record.conversation, userMessage(prompt, this.#images)];
  }

  cancel(reason: Error): void {
    this.#abort.abort(reason);
  }

  get isCancelled(): boolean {
    return this.#abort.signal.aborted;
  }

  /** Nothing of this turn is reported any more. */
  close(): void {
    this.#isOpen = false;
  }

  steer(message: string): boolean {
    if (this.#inboxes.size === 0 || this.#abort.signal.aborted) return false;
    for (const inbox of this.#inboxes) inbox.push(message);
    this.emit(null, "steered", { message });
    return true;
  }

  emit<T extends SessionEventType>(
    agent: string | null,
    type: T,
    fields: SessionEventFields<T>,
    id?: string,
  ): void {
    if (this.#isOpen) this.#session.log.append(type, agent, fields, id);
  }

  /** Resolves with how many agents finished and failed; rejects when nothing came of the turn. */
  async run(): Promise<{ merged: number; rejected: number }> {
    try {
      return await this.#run();
    } catch (error) {
      // Whatever broke because of the end, its reason counts.
      this.#abort.signal.throwIfAborted();
      throw error;
    }
  }

  async #run(): Promise<{ merged: number; rejected: number }> {
    const { record } = this.#session;
    const [mcpTools, guidance] = await Promise.all([
      this.#services.mcpTools(record.root),
      loadGuidance(record.root),
    ]);
    const material = { mcpTools, guidance };
    const [only, ...others] = record.agents;
    if (only && others.length === 0) {
      await this.#runAlone(only, material);
      return { merged: 1, rejected: 0 };
    }
    return this.#runTogether(material);
  }

  async #runAlone(agent: AgentSpec, material: Material): Promise<void> {
    const { record } = this.#session;
    const summary = await this.#work(agent, record.conversation, material, true, (messages) => {
      record.conversation = [...messages];
      this.#session.save();
    });
    this.emit(agent.key, "agent_completed", { name: agent.name, summary });
  }

  async #runTogether(material: Material): Promise<{ merged: number; rejected: number }> {
    const { record } = this.#session;
    const reports = new Map<string, { ok: boolean; text: string }>();
    const fail = (agent: AgentSpec, error: string) => {
      reports.set(agent.key, { ok: false, text: error });
      this.emit(agent.key, "agent_failed", { name: agent.name, error });
    };
    await runLanes(
      record.agents,
      record.maxConcurrency,
      async (agent) => {
        this.emit(agent.key, "agent_spawned", { name: agent.name, role: agent.role });
        try {
          const before = agent.depends_on.map(
            (key) => `Report of the agent before you:\n${reports.get(key)?.text}`,
          );
          const prompt = userMessage([agent.goal, ...before].join("\n\n"), this.#images);
          const summary = await this.#work(agent, [prompt], material, false, () => {});
          reports.set(agent.key, { ok: true, text: summary });
          this.emit(agent.key, "intent", { text: `**${agent.name}:** ${summary}` });
          this.emit(agent.key, "agent_completed", { name: agent.name, summary });
          return true;
        } catch (error) {
          if (!this.#abort.signal.aborted) fail(agent, (error as Error).message);
          return false;
        }
      },
      (agent, reason) => fail(agent, reason),
    );
    this.#abort.signal.throwIfAborted();
    // A follow-up goes to one agent, which then knows what the others did.
    const results = record.agents.map(({ key, name }) => `${name}: ${reports.get(key)?.text}`).join("\n\n");
    record.conversation.push({ role: "assistant", content: results });
    const merged = [...reports.values()].filter((report) => report.ok).length;
    if (merged === 0) throw new Error([...reports.values()][0]?.text ?? "No agent was given.");
    const lines = record.agents.map(({ key, name }) => {
      const report = reports.get(key);
      return report?.ok ? `- ${name}: done` : `- ${name}: failed (${report?.text})`;
    });
    this.emit(null, "agent_completed", { name: "Session", summary: lines.join("\n") });
    return { merged, rejected: reports.size - merged };
  }

  async #work(
    agent: AgentSpec,
    conversation: Message[],
    material: Material,
    speaksInPieces: boolean,
    onStep: (messages: readonly Message[]) => void,
  ): Promise<string> {
    const inbox: string[] = [];
    this.#inboxes.add(inbox);
    const emit: EmitEvent = (type, fields, id) => this.emit(agent.key, type, fields, id);
    const mode = agentMode(agent.mode);
    const access = agent.role === "reader" ? "look" : mode.access;
    const context = this.#toolContext(agent.key, emit, { ...mode, access }, material);
    try {
      return await this.#start({
        mode: { ...mode, access },
        context,
        inbox,
        speaksInPieces,
        onStep,
        conversation,
        material,
        canDelegate: true,
      });
    } finally {
      this.#inboxes.delete(inbox);
    }
  }

  async #start(work: AgentWork): Promise<string> {
    const { record } = this.#session;
    const { material, mode, canDelegate, extraInstructions, conversation, ...setup } = work;
    const { memory } = this.#services;
    const neverAsk = record.options.permission === "full-auto";
    const memories = await memory.list(record.root);
    const projectNotes = await memory.read(MAIN_NOTES, record.root).catch(() => "");
    const system = systemPrompt({
      root: record.root,
      extraRoots: record.extraRoots,
      mode,
      guidance: material.guidance,
      memories: memories.filter((file) => file.path !== MAIN_NOTES),
      projectNotes,
      canDelegate,
      neverAsk,
    });
    const { reasoning_effort, model_class, model_override, max_mode, privacy_strict } = record.options;
    return runAgent(
      {
        ...setup,
        model: this.#services.model,
        choice: {
          model_class,
          model_override,
          max_mode,
          privacy_strict,
          reasoning_effort: reasoning_effort === "auto" ? undefined : reasoning_effort,
        },
        contextSize: record.options.context_size ?? 0,
        system: [system, extraInstructions].filter(Boolean).join("\n\n"),
        tools: toolset({ access: mode.access, neverAsk, canDelegate, mcpTools: material.mcpTools }),
        firstRetryMs: this.#services.firstRetryMs,
        onSpent: (reply) => this.#book(reply),
      },
      conversation,
    );
  }

  #toolContext(key: string, emit: EmitEvent, mode: AgentMode, material: Material): ToolContext {
    const { cards, permissions, record, terminals, knownFiles } = this.#session;
    const { signal } = this.#abort;
    const files = knownFiles.get(key) ?? new KnownFiles();
    knownFiles.set(key, files);
    const context: ToolContext = {
      folders: new AgentFolders(record.root, record.extraRoots, permissions),
      files,
      permissions,
      memory: this.#services.memory,
      terminals,
      signal,
      emit,
      ask: async (request) => {
        const { id, decision } = await cards.ask<string>("confirm", signal, (card) =>
          emit("confirm_request", request, card),
        );
        emit("confirm_resolved", { choice: decision }, id);
        return decision;
      },
      askQuestions: async (prompts) => {
        const { id, decision } = await cards.ask<QuestionAnswer[]>("question", signal, (card) =>
          emit("question", { prompts }, card),
        );
        emit("question_answered", { answers: decision }, id);
        return decision;
      },
      fillForm: async (form) => {
        const { id, decision } = await cards.ask<FormAnswer>("elicit", signal, (card) =>
          emit("mcp_elicit", form, card),
        );
        emit("mcp_elicit_resolved", decision, id);
        return decision;
      },
      delegate: (task) => this.#delegate(task, emit, context, mode, material),
    };
    return context;
  }

  /** Another agent works on a part; its steps are shown inside the caller's. */
  async #delegate(
    { subagent, description, prompt }: DelegatedTask,
    emit: EmitEvent,
    caller: ToolContext,
    callerMode: AgentMode,
    material: Material,
  ): Promise<string> {
    const own = material.guidance.subagents.find((agent) => agent.name === subagent);
    if (!own && subagent !== "explore" && subagent !== "worker")
      throw new ToolError(`There is no agent named ${subagent}.`);
    const access = subagent === "explore" ? "look" : callerMode.access;
    const id = randomUUID();
    const model = this.#session.record.options.model_override ?? this.#session.record.options.model_class;
    emit("explore_start", { subagent, description, model }, id);
    const emitInside: EmitEvent = (type, fields, eventId) => this.emit(id, type, fields, eventId);
    try {
      const summary = await this.#start({
        mode: {
          access,
          instructions: "Another agent gave you this task. Your last message is your report to it.",
        },
        // Questions to the user stay with the caller, where the thread shows that it waits.
        context: { ...caller, files: new KnownFiles(), emit: emitInside },
        inbox: [],
        speaksInPieces: true,
        onStep: () => {},
        conversation: [userMessage(prompt)],
        material,
        canDelegate: false,
        extraInstructions: own?.prompt,
      });
      emitInside("agent_completed", { name: subagent, summary });
      emit("explore_end", { subagent, ok: true }, id);
      return summary;
    } catch (error) {
      emit("explore_end", { subagent, ok: false }, id);
      throw error;
    }
  }

  async #book(reply: ModelReply): Promise<{ totalUsd: number }> {
    const { record } = this.#session;
    record.spentUsd += reply.costUsd;
    this.#spentUsd += reply.costUsd;
    const chunk = record.options.spend_chunk_usd;
    if (chunk > 0 && this.#spentUsd >= this.#nextPauseUsd) {
      this.#pause ??= this.#askToGoOn(chunk).finally(() => {
        this.#pause = null;
      });
    }
    await this.#pause;
    return { totalUsd: record.spentUsd };
  }

  async #askToGoOn(chunk: number): Promise<void> {
    const spent = dollars(this.#spentUsd);
    this.#nextPauseUsd = (Math.floor(this.#spentUsd / chunk) + 1) * chunk;
    const reason = `This prompt has cost ${spent} so far. Continue working?`;
    const { id, decision } = await this.#session.cards.ask<string>("iterate", this.#abort.signal, (card) =>
      this.emit(null, "iterate_request", { reason }, card),
    );
    this.emit(null, "iterate_resolved", { choice: decision }, id);
    if (decision === "continue") return;
    this.cancel(new TurnPaused(`Paused after ${spent}. Send a message to go on.`));
    this.#abort.signal.throwIfAborted();
  }
}

interface Material {
  mcpTools: Tool[];
  guidance: Guidance;
}

interface AgentWork {
  mode: AgentMode;
  context: ToolContext;
  inbox: string[];
  speaksInPieces: boolean;
  onStep: (messages: readonly Message[]) => void;
  conversation: Message[];
  material: Material;
  canDelegate: boolean;
  extraInstructions?: string | undefined;
}
