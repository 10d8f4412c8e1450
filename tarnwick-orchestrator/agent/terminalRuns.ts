import { setTimeout as pause } from "node:timers/promises";
import type { SessionEventFields } from "../../src/lib/sessionEvents.ts";
import type { Hider } from "../secretForms.ts";
import { CommandRun } from "../workspace/commandRun.ts";
import { endGroup, hasLeftBehind } from "../workspace/processGroups.ts";
import { isInside } from "../workspace/roots.ts";
import type { EmitEvent } from "./tool.ts";

const ENVIRONMENT = { TERM: "dumb", NO_COLOR: "1", PAGER: "cat", GIT_PAGER: "cat", GIT_EDITOR: "true" };

/** The commands of a session, also those that go on in the background. */
export class TerminalRuns {
  /** That of the session. */
  readonly name: string;
  readonly #runs = new Map<string, CommandRun>();
  readonly #folders = new WeakMap<CommandRun, string>();
  #ofTurn: CommandRun[] = [];
  readonly #keepGroups: (groups: number[]) => void;
  readonly #hider: Hider;

  /** `keepGroups` notes the process groups of what runs, for a later process that has to end them. */
  constructor(name: string, keepGroups: (groups: number[]) => void, hider: Hider) {
    this.name = name;
    this.#hider = hider;
    this.#keepGroups = keepGroups;
  }

  /** What has been started until now goes on when the coming turn is stopped. */
  startTurn(): void {
    this.#ofTurn = [];
  }

  /** `access`: see `ToolContext`. Programs of the project don't run with it. */
  start(command: string, cwd: string, emit: EmitEvent, access = ""): CommandRun {
    const report = (fields: Partial<SessionEventFields<"terminal">>) =>
      emit("terminal", { command, chunk: "", stream: "stdout", ...fields }, run.id);
    const run = new CommandRun(
      command,
      { cwd, env: ENVIRONMENT, hider: this.#hider, givesWay: true, ...(access && { access }) },
      {
        onOutput: (stream, chunk) => report({ stream, chunk }),
        onEnd: (code) => {
          report({ exit_code: code, done: true });
          this.#noteGroups();
        },
      },
    );
    this.#runs.set(run.id, run);
    this.#folders.set(run, cwd);
    this.#ofTurn.push(run);
    this.#noteGroups();
    report({});
    return run;
  }

  get(id: string): CommandRun | undefined {
    return this.#runs.get(id);
  }

  get isBusy(): boolean {
    return this.#busy().length > 0;
  }

  stopTurn(): void {
    this.#stop(this.#ofTurn);
  }

  /** `before`: only what earlier turns have started. */
  stopAll(folder = "/", before = false): void {
    this.#stop(this.#startedIn(folder, before));
  }

  /** Stops the runs, with servers and the like that a command has started in the background before it ended. */
  #stop(runs: Iterable<CommandRun>): void {
    for (const run of runs) {
      if (run.exitCode === null) run.stop();
      else if (hasLeftBehind(run.group)) endGroup(run.group);
    }
  }

  /** What still runs, also in the background of a command that has ended. */
  running(folder = "/", before = false): string[] {
    return this.#startedIn(folder, before)
      .filter((run) => run.exitCode === null || hasLeftBehind(run.group))
      .map(({ command }) => command);
  }

  #startedIn(folder: string, before: boolean): CommandRun[] {
    return [...this.#runs.values()].filter(
      (run) => isInside(folder, this.#folders.get(run) ?? "") && !(before && this.#ofTurn.includes(run)),
    );
  }

  #busy(): CommandRun[] {
    return [...this.#runs.values()].filter((run) => run.exitCode === null);
  }

  #noteGroups(): void {
    this.#keepGroups(this.#busy().map((run) => run.group));
  }
}

/** Waits for the end of a command, but no longer than told; an abort ends the command. */
export async function waitForRun(run: CommandRun, seconds: number, signal: AbortSignal): Promise<void> {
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
    // Until it has really ended it may still change files.
    if (signal.aborted) await run.finished;
  }
}
