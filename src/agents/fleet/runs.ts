import { showToast } from "../../app/notices/notices.ts";
import { projectOf } from "../../lib/agentWorktrees.ts";
import { hostOfFolder } from "../../lib/folderAddress.ts";
import { createListeners } from "../../lib/listeners.ts";
import type { StopReach } from "../../lib/orchestratorApi.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { resolveModel } from "../../services/models/index.ts";
import {
  cancelSession,
  hasStatus,
  isOnOtherComputer,
  UnreachableError,
} from "../../services/orchestrator/index.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { judgeUnheeded } from "../hooks/checkPrompt.ts";
import { isKnownEvent, opensTurn } from "../session/events.ts";
import { applySessionEvents, touchesWorkspace } from "../session/fold.ts";
import { isBusy } from "../session/record.ts";
import { appendLocalEnd } from "../session/turns.ts";
import { saveBefore } from "../storage/sessionFiles.ts";
import type { AgentSession, ListedSession, SessionHead } from "../types.ts";
import { giveGitAccess } from "./gitAccess.ts";
import { sessionRoot } from "./requests.ts";
import type { SessionList } from "./sessionList.ts";
import { SessionStreams } from "./streams.ts";

/** One attempt to get the service to work on a prompt; also what a retry on another model repeats. */
export interface Turn {
  /** Starts with this model and answers the service's session. `message` names this try to the service. */
  begin(model: string, message: string): Promise<string>;
  model: string;
  retried?: boolean;
  /** Hooks run for launches only; follow-ups go on in the session that they watch already. */
  watch?: (event: SessionEvent) => void;
  /** Said at the turn's beginning, about the checkpoint before it. */
  remark?: string | undefined;
  /** The user isn't waiting for it: it may go out later, should nobody take it now. */
  wasQueued?: boolean;
  /** How the service knows its prompt; absent as long as nothing was sent. */
  sentAs?: string;
  /** Only for a turn that an earlier window began: time of the last event that the window had. */
  seenUntil?: string;
}

interface StoppedRun {
  session?: ListedSession;
  /** See `Turn`. */
  sentAs?: string | undefined;
  stopped: Promise<void>;
}

export const CONNECTION_LOST = "Connection to the agent service was lost";

/** The request may have arrived all the same. */
const isServiceAway = (error: unknown) => error instanceof UnreachableError || hasStatus(error, 503);

/** Starts the turns of all threads, follows their streams and ends them. */
export class SessionRuns {
  /** Hears of each session whose agents have come to their end by themselves. */
  readonly completions = createListeners<AgentSession>();
  /** Hears of each session that has nothing to do any more, whatever ended its turn. */
  readonly ends = createListeners<string>();
  /** Hears of each queued prompt of which nobody can say yet whether it arrived. */
  readonly doubts = createListeners<string>();
  private readonly streams = new SessionStreams();
  /** The turn each session is in; a turn that is no longer here was stopped and must not go on. */
  private readonly turns = new Map<string, Turn>();
  /** Until the service has the prompt that each session was given last. */
  private readonly deliveries = new Map<string, Promise<void>>();
  /** Until the files of each session are as they were before. */
  private readonly waysBack = new Map<string, Promise<unknown>>();
  private isOver = false;

  private readonly sessions: SessionList;

  constructor(sessions: SessionList) {
    this.sessions = sessions;
  }

  dispose(): void {
    this.isOver = true;
    this.turns.clear();
    this.streams.dispose();
  }

  /** Puts this turn in the place of the one before, whose stream ends; `start` then sets it going. */
  enter(id: string, turn: Turn): void {
    this.streams.close(id);
    if (!this.isOver) this.turns.set(id, turn);
  }

  /** `send` brings the prompt of the turn that was entered to the service. */
  async deliver(id: string, turn: Turn, send: () => Promise<void>): Promise<void> {
    const delivery = send().catch((error: unknown) => {
      if (this.turns.get(id) === turn) this.fail(id, "err", plainFailure(error));
    });
    this.deliveries.set(id, delivery);
    await delivery;
    if (this.deliveries.get(id) === delivery) this.deliveries.delete(id);
  }

  /** There while no prompt may begin: it would take the place of one that is on its way, or go back with the files. */
  waiting(id: string): Promise<unknown> | undefined {
    const session = this.sessions.get(id);
    return this.waysBack.get(id) ?? (session && isBusy(session) ? this.deliveries.get(id) : undefined);
  }

  /** Ends what the session does, and lets nothing new begin until its files have gone back. */
  async goBack<T>(id: string, restore: () => Promise<T>): Promise<T> {
    // An agent still at work would write over what is brought back.
    const stop = () => this.stop(id).stopped;
    const way = (this.waysBack.get(id)?.then(stop) ?? stop()).then(restore);
    const ended = way.catch(() => undefined);
    this.waysBack.set(id, ended);
    await ended;
    if (this.waysBack.get(id) === ended) this.waysBack.delete(id);
    this.ends.notify(id);
    return way;
  }

  current(id: string): Turn | undefined {
    return this.turns.get(id);
  }

  async start(id: string, turn: Turn): Promise<void> {
    const isCurrent = () => this.turns.get(id) === turn && this.sessions.get(id) !== undefined;
    if (!isCurrent()) return;
    const { model } = turn;
    try {
      // Known before it is sent: whatever ends this window then, the next one can ask what became of it.
      const message = crypto.randomUUID();
      this.sessions.patch(id, { messageId: message });
      await saveBefore(id, this.sessions.getAll());
      await judgeUnheeded(projectOf(sessionRoot(this.sessions.get(id) ?? {})));
      if (!isCurrent()) return;
      turn.sentAs = message;
      const sessionId = await turn.begin(model, message);
      if (!isCurrent()) {
        // Stopped or deleted while it was starting: nobody would see this agent work.
        if (!this.isOver) void cancelSession(sessionId, "turn").catch(() => undefined);
        return;
      }
      const taken = { sessionId, past: undefined, status: "running", pickedModelId: model } as const;
      this.sessions.updateOpen(id, (session) => ({ ...session, ...taken }));
      this.follow(id, turn, sessionId);
    } catch (error) {
      if (!isCurrent()) return;
      if (turn.wasQueued && isServiceAway(error)) this.doubts.notify(id);
      else this.fail(id, "err", plainFailure(error));
    }
  }

  /** Watches what the service does for this turn. */
  follow(id: string, turn: Turn, sessionId: string): void {
    this.streams.open(id, sessionId, {
      onEvents: (events) => this.receive(id, turn, events),
      onLost: () => {
        const session = this.sessions.get(id);
        if (session && isBusy(session)) {
          this.fail(
            id,
            `interrupted-${Date.now()}`,
            `${CONNECTION_LOST} (it may have restarted). Send a follow-up to continue.`,
          );
        }
      },
    });
  }

  fail(id: string, eventId: string, error: string, { lasting = false } = {}): void {
    this.sessions.updateOpen(id, (session) => ({
      ...session,
      status: "failed",
      finishedAt: Date.now(),
      events: appendLocalEnd(session, new Date().toISOString(), {
        ...localFailure(session, eventId, error),
        ...(lasting && { lasting }),
      }),
    }));
    this.ends.notify(id);
  }

  private receive(id: string, turn: Turn, incoming: SessionEvent[]): void {
    const session = this.sessions.get(id);
    if (!session || this.turns.get(id) !== turn) return;
    if (!session.events) {
      // A word that comes long after the end.
      this.sessions.open(id).then(
        () => this.receive(id, turn, incoming),
        (error: unknown) => console.warn("[sessions]", error),
      );
      return;
    }
    const { seenUntil = "" } = turn;
    const isSeen = (event: SessionEvent) =>
      event.at <= seenUntil ||
      // The user has stopped it before.
      (event.type === "session_completed" && !isBusy(session)) ||
      isKnownEvent(session.events, event);
    const fresh = incoming.filter((event) => !isSeen(event));
    for (const event of fresh) if (event.type === "git_access") void giveGitAccess(event);
    const fallback = fresh.findIndex((event) => this.wantsFallback(turn, event));
    const events = withRemark(turn, fallback === -1 ? fresh : fresh.slice(0, fallback));
    if (events.length > 0) {
      this.sessions.updateOpen(id, (current) => applySessionEvents(current, events));
      if (events.some(touchesWorkspace)) notifyWorkspaceChanged();
      if (turn.watch) events.forEach(turn.watch);
      const next = this.sessions.getOpen(id);
      if (next && events.some(({ type }) => type === "session_completed")) this.completions.notify(next);
    }
    if (fallback !== -1) void this.retryOnAuto(id, turn);
    const now = this.sessions.get(id);
    if (isBusy(session) && now && !isBusy(now)) this.ends.notify(id);
  }

  private wantsFallback(turn: Turn, event: SessionEvent): boolean {
    return (
      event.type === "agent_failed" &&
      event.modelUnavailable === true &&
      !turn.retried &&
      turn.model !== "auto"
    );
  }

  private async retryOnAuto(id: string, turn: Turn): Promise<void> {
    const label = resolveModel(turn.model).label;
    this.streams.close(id);
    const previous = this.sessions.get(id)?.sessionId;
    this.sessions.updateOpen(id, (session) =>
      applySessionEvents({ ...session, status: "running", finishedAt: undefined }, [
        {
          type: "status",
          id: `fallback-${Date.now()}`,
          session_id: "",
          agent_id: null,
          at: new Date().toISOString(),
          label: `Switched to Auto — ${label} is unavailable right now. Retrying…`,
        },
      ]),
    );
    turn.retried = true;
    turn.model = "auto";
    // Other lanes may still be at work there. Awaited, since a follow-up goes on in the same session.
    if (previous) await cancelSession(previous, "agent").catch(() => undefined);
    await this.start(id, turn);
  }

  /**
   * Ends whatever the session is doing. Its socket is forgotten first, so that its close changes nothing. An agent
   * that is to go on with something else keeps what it runs in the background.
   */
  stop(id: string, then: "rest" | "to go on" = "rest"): StoppedRun {
    this.streams.close(id);
    const turn = this.turns.get(id);
    this.turns.delete(id);
    const session = this.sessions.get(id);
    const isWorking = session?.sessionId && isBusy(session);
    const stopped = isWorking
      ? this.end(id, session.sessionId as string, then === "to go on" ? "agent" : "turn")
      : Promise.resolve();
    const hasHeard = stopped.catch((error: unknown) => {
      if (turn && session?.sessionId && isOnOtherComputer(session.sessionId) && isServiceAway(error))
        this.followToEnd(session, turn);
    });
    return { session, sentAs: turn?.sentAs, stopped: hasHeard };
  }

  /** The agent goes on until its computer can be reached: the thread shows what it has done by then. */
  private followToEnd(session: SessionHead, turn: Turn): void {
    const { id, sessionId } = session;
    const host = hostOfFolder(sessionRoot(session));
    showToast(
      `The agent on ${host} can't be reached now. It stops as soon as Tarnwick is connected with ${host} again.`,
    );
    if (this.isOver || this.turns.has(id) || !this.sessions.get(id)) return;
    const rest = { ...turn, retried: true };
    this.turns.set(id, rest);
    this.follow(id, rest, sessionId as string);
  }

  /** What a command has changed until it was stopped can be undone like all else, and what was used counts. */
  private async end(id: string, sessionId: string, reach: StopReach): Promise<void> {
    const told = await cancelSession(sessionId, reach);
    this.sessions.updateOpen(id, (session) => {
      const late = told.filter((event) => !isKnownEvent(session.events, event));
      // The session may be at work on something else by now.
      const { status, lanes } = session;
      return late.length > 0 ? { ...applySessionEvents(session, late), status, lanes } : session;
    });
    if (told.some(({ type }) => type !== "usage")) notifyWorkspaceChanged();
  }
}

function withRemark(turn: Turn, events: SessionEvent[]): SessionEvent[] {
  const start = events.findIndex(opensTurn);
  const opening = events[start];
  if (!turn.remark || !opening) return events;
  const { session_id, at } = opening;
  const event = { type: "checkpoint", id: `checkpoint-${at}`, session_id, agent_id: null, at } as const;
  const remark = { ...event, label: turn.remark };
  turn.remark = undefined;
  return events.toSpliced(start + 1, 0, remark);
}

function localFailure(session: AgentSession, id: string, error: string): SessionEvent {
  return {
    type: "agent_failed",
    id,
    session_id: "",
    agent_id: null,
    at: new Date().toISOString(),
    name: session.title,
    error,
  };
}
