import { createListeners } from "../../lib/listeners.ts";
import { messageOf } from "../../lib/messageOf.ts";
import type { PromptImage } from "../../lib/orchestratorApi.ts";
import type { QuestionAnswer, SessionEvent } from "../../lib/sessionEvents.ts";
import type { ImageThumbnail } from "../../services/images.ts";
import { getSelectedModelId, resolveModel } from "../../services/models/index.ts";
import {
  cancelSession,
  continueSession,
  createSession,
  registerRoot,
  resolveCard,
  steerSession,
} from "../../services/orchestrator/index.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { getWorkspaceRoot } from "../../services/workspace/root.ts";
import { runHooks } from "../hooks/runHooks.ts";
import { loadPermissionRules } from "../permissions/rules.ts";
import { editEvents, isKnownEvent } from "../session/events.ts";
import { applySessionEvents, isModelUnavailableError, touchesWorkspace } from "../session/fold.ts";
import { isBusy, isFinished, newAgentId, titleFromGoal } from "../session/record.ts";
import { appendLocalFailure } from "../session/turns.ts";
import { clearDraft } from "../storage/drafts.ts";
import { deleteSessionFile } from "../storage/sessionFiles.ts";
import type {
  AgentFleet,
  AgentLaunchOptions,
  AgentSession,
  FileMark,
  FileMarkChanges,
  SessionChoices,
} from "../types.ts";
import { checkpointTurn, rollBackFiles } from "./checkpoints.ts";
import {
  buildResumePrompt,
  isSessionGoneError,
  modeForService,
  sessionRoot,
  sessionSpec,
  singleAgent,
  turnOptions,
} from "./requests.ts";
import { SessionList } from "./sessionList.ts";
import { SessionStreams } from "./streams.ts";

const isVirtual = (root: string) => root.startsWith("github://");
const now = () => new Date().toISOString();

/** One attempt to get the service to work on a prompt; also what a retry on another model repeats. */
interface Turn {
  /** Starts with this model and answers the service's session. */
  begin(model: string): Promise<string>;
  model: string;
  retried: boolean;
  /** Hooks run for launches only; follow-ups go on in the session that they watch already. */
  watch?: (event: SessionEvent) => void;
}

/** Merges marks by path; null takes one away. */
function mergeMarks(
  marks: Record<string, FileMark> | undefined,
  changes: FileMarkChanges,
): Record<string, FileMark> {
  const merged: FileMarkChanges = { ...marks, ...changes };
  return Object.fromEntries(
    Object.entries(merged).filter((entry): entry is [string, FileMark] => entry[1] !== null),
  );
}

function moved<T>(list: T[], from: number, to: number): T[] {
  const item = list[from];
  if (item === undefined || to < 0 || to >= list.length) return list;
  return list.toSpliced(from, 1).toSpliced(to, 0, item);
}

/** For what is kept by prompt: `index` is the prompt's number, whatever came before it. */
function withSlot<T>(list: readonly T[] | undefined, index: number, value: T): (T | null)[] {
  const slots: (T | null)[] = [...(list ?? [])];
  while (slots.length < index) slots.push(null);
  slots[index] = value;
  return slots;
}

/** Owns the local agent threads: starts their turns, follows their streams and carries out what the user asks. */
export class Fleet implements Omit<AgentFleet, "agents"> {
  readonly sessions: SessionList;
  /** Hears of each session whose agents have come to their end by themselves. */
  readonly completions = createListeners<AgentSession>();
  private readonly streams = new SessionStreams();
  /** The turn each session is in; a turn that is no longer here was stopped and must not go on. */
  private readonly turns = new Map<string, Turn>();
  private readonly sendingQueued = new Set<string>();

  constructor(stored: AgentSession[]) {
    this.sessions = new SessionList(stored);
  }

  dispose(): void {
    this.streams.dispose();
  }

  // Turns

  readonly launch = async (goal: string, options: AgentLaunchOptions = {}): Promise<string> => {
    const id = newAgentId();
    const at = Date.now();
    const root = sessionRoot(options);
    this.sessions.add({
      id,
      title: options.title || titleFromGoal(goal),
      goal,
      sessionId: null,
      status: "starting",
      events: [],
      lanes: {},
      createdAt: at,
      turnStartedAt: at,
      workspaceRoot: options.workspaceRoot || getWorkspaceRoot(),
      displayGoal: options.displayGoal,
      worktree: options.worktree,
      mode: options.mode,
      parentId: options.parentId,
      compareGroup: options.compareGroup,
      permission: options.permission,
      reasoningEffort: options.reasoningEffort,
      contextSize: options.contextSize,
      maxMode: options.maxMode,
      ...(options.previews?.length && { promptImages: [options.previews] }),
    });
    const hook = (event: string, payload: Record<string, unknown>) =>
      void runHooks(event, payload, { cwd: root });
    const turn: Turn = {
      model: options.model || getSelectedModelId(),
      retried: false,
      begin: async (model) => {
        const rules = await loadPermissionRules({ root });
        const extraRoots = (options.extraRoots ?? []).filter((r) => r && r !== root && !isVirtual(r));
        for (const folder of [root, ...extraRoots]) if (!isVirtual(folder)) await registerRoot(folder);
        const { session_id } = await createSession(
          sessionSpec(
            goal,
            { root, extraRoots },
            turnOptions(options, model, options.images),
            rules,
            options,
          ),
        );
        hook("sessionStart", { session_id, goal });
        return session_id;
      },
      watch: (event) => runSessionHooks(event, goal, hook),
    };
    this.turns.set(id, turn);
    await this.recordFiles(id, root, 0);
    await this.start(id, turn);
    return id;
  };

  readonly followUp = async (
    id: string,
    text: string,
    images?: PromptImage[],
    thumbnails?: ImageThumbnail[],
  ): Promise<void> => {
    const prompt = text.trim();
    const before = this.sessions.get(id);
    if (!prompt || !before) return;
    this.streams.close(id);
    const number = (before.followUps?.length ?? 0) + 1;
    const root = sessionRoot(before);
    const turn: Turn = {
      model: getSelectedModelId(),
      retried: false,
      begin: (model) => this.continueOrResume(before, prompt, root, model, images),
    };
    this.turns.set(id, turn);
    this.sessions.update(id, (session) => ({
      ...session,
      status: "running",
      finishedAt: undefined,
      turnStartedAt: Date.now(),
      followUps: [...(session.followUps ?? []), prompt],
      ...(thumbnails?.length && { promptImages: withSlot(session.promptImages, number, thumbnails) }),
    }));
    await this.recordFiles(id, root, number);
    await this.start(id, turn);
  };

  /** Takes time in a large repository, in which the next prompt may come already. */
  private async recordFiles(id: string, root: string, prompt: number): Promise<void> {
    const checkpoint = await checkpointTurn(id, root, prompt);
    this.sessions.update(id, (session) => ({
      ...session,
      checkpoints: withSlot(session.checkpoints, prompt, checkpoint),
    }));
  }

  private async continueOrResume(
    session: AgentSession,
    text: string,
    root: string,
    model: string,
    images?: PromptImage[],
  ): Promise<string> {
    const options = turnOptions(session, model, images);
    const mode = modeForService(session);
    if (session.sessionId) {
      try {
        return (await continueSession(session.sessionId, text, { ...options, ...mode })).session_id;
      } catch (error) {
        if (!isSessionGoneError(error)) throw error;
      }
    }
    const rules = await loadPermissionRules({ root });
    if (!isVirtual(root)) await registerRoot(root);
    const goal = buildResumePrompt(session, text);
    const agents = singleAgent(goal).map((agent) => ({ ...agent, ...mode }));
    return (await createSession(sessionSpec(goal, { root }, options, rules, { agents }))).session_id;
  }

  private async start(id: string, turn: Turn): Promise<void> {
    const isCurrent = () => this.turns.get(id) === turn && this.sessions.get(id) !== undefined;
    if (!isCurrent()) return;
    const { model } = turn;
    try {
      const sessionId = await turn.begin(model);
      if (!isCurrent()) {
        // Stopped or deleted while it was starting: nobody would see this agent work.
        void cancelSession(sessionId).catch(() => undefined);
        return;
      }
      this.sessions.patch(id, { sessionId, status: "running", pickedModelId: model });
      this.follow(id, turn, sessionId);
    } catch (error) {
      if (isCurrent()) this.fail(id, "err", messageOf(error));
    }
  }

  private follow(id: string, turn: Turn, sessionId: string): void {
    this.streams.open(id, sessionId, {
      onEvents: (events) => this.receive(id, turn, events),
      onLost: () => {
        const session = this.sessions.get(id);
        if (session && isBusy(session)) {
          this.fail(
            id,
            `interrupted-${Date.now()}`,
            "Connection to the agent service was lost (it may have restarted). Send a follow-up to continue.",
          );
        }
      },
    });
  }

  private fail(id: string, eventId: string, error: string): void {
    this.sessions.update(id, (session) => ({
      ...session,
      status: "failed",
      finishedAt: Date.now(),
      events: appendLocalFailure(session, localFailure(session, eventId, error)),
    }));
  }

  private receive(id: string, turn: Turn, incoming: SessionEvent[]): void {
    const session = this.sessions.get(id);
    if (!session || this.turns.get(id) !== turn) return;
    const fresh = incoming.filter((event) => !isKnownEvent(session.events, event));
    const fallback = fresh.findIndex((event) => this.wantsFallback(turn, event));
    const events = fallback === -1 ? fresh : fresh.slice(0, fallback);
    if (events.length > 0) {
      this.sessions.update(id, (current) => applySessionEvents(current, events));
      if (events.some(touchesWorkspace)) notifyWorkspaceChanged();
      if (turn.watch) events.forEach(turn.watch);
      const next = this.sessions.get(id);
      if (next && events.some(({ type }) => type === "session_completed")) this.completions.notify(next);
    }
    if (fallback !== -1) void this.retryOnAuto(id, turn);
  }

  private wantsFallback(turn: Turn, event: SessionEvent): boolean {
    return (
      event.type === "agent_failed" &&
      !turn.retried &&
      turn.model !== "auto" &&
      isModelUnavailableError(event.error ?? "")
    );
  }

  private async retryOnAuto(id: string, turn: Turn): Promise<void> {
    const label = resolveModel(turn.model).label;
    this.streams.close(id);
    const previous = this.sessions.get(id)?.sessionId;
    this.sessions.update(id, (session) =>
      applySessionEvents({ ...session, status: "running", finishedAt: undefined }, [
        {
          type: "status",
          id: `fallback-${Date.now()}`,
          session_id: "",
          agent_id: null,
          at: now(),
          label: `Switched to Auto — ${label} is unavailable right now. Retrying…`,
        },
      ]),
    );
    turn.retried = true;
    turn.model = "auto";
    // Other lanes may still be at work there. Awaited, since a follow-up goes on in the same session.
    if (previous) await cancelSession(previous).catch(() => undefined);
    await this.start(id, turn);
  }

  /** Ends whatever the session is doing. Its socket is forgotten first, so that its close changes nothing. */
  private stop(id: string): { session?: AgentSession; stopped: Promise<void> } {
    this.streams.close(id);
    this.turns.delete(id);
    const session = this.sessions.get(id);
    const isWorking = session?.sessionId && isBusy(session);
    const stopped = isWorking ? cancelSession(session.sessionId as string) : Promise.resolve();
    return { session, stopped: stopped.catch(() => undefined) };
  }

  readonly cancel = (id: string): void => {
    const { session } = this.stop(id);
    if (!session) return;
    if (session.sessionId)
      void runHooks("stop", { session_id: session.sessionId }, { cwd: sessionRoot(session) });
    if (isBusy(session)) this.sessions.patch(id, { status: "completed", finishedAt: Date.now() });
  };

  // The queue

  readonly enqueueFollowUp = (id: string, text: string): void => {
    const entry = text.trim();
    if (entry) this.changeQueue(id, (queue) => [...queue, entry]);
  };
  readonly reorderQueued = (id: string, from: number, to: number): void =>
    this.changeQueue(id, (queue) => moved(queue, from, to));
  readonly removeQueued = (id: string, index: number): void =>
    this.changeQueue(id, (queue) => (index in queue ? queue.toSpliced(index, 1) : queue));

  readonly steerQueued = async (id: string, index: number): Promise<boolean> => {
    const session = this.sessions.get(id);
    const text = session?.queued?.[index];
    if (!session?.sessionId || text === undefined || session.status !== "running") return false;
    if (!(await steerSession(session.sessionId, text))) return false;
    this.changeQueue(id, (queue) => (queue[index] === text ? queue.toSpliced(index, 1) : queue));
    return true;
  };

  private changeQueue(id: string, change: (queue: string[]) => string[]): void {
    this.sessions.update(id, (session) => {
      const queue = session.queued ?? [];
      const next = change(queue);
      return next === queue ? session : { ...session, queued: next };
    });
  }

  /** Each finished session gets the first of its queued follow-ups; one at a time. */
  sendQueued(): void {
    for (const { id, status, queued } of this.sessions.getAll()) {
      const text = queued?.[0];
      const finished = status === "completed" || status === "failed";
      if (!finished || text === undefined || this.sendingQueued.has(id)) continue;
      this.sendingQueued.add(id);
      this.removeQueued(id, 0);
      void this.followUp(id, text).finally(() => {
        this.sendingQueued.delete(id);
        this.sendQueued();
      });
    }
  }

  // Removal

  readonly remove = (id: string): void => this.removeWhere((session) => session.id === id);
  readonly clearFinished = (): void => this.removeWhere(isFinished);

  private removeWhere(test: (session: AgentSession) => boolean): void {
    for (const { id } of this.sessions.getAll().filter(test)) this.stop(id);
    for (const id of this.sessions.removeWhere(test)) {
      clearDraft(id);
      void deleteSessionFile(id);
    }
  }

  // Copies and the way back

  readonly fork = (id: string, eventIndex?: number): string | null => {
    const source = this.sessions.get(id);
    if (!source) return null;
    return this.addCopy(source, {
      events: eventIndex === undefined ? source.events : source.events.slice(0, eventIndex + 1),
    });
  };

  readonly forkAtTurn = (id: string, turn: number, eventCount: number): string | null => {
    const source = this.sessions.get(id);
    if (!source || turn <= 0) return null;
    return this.addCopy(source, { ...cutBeforeTurn(source, turn, eventCount), sessionId: null });
  };

  private addCopy(source: AgentSession, fields: Partial<AgentSession>): string {
    const id = newAgentId();
    const at = Date.now();
    const name = (source.name || source.title).replace(/ \(fork.*\)$/, "");
    const { parentId: _, ...copied } = source;
    this.sessions.add({
      ...copied,
      id,
      name: `${name} (fork)`,
      status: "completed",
      createdAt: at,
      finishedAt: at,
      pinned: false,
      done: false,
      queued: [],
      ...fields,
    });
    return id;
  }

  readonly restoreToTurn = async (id: string, turn: number, eventCount: number): Promise<void> => {
    if (turn <= 0) return;
    const { session, stopped } = this.stop(id);
    if (!session) return;
    const checkpoint = session.checkpoints?.[turn];
    if (checkpoint) {
      // An agent still at work would write over what is brought back.
      await stopped;
      const undone = session.events.slice(Math.max(0, eventCount));
      const { ok, output } = await rollBackFiles(checkpoint, sessionRoot(session), undone);
      if (!ok) {
        this.fail(
          id,
          `restore-${Date.now()}`,
          `The files could not be restored, so the thread was kept: ${output.trim()}`,
        );
        return;
      }
    }
    this.sessions.update(id, (current) => ({
      ...current,
      ...cutBeforeTurn(current, turn, eventCount),
      sessionId: null,
      status: "completed",
      finishedAt: Date.now(),
      queued: [],
    }));
  };

  readonly revertRun = async (id: string): Promise<boolean> => {
    const checkpoint = this.sessions.get(id)?.checkpoints?.[0];
    if (!checkpoint) return false;
    const { session, stopped } = this.stop(id);
    if (!session) return false;
    await stopped;
    const { ok } = await rollBackFiles(checkpoint, sessionRoot(session), session.events);
    this.sessions.patch(id, {
      status: "completed",
      finishedAt: Date.now(),
      queued: [],
      ...(ok && { sessionId: null }),
    });
    return ok;
  };

  // Answers and marks

  readonly answerQuestion = (id: string, questionId: string, answers: QuestionAnswer[]): void => {
    const isAnswer = (event: SessionEvent) => event.type === "question_answered" && event.id === questionId;
    let inserted = false;
    this.sessions.update(id, (session) => {
      const at = session.events.findIndex((event) => event.type === "question" && event.id === questionId);
      if (at === -1 || session.events.some(isAnswer)) return session;
      inserted = true;
      const answer: SessionEvent = {
        type: "question_answered",
        id: questionId,
        session_id: session.sessionId ?? "",
        agent_id: null,
        at: now(),
        answers,
      };
      return {
        ...session,
        events: editEvents(session.events, (events) => events.toSpliced(at + 1, 0, answer)),
      };
    });
    const session = this.sessions.get(id);
    if (!inserted || !session?.sessionId || session.status === "completed") return;
    resolveCard(session.sessionId, questionId, { kind: "question", answers }).then(
      () => {
        const turn = this.turns.get(id);
        const current = this.sessions.get(id);
        if (!turn || current?.status !== "failed" || !current.sessionId) return;
        this.sessions.patch(id, { status: "running", finishedAt: undefined });
        this.follow(id, turn, current.sessionId);
      },
      () =>
        // The agent still waits: the card opens again.
        this.sessions.update(id, (current) => ({
          ...current,
          events: editEvents(current.events, (events) => events.filter((event) => !isAnswer(event))),
        })),
    );
  };

  readonly rename = (id: string, name: string): void => this.sessions.patch(id, { name: name.trim() });
  readonly configure = (id: string, choices: SessionChoices): void =>
    this.sessions.patch(
      id,
      Object.fromEntries(Object.entries(choices).filter(([, value]) => value !== undefined)),
    );
  readonly setPinned = (id: string, on: boolean): void => this.sessions.patch(id, { pinned: on });
  readonly setDone = (id: string, on: boolean): void => this.sessions.patch(id, { done: on });
  readonly setArchived = (id: string, on: boolean): void => this.sessions.patch(id, { archived: on });
  readonly setUnread = (id: string, on: boolean): void =>
    this.sessions.update(id, (session) =>
      (session.unread ?? false) === on ? session : { ...session, unread: on },
    );
  readonly setReviewed = (id: string, changes: FileMarkChanges): void =>
    this.sessions.update(id, (session) => ({ ...session, reviewed: mergeMarks(session.reviewed, changes) }));
  readonly setReverted = (id: string, changes: FileMarkChanges): void =>
    this.sessions.update(id, (session) => ({ ...session, reverted: mergeMarks(session.reverted, changes) }));
}

function cutBeforeTurn(session: AgentSession, turn: number, eventCount: number): Partial<AgentSession> {
  return {
    events: session.events.slice(0, Math.max(0, eventCount)),
    followUps: (session.followUps ?? []).slice(0, turn - 1),
    checkpoints: (session.checkpoints ?? []).slice(0, turn),
    promptImages: (session.promptImages ?? []).slice(0, turn),
  };
}

function localFailure(session: AgentSession, id: string, error: string): SessionEvent {
  return {
    type: "agent_failed",
    id,
    session_id: "",
    agent_id: null,
    at: now(),
    name: session.title,
    error,
  };
}

function runSessionHooks(
  event: SessionEvent,
  goal: string,
  hook: (name: string, payload: Record<string, unknown>) => void,
): void {
  const { session_id } = event;
  switch (event.type) {
    case "agent_completed":
      hook("afterAgentResponse", { session_id, response: event.summary, agent: event.name });
      break;
    case "plan":
      hook("afterAgentThought", { session_id, steps: event.steps });
      break;
    case "tool_result":
      hook(event.ok ? "postToolUse" : "postToolUseFailure", {
        session_id,
        tool_name: event.tool,
        ok: event.ok,
        output: event.output,
      });
      break;
    case "session_completed":
      hook("sessionEnd", { session_id, goal });
      break;
  }
}
