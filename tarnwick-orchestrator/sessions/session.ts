import { randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { INTERRUPTED } from "../../src/lib/agentWords.ts";
import type { ContinueRequest, PromptImage, SessionSpec, StopReach } from "../../src/lib/orchestratorApi.ts";
import type { SessionEvent, SessionEventOf } from "../../src/lib/sessionEvents.ts";
import { AgentFolders } from "../agent/agentFolders.ts";
import { type HistoryStep, hasUntoldChanges } from "../agent/history.ts";
import type { KnownFiles } from "../agent/knownFiles.ts";
import { longTexts } from "../agent/longTexts.ts";
import { changeListener } from "../agent/recordChanges.ts";
import { TerminalRuns } from "../agent/terminalRuns.ts";
import { isInFile, type PlannedEdit } from "../changes/plannedEdit.ts";
import { userMessage } from "../model/conversation.ts";
import { ModelError } from "../model/modelError.ts";
import { PermissionGate } from "../permissions/permissionGate.ts";
import { nextOrder } from "../workspace/files.ts";
import { noteTrusted } from "../workspace/gitLooks.ts";
import { endLeftOver } from "../workspace/shell.ts";
import { PendingCards } from "./cards.ts";
import { EventLog } from "./eventLog.ts";
import { copyOf, fromMessages, HistoryFile } from "./historyFile.ts";
import { RecordFile, readRecord, type SessionRecord } from "./sessionRecord.ts";
import { Turn, TurnPaused } from "./turn.ts";
import { type AgentServices, eventsOf, type SessionParts } from "./turnScope.ts";

/** A server's tool may not heed that it is stopped. */
const END_PATIENCE_MS = 10_000;

type FailureKind = Pick<SessionEventOf<"agent_failed">, "lasting" | "cut" | "modelUnavailable">;

class TurnCancelled extends Error {}
class ServiceStopping extends Error {}

const RESTARTED = "The agent service was restarted while this was running. Send a message to go on.";
const UNRECORDED =
  " What its command had changed by then stays, and isn't among the changes that can be undone.";

/** Process groups of commands: they outlive a service that is killed. */
const runningFile = (folder: string): string => path.join(folder, "running.json");

function readRunning(folder: string): number[] {
  try {
    return JSON.parse(readFileSync(runningFile(folder), "utf8")) as number[];
  } catch {
    return [];
  }
}

const eventFile = (folder: string): string => path.join(folder, "events.jsonl");

function turnOptions(spec: SessionSpec | ContinueRequest): SessionRecord["options"] {
  const { permission, reasoning_effort, context_size, max_mode, spend_chunk_usd } = spec;
  const { model_class, model_override, privacy_strict, wishes } = spec;
  return {
    permission,
    reasoning_effort,
    context_size,
    max_mode,
    spend_chunk_usd,
    model_class,
    model_override,
    privacy_strict,
    wishes,
  };
}

/** One thread of prompts. It runs at most one at a time and can be continued after every end. */
export class Session {
  readonly #services: AgentServices;
  readonly #parts: SessionParts;
  readonly #file: RecordFile;
  readonly #history: HistoryFile;
  readonly #endListeners = new Set<() => void>();
  #turn: Turn | null = null;
  #finished: Promise<void> = Promise.resolve();
  /** The session still looks for what an earlier process has left. */
  #isReturning = false;

  private constructor(
    services: AgentServices,
    folder: string,
    { conversation, ...record }: SessionRecord,
    log: EventLog,
    earlier: HistoryStep = fromMessages(conversation),
  ) {
    this.#services = services;
    this.#file = new RecordFile(folder);
    this.#history = new HistoryFile(folder, earlier);
    const { root, options } = record;
    for (const folder of [root, ...record.extraRoots]) noteTrusted(folder);
    this.#parts = {
      record,
      history: this.#history.history,
      log,
      cards: new PendingCards(),
      permissions: new PermissionGate(
        options.permission ?? "default-approvals",
        record,
        services.allowedCommands,
      ),
      terminals: new TerminalRuns(
        record.id,
        (groups) => writeFileSync(runningFile(folder), JSON.stringify(groups)),
        services.hider,
      ),
      texts: longTexts(folder),
      missingServers: [],
      knownFiles: new Map<string, KnownFiles>(),
      save: () => void this.#file.save(record),
    };
  }

  static create(
    services: AgentServices,
    sessions: string,
    record: SessionRecord,
    earlier?: HistoryStep,
  ): Session {
    const folder = path.join(sessions, record.id);
    return new Session(services, folder, record, new EventLog(eventFile(folder), record.id), earlier);
  }

  /** A session of an earlier process; what it was doing then has ended with that process. */
  static reopen(services: AgentServices, folder: string): Session | null {
    const record = readRecord(folder);
    if (!record) return null;
    const running = readRunning(folder);
    for (const group of running) endLeftOver(group);
    const log = EventLog.reopen(eventFile(folder), record.id);
    const session = new Session(services, folder, record, log);
    if (record.status === "running" || session.#history.isUnfinished) {
      const isWaitedFor = hasUntoldChanges(session.#history.history.state);
      // Everybody may have been told of the end before it was noted here.
      if (log.outcome) record.status = log.outcome;
      else {
        session.#tellCutEdits();
        if (running.length > 0 || isWaitedFor)
          session.#finished = session.#tellCutWork(running.length > 0, isWaitedFor);
        else session.#fail(null, RESTARTED, session.#cutOff());
      }
      session.#settle();
    }
    return session;
  }

  get id(): string {
    return this.#parts.record.id;
  }

  get root(): string {
    return this.#parts.record.root;
  }

  get status(): SessionRecord["status"] {
    return this.#parts.record.status;
  }

  get messageId(): string | undefined {
    return this.#parts.record.messageId;
  }

  get log(): EventLog {
    return this.#parts.log;
  }

  /** Nothing but what the disk holds too; it can be forgotten until somebody asks for it again. */
  get isIdle(): boolean {
    return !this.#isAtWork && !this.#file.isWriting && this.#history.isKept && !this.#parts.terminals.isBusy;
  }

  /** Commands that go on although the agent has done what they were for, such as a server that it has started. */
  leftRunning(folder?: string): string[] {
    return this.#parts.terminals.running(folder, this.#isAtWork);
  }

  stopLeft(folder: string): void {
    this.#parts.terminals.stopAll(folder, this.#isAtWork);
  }

  get #isAtWork(): boolean {
    return this.#turn !== null || this.#isReturning;
  }

  /** Calls back when the running prompt has ended, at once when none runs; returns how to forget it. */
  onEnd(listener: () => void): () => void {
    if (!this.#isAtWork) listener();
    else this.#endListeners.add(listener);
    return () => this.#endListeners.delete(listener);
  }

  /** Resolves once the session would outlive this process. */
  start(spec: SessionSpec): Promise<void> {
    return this.#begin(spec.goal, spec.images ?? [], spec.id);
  }

  /** The session that takes the message: this one, or a branch of it when it is busy with another prompt. */
  async continue(
    request: ContinueRequest,
    branch: (record: SessionRecord, earlier: HistoryStep) => Session,
  ): Promise<Session> {
    if (this.#isReturning || this.#turn?.isCancelled) await this.#finished;
    const target = this.#turn
      ? branch({ ...this.settledRecord(), id: request.id ?? randomUUID() }, this.settledHistory())
      : this;
    await target.#followUp(request);
    return target;
  }

  /** The record before the prompt that is at work now: whoever goes on from there knows nothing of that one. */
  settledRecord(): SessionRecord {
    const record = structuredClone(this.#parts.record);
    return this.#isAtWork ? { ...record, status: "completed" } : record;
  }

  /** `without`: a message that may have been answered by now, and is left out all the same. */
  settledHistory(without?: string): HistoryStep {
    const isNewest = without !== undefined && without === this.messageId;
    const named = without && !isNewest && this.historyBefore(without);
    if (named) return named;
    const before = this.#turn || isNewest ? this.historyBefore(this.#history.newestPrompt) : null;
    return before ?? copyOf(this.#parts.history.state);
  }

  historyBefore(prompt: string): HistoryStep | null {
    return this.#history.before(prompt);
  }

  save(): Promise<void> {
    return this.#file.save(this.#parts.record);
  }

  #followUp(request: ContinueRequest): Promise<void> {
    const { record, permissions, history } = this.#parts;
    record.messageId = request.id;
    const again = request.again === true && history.entries.length > 0;
    // Others may ask for the conversation as it was before the first attempt.
    const name = (again && this.#history.newestPrompt) || request.id;
    const [prompt, answer] = history.entries.slice(-2);
    // When a prompt comes once more, its first attempt is dropped if it came to nothing, unless only that one had the pictures.
    const saysNothing =
      answer?.content === INTERRUPTED &&
      prompt?.said?.join("\n\n") === request.message &&
      (typeof prompt.content === "string" || Boolean(request.images?.length));
    if (saysNothing) history.replace(history.entries.length - 2, []);
    // As if they had been stopped a moment later. Whoever asks for what was before this prompt doesn't get them.
    for (const words of again ? [] : (request.unheard ?? [])) {
      history.ask(userMessage(words), words, name);
      history.add({ role: "assistant", content: INTERRUPTED });
    }
    record.options = turnOptions(request);
    permissions.level = request.permission ?? permissions.level;
    record.allow = request.allow ?? record.allow;
    record.deny = request.deny ?? record.deny;
    const [first] = record.agents;
    const isTeam = record.agents.length > 1;
    // One agent answers, so nothing is left of a team's way of working.
    const wanted = request.mode ?? first?.mode;
    const mode = wanted === "multitask" ? "build" : wanted;
    record.agents = [
      {
        key: isTeam ? "main" : (first?.key ?? "main"),
        name: isTeam ? "Composer" : (first?.name ?? "Composer"),
        role: request.mode || isTeam ? "worker" : (first?.role ?? "worker"),
        goal: "",
        depends_on: [],
        ...(mode && { mode }),
      },
    ];
    return this.#begin(request.message, request.images ?? [], name, again && !saysNothing);
  }

  steer(message: string): boolean {
    return this.#turn?.steer(message) ?? false;
  }

  /** Answers what the turn has changed in files, and what it has used: both are known only when it has ended. */
  async cancel(reach: StopReach): Promise<SessionEvent[]> {
    const lines: string[] = [];
    const leave = this.#parts.log.subscribe((line) => lines.push(line));
    const { terminals } = this.#parts;
    if (reach === "turn") terminals.stopTurn();
    if (reach === "all") terminals.stopAll();
    this.#turn?.cancel(new TurnCancelled());
    const patience = new AbortController();
    await Promise.race([
      this.#finished,
      pause(END_PATIENCE_MS, undefined, { signal: patience.signal }).catch(() => {}),
    ]);
    patience.abort();
    leave();
    return lines
      .map((line) => JSON.parse(line) as SessionEvent)
      .filter(({ type }) => ["diff", "unclear_changes", "conflict_ended", "usage"].includes(type));
  }

  resolveCard(id: string, kind: string, decision: unknown): boolean {
    return this.#turn !== null && this.#parts.cards.resolve(id, kind, decision);
  }

  /** Ends the session with its process. */
  async stop(): Promise<void> {
    this.#turn?.cancel(new ServiceStopping());
    await this.#finished;
  }

  /** `name`: by it others can ask for the conversation as it was before. `again`: the agent goes on with it. */
  #begin(
    goal: string,
    images: readonly PromptImage[],
    name = randomUUID() as string,
    again = false,
  ): Promise<void> {
    const { record, log } = this.#parts;
    record.status = "running";
    log.startTurn();
    this.#parts.terminals.startTurn();
    const turn = new Turn(this.#services, this.#parts, images);
    this.#turn = turn;
    turn.emit(null, "session_started", { goal }, name || undefined);
    turn.prepare(goal, name, again);
    const saved = this.#file.save(record);
    // Whoever sends a prompt does so again until it is noted here: nothing may have been done for it by then.
    this.#finished = saved.then(() => this.#run(turn));
    return saved;
  }

  async #run(turn: Turn): Promise<void> {
    const { record } = this.#parts;
    try {
      this.#history.isStrict = true;
      const counts = await turn.run();
      record.status = "completed";
      turn.emit(null, "session_completed", counts);
    } catch (error) {
      this.#endEarly(turn, error as Error);
    } finally {
      this.#history.isStrict = false;
    }
    turn.close();
    this.#turn = null;
    await this.#end();
  }

  #end(): Promise<void> {
    const saved = this.#settle();
    for (const listener of [...this.#endListeners]) listener();
    this.#endListeners.clear();
    return saved;
  }

  /** Once it was told, the file may have changed again. */
  #wasMade(edit: PlannedEdit): boolean {
    return this.#parts.log.has("diff", edit.id) || isInFile(edit);
  }

  /** The process ended between an edit and what is told of it. */
  #tellCutEdits(): void {
    const { record, log, history } = this.#parts;
    const agent = record.agents[0]?.key ?? null;
    for (const { tool, edit } of history.cutEdits) {
      if (!this.#wasMade(edit)) continue;
      const { id, diff, output } = edit;
      if (!log.has("diff", id)) log.append("diff", agent, { ...diff, order: nextOrder() }, id);
      if (tool && !log.has("tool_result", id))
        log.append("tool_result", agent, { tool, ok: true, output }, id);
      history.noteChange(diff.path);
    }
  }

  /** The process ended while commands ran. */
  async #tellCutWork(wasRunning: boolean, isWaitedFor: boolean): Promise<void> {
    this.#isReturning = true;
    const { record, log, history, permissions, terminals } = this.#parts;
    const folders = new AgentFolders(record.root, record.extraRoots, permissions);
    const emit = eventsOf(
      (agent, type, fields, id) => log.append(type, agent, fields, id),
      record.agents[0]?.key ?? null,
    );
    const listener = changeListener({ folders, history, emit });
    const known = log.told("unclear_changes").length;
    const work = { told: log.told("diff"), isWaitedFor };
    const { changes } = this.#services;
    const tell = async (folder: string): Promise<boolean> => {
      const isTold = await changes.tellCut(folder, terminals, work, listener);
      const areInnerTold = await tellAll(changes.repositoriesIn(folder));
      return areInnerTold && (isTold ?? !wasRunning);
    };
    const tellAll = async (all: readonly string[]) => (await Promise.all(all.map(tell))).every(Boolean);
    const areTold = await tellAll(folders.apart).catch(() => false);
    const isKnown = areTold && log.told("unclear_changes").length === known;
    this.#fail(null, isKnown ? RESTARTED : RESTARTED + UNRECORDED, this.#cutOff());
    this.#isReturning = false;
    await this.#end();
  }

  /** Leaves the session so that it can be continued, also by a later process. */
  #settle(): Promise<void> {
    const { record, log, history } = this.#parts;
    log.close();
    for (const { edit, finish } of history.cutEdits) if (this.#wasMade(edit)) finish();
    history.settle();
    this.#history.close();
    return this.#file.save(record);
  }

  #endEarly(turn: Turn, error: Error): void {
    const { record } = this.#parts;
    if (error instanceof TurnCancelled) {
      record.status = "cancelled";
      turn.emit(null, "session_completed", { merged: 0, rejected: 0 });
    } else if (error instanceof TurnPaused) {
      record.status = "completed";
      turn.emit(null, "agent_completed", { name: "Session", summary: error.message });
      turn.emit(null, "session_completed", { merged: 0, rejected: 0 });
    } else if (error instanceof ServiceStopping) {
      this.#fail(turn, RESTARTED, this.#cutOff());
    } else {
      const { lasting, unavailable } = error instanceof ModelError ? error : {};
      this.#fail(turn, error.message, {
        ...(lasting && { lasting }),
        ...(unavailable && { modelUnavailable: true }),
      });
    }
  }

  /** A team doesn't come together again: only one agent can go on by itself with what was left unfinished. */
  #cutOff(): FailureKind {
    return this.#parts.record.agents.length === 1 ? { cut: true } : { lasting: true };
  }

  #fail(turn: Turn | null, error: string, kind: FailureKind = {}): void {
    const { record, log } = this.#parts;
    record.status = "failed";
    const [agent] = record.agents;
    const name = agent?.name ?? "Agent";
    const { modelUnavailable } = kind;
    // The lane fails with the session when it is the only one; several have told their failures themselves.
    if (agent && record.agents.length === 1)
      log.append("agent_failed", agent.key, { name, error, ...(modelUnavailable && { modelUnavailable }) });
    log.append("agent_failed", null, { name, error, ...kind });
    turn?.close();
  }
}

export const newRecord = (spec: SessionSpec, root: string, extraRoots: string[]): SessionRecord => ({
  id: spec.id ?? randomUUID(),
  messageId: spec.id,
  status: "running",
  root,
  extraRoots,
  allow: spec.allow,
  deny: spec.deny,
  agents: spec.agents,
  maxConcurrency: spec.max_concurrency,
  options: turnOptions(spec),
  spentUsd: 0,
});
