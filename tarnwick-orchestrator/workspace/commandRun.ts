import { randomBytes } from "node:crypto";
import type { Readable } from "node:stream";
import { stripAnsi } from "../../src/lib/ansi/stripAnsi.ts";
import { Hider } from "../secretForms.ts";
import { runShell, type ShellCommand, type ShellOptions } from "./shell.ts";
import { runInTerminal } from "./terminalRun.ts";

type StreamName = "stdout" | "stderr";

/** Views draw a bounded number of pieces, so a long command sends fewer and larger ones. */
const FIRST_PIECES = 200;
const FAST_MS = 50;
const SLOW_MS = 300;
const PIECE_LIMIT = 32_000;
/** Beyond it, only the beginning and the end are kept: some programs write without end. */
const KEPT_OUTPUT = 5_000_000;

/** Progress bars write over their line again and again; only the last state says anything. */
const lastState = (line: string) => line.slice(line.lastIndexOf("\r", line.length - 2) + 1);

export interface CommandReader {
  onOutput(stream: StreamName, text: string): void;
  onEnd(code: number): void;
}

/** A command that may take long: its output is reported as it comes, and kept until somebody takes it. */
export class CommandRun {
  readonly id = `term-${randomBytes(6).toString("hex")}`;
  readonly command: string;
  readonly #shell: ShellCommand;
  readonly #reader: CommandReader;
  readonly #hider: Hider;
  readonly #waiting: { end(): void }[] = [];
  #pending: { stream: StreamName; text: string }[] = [];
  #timer: NodeJS.Timeout | null = null;
  #pieces = 0;
  #unread = "";
  exitCode: number | null = null;
  readonly finished: Promise<void>;

  constructor(
    command: string,
    { access, ...options }: ShellOptions & { tty?: boolean; hider?: Hider; access?: string },
    reader: CommandReader,
  ) {
    this.command = command;
    this.#reader = reader;
    this.#hider = options.hider ?? new Hider();
    this.#shell = options.tty
      ? runInTerminal(command, options.cwd)
      : runShell(access ? `${access}(\n${command}\n)` : command, { ...options, isUsers: !access });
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

  get group(): number {
    return this.#shell.group;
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
    const pieces = this.#hider.inPieces((text) => this.#add(name, text));
    this.#waiting.push(pieces);
    stream.on("data", pieces.add);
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
      this.#reader.onOutput(stream, text);
    }
    this.#pending = [];
  }

  #finish(code: number): void {
    for (const pieces of this.#waiting) pieces.end();
    this.#flush();
    this.exitCode = code;
    this.#reader.onEnd(code);
  }
}
