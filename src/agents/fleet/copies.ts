import { showError, showToast, WAY_BACK_MS } from "../../app/notices/notices.ts";
import { messageOf } from "../../lib/messageOf.ts";
import type { SessionEvent } from "../../lib/sessionEvents.ts";
import { checkoutWithWork } from "../../services/git/agentBranch.ts";
import { copySession } from "../../services/orchestrator/index.ts";
import { appendSessionEvents } from "../session/events.ts";
import { isBusy, newAgentId, sessionDisplayTitle } from "../session/record.ts";
import { lastTurnTimes, promptTurnsOfSession } from "../session/turns.ts";
import type { AgentSession } from "../types.ts";
import { cutEvents, undoneEvents, whatStays } from "../undo/agentEdits.ts";
import { type UndoResult, undoEdits } from "../undo/undoEdits.ts";
import { nextSession, sessionRoot } from "./requests.ts";
import type { SessionRuns } from "./runs.ts";
import type { SessionList } from "./sessionList.ts";

/** Copies of threads, and the way back to an earlier prompt with the files as they were then. */
export function createCopies(sessions: SessionList, runs: SessionRuns) {
  const fork = async (id: string, eventIndex?: number): Promise<string | null> => {
    const source = await sessions.open(id);
    if (!source) return null;
    const isCut = eventIndex !== undefined && eventIndex + 1 < source.events.length;
    if (isCut) return addCopy(source, { ...cutFiles(source, eventIndex + 1), sessionId: null });
    const turn = source.followUps?.length ?? 0;
    // What an agent is at work on stays with it: two of them must not do the same.
    if (isBusy(source) && turn > 0)
      return addCopy(source, cutConversation(source, turn, countBefore(source, turn)));
    // Without its only prompt nothing would be left. Should the copy fail, the next message tells what it was about.
    const known = isBusy(source) ? null : nextSession(source);
    return addCopy(source, { sessionId: known && copySession(known) });
  };

  const forkAtTurn = async (id: string, turn: number, eventCount: number): Promise<string | null> => {
    const source = await sessions.open(id);
    if (!source || turn <= 0) return null;
    return addCopy(source, cutConversation(source, turn, eventCount));
  };

  function addCopy(source: AgentSession, fields: Partial<AgentSession>): string {
    const id = newAgentId();
    const name = (source.name || source.title).replace(/ \(fork.*\)$/, "");
    // What becomes of a comparison is not for the copy, in which the user goes on.
    const { parentId: _, past: __, compareGroup: ___, ...copied } = source;
    const copy = { ...copied, ...fields };
    sessions.add({
      ...copy,
      ...lastTurnTimes(copy),
      id,
      name: `${name} (fork)`,
      status: "completed",
      createdAt: Date.now(),
      pinned: false,
      done: false,
      queued: [],
    });
    return id;
  }

  const restoreToTurn = async (id: string, turn: number, eventCount: number): Promise<void> => {
    if (turn <= 0) return;
    await goBack(id, async (session) => {
      const undone = session.events.slice(Math.max(0, eventCount));
      const files = await rollBack(session, turn, undone);
      if (!files) return false;
      sessions.updateOpen(id, (current) => ({
        ...current,
        ...cutConversation(current, turn, eventCount),
        status: "completed",
      }));
      const cut = sessions.get(id)?.events;
      offerWayBack(files, undone, () => {
        if (sessions.get(id)?.events === cut)
          sessions.update(id, () => ({ ...session, status: "completed" }));
        else showToast("The files are back. The thread stays as it is, since it has gone on.");
      });
      return true;
    });
  };

  const revertRun = async (id: string): Promise<boolean> => {
    if (!sessions.get(id)?.checkpoints?.[0]) return false;
    return goBack(id, async (session) => {
      const files = await rollBack(session, 0, session.events);
      if (!files) return false;
      const note = ({ events }: AgentSession, isTakenBack = false) =>
        appendSessionEvents(events, undoneEvents(events, files.undone, isTakenBack));
      sessions.updateOpen(id, (current) => ({
        ...current,
        status: "completed",
        ...lastTurnTimes(session),
        sessionId: null,
        past: undefined,
        events: note(current),
      }));
      offerWayBack(files, session.events, () =>
        sessions.updateOpen(id, (current) => ({ ...current, events: note(current, true) })),
      );
      return true;
    });
  };

  /** What has waited in the queue goes with what is taken back. What is entered meanwhile follows. */
  async function goBack(id: string, restore: (session: AgentSession) => Promise<boolean>): Promise<boolean> {
    const queued = sessions.get(id)?.queued ?? [];
    sessions.patch(id, { queued: [] });
    let isBack = false;
    return runs.goBack(id, async () => {
      try {
        const session = await sessions.open(id);
        isBack = session !== null && (await restore({ ...session, queued }));
        return isBack;
      } finally {
        if (!isBack)
          sessions.update(id, (current) => ({ ...current, queued: [...queued, ...(current.queued ?? [])] }));
      }
    });
  }

  /** Null when the files stay as they are, because the user wants it so or because it failed. */
  async function rollBack(session: AgentSession, turn: number, undone: readonly SessionEvent[]) {
    try {
      const files = await undoEdits({
        root: sessionRoot(session),
        extraRoots: session.extraRoots,
        copy: await checkoutWithWork(session),
        snapshot: session.checkpoints?.[turn] ?? null,
        events: undone,
        title: `Before undoing “${sessionDisplayTitle(session)}”`,
      });
      if (!files && isBusy(session)) endTurn(session);
      if (!files?.failed.length) return files;
      if (files.undone.length > 0) await files.takeBack();
      throw new Error(files.failed.map(({ reason }) => reason).join("\n"));
    } catch (error) {
      if (isBusy(session)) endTurn(session);
      // The agent hasn't failed, and can't try this again.
      const text = `The files could not be restored, so the thread was kept: ${messageOf(error)}`;
      showToast({ kind: "error", text, duration: 0 });
      return null;
    }
  }

  function endTurn(session: AgentSession): void {
    const ended = { status: "completed", ...lastTurnTimes(session) } as const;
    sessions.updateOpen(session.id, (current) => ({ ...current, ...ended }));
    runs.ends.notify(session.id);
  }

  return { fork, forkAtTurn, restoreToTurn, revertRun };
}

function offerWayBack(files: UndoResult, undone: readonly SessionEvent[], bringBackThread = () => {}): void {
  const left = files.left.length > 0 ? ` As you wished, these stay: ${files.left.join(", ")}.` : "";
  const heldNothing = files.gone.length + files.unchanged.length > 0;
  const nothing = left || heldNothing ? "No file was changed." : "The agent had edited no file.";
  const text = (files.undone.length > 0 ? "The agent's edits are undone." : nothing) + left;
  const takeBack = async () => {
    const back = await files.takeBack();
    // The user may have left all as it is now.
    if (back.length > 0 || files.undone.length === 0) bringBackThread();
  };
  showToast({
    kind: "ok",
    text: text + whatStays(undone, files.gone),
    duration: WAY_BACK_MS,
    action: {
      label: "Take back",
      run: () => void takeBack().catch(showError),
    },
  });
}

const countBefore = (session: AgentSession, turn: number): number =>
  promptTurnsOfSession(session).slice(0, turn).flat().length;

/** The agent's memory of the thread is cut as well. */
function cutConversation(session: AgentSession, turn: number, eventCount: number): Partial<AgentSession> {
  // A prompt that failed here never reached the service; of one that is on its way nothing is heard yet.
  const next = session.events
    .slice(Math.max(0, eventCount))
    .find(({ type, session_id }) => type === "session_started" && session_id !== "");
  const known = nextSession(session);
  const past = next
    ? copySession(next.session_id, { before: next.id })
    : known && copySession(known, { without: session.messageId });
  return { ...cutBeforeTurn(session, turn, eventCount), sessionId: null, past: past ?? undefined };
}

/** A file that the user had undone counts as undone again when a later edit of it is cut off. */
function cutFiles(session: AgentSession, eventCount: number): Pick<AgentSession, "events" | "reverted"> {
  const events = cutEvents(session.events, eventCount);
  const undone = new Set<string>();
  for (const event of events)
    if (event.type === "changes_undone" && !event.isTakenBack) undone.add(event.path);
    else if (event.type === "changes_undone" || event.type === "diff") undone.delete(event.path);
  const marks = Object.fromEntries([...undone].map((path) => [path, true as const]));
  return { events, reverted: { ...session.reverted, ...marks } };
}

function cutBeforeTurn(session: AgentSession, turn: number, eventCount: number): Partial<AgentSession> {
  const kept = {
    ...cutFiles(session, eventCount),
    followUps: (session.followUps ?? []).slice(0, turn - 1),
    checkpoints: (session.checkpoints ?? []).slice(0, turn),
    promptImages: (session.promptImages ?? []).slice(0, turn),
  };
  return { ...kept, ...lastTurnTimes({ ...session, ...kept }) };
}
