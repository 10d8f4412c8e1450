/** What one more event costs a session that is young, or that 95,000 events have come to, with all that follows. */
import { applySessionEvents } from "../src/agents/session/fold.ts";
import { pendingInputRequest } from "../src/agents/session/record.ts";
import type { AgentSession } from "../src/agents/types.ts";
import type { SessionEvent } from "../src/lib/sessionEvents.ts";

const BATCH_GOAL_MS = 0.5;
const FOLD_GOAL_MS = 2000;

/** One use of a tool for so many pieces of text. */
const PIECES_PER_TOOL = 20;

let count = 0;
function nextEvent(): SessionEvent {
  const base = {
    id: `e${++count}`,
    session_id: "s",
    agent_id: "main",
    at: new Date(1_700_000_000_000 + count).toISOString(),
  };
  return count % PIECES_PER_TOOL === 0
    ? { ...base, type: "tool_result", tool: "shell", ok: true, output: "Done." }
    : { ...base, type: "token", text: "word " };
}
const nextEvents = (length: number) => Array.from({ length }, nextEvent);
const empty: AgentSession = {
  id: "agent-1",
  title: "Bench",
  goal: "Bench",
  sessionId: "s",
  status: "running",
  events: [],
  lanes: {},
  createdAt: 1,
};

function timed<T>(action: () => T): [T, number] {
  const start = performance.now();
  return [action(), performance.now() - start];
}
const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;

/** Batches of ten events, as one picture brings them, with the question whether the user is waited for. */
function stream(session: AgentSession, events: number): { session: AgentSession; times: number[] } {
  let current = session;
  const times = Array.from({ length: events / 10 }, () => {
    const batch = nextEvents(10);
    const [next, time] = timed(() => {
      const folded = applySessionEvents(current, batch);
      pendingInputRequest(folded);
      return folded;
    });
    current = next;
    return time;
  });
  return { session: current, times };
}

const missed = nextEvents(95_000);
const [, folding] = timed(() => applySessionEvents(empty, missed));
const young = stream(empty, 5000);
const old = stream(young.session, 90_000);
const late = stream(old.session, 5000);
const [early, last] = [median(young.times), median(late.times)];
console.log(`95,000 events at once: ${folding.toFixed(0)} ms (goal: at most ${FOLD_GOAL_MS})`);
console.log(
  `Ten more events: ${early.toFixed(3)} ms in a young session, ${last.toFixed(3)} ms after 95,000 ` +
    `(goal: at most ${BATCH_GOAL_MS})`,
);
if (folding > FOLD_GOAL_MS || last > BATCH_GOAL_MS) process.exitCode = 1;
