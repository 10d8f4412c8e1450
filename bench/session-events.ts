/** What one more event costs a session, short or at its full 100,000 events, with all that follows from it. */
import { applySessionEvents } from "../src/agents/session/fold.ts";
import { pendingInputRequest } from "../src/agents/session/record.ts";
import type { AgentSession } from "../src/agents/types.ts";
import type { SessionEvent } from "../src/lib/sessionEvents.ts";

const BATCH_GOAL_MS = 0.5;
const FOLD_GOAL_MS = 2000;

let count = 0;
const token = (): SessionEvent => ({
  id: `e${++count}`,
  session_id: "s",
  agent_id: "main",
  at: new Date(1_700_000_000_000 + count).toISOString(),
  type: "token",
  text: "word ",
});
const tokens = (length: number) => Array.from({ length }, token);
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

/** Folded in one piece, as after a connection with all that was missed. */
function fill(length: number): [AgentSession, number] {
  const events = tokens(length);
  return timed(() => applySessionEvents(empty, events));
}

/**
 * Batches of ten events, as one picture brings them, with the question whether the user is waited for. Beside
 * each the bare copy of the list, which alone may grow with it: views tell a change by the new list.
 */
function costOfBatch(session: AgentSession): { all: number; beyondCopy: number } {
  let current = session;
  const copies: number[] = [];
  const times = Array.from({ length: 300 }, () => {
    const batch = tokens(10);
    copies.push(timed(() => current.events.concat(batch))[1]);
    const [next, time] = timed(() => {
      const folded = applySessionEvents(current, batch);
      pendingInputRequest(folded);
      return folded;
    });
    current = next;
    return time;
  });
  const all = median(times);
  return { all, beyondCopy: Math.max(0, all - median(copies)) };
}

const [short] = fill(1000);
const [long, folding] = fill(95_000);
const [early, late] = [costOfBatch(short), costOfBatch(long)];
console.log(`Folding 95,000 events: ${folding.toFixed(0)} ms (goal: at most ${FOLD_GOAL_MS})`);
console.log(
  `Ten more events: ${early.all.toFixed(3)} ms after 1,000 events, ${late.all.toFixed(3)} ms after 95,000; ` +
    `beyond the copy of the list ${late.beyondCopy.toFixed(3)} ms (goal: at most ${BATCH_GOAL_MS})`,
);
if (folding > FOLD_GOAL_MS || late.beyondCopy > BATCH_GOAL_MS) process.exitCode = 1;
