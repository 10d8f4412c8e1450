/** A program on a pseudo-terminal whose output goes no faster than its reader takes it. */
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { PtySpawnOptions } from "../../src/lib/bridgeTypes.ts";
import { redactEnv } from "../../system/childEnv.ts";
import { startOnPty } from "../../system/ptyProgram.ts";
import { groupsOf, readJobs } from "./jobs.ts";
import { createOutputPacer } from "./outputPacer.ts";
import { assertCanStart, defaultShell } from "./program.ts";

export interface Terminal {
  /** The commands that it runs. */
  running(): Promise<string[]>;
  size(): { cols: number; rows: number };
  write(data: string): void;
  resize(cols: number, rows: number): void;
  /** Resolves when all that it ran has ended. */
  kill(): Promise<void>;
}

export interface TerminalReader {
  /** Resolves when the reader is ready for more. */
  output(text: string): Promise<void>;
  /** Called once, after the last output. */
  ended(): void;
}

const HANGUP_MS = 500;
const INSIST_MS = 1500;
const LOOK_MS = 50;
/** The library's types leave it out. */
type Closable = ReturnType<typeof startOnPty> & { destroy(): void };

export function startTerminal(
  options: Omit<PtySpawnOptions, "id">,
  home: string,
  reader: TerminalReader,
): Terminal {
  const program = options.cmd || defaultShell();
  const cwd = options.cwd || home;
  const env = { ...redactEnv(process.env), COLORTERM: "truecolor" };
  assertCanStart(program, cwd, env);
  const pty = startOnPty(program, options.args ?? [], {
    name: env.TERM,
    cols: options.cols || 80,
    rows: options.rows || 24,
    cwd,
    env,
  });

  const pacer = createOutputPacer(reader.output, pty);
  pty.onData(pacer.push);
  let hangUp: NodeJS.Timeout | undefined;
  pty.onExit(async () => {
    clearTimeout(hangUp);
    await pacer.drained();
    reader.ended();
  });

  let hasEntered = false;
  const inFront = () => (path.basename(pty.process) === path.basename(program) ? [] : [pty.process]);

  return {
    async running() {
      // Whatever was entered there may go on.
      if (options.host) return hasEntered ? [`ssh ${options.host}`] : [];
      return (await readJobs(pty.pid, program, hasEntered)) ?? inFront();
    },
    size: () => ({ cols: pty.cols, rows: pty.rows }),
    write(data) {
      hasEntered ||= data.includes("\r");
      pty.write(data);
    },
    resize: (cols, rows) => ignoreFailure(() => pty.resize(Math.max(1, cols), Math.max(1, rows))),
    async kill() {
      // Afterwards nothing tells any more what belonged together.
      const groups = await groupsOf(pty.pid);
      ignoreFailure(() => pty.kill());
      // A shell in the middle of a key, as after Escape, hears that only with the next one.
      hangUp = setTimeout(() => ignoreFailure(() => (pty as Closable).destroy()), HANGUP_MS);
      await endGroups(groups);
    },
  };
}

/** Servers may take a hangup for the wish that they read their settings again. */
async function endGroups(groups: readonly number[]): Promise<void> {
  const signal = (name: NodeJS.Signals | 0) => (group: number) => {
    try {
      return process.kill(-group, name);
    } catch {
      return false;
    }
  };
  const since = performance.now();
  for (const [name, at] of [
    ["SIGTERM", HANGUP_MS],
    ["SIGKILL", INSIST_MS],
  ] as const) {
    while (performance.now() - since < at) {
      if (!groups.some(signal(0))) return;
      await delay(LOOK_MS);
    }
    groups.forEach(signal(name));
  }
}

/** A terminal may end at any moment, also between the UI's request and the call. */
function ignoreFailure(action: () => void): void {
  try {
    action();
  } catch {
    // Nothing is left to resize or to end.
  }
}
