/** One shell command of a lifecycle hook, from start to answer. */
import { type ChildProcess, spawn } from "node:child_process";
import type { HookRunArgs, HookRunResult } from "../src/lib/bridgeTypes.ts";
import { redactEnv } from "../system/childEnv.ts";
import { groupsOfSession, signalGroup } from "../system/processes.ts";

const DEFAULT_TIMEOUT_MS = 30_000;
const LONGEST_TIMER_MS = 2 ** 31 - 1;
const MAX_STDOUT = 1_000_000;
const MAX_STDERR = 200_000;

/** Never fails: every outcome is a result. */
export function runHookCommand(request: unknown, home: string): Promise<HookRunResult> {
  const { command, cwd, env, stdin, timeoutMs } = (request ?? {}) as Partial<HookRunArgs>;
  return new Promise((resolve) => {
    let stdout = "";
    let stderr = "";
    let timer: NodeJS.Timeout | undefined;
    const answer = (code: number | null, timedOut: boolean, failure?: string) => {
      clearTimeout(timer);
      resolve({ code, stdout, stderr: failure ?? stderr, timedOut });
    };

    let child: ChildProcess;
    try {
      // A group of its own, so that a time-out also ends what the command has started.
      child = spawn("/bin/sh", ["-c", String(command ?? "")], {
        cwd: cwd || home,
        env: { ...redactEnv(process.env), ...env },
        detached: true,
      });
    } catch (error) {
      answer(null, false, String(error));
      return;
    }
    timer = setTimeout(() => {
      answer(null, true);
      killGroup(child);
    }, timeLimit(timeoutMs));

    child.stdout?.setEncoding("utf8").on("data", (text: string) => {
      stdout = gather(stdout, text, MAX_STDOUT);
    });
    child.stderr?.setEncoding("utf8").on("data", (text: string) => {
      stderr = gather(stderr, text, MAX_STDERR);
    });
    child.on("error", (error) => answer(null, false, String(error)));
    child.on("close", (code) => answer(code, false));
    // The command may end without reading its input.
    child.stdin?.on("error", () => undefined);
    child.stdin?.end(typeof stdin === "string" ? stdin : "");
  });
}

function timeLimit(timeoutMs: unknown): number {
  return Math.min(LONGEST_TIMER_MS, Math.max(1, Number(timeoutMs) || DEFAULT_TIMEOUT_MS));
}

function gather(gathered: string, text: string, limit: number): string {
  return gathered.length < limit ? (gathered + text).slice(0, limit) : gathered;
}

function killGroup(child: ChildProcess): void {
  for (const group of child.pid ? groupsOfSession(child.pid) : []) signalGroup(group, "SIGKILL");
  // One that has left its session could hold the output open.
  child.stdout?.destroy();
  child.stderr?.destroy();
}
