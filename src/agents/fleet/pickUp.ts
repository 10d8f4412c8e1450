import { wait } from "../../lib/wait.ts";
import {
  findMessage,
  isOnOtherComputer,
  onceStarted,
  UnreachableError,
} from "../../services/orchestrator/index.ts";
import { isBusy } from "../session/record.ts";
import { cutsOf, lastTurnTimes } from "../session/turns.ts";
import type { AgentSession, SessionHead } from "../types.ts";
import { hooksIn, watchWithHooks } from "./prompts.ts";
import { isSessionGoneError, nextSession, sessionRoot } from "./requests.ts";
import { CONNECTION_LOST, type SessionRuns, type Turn } from "./runs.ts";
import type { SessionList } from "./sessionList.ts";

const NEVER_ARRIVED = "Tarnwick was closed before the agent got this. Send it again.";
const GONE = "This was cut off, and the agent service no longer knows of it. Send a message to go on.";
const TRIES = 10;
const REST_MS = 3000;

/**
 * Follows again what was running when the window went away, or when an answer got lost: the service knows whether it
 * got the newest prompt, and may have gone on with it.
 */
export function createPickUp(sessions: SessionList, runs: SessionRuns) {
  async function pickUp({ events, ...session }: AgentSession): Promise<void> {
    const { id, followUps } = session;
    const sessionId = nextSession(session);
    const turn: Turn = {
      model: session.pickedModelId ?? "auto",
      begin: async () => sessionId ?? "",
      retried: true,
      seenUntil: events.findLast(({ ts, session_id }) => ts && session_id === sessionId)?.at ?? "",
      ...(!followUps?.length && { watch: watchWithHooks(session.goal, hooksIn(sessionRoot(session))) }),
    };
    runs.enter(id, turn);
    await runs.deliver(id, turn, () => follow(session, turn));
  }

  async function follow(session: SessionHead, turn: Turn): Promise<void> {
    const { id } = session;
    const isCurrent = () => runs.current(id) === turn;
    try {
      const found = await findTaker(session, isCurrent);
      if (!isCurrent()) return;
      if (!found) return giveBack(session);
      sessions.updateOpen(id, (current) => ({ ...current, sessionId: found, status: "running" }));
      runs.follow(id, turn, found);
    } catch (error) {
      if (!isCurrent()) return;
      const reason = isSessionGoneError(error) ? GONE : `${CONNECTION_LOST}. Send a follow-up to continue.`;
      runs.fail(id, `gone-${Date.now()}`, reason);
    }
  }

  /** Earlier versions named no messages: there the session that the record names has it. */
  async function findTaker(session: SessionHead, isWanted: () => boolean): Promise<string | null> {
    const { messageId } = session;
    const sessionId = nextSession(session);
    if (!messageId) return sessionId;
    for (let left = TRIES; ; left--) {
      try {
        return await onceStarted(() => findMessage(messageId, sessionId));
      } catch (error) {
        const isAway = sessionId !== null && isOnOtherComputer(sessionId);
        if (!(error instanceof UnreachableError) || (left <= 0 && !isAway) || !isWanted()) throw error;
        await wait(REST_MS);
      }
    }
  }

  /** The newest prompt never arrived: it is the next to go out, unless the queue can't hold all of it. */
  function giveBack({ id, followUps = [], promptImages }: SessionHead): void {
    const open = sessions.getOpen(id);
    if (open && cutsOf(open) > 0) {
      // Only the word to go on with it is missing.
      sessions.updateOpen(id, (current) => ({ ...current, status: "failed", ...lastTurnTimes(current) }));
      runs.ends.notify(id);
      return;
    }
    const text = followUps.at(-1);
    if (text === undefined || promptImages?.[followUps.length]) {
      runs.fail(id, `never-${Date.now()}`, NEVER_ARRIVED, { lasting: true });
      return;
    }
    sessions.updateOpen(id, (session) => {
      const kept = {
        followUps: followUps.slice(0, -1),
        checkpoints: session.checkpoints?.slice(0, followUps.length),
      };
      const before = { ...session, ...kept, queued: [text, ...(session.queued ?? [])] };
      return { ...before, ...lastTurnTimes(before), status: "completed" };
    });
    runs.ends.notify(id);
  }

  runs.doubts.add((id) => {
    // Whoever ends right now is gone in a moment.
    void wait(REST_MS / 3).then(() => {
      const session = sessions.getOpen(id);
      if (session && isBusy(session)) void pickUp(session);
    });
  });

  return (): void => {
    for (const session of sessions.getAll()) if (session.events && isBusy(session)) void pickUp(session);
  };
}
