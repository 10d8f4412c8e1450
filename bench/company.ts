/** How quickly the control plane of a large company answers while all of it is at work, and while VARO is asked. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { monitorEventLoopDelay, performance } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import { isMainThread, Worker, workerData } from "node:worker_threads";
import { WebSocket } from "ws";
import type { SpacesMessage } from "../src/lib/spaces/records.ts";
import { refreshIndex } from "../tarnwick-control-plane/search/textIndex.ts";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";
import type { Company } from "./measure/company.ts";

const SECONDS = 20;
const BUSY_PEOPLE = 50;
const GOALS_MS = { message: 300, request: 500, others: 50, services: 1000 };
const GOAL_MB = 100;

interface People {
  url: string;
  windows: string[];
  company: Company;
}

/** Tells how long it took, and whether that is within the goal. */
function report(what: string, value: number, goal: number, unit = "ms"): void {
  console.log(`${what}: ${value.toFixed(0)} ${unit} (goal: at most ${goal})`);
  // Written as a negation so that NaN misses the goal too, as Infinity does. The exit code is set
  // rather than the process ended, so the remaining figures are still measured.
  if (!(value <= goal)) process.exitCode = 1;
}

/** `expected`: how many there should be. What never came took for ever. */
const slowestButOneIn100 = (times: number[], expected = times.length) =>
  times.sort((a, b) => a - b)[Math.floor(expected * 0.99)] ?? Number.POSITIVE_INFINITY;

/**
 * The main thread's part: it holds the control plane, lets a worker play the people, and after the
 * worker has ended asks VARO itself, so the two loads don't mix.
 */
async function serve(): Promise<void> {
  const { createCompany } = await import("./measure/company.ts");
  const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-company-bench-"));
  // For one user alone, it looks at each connection whose it is.
  const cloud = await startTestControlPlane({}, { dataFolder: folder, host: "0.0.0.0" });
  try {
    const { services, url } = cloud;
    const owner = await cloud.signUp("Ada");
    const start = performance.now();
    const company = await createCompany(services, owner.account);
    const seconds = () => ((performance.now() - start) / 1000).toFixed(0);
    console.log(`The company is there after ${seconds()} s`);
    await refreshIndex(services);
    console.log(`VARO has read its texts after ${seconds()} s`);

    // One address with a ticket for each member, made here because the services live in this
    // thread; the worker gets nothing but data that can be copied to it.
    const windows = company.members.map(
      ({ account, sessionId }) =>
        services.live.ticket({ var: { account, sessionId } }, "spaces", account.tenantId).url,
    );
    // Starts this same module again in a thread of its own, where isMainThread is false and work
    // runs, so the load has its own event loop.
    const people = new Worker(import.meta.filename, {
      workerData: { url, windows, company } satisfies People,
    });
    // A goal missed in the worker arrives as its exit code. This assignment overwrites what was
    // there, so it has to come before this thread's own reports.
    process.exitCode = await new Promise<number>((resolve) => people.once("exit", resolve));

    const delay = monitorEventLoopDelay({ resolution: 1 });
    for (const question of [
      "Why does the release fail again?",
      "Who looks at the invoice server on monday?",
    ]) {
      const asked = performance.now();
      // The histogram runs only while a question is under way and gathers both of them. Its values
      // are nanoseconds, hence the division by 1e6 below.
      delay.enable();
      await (await owner.request("/v1/varo/ask", { question })).text();
      delay.disable();
      console.log(`VARO answers after ${(performance.now() - asked).toFixed(0)} ms`);
    }
    report("Others wait for VARO", delay.max / 1e6, GOALS_MS.others);

    const before = process.memoryUsage().rss;
    const asked = performance.now();
    await owner.json("/v1/manage/observability/apm?minutes=1440");
    report("Services over a day", performance.now() - asked, GOALS_MS.services);
    report("Memory for them", (process.memoryUsage().rss - before) / 2 ** 20, GOAL_MB, "MB");
  } finally {
    await cloud.close();
    rmSync(folder, { recursive: true, force: true });
  }
}

async function work({ url, windows, company }: People): Promise<void> {
  const { members, channels, projects } = company;
  // When each message was sent, by its text. The texts must differ, which the running number in
  // them sees to; a message with another text is ignored.
  const sent = new Map<string, number>();
  const delays: number[] = [];
  const sockets = windows.map((window) => {
    const socket = new WebSocket(window);
    socket.on("message", (data) => {
      const { message } = JSON.parse(String(data)) as { message?: SpacesMessage };
      const at = message && sent.get(message.body);
      if (at) delays.push(performance.now() - at);
    });
    return socket;
  });
  // Until all windows are connected nothing is sent: a message that a window missed would count as
  // one that took for ever.
  await Promise.all(sockets.map((socket) => new Promise((resolve) => socket.once("open", resolve))));

  const pick = <T>(list: readonly T[]): T => list[Math.floor(Math.random() * list.length)] as T;
  const send = async (token: string, path: string, body?: object) => {
    const init = body && { method: "POST", body: JSON.stringify(body) };
    const headers = { authorization: `Bearer ${token}`, "content-type": "application/json" };
    const reply = await fetch(url + path, { headers, ...init });
    if (!reply.ok) throw new Error(`${path}: ${reply.status} ${await reply.text()}`);
    // The body is read to its end so that the measured time covers the whole answer.
    await reply.arrayBuffer();
  };
  const own = monitorEventLoopDelay({ resolution: 1 });
  own.enable();
  const end = performance.now() + SECONDS * 1000;
  const slowest = new Map<string, number>();
  const times: number[] = [];
  // Each person asks, waits for the answer and then rests one to two seconds, so at most one
  // request per person is under way and slow answers make for fewer requests.
  const busy = members.slice(0, BUSY_PEOPLE).map(async ({ token }) => {
    // They don't all click at the same moment.
    await pause(Math.random() * 1500);
    while (performance.now() < end) {
      const [name, path] = pick([
        ["channels", "/v1/spaces/channels"],
        ["a channel", `/v1/spaces/channels/${pick(channels)}/messages`],
        ["a search", "/v1/spaces/search?q=invoice"],
        ["Drive", "/v1/drive?view=workspace"],
        ["how full Drive is", "/v1/drive/usage"],
        ["a board of issues", `/v1/manage/it/projects/${pick(projects)}/board`],
        ["notifications", "/v1/notifications?limit=30"],
      ] as const);
      const before = performance.now();
      await send(token, path);
      const time = performance.now() - before;
      times.push(time);
      slowest.set(name, Math.max(slowest.get(name) ?? 0, time));
      await pause(1000 + Math.random() * 1000);
    }
  });
  for (let n = 0; n < SECONDS; n++) {
    const body = `Message ${n} of the bench`;
    // Noted before sending, as the message may reach a window before the sender has its reply.
    sent.set(body, performance.now());
    await send(pick(members).token, `/v1/spaces/channels/${channels[0]}/messages`, { body });
    await pause(1000);
  }
  await Promise.all(busy);
  own.disable();
  for (const socket of sockets) socket.close();
  // All of them are one thread: what it is late by isn't the server's delay.
  console.log(`Who measures this was late by at most ${(own.max / 1e6).toFixed(0)} ms`);
  // Counted against what should have arrived. With 100 windows, 20 messages make 2000 deliveries
  // and index 1980 is taken; if 1980 or fewer arrived, that index is empty, the result is Infinity
  // and the goal is missed.
  report(
    "A message reaches 99 of 100 windows within",
    slowestButOneIn100(delays, windows.length * SECONDS),
    GOALS_MS.message,
  );
  report(
    `${BUSY_PEOPLE} people at work, 99 of 100 requests within`,
    slowestButOneIn100(times),
    GOALS_MS.request,
  );
  console.log(
    `The slowest of each: ${[...slowest].map(([name, time]) => `${name} ${time.toFixed(0)} ms`).join(", ")}`,
  );
}

if (isMainThread) await serve();
else await work(workerData as People);
