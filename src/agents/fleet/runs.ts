import { createListeners } from "../../lib/listeners.ts";
import { plainFailure } from "../../lib/plainFailure.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { resolveModel } from "../../services/models/index.ts";
import { cancelSession } from "../../services/orchestrator/index.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { isKnownEvent, opensTurn } from "../session/events.ts";
import {
  applySessionEvents,
  endsSession,
  isModelUnavailableError,
  touchesWorkspace,
} from "../session/fold.ts";
import { isBusy } from "../session/record.ts";
import { appendLocalFailure } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";
import type { SessionList } from "./sessionList.ts";
import { SessionStreams } from "./streams.ts";

/** One attempt to get the service to work on a prompt; also what a retry on another model repeats. */
export interface Turn {
  /** Starts with this model and answers the service's session. */
  begin(model: string): Promise<string>;
  model: string;
  retried?: boolean;
  /** Hooks run for launches only; follow-ups go on in the session that they watch already. */
  watch?: (event: SessionEvent) => void;
  /** Said at the turn's beginning, about the checkpoint before it. */
  remark?: string | undefined;
  /** Only for a turn that an earlier window began: time of the last event that the window had. */
  seenUntil?: string;
}

export const CONNECTION_LOST = "Connection to the agent service was lost";
export const NEVER_ARRIVED = "Tarnwick was closed before the agent got this. Send it again.";

/** Starts the turns of all threads, follows their streams and ends them. */
export class SessionRuns {
  /** Hears of each session whose agents have come to their end by themselves. */
  readonly completions = createListeners<AgentSession>();
  private readonly streams = new SessionStreams();
  /** The turn each session is in; a turn that is no longer here was stopped and must not go on. */
  private readonly turns = new Map<string, Turn>();

  private readonly sessions: SessionList;

  constructor(sessions: SessionList) {
    this.sessions = sessions;
  }

  dispose(): void {
    this.streams.dispose();
  }

  /** Puts this turn in the place of the one before, whose stream ends; `start` then sets it going. */
  enter(id: string, turn: Turn): void {
    this.streams.close(id);
    this.turns.set(id, turn);
  }

  current(id: string): Turn | undefined {
    return this.turns.get(id);
  }

  async start(id: string, turn: Turn): Promise<void> {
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
      if (isCurrent()) this.fail(id, "err", plainFailure(error));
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

  fail(id: string, eventId: string, error: string): void {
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
    const { seenUntil = "" } = turn;
    const isSeen = (event: SessionEvent) => event.at <= seenUntil || isKnownEvent(session.events, event);
    const fresh = incoming.filter((event) => !isSeen(event));
    const fallback = fresh.findIndex((event) => this.wantsFallback(turn, event));
    const events = withRemark(turn, fallback === -1 ? fresh : fresh.slice(0, fallback));
    if (events.length > 0) {
      this.sessions.update(id, (current) => applySessionEvents(current, events));
      if (events.some(touchesWorkspace)) notifyWorkspaceChanged();
      if (turn.watch) events.forEach(turn.watch);
      const next = this.sessions.get(id);
      if (next && events.some(({ type }) => type === "session_completed")) this.completions.notify(next);
    }
    if (fallback !== -1) void this.retryOnAuto(id, turn);
    const hasEnded = seenUntil !== "" && incoming.some(endsSession);
    // What the service tells is the prompt before.
    if (hasEnded && isBusy(this.sessions.get(id) ?? session))
      this.fail(id, `never-${Date.now()}`, NEVER_ARRIVED);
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
          at: new Date().toISOString(),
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
  stop(id: string): { session?: AgentSession; stopped: Promise<void> } {
    this.streams.close(id);
    this.turns.delete(id);
    const session = this.sessions.get(id);
    const isWorking = session?.sessionId && isBusy(session);
    const stopped = isWorking ? cancelSession(session.sessionId as string) : Promise.resolve();
    return { session, stopped: stopped.catch(() => undefined) };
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
