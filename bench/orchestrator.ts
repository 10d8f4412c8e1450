/** How fast events reach a client through the socket, and what a command costs beyond the shell that runs it. */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { startScriptedModel } from "../tarnwick-orchestrator/testing/scriptedModel.ts";
import { startTestService, testFolders } from "../tarnwick-orchestrator/testing/testService.ts";

/**
 * Measures two things in turn against a test service that talks to a scripted model: the rate at
 * which ten sessions push their events to their streams, and the time a command takes through the
 * service compared with a plain `sh`. The model has to run first because the service is given its
 * address. The event run ends when each stream has closed, and the commands come after it, so
 * neither disturbs the other. Missing either goal sets the exit code to 1.
 */
const SESSIONS = 10;
const EVENTS = 3000;
const EVENTS_GOAL = 5000;
const ROUNDS = 200;
const OVERHEAD_GOAL_MS = 10;

/** Each call differs: an answer that says the same without an end is stopped. */
const todo = (_: unknown, index: number): [string, object] => [
  "todos",
  { items: [{ title: `Task ${index}`, status: "completed" }] },
];
/**
 * The length of the history picks the answer: with up to two messages the model makes all 3000
 * calls in one answer, with more it says "Done.".
 */
const model = await startScriptedModel(({ messages }) =>
  messages.length > 2 ? { text: "Done." } : { calls: Array.from({ length: EVENTS }, todo) },
);
const folders = testFolders();
const { client, stop } = await startTestService(folders, model.url);

async function measureEvents(): Promise<number> {
  const ids = await Promise.all(
    Array.from({ length: SESSIONS }, () => client.createSession("Go", folders.root)),
  );
  const streams = ids.map((id) => client.stream(id));
  await Promise.all(streams.map((stream) => stream.next("todos")));
  const started = performance.now();
  // Events that came before the clock started are taken off again: 40 before and 30,040 at the end
  // count as 30,000.
  const before = streams.reduce((sum, { events }) => sum + events.length, 0);
  await Promise.all(streams.map(({ closed }) => closed));
  const count = streams.reduce((sum, { events }) => sum + events.length, 0) - before;
  // Events per millisecond times 1000: 30,000 events in 4000 ms make 7500 a second.
  return (count / (performance.now() - started)) * 1000;
}

async function timed(action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await action();
  return performance.now() - start;
}
/**
 * Sorts the given array in place and takes the upper middle: index 100 of 200 values. An empty
 * list gives 0.
 */
const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;

/** In turns, so that whatever else the machine does falls on both alike. */
async function measureCommands(): Promise<{ bare: number; exec: number }> {
  const request = { cmd: "echo done", cwd: "", root: "", tty: false };
  const times = { bare: [] as number[], exec: [] as number[] };
  // Rounds -10 to -1 run both ways but are thrown away, so that first-time costs stay out of the
  // 200 that count.
  for (let round = -10; round < ROUNDS; round++) {
    const bare = await timed(() => once(spawn("sh", ["-c", request.cmd]), "close"));
    const exec = await timed(() => client.json("/v1/workspace/exec", request));
    if (round < 0) continue;
    times.bare.push(bare);
    times.exec.push(exec);
  }
  return { bare: median(times.bare), exec: median(times.exec) };
}

try {
  const rate = await measureEvents();
  console.log(
    `events of ${SESSIONS} sessions at once: ${Math.round(rate)} per second (goal: at least ${EVENTS_GOAL})`,
  );
  const { bare, exec } = await measureCommands();
  const overhead = exec - bare;
  console.log(
    `a command: ${exec.toFixed(1)} ms, bare \`sh -c\` ${bare.toFixed(1)} ms, overhead ${overhead.toFixed(1)} ms (goal: at most ${OVERHEAD_GOAL_MS} ms)`,
  );
  // Sets the code instead of exiting at once, so that the cleanup below still runs.
  if (rate < EVENTS_GOAL || overhead > OVERHEAD_GOAL_MS) process.exitCode = 1;
} finally {
  await stop();
  await model.stop();
  folders.remove();
}
