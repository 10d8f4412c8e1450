/** Half a year of work: how long the window takes to start, what its page holds, and how soon a conversation is open. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { startTarnwick } from "../e2e/harness.ts";
import { signIn } from "../e2e/userSteps.ts";
import type { AgentSession } from "../src/agents/types.ts";
import type { TarnwickBridge } from "../src/lib/bridge.ts";
import type { SessionEvent } from "../src/lib/sessionEvents.ts";
import { measureMemory } from "./measure/memory.ts";

/**
 * One generated conversation is written to disk 500 times, or as often as the environment says,
 * with its own id, title and date each time. The application then starts twice on that folder.
 * Both starts print their time and memory, but only the second is held to the goals. In it nine
 * conversations are opened one after another, a search runs over all of them, and the median of
 * the opening times decides.
 */
declare const tarnwick: TarnwickBridge;

const CONVERSATIONS = Number(process.env.CONVERSATIONS ?? 500);
const MEGABYTES = 6;
const START_GOAL_MS = 3000;
const MEMORY_GOAL_MB = 300;
const OPEN_GOAL_MS = 300;
const OPENED = 9;

function session(): AgentSession {
  // The order of the tests matters: a multiple of 500 is also one of 10, so the start of a session
  // has to be looked for first. That makes 12 starts, 588 answers, 240 diffs and 5,160 tool
  // results.
  const events = Array.from({ length: MEGABYTES * 1000 }, (_, i): SessionEvent => {
    const at = new Date(1_700_000_000_000 + i).toISOString();
    const common = { id: `e${i}`, session_id: "s", agent_id: "main", at };
    if (i % 500 === 0) return { ...common, agent_id: null, type: "session_started", goal: "Bench" };
    if (i % 10 === 0)
      return { ...common, type: "token", text: `Words of an answer, number ${i}. `.repeat(10) };
    if (i % 25 === 1)
      return {
        ...common,
        type: "diff",
        path: `src/${i % 40}.ts`,
        unified: "@@ -1 +1 @@\n-a\n+b\n".repeat(40),
      };
    return { ...common, type: "tool_result", tool: "shell", ok: true, output: "some output ".repeat(72) };
  });
  // The goal and 11 follow-ups match the 12 session starts among the events.
  const followUps = Array.from({ length: 11 }, () => "Bench");
  const record = { title: "", goal: "Bench", followUps, sessionId: null, status: "completed" } as const;
  return { ...record, id: "", events, lanes: {}, createdAt: 0 };
}

const home = mkdtempSync(path.join(tmpdir(), "tarnwick-bench-"));
const before = await startTarnwick({ home });
await signIn(before);
await before.stop();

const folder = path.join(home, "data", "sessions");
mkdirSync(folder, { recursive: true });
/**
 * What differs from file to file is taken out, so the large rest is turned into JSON only once.
 * Cutting its first character removes the opening brace.
 */
const { id: _, title: __, createdAt: ___, ...rest } = session();
const text = JSON.stringify(rest).slice(1);
for (let i = 0; i < CONVERSATIONS; i++) {
  // Without its closing brace and with a comma behind it, this part joins the rest to one valid
  // object. The full stop in the title keeps "Bench 4." from matching "Bench 49." when a row is
  // looked up by its text.
  const own = JSON.stringify({ id: `agent-${i}`, title: `Bench ${i}.`, createdAt: i + 1 });
  writeFileSync(path.join(folder, `agent-${i}.json`), `${own.slice(0, -1)},${text}`);
}

async function start(what: string) {
  const app = await startTarnwick({ home });
  // No time limit: a slow start shall be measured, not end in an error.
  await app.page.waitForSelector("#root > :not(.start-progress)", { timeout: 0 });
  // The page's clock starts with its own loading, so the time before that is not in the figure.
  const time = await app.page.evaluate(() => performance.now());
  const memory = (await measureMemory(app.page, app.shell.pid as number)).get("page") ?? 0;
  const all = `${CONVERSATIONS} conversations of ${(text.length / 1e6).toFixed(1)} MB`;
  console.log(
    `${all}, ${what}: window after ${time.toFixed(0)} ms (goal: at most ${START_GOAL_MS} from the second on), its page has ${memory.toFixed(0)} MB (goal: at most ${MEMORY_GOAL_MB})`,
  );
  return { app, time, memory };
}

try {
  const first = await start("first start of this version");
  await first.app.stop();
  const { app, time, memory } = await start("second start");
  try {
    const times: number[] = [];
    // Goes from the newest backwards: with 500 conversations from agent-499 to agent-491.
    for (let i = 1; i <= OPENED; i++) {
      const row = await app.page.waitForSelector(`::-p-text(Bench ${CONVERSATIONS - i}.)`);
      // Taken from the page's clock, since the end is read from the same one. The way of the click
      // to the page is therefore included.
      const before = await app.page.evaluate(() => performance.now());
      await row?.click();
      const shown = `.thread[data-session="agent-${CONVERSATIONS - i}"] textarea`;
      times.push(
        await app.page.evaluate(
          (selector, from) =>
            new Promise<number>((resolve) => {
              // Looks once per frame. When the text field is there it waits one more frame, so
              // that the drawing counts too.
              const look = () =>
                document.querySelector(selector)
                  ? requestAnimationFrame(() => resolve(performance.now() - from))
                  : requestAnimationFrame(look);
              look();
            }),
          shown,
          before,
        ),
      );
    }
    // The word is in none of the generated texts, so no match can cut the search short.
    const search = await app.page.evaluate(async () => {
      const from = performance.now();
      await tarnwick.sessions.find(["nowhere"]);
      return performance.now() - from;
    });
    console.log(`All of them are searched in ${search.toFixed(0)} ms`);
    // Sorts in place, which the slowest time below relies on. Index 4 is the middle of nine.
    const open = times.sort((a, b) => a - b)[OPENED >> 1] ?? Number.POSITIVE_INFINITY;
    console.log(
      `One of them opens in ${open.toFixed(0)} ms (goal: at most ${OPEN_GOAL_MS}), slowest ${times.at(-1)?.toFixed(0)} ms`,
    );
    if (time > START_GOAL_MS || memory > MEMORY_GOAL_MB || open > OPEN_GOAL_MS) process.exitCode = 1;
  } finally {
    await app.stop();
  }
} finally {
  rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
}
