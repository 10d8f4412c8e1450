/** Terminal output through the shell's handlers, against the bare pseudo-terminal. */
import { homedir, tmpdir } from "node:os";
import { setImmediate as nextTurn } from "node:timers/promises";
import { spawn } from "@lydell/node-pty";
import { registerPtyIpc } from "../desktop/ipc/pty.ts";
import type { PagePort } from "../desktop/platform/types.ts";
import { createFakeHost } from "../desktop/testing/fakePlatform.ts";

/**
 * Runs the same shell command through a bare pseudo-terminal and through the handlers of the
 * desktop shell, and compares the megabytes per second. The handlers are registered once on a fake
 * host, with a page that merely counts what it is sent. Each run resolves with the size it
 * received, which `speed` divides by the time. The medians of five rounds give the ratio; below 1
 * the handlers are slower.
 */
const MEGABYTES = 100;
const ROUNDS = 5;
/**
 * Repeats a line of 85 characters and cuts the stream after 100,000,000 bytes, which also ends the
 * command.
 */
const COMMAND = ["-c", `yes '${"a line of output ".repeat(5)}' | head -c ${MEGABYTES}000000`];

function bare(): Promise<number> {
  let size = 0;
  const pty = spawn("/bin/sh", COMMAND, { cwd: homedir() });
  pty.onData((text) => {
    size += text.length;
  });
  // The size is read at the exit, not when the promise is made, so it holds everything counted
  // until then.
  return new Promise((resolve) => pty.onExit(() => resolve(size)));
}

const host = createFakeHost({ userData: tmpdir() });
let received: (channel: string, text: string) => void = () => {};
const page: PagePort = {
  id: 1,
  url: "",
  isDestroyed: false,
  // Looks up `received` at each call. The page is registered once, yet each round can put its own
  // counter there.
  send: (channel, _id, text) => received(channel, String(text)),
  // Reports the text as taken on the next turn of the event loop, so the page itself hardly slows
  // the handlers.
  flushed: () => nextTurn(),
};
registerPtyIpc(host.platform, () => page);

function throughHandlers(): Promise<number> {
  let size = 0;
  return new Promise((resolve) => {
    // Has to be in place before the spawn below, or the first output would go to the counter of
    // the round before.
    received = (channel, text) => {
      if (channel === "pty:exit") resolve(size);
      else size += text.length;
    };
    void host.invoke(null, "pty:spawn", { id: "1", cmd: "/bin/sh", args: COMMAND, cwd: homedir() });
  });
}

async function speed(run: () => Promise<number>): Promise<number> {
  const start = performance.now();
  const size = await run();
  // Bytes / 1000 / milliseconds are megabytes per second: 100,000,000 bytes in 2000 ms make 50.
  return size / 1000 / (performance.now() - start);
}

const speeds = { bare: [] as number[], handlers: [] as number[] };
// In turns, so that a busy moment of the machine hits both.
for (let round = 0; round < ROUNDS; round++) {
  speeds.bare.push(await speed(bare));
  speeds.handlers.push(await speed(throughHandlers));
}
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;
const [bareSpeed, handlerSpeed] = [median(speeds.bare), median(speeds.handlers)];
console.log(
  `terminal: ${handlerSpeed.toFixed(0)} MB/s through the handlers, ${bareSpeed.toFixed(0)} MB/s bare, ratio ${(handlerSpeed / bareSpeed).toFixed(2)}`,
);
