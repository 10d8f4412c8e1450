/** The real window with 300 long sessions in its list while one of them streams: how long it works per token. */
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { startTarnwick } from "../e2e/harness.ts";
import { signIn } from "../e2e/userSteps.ts";
import type { AgentSession } from "../src/agents/types.ts";
import type { SessionEvent } from "../src/lib/sessionEvents.ts";
import { measureTasks } from "./measure/pageTasks.ts";

/**
 * Fills the home folder with 300 session files, starts the application on them, sends a prompt
 * through the composer and goes back to the list. There it records the tasks of the page's thread
 * for six seconds with `measureTasks`. The run fails when the 95 % mark of the tasks of 1 ms and
 * more is longer than one frame at 60 pictures a second, about 16.7 ms.
 */
const SESSIONS = 300;
const EVENTS = 5000;
const STREAM_MS = 6000;
const FRAME_MS = 1000 / 60;
/**
 * Each session covers 5000 ms, one for each event, and the next begins where it ends. Going back
 * 300 × 5000 ms lets the last one finish just when the script started, so none lies in the future.
 */
const START = Date.now() - SESSIONS * EVENTS;

function eventAt(index: number, at: number): SessionEvent {
  const base = { id: `e${index}`, session_id: "s", agent_id: "main", at: new Date(at).toISOString() };
  if (index === 0) return { ...base, agent_id: null, type: "session_started", goal: "Bench" };
  // Gives 99 diffs in a session, at 50, 100 and so on to 4950. Their paths repeat after 900, so
  // they touch 18 different files.
  if (index % 50 === 0)
    return { ...base, type: "diff", path: `src/f${index % 900}.ts`, unified: "@@ -1 +1,2 @@\n-a\n+b\n+c" };
  return { ...base, type: "token", text: "Some words. " };
}

const storedSession = (index: number, workspaceRoot: string): AgentSession => {
  const createdAt = START + index * EVENTS;
  return {
    id: `agent-${index}`,
    title: `Session ${index} about something`,
    goal: "Bench",
    sessionId: null,
    status: "completed",
    events: Array.from({ length: EVENTS }, (_, i) => eventAt(i, createdAt + i)),
    lanes: {},
    createdAt,
    finishedAt: createdAt + EVENTS,
    workspaceRoot,
  };
};

const app = await startTarnwick({
  env: { TARNWICK_MODELS_URL: "practice" },
  async prepare(home) {
    const folder = path.join(home, "data", "sessions");
    await mkdir(folder, { recursive: true });
    // One file after the other, so that the events of all 300 sessions need not be in memory
    // together.
    for (let i = 0; i < SESSIONS; i++)
      await writeFile(path.join(folder, `agent-${i}.json`), JSON.stringify(storedSession(i, home)));
  },
});
try {
  const { page } = app;
  await page.setViewport({ width: 1280, height: 820 });
  await signIn(app);
  await page.waitForSelector(".composer textarea");
  const words = Array.from({ length: 250 }, (_, i) => `word${i}`).join(" ");
  await page.click(".composer textarea");
  // Six quoted parts of 250 words with waits between them, put in as one piece of text instead of
  // key by key.
  await page.keyboard.sendCharacter(Array(6).fill(`say "${words}"`).join(" then wait 0.1 seconds then "));
  await page.keyboard.press("Enter");
  await page.locator("aria/Work there anyway").click();
  await page.waitForSelector(".thread");
  // The composer again: the list alone is measured, not a conversation.
  await page.click(".aw-nav .aw-entry");
  // Lets the change of view settle, so that its work is not recorded as part of the list's.
  await pause(1500);

  // The times arrive sorted and filtering keeps their order, which `at` and the longest time below
  // rely on. Shares are therefore of the tasks of 1 ms and more, not of all tasks.
  const times = (await measureTasks(page, () => pause(STREAM_MS))).filter((time) => time >= 1);
  // With 200 tasks, 0.95 gives index 190. Without any tasks the answer is 0.
  const at = (share: number) => times[Math.floor(times.length * share)] ?? 0;
  const rows = await page.$$eval(".sl-row", (list) => list.length);
  const late = times.filter((time) => time > FRAME_MS).length;
  console.log(
    `${rows} rows, ${SESSIONS} sessions of ${EVENTS} events: ${times.length} tasks of 1 ms and more in ${STREAM_MS / 1000} s, ` +
      `half of them below ${at(0.5).toFixed(1)} ms, 99 % below ${at(0.99).toFixed(1)} ms, ${late} longer than a frame (longest ${(times.at(-1) ?? 0).toFixed(0)} ms)`,
  );
  if (at(0.95) > FRAME_MS) process.exitCode = 1;
} finally {
  await app.stop();
}
