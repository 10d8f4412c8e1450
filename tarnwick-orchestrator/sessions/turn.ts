/*
 * Takes one prompt from the conversation to a result. `prepare` has to come before `run`, since it
 * writes the prompt into the history and keeps it for the search for guidance. `run` then gathers
 * tools, guidance and ignore rules into a scope and hands it to a single agent, which works in the
 * session's own history, or to several agents, each with its own part of it. One abort signal ends
 * agents, waits and questions alike, and its reason is what `run` rejects with. Events pass
 * through `emit` until the turn is closed.
 */
import { TAKEN_OVER } from "../../src/lib/agentWords.ts";
import type { McpServerDef } from "../../src/lib/mcp/config.ts";
import { mcpLaunchText, mcpSecretNames } from "../../src/lib/mcp/launch.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { AgentSpec, PromptImage } from "../../src/lib/orchestratorApi.ts";
import { loadGuidance } from "../agent/guidance.ts";
import { asNext, type History, type Part } from "../agent/history.ts";
import { readIgnoreFiles } from "../agent/ignoreFiles.ts";
import { modeOf } from "../agent/modes.ts";
import { userMessage } from "../model/conversation.ts";
import { ModelError } from "../model/modelError.ts";
import { runSessionAgent } from "./agentWork.ts";
import { runLanes } from "./lanes.ts";
import { Spending, type Sum } from "./spending.ts";
import {
  type AgentServices,
  type EmitFor,
  eventsOf,
  type SessionParts,
  type TurnScope,
} from "./turnScope.ts";
import { userRequests } from "./userRequests.ts";

/** The user chose to stop at a spending limit. The message is the turn's last word. */
export class TurnPaused extends Error {}

/**
 * Together they make up the number of agents: three agents of which one fails give 2 and 1. A turn
 * in which no agent finished rejects instead, so `merged` is at least 1.
 */
export interface TurnResult {
  /** Agents that finished. */
  merged: number;
  /** Agents that failed. */
  rejected: number;
}

/**
 * `text` is the agent's summary if `ok`, else the error message.
 */
interface Report {
  ok: boolean;
  text: string;
}

/** For waits that can't be stopped themselves. */
function untilAborted<T>(promise: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    // A signal that has already fired sends no further event, so the listener alone would wait for
    // ever.
    if (signal.aborted) reject(signal.reason);
    signal.addEventListener("abort", () => reject(signal.reason), { once: true });
    // The promise goes on after an abort. Its late result has no effect, and a late failure still
    // counts as handled.
    promise.then(resolve, reject);
  });
}

/** The work on one prompt, by one agent or by several side by side. */
export class Turn {
  readonly #services: AgentServices;
  readonly #session: SessionParts;
  readonly #images: readonly PromptImage[];
  readonly #abort = new AbortController();
  /** Of the agents that hear the user now. */
  readonly #listeners = new Set<History>();
  /** What the user has said into the work: an agent that begins later has to know it as well. */
  readonly #steered: string[] = [];
  #isOpen = true;
  #prompt = "";

  constructor(services: AgentServices, session: SessionParts, images: readonly PromptImage[]) {
    this.#services = services;
    this.#session = session;
    this.#images = images;
  }

  /**
   * An arrow function in a field, because it is handed on as a value, in the scope for instance,
   * and must keep its `this`.
   */
  readonly emit: EmitFor = (agent, type, fields, id) => {
    if (this.#isOpen) this.#session.log.append(type, agent, fields, id);
  };

  /** Nothing of this turn is reported any more, not even what a command goes on to write. */
  close(): void {
    this.#isOpen = false;
  }

  cancel(reason: Error): void {
    // Only the first reason counts: aborting again changes nothing.
    this.#abort.abort(reason);
  }

  get isCancelled(): boolean {
    return this.#abort.signal.aborted;
  }

  /** False when no agent would hear it any more. */
  steer(message: string): boolean {
    if (this.#listeners.size === 0 || this.isCancelled) return false;
    // A single agent listens with the session's own history, and the set keeps the message from
    // being said there twice. Agents side by side have their own histories, so the session's is
    // added.
    for (const history of new Set([this.#session.history, ...this.#listeners])) history.say(message);
    this.#steered.push(message);
    this.emit(null, "steered", { message });
    return true;
  }

  /** Puts the prompt into the conversation, unless it stands there and was worked on. */
  prepare(prompt: string, name: string, again: boolean): void {
    this.#prompt = prompt;
    const { record, history } = this.#session;
    if (again) {
      // The prompt is in the history already, so only a note follows that the work was taken over.
      history.add(...asNext(history.entries, userMessage(TAKEN_OVER)));
      return;
    }
    const isTeam = record.agents.length > 1;
    const tasks = record.agents.map(({ name, goal }) => (isTeam ? `${name}: ${goal}` : goal)).join("\n\n");
    // The first prompt of an empty conversation is made of the agents' goals: agents A and B with
    // goals x and y give "A: x" and "B: y", a blank line between them. Later prompts, and agents
    // without any goal, use the text that was passed in.
    const text = (history.entries.length === 0 && tasks) || prompt;
    history.ask(userMessage(text, this.#images), text, name);
  }

  /** Rejects when nothing came of the turn. */
  async run(): Promise<TurnResult> {
    try {
      const scope = await this.#scope();
      const [only, ...others] = scope.session.record.agents;
      // An empty list of agents goes to `#runTogether` too, which has the error for it.
      return only && others.length === 0 ? await this.#runAlone(scope, only) : await this.#runTogether(scope);
    } catch (error) {
      // Whatever broke because of the end, its reason counts.
      this.#abort.signal.throwIfAborted();
      throw error;
    }
  }

  async #scope(): Promise<TurnScope> {
    const { root, options, agents } = this.#session.record;
    // Agents that only look get no MCP tools, so no server is started or asked about for them.
    const isOnlyLooking = agents.every((agent) => modeOf(agent).access === "look");
    const known = this.#session.missingServers;
    const missing: string[] = [];
    // The list is made anew each turn and filled below. A server missing in two turns in a row is
    // told once; if it comes back and is missing again later, that is told again.
    this.#session.missingServers = missing;
    const preparation = Promise.all([
      isOnlyLooking
        ? null
        : this.#services.mcp.agentTools(root, {
            mayStart: (...server) => this.#askToStart(...server),
            awaitSignIn: (name) => this.#askToSignIn(name),
            tellMissing: (servers, reason) => {
              // Noted even when it isn't told, or the next turn would tell it again.
              missing.push(servers);
              if (known.includes(servers)) return;
              const text = `This goes on without the tools of ${servers}: ${reason}`;
              this.emit(null, "intent", { text });
            },
          }),
      loadGuidance(root, this.#prompt, options.wishes?.without_guidance),
      readIgnoreFiles(root, options.wishes),
    ]);
    // The tools' own result isn't used: this only waits until the servers are ready, and
    // `mcpTools` looks the tools up afterwards.
    const [, guidance, isIgnored] = await untilAborted(preparation, this.#abort.signal);
    return {
      services: this.#services,
      session: this.#session,
      signal: this.#abort.signal,
      emit: this.emit,
      spending: new Spending(options.spend_chunk_usd, (sum) => this.#askToGoOn(sum)),
      // A function and not a list, so that each call gets the tools as they are then.
      mcpTools: () => (isOnlyLooking ? [] : this.#services.mcp.toolsNow(root)),
      guidance,
      isIgnored,
    };
  }

  async #runAlone(scope: TurnScope, agent: AgentSpec): Promise<TurnResult> {
    const { history } = this.#session;
    const summary = await this.#runAgent(scope, agent, history);
    // Reached only on success. A failure isn't reported here but rejects through `run`.
    this.emit(agent.key, "agent_completed", { name: agent.name, summary });
    return { merged: 1, rejected: 0 };
  }

  async #runTogether(scope: TurnScope): Promise<TurnResult> {
    const { record, history } = this.#session;
    const { agents, maxConcurrency } = record;
    const parts = new Map(agents.map((agent) => [agent.key, history.part(agent.name)]));
    const reports = new Map<string, Report>();
    // Also given to `runLanes`, so that failures it finds itself are noted and reported in the
    // same way.
    const fail = (agent: AgentSpec, error: string, kind?: { modelUnavailable: true }) => {
      reports.set(agent.key, { ok: false, text: error });
      this.emit(agent.key, "agent_failed", { name: agent.name, error, ...kind });
    };
    const run = async (agent: AgentSpec): Promise<boolean> => {
      try {
        const summary = await this.#runLane(scope, agent, parts.get(agent.key) as Part, reports);
        reports.set(agent.key, { ok: true, text: summary });
        return true;
      } catch (error) {
        const isUnavailable = error instanceof ModelError && error.unavailable;
        // After a cancel the agent gets no report. That does no harm, because the turn rejects
        // before the reports are read.
        if (!this.isCancelled)
          fail(agent, messageOf(error), isUnavailable ? { modelUnavailable: true } : undefined);
        return false;
      }
    };
    await runLanes(agents, maxConcurrency, run, fail);
    // Must stand before the reports are collected: cancelled agents have none, and their text
    // would be undefined.
    this.#abort.signal.throwIfAborted();

    // In the order of the agents, not in that in which they finished.
    const told = agents.map(({ key, name }) => ({ key, name, ...(reports.get(key) as Report) }));
    // A follow-up goes to one agent, which then knows what the others did.
    const known = told.map(({ key, name, ok, text }) =>
      [`${name}: ${text}`, ok ? "" : parts.get(key)?.giveUp()].filter(Boolean).join("\n\n"),
    );
    history.hear();
    history.add({ role: "assistant", content: known.join("\n\n") });
    for (const part of parts.values()) part.end();
    const merged = told.filter(({ ok }) => ok).length;
    // Thrown only after the history has been completed, so that a follow-up knows of the failures
    // too. The first agent's error stands for all.
    if (merged === 0) throw new Error(told[0]?.text ?? "No agent was given.");
    const lines = told.map(({ name, ok, text }) => `- ${name}: ${ok ? "done" : `failed (${text})`}`);
    this.emit(null, "agent_completed", { name: "Session", summary: lines.join("\n") });
    return { merged, rejected: told.length - merged };
  }

  async #runLane(
    scope: TurnScope,
    agent: AgentSpec,
    { history }: Part,
    reports: ReadonlyMap<string, Report>,
  ): Promise<string> {
    const { key, name, role, goal, depends_on } = agent;
    this.emit(key, "agent_spawned", { name, role });
    // Agents named in `depends_on` must have reported before this lane begins, since their text is
    // put into the task.
    const before = depends_on.map((other) => `Report of the agent before you:\n${reports.get(other)?.text}`);
    const task = [goal, ...before].join("\n\n");
    history.ask(userMessage(task, this.#images), task);
    // Said after the task, as the user said it later. Nothing is awaited between here and the
    // start of listening in `#runAgent`, so no message can fall in between or arrive twice.
    for (const message of this.#steered) history.say(message);
    const summary = await this.#runAgent(scope, agent, history);
    this.emit(key, "intent", { text: `**${name}:** ${summary}`, report: true });
    this.emit(key, "agent_completed", { name, summary });
    return summary;
  }

  /** Hands on what the user says while the agent works. */
  async #runAgent(scope: TurnScope, agent: AgentSpec, history: History): Promise<string> {
    this.#listeners.add(history);
    // Given to the agent so that it can stop listening before it returns. The second call in
    // `finally` does nothing then, but covers an agent that throws.
    const stopListening = () => void this.#listeners.delete(history);
    try {
      return await runSessionAgent(scope, agent, history, stopListening);
    } finally {
      stopListening();
    }
  }

  /**
   * Starts without a question only if the level isn't "default-approvals" and the server's
   * definition names no secrets. With a secret the user is asked at each level.
   */
  async #askToStart(server: string, def: McpServerDef): Promise<boolean> {
    const { cards, permissions } = this.#session;
    // Whoever lets agents run every command has not given their keys away with it.
    if (permissions.level !== "default-approvals" && mcpSecretNames(def).length === 0) return true;
    const { ask } = userRequests(cards, eventsOf(this.emit, null), this.#abort.signal);
    const choice = await ask({
      title: `Start the MCP server ${server}?`,
      detail: "It came with this folder. Left off, it can be switched on under Connect.",
      risk: "modifies_remote",
      command: mcpLaunchText(def),
      options: [
        { label: "Start", choice: "once" },
        { label: "Leave it off", choice: "skip" },
      ],
    });
    return choice !== "skip";
  }

  async #askToSignIn(server: string): Promise<boolean> {
    const { cards, permissions, record } = this.#session;
    // Nobody may be there to sign in, so the work goes on without the server instead of waiting.
    if (permissions.level === "full-auto" || record.options.wishes?.no_sign_in_wait) return false;
    const { ask } = userRequests(cards, eventsOf(this.emit, null), this.#abort.signal);
    const choice = await ask({
      title: `Sign in to ${server} first?`,
      detail: "The MCP server shows its tools only then. Sign in under Connect, then come back here.",
      risk: "read_only",
      options: [
        { label: "I've signed in", choice: "once" },
        { label: "Go on without it", choice: "skip" },
      ],
    });
    return choice !== "skip";
  }

  async #askToGoOn(sum: Sum): Promise<void> {
    const { signal } = this.#abort;
    // After 200 steps the question reads "This prompt has taken 200 steps so far."
    const soFar = sum.kind === "cost" ? `cost ${sum.text}` : `taken ${sum.text}`;
    const reason = `This prompt has ${soFar} so far. Continue working?`;
    const { id, decision } = await this.#session.cards.ask<string>("iterate", signal, (card) =>
      this.emit(null, "iterate_request", { reason }, card),
    );
    // Carries the id of the request, which ties the answer to its card.
    this.emit(null, "iterate_resolved", { choice: decision }, id);
    if (decision === "continue") return;
    // Cancels the whole turn instead of just throwing, so that agents side by side stop as well
    // and `run` rejects with this message. The throw after it lets the waiting `Spending` fail
    // too.
    this.cancel(new TurnPaused(`Paused after ${sum.text}. Send a message to go on.`));
    signal.throwIfAborted();
  }
}
