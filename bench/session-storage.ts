/** How long the window takes to start with 300 stored sessions, and what saving costs while one of them streams. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { startTarnwick } from "../e2e/harness.ts";
import { applySessionEvents } from "../src/agents/session/fold.ts";
import {
  listSessions,
  loadSessionsFromBridge,
  persistSessions,
  readEvents,
  wake,
} from "../src/agents/storage/sessionFiles.ts";
import { installTestShell } from "../src/agents/testing/testShell.ts";
import type { AgentSession, ListedSession } from "../src/agents/types.ts";
import type { SessionEvent } from "../src/lib/sessionEvents.ts";
import { writeFiles } from "../src/services/testing/localService.ts";

/**
 * Prepares the JSON of 300 sessions once and uses it for two separate measurements. `startWindow`
 * puts the files into the home of the real application and times how long a reload takes to draw.
 * `saveWhileStreaming` loads the same files into this process through a test shell, adds one event
 * at a time and counts the files written. Each returns whether its goal was met, and one miss sets
 * the exit code to 1.
 */
const SESSIONS = 300;
const EVENTS = 3000;
const SAVES = 20;
const START_GOAL_MS = 3000;

/**
 * Every 500th event, beginning with 0, starts a session and belongs to no agent; the others are
 * text. A session of 3000 events thus has six starts.
 */
const event = (index: number): SessionEvent => ({
  id: `e${index}`,
  session_id: "s",
  agent_id: index % 500 === 0 ? null : "main",
  at: new Date(1_700_000_000_000 + index).toISOString(),
  ...(index % 500 === 0
    ? { type: "session_started", goal: "Bench" }
    : { type: "token", text: "Some words of an answer. " }),
});
const session = (index: number): AgentSession => ({
  id: `agent-${index}`,
  title: "Bench",
  goal: "Bench",
  sessionId: "s",
  status: "completed",
  events: Array.from({ length: EVENTS }, (_, i) => event(i)),
  lanes: {},
  createdAt: index,
});

const texts = Array.from({ length: SESSIONS }, (_, i) => JSON.stringify(session(i)));
const files = Object.fromEntries(texts.map((text, i) => [`sessions/agent-${i}.json`, text]));
const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;

async function startWindow(): Promise<boolean> {
  const app = await startTarnwick({ prepare: async (home) => writeFiles(path.join(home, "data"), files) });
  try {
    const times: number[] = [];
    // Five reloads of the same window; the application's own first start is not among them.
    for (let round = 0; round < 5; round++) {
      await app.page.reload();
      await app.page.waitForSelector("#root > *");
      // The page's clock begins anew with each navigation, so its reading is the time since the
      // reload began, including the wait for the first element within `#root`.
      times.push(await app.page.evaluate(() => performance.now()));
    }
    const start = median(times);
    // Counts characters, which equal bytes here because the sessions hold plain ASCII.
    const megabytes = texts.reduce((sum, text) => sum + text.length, 0) / 1e6;
    console.log(
      `Window with ${SESSIONS} sessions, ${megabytes.toFixed(0)} MB: drawn after ${start.toFixed(0)} ms (goal: at most ${START_GOAL_MS})`,
    );
    return start <= START_GOAL_MS;
  } finally {
    await app.stop();
  }
}

async function saveWhileStreaming(): Promise<boolean> {
  const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-bench-"));
  const shell = installTestShell(folder);
  try {
    writeFiles(folder, files);
    await loadSessionsFromBridge();
    const writes = () => shell.calls.filter((call) => call.startsWith("sessions:write")).length;
    let busy = 0;
    for (let save = 1; save <= SAVES; save++) {
      const [first, ...others] = listSessions() as [ListedSession, ...ListedSession[]];
      // A listed session may come without its events. They are then read from its file and joined
      // to it before a new one can be added.
      const open = first.events ? first : wake(first, await readEvents(first.id));
      // The new events are numbered 3001 to 3020, after the stored ones. None is a multiple of
      // 500, so each is a piece of text.
      const streaming = applySessionEvents(open, [event(EVENTS + save)]);
      const before = performance.now();
      persistSessions([streaming, ...others]);
      // Counts the time until the call returns, which is how long the window is held up. Waiting
      // for the file comes afterwards and is left out.
      busy += performance.now() - before;
      // The next save waits for this one's file, so that two saves can't be merged into one write.
      while (writes() < save) await pause(1);
      // Gives surplus writes time to show up, for example of sessions that did not change.
      await pause(20);
    }
    console.log(
      `${SAVES} saves while one of them streams: ${writes()} files written (goal: ${SAVES}), ${(busy / SAVES).toFixed(2)} ms each in the window`,
    );
    // Must be exactly 20: more would mean that other sessions were written too, fewer that a save
    // was lost.
    return writes() === SAVES;
  } finally {
    shell.remove();
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Both run one after the other, even if the first misses its goal.
 */
const results = [await startWindow(), await saveWhileStreaming()];
if (results.includes(false)) process.exitCode = 1;
