import { randomBytes } from "node:crypto";
import type { Readable } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";
import { stripAnsi } from "../../src/lib/ansi/stripAnsi.ts";
import { runShell, type ShellCommand } from "../workspace/shell.ts";
import type { EmitEvent } from "./tool.ts";

type StreamName = "stdout" | "stderr";

/** The thread draws a bounded number of pieces, so a long command sends fewer and larger ones. */
const FIRST_PIECES = 200;
const FAST_MS = 50;
const SLOW_MS = 300;
const PIECE_LIMIT = 32_000;
const KEPT_OUTPUT = 400_000;

const ENVIRONMENT = { TERM: "dumb", NO_COLOR: "1", PAGER: "cat", GIT_PAGER: "cat", GIT_EDITOR: "true" };

/** Progress bars write over their line again and again; only the last state says anything. */
const lastState = (line: string) => line.slice(line.lastIndexOf("\r", line.length - 2) + 1);

/** One command of an agent: its output goes to the thread as it comes, and is kept for the agent. */
export class TerminalRun {
  readonly id = `term-${randomBytes(6).toString("hex")}`;
  readonly command: string;
  readonly #shell: ShellCommand;
  readonly #emit: EmitEvent;
  #pending: { stream: StreamName; text: string }[] = [];
  #timer: NodeJS.Timeout | null = null;
  #pieces = 0;
  #unread = "";
  exitCode: number | null = null;
  readonly finished: Promise<void>;

  constructor(command: string, cwd: string, emit: EmitEvent) {
    this.command = command;
    this.#emit = emit;
    emit("terminal", { command, chunk: "", stream: "stdout" }, this.id);
    this.#shell = runShell(command, { cwd, env: ENVIRONMENT });
    this.#listen(this.#shell.stdout, "stdout");
    this.#listen(this.#shell.stderr, "stderr");
    this.finished = this.#shell.finished.then(
      (code) => this.#finish(code),
      (error: Error) => {
        this.#add("stderr", `${error.message}\n`);
        this.#finish(127);
      },
    );
  }

  /** What came since the last call. */
  takeOutput(): string {
    const lines = stripAnsi(this.#unread).replaceAll("\r\n", "\n").split("\n");
    this.#unread = "";
    return lines.map(lastState).join("\n");
  }

  stop(): void {
    if (this.exitCode === null) this.#shell.end();
  }

  #listen(stream: Readable, name: StreamName): void {
    stream.setEncoding("utf8");
    stream.on("data", (text: string) => this.#add(name, text));
  }

  #add(stream: StreamName, text: string): void {
    this.#unread += text;
    if (this.#unread.length > KEPT_OUTPUT * 2) {
      const half = KEPT_OUTPUT / 2;
      this.#unread = `${this.#unread.slice(0, half)}\n… output left out …\n${this.#unread.slice(-half)}`;
    }
    const last = this.#pending.at(-1);
    if (last?.stream === stream) last.text = this.#fit(last.text + text);
    else this.#pending.push({ stream, text: this.#fit(text) });
    this.#timer ??= setTimeout(() => this.#flush(), this.#pieces < FIRST_PIECES ? FAST_MS : SLOW_MS);
  }

  /** Nobody can read output that comes faster than this. */
  #fit(text: string): string {
    if (text.length <= PIECE_LIMIT) return text;
    return `${text.slice(0, PIECE_LIMIT / 4)}\n… output left out …\n${text.slice(-PIECE_LIMIT / 2)}`;
  }

  #flush(): void {
    if (this.#timer) clearTimeout(this.#timer);
    this.#timer = null;
    for (const { stream, text } of this.#pending) {
      this.#pieces += 1;
      this.#emit("terminal", { command: this.command, chunk: text, stream }, this.id);
    }
    this.#pending = [];
  }

  #finish(code: number): void {
    this.#flush();
    this.exitCode = code;
    this.#emit(
      "terminal",
      { command: this.command, chunk: "", stream: "stdout", exit_code: code, done: true },
      this.id,
    );
  }
}

/** The commands of a session, also those that go on in the background. */
export class TerminalRuns {
  readonly #runs = new Map<string, TerminalRun>();

  start(command: string, cwd: string, emit: EmitEvent): TerminalRun {
    const run = new TerminalRun(command, cwd, emit);
    this.#runs.set(run.id, run);
    return run;
  }

  get(id: string): TerminalRun | undefined {
    return this.#runs.get(id);
  }

  get isBusy(): boolean {
    return [...this.#runs.values()].some((run) => run.exitCode === null);
  }

  stopAll(): void {
    for (const run of this.#runs.values()) run.stop();
  }
}

/** Waits for the end of a command, but no longer than told; an abort ends the command. */
export async function waitForRun(run: TerminalRun, seconds: number, signal: AbortSignal): Promise<void> {
  const waiting = new AbortController();
  const abort = () => run.stop();
  signal.addEventListener("abort", abort, { once: true });
  try {
    await Promise.race([
      run.finished,
      pause(seconds * 1000, undefined, { signal: AbortSignal.any([signal, waiting.signal]) }),
    ]);
  } finally {
    signal.removeEventListener("abort", abort);
    waiting.abort();
  }
}
