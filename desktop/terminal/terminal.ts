/** A program on a pseudo-terminal whose output goes no faster than its reader takes it. */
import path from "node:path";
import type { PtySpawnOptions } from "../../src/lib/bridgeTypes.ts";
import { redactEnv } from "../../system/childEnv.ts";
import { startOnPty } from "../../system/ptyProgram.ts";
import { readJobs } from "./jobs.ts";
import { createOutputPacer } from "./outputPacer.ts";
import { assertCanStart, defaultShell } from "./program.ts";

export interface Terminal {
  /** The commands that it runs. */
  running(): Promise<string[]>;
  size(): { cols: number; rows: number };
  write(data: string): void;
  resize(cols: number, rows: number): void;
  kill(): void;
}

export interface TerminalReader {
  /** Resolves when the reader is ready for more. */
  output(text: string): Promise<void>;
  /** Called once, after the last output. */
  ended(): void;
}

const HANGUP_MS = 500;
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
    kill() {
      ignoreFailure(() => pty.kill());
      // A shell in the middle of a key, as after Escape, hears that only with the next one.
      hangUp = setTimeout(() => ignoreFailure(() => (pty as Closable).destroy()), HANGUP_MS);
    },
  };
}

/** A terminal may end at any moment, also between the UI's request and the call. */
function ignoreFailure(action: () => void): void {
  try {
    action();
  } catch {
    // Nothing is left to resize or to end.
  }
}
