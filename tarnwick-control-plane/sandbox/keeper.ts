/**
 * The first program inside a sandbox. It starts the others when the control plane asks for them, so that all share
 * one set of processes and one network, and opens the doors that lead out.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { Socket } from "node:net";
import { openGuardedPort } from "../../system/guardedPort.ts";
import { lowerPriority } from "../../system/lowerPriority.ts";
import {
  CHANNEL_FD,
  DOORS_VARIABLE,
  type FromKeeper,
  lineReader,
  MARK_VARIABLE,
  sendRecord,
  type ToKeeper,
} from "./keeperMessages.ts";

const running = new Map<number, ChildProcess>();
/** Background programs that a command left behind hold its output open, and may go on printing. */
const LAST_OUTPUT_MS = 300;
/** More than the way to here holds when a command ends. */
const MOST_LAST_OUTPUT = 1024 * 1024;
const POLITE_MS = 2000;

// As far as the computer can't give less to the whole sandbox.
lowerPriority(5);

const channel = new Socket({ fd: CHANNEL_FD });
const tell = (message: FromKeeper, sent?: () => void) => sendRecord(channel, message, sent);

function signalGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    if (child.pid) process.kill(-child.pid, signal);
  } catch {
    // It has ended.
  }
}

function start({ id, program, args, cwd, environment }: Extract<ToKeeper, { program: string }>): void {
  const child = spawn(program, args, { cwd, env: environment, detached: true });
  running.set(id, child);
  let unsent = 0;
  let printed = 0;
  for (const stream of ["stdout", "stderr"] as const) {
    child[stream].setEncoding("utf8");
    child[stream].on("data", (text: string) => {
      // No faster than the control plane reads.
      child[stream].pause();
      unsent += 1;
      printed += text.length;
      tell({ id, stream, text }, () => {
        unsent -= 1;
        child[stream].resume();
      });
    });
  }
  child.stdin.on("error", () => {});
  let isOver = false;
  const end = (code: number, reason?: string) => {
    if (isOver) return;
    isOver = true;
    running.delete(id);
    tell({ id, code, ...(reason && { reason }) });
  };
  child.on("error", (error) => end(127, error.message));
  child.on("close", (code) => end(code ?? 1));
  child.on("exit", (code) => {
    const most = printed + MOST_LAST_OUTPUT;
    const look = () => {
      if (unsent > 0 && printed < most) endSoon();
      else end(code ?? 1);
    };
    // Whatever can be read is read before that.
    const endSoon = () => setTimeout(setImmediate, LAST_OUTPUT_MS, look);
    endSoon();
  });
}

function take(message: ToKeeper): void {
  if ("program" in message) {
    start(message);
    return;
  }
  const child = running.get(message.id);
  if (!child) return;
  if ("input" in message) {
    if (message.input === null) child.stdin?.end();
    else child.stdin?.write(message.input);
  } else {
    signalGroup(child, "SIGTERM");
    setTimeout(() => signalGroup(child, "SIGKILL"), POLITE_MS).unref();
  }
}

/** In a closed sandbox everything ends with this process. Elsewhere what was started here is known by its mark. */
function endEverything(): never {
  for (const child of running.values()) signalGroup(child, "SIGKILL");
  const mark = `${MARK_VARIABLE}=${process.env[MARK_VARIABLE]}`;
  for (const pid of numbersIn("/proc")) {
    if (pid === process.pid) continue;
    try {
      const environment = readFileSync(`/proc/${pid}/environ`, "utf8").split("\0");
      if (environment.includes(mark)) process.kill(pid, "SIGKILL");
    } catch {
      // The process has ended, or is somebody else's.
    }
  }
  process.exit(0);
}

function numbersIn(folder: string): number[] {
  try {
    return readdirSync(folder).map(Number).filter(Boolean);
  } catch {
    return [];
  }
}

channel.setEncoding("utf8").on(
  "data",
  lineReader((line) => take(JSON.parse(line))),
);
channel.on("error", endEverything).on("close", endEverything);
process.on("SIGTERM", endEverything);

const doors = JSON.parse(process.env[DOORS_VARIABLE] ?? "{}") as Record<string, string>;
const ports: Record<string, number> = {};
for (const [name, socket] of Object.entries(doors)) ports[name] = (await openGuardedPort(0, socket)).port;
tell({ ports });
