/** How the window feels, and what the disk gets, while four agents with long conversations write at once. */
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { startTarnwick } from "../e2e/harness.ts";
import { signIn } from "../e2e/userSteps.ts";
import type { AgentSession } from "../src/agents/types.ts";
import type { SessionEvent } from "../src/lib/sessionEvents.ts";
import { writeFiles } from "../src/services/testing/localService.ts";
import { startScriptedModel } from "../tarnwick-orchestrator/testing/scriptedModel.ts";
import { longTasks, measureTasks } from "./measure/pageTasks.ts";

/**
 * A first start signs in and leaves a home folder behind. Only after it has stopped are the four
 * conversations written into that folder, so the second start finds them there, each with a
 * message in its queue. Once all four have asked the model, the benchmark types into one of them
 * for 30 seconds and measures the page's long tasks and the bytes the shell process writes.
 */
const AGENTS = 4;
const MEGABYTES = 6;
const PIECES_PER_SECOND = 60;
const SECONDS = 30;
const LONGEST_TASK_MS = 50;
const MOST_WRITTEN = 3;

const session = (index: number, root: string): AgentSession => {
  const at = (i: number) => new Date(1_700_000_000_000 + i).toISOString();
  const common = (i: number) => ({ id: `e${i}`, session_id: "s", agent_id: "main", at: at(i) });
  // An output of 840 characters and its other fields make an event of roughly 1 KB, so 6,000 of
  // them come to about 6 MB.
  const events: SessionEvent[] = Array.from({ length: MEGABYTES * 1000 }, (_, i) =>
    i === 0
      ? { ...common(0), agent_id: null, type: "session_started", goal: "Bench" }
      : { ...common(i), type: "tool_result", tool: "shell", ok: true, output: "some output ".repeat(70) },
  );
  // The queued message is what sets the agent to work: nothing below sends one.
  return {
    id: `agent-${index}`,
    title: `Bench ${index}`,
    goal: "Bench",
    sessionId: null,
    status: "completed",
    events,
    lanes: {},
    createdAt: index,
    workspaceRoot: root,
    queued: ["Go on"],
  };
};

const model = await startScriptedModel(() => ({
  // They all come to their end while it is measured.
  text: "Some words. ".repeat(PIECES_PER_SECOND * SECONDS),
  delayMs: 1000 / PIECES_PER_SECOND,
}));
const home = mkdtempSync(path.join(tmpdir(), "tarnwick-bench-"));
const env = { OSTREL_MODELS_URL: model.url, OSTREL_MODELS_TOKEN: "bench" };
const first = await startTarnwick({ home, env });
await signIn(first);
await first.stop();

const root = path.join(home, "project");
mkdirSync(root);
const texts = Array.from({ length: AGENTS }, (_, i) => JSON.stringify(session(i, root)));
/**
 * Counts characters, which are bytes as long as the text is plain ASCII.
 */
const stored = texts.reduce((sum, text) => sum + text.length, 0);
writeFiles(
  path.join(home, "data"),
  Object.fromEntries(texts.map((text, i) => [`sessions/agent-${i}.json`, text])),
);
const app = await startTarnwick({ home, env });
/**
 * Linux keeps this count for each process, here the shell. It only grows, so a difference of two
 * readings is what was written in between.
 */
const written = () =>
  Number(/^write_bytes: (\d+)/m.exec(readFileSync(`/proc/${app.shell.pid}/io`, "utf8"))?.[1]);
try {
  await app.page.locator("::-p-text(Bench 0)").click();
  await app.page.waitForSelector(".thread textarea");
  // All agents have to be at work first. The pause after it keeps the opening of the conversation
  // out of the measurement.
  while (model.requests.length < AGENTS) await pause(100);
  await pause(3000);
  const before = written();
  const tasks = await measureTasks(app.page, async () => {
    const end = Date.now() + SECONDS * 1000;
    await app.page.focus(".thread textarea");
    // The time is checked between phrases only. One has 15 characters at 60 ms each, so typing can
    // go on for about a second longer.
    while (Date.now() < end) await app.page.keyboard.type("typing goes on ", { delay: 60 });
  });
  // With about 24 MB stored, the limit of 3 allows some 72 MB during the measurement.
  const share = (written() - before) / stored;
  console.log(
    `${AGENTS} conversations of ${MEGABYTES} MB at work: ${longTasks(tasks, LONGEST_TASK_MS)} (goal: none); ${share.toFixed(2)} bytes written for each byte in ${SECONDS} s (goal: at most ${MOST_WRITTEN})`,
  );
  if (share > MOST_WRITTEN || tasks.some((time) => time > LONGEST_TASK_MS)) process.exitCode = 1;
} finally {
  await app.stop();
  await model.stop();
  rmSync(home, { recursive: true, force: true });
}
