/** How long a message takes from one person to another while 1,000 connections send and get 10 a second each. */
import { performance } from "node:perf_hooks";
import { setTimeout as pause } from "node:timers/promises";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";
import { WebSocket } from "ws";
import { documentMessages } from "../tarnwick-control-plane/live/room.ts";
import { startTestControlPlane } from "../tarnwick-control-plane/testing/testControlPlane.ts";

/**
 * The main thread starts a test control plane, makes one URL for each connection and hands the
 * list to a worker, which runs this same module and takes the other branch at the end. The worker
 * opens the sockets, posts one message once they are open, sends cursor messages stamped with its
 * clock and collects the delay of each stamped message that arrives. From that post until the
 * worker exits, the main thread measures the load, then it takes over the worker's exit code.
 */
const CONNECTIONS = 1000;
const PER_SECOND = 10;
const SECONDS = 10;
const GOAL_MS = 10;

/** The same clock in every thread. */
const now = () => performance.timeOrigin + performance.now();

/** The server has this thread for itself, the people are in another one. */
async function serve(): Promise<void> {
  const cloud = await startTestControlPlane();
  const { account, sessionId } = await cloud.signUp("Bench");
  const { live } = cloud.services;
  live.define("boards", { ...documentMessages, mayStay: () => true });
  // `index >> 1` gives connections 0 and 1 "pair 0", 2 and 3 "pair 1", and so on: 500 pairs.
  const urls = Array.from(
    { length: CONNECTIONS },
    (_, index) => live.ticket({ var: { account, sessionId } }, "boards", `pair ${index >> 1}`).url,
  );
  const people = new Worker(import.meta.filename, { workerData: urls });
  await new Promise((resolve) => people.once("message", resolve));
  // Read only after the worker has connected, so sign-up and handshakes don't count. This covers
  // the whole process, the event loop figure only this thread.
  const before = process.cpuUsage();
  const idle = performance.eventLoopUtilization();
  process.exitCode = await new Promise<number>((resolve) => people.once("exit", resolve));
  const { utilization } = performance.eventLoopUtilization(idle);
  const memory = process.memoryUsage().rss / 2 ** 20;
  const { user, system } = process.cpuUsage(before);
  console.log(
    `Server thread busy ${(utilization * 100).toFixed(0)} % of the time; both threads took ` +
      `${((user + system) / 1e6).toFixed(1)} s of processor time and ${memory.toFixed(0)} MB`,
  );
  await cloud.close();
}

async function talk(urls: string[]): Promise<void> {
  const delays: number[] = [];
  const sockets: WebSocket[] = [];
  for (const url of urls) {
    const socket = new WebSocket(url);
    socket.on("message", (data) => {
      const { at } = JSON.parse(String(data)) as { at?: number };
      // Messages without a time stamp are not part of the measurement.
      if (at) delays.push(now() - at);
    });
    await new Promise((resolve) => socket.once("open", resolve));
    sockets.push(socket);
  }
  parentPort?.postMessage("connected");
  const talking = sockets.map(async (socket) => {
    // People don't move their pointers at the same moment.
    await pause(Math.random() * (1000 / PER_SECOND));
    for (let sent = 0; sent < PER_SECOND * SECONDS; sent++) {
      socket.send(JSON.stringify({ type: "cursor", x: 120, y: 80, selected: null, at: now() }));
      await pause(1000 / PER_SECOND);
    }
  });
  const start = now();
  await Promise.all(talking);
  const seconds = (now() - start) / 1000;
  // The last messages may still be on their way, and whatever arrives after the sorting would
  // count as lost.
  await pause(500);
  for (const socket of sockets) socket.close();
  delays.sort((a, b) => a - b);
  // Needs the sorted list: of 100,000 delays, the median is the one at index 50,000. With no
  // delays it is infinite, so the goal is missed.
  const at = (share: number) => delays[Math.floor(delays.length * share)] ?? Number.POSITIVE_INFINITY;
  // Expects one arrival for each message sent: 1,000 × 10 × 10 = 100,000.
  const lost = urls.length * PER_SECOND * SECONDS - delays.length;
  console.log(
    `${urls.length} connections, ${(delays.length / seconds).toFixed(0)} messages a second: median ` +
      `${at(0.5).toFixed(2)} ms (goal: at most ${GOAL_MS}), 99 of 100 within ${at(0.99).toFixed(2)} ms, ${lost} lost`,
  );
  if (at(0.5) > GOAL_MS || lost > 0) process.exitCode = 1;
}

if (isMainThread) await serve();
else await talk(workerData as string[]);
