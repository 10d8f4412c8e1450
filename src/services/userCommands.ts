/**
 * Commands that the user has started: shell lines and saved tasks. They run in the local service under an id,
 * so they go on while another view is shown or the page is loaded anew, and hold no request open.
 */
import { createListeners } from "../lib/listeners.ts";
import type { CommandResult, UserCommand, UserCommandRequest } from "../lib/orchestratorApi.ts";
import { appendTerminalChunk, type TerminalChunk } from "../lib/terminalChunks.ts";
import { wait } from "../lib/wait.ts";
import {
  forgetCommand,
  listCommands,
  openCommandStream,
  startCommand,
  stopCommand,
} from "./orchestrator/commands.ts";

export interface CommandRun extends UserCommand {
  chunks: TerminalChunk[];
  done: boolean;
  /** By the user, or with the service. */
  stopped?: boolean;
}

const RECONNECTS = 5;
const RECONNECT_MS = 1000;
/** Exit code of a command of which nobody knows how it ended. */
const UNKNOWN_END = -1;

let runs: readonly CommandRun[] = [];
const listeners = createListeners();
let isLoaded = false;

export const getCommandRuns = (): readonly CommandRun[] => runs;
export const countRunningCommands = (): number => runs.filter(({ done }) => !done).length;
export function onCommandRunsChanged(listener: () => void): () => void {
  void loadOnce();
  return listeners.add(listener);
}

/** Finds what an earlier page has started. */
async function loadOnce(): Promise<void> {
  if (isLoaded) return;
  isLoaded = true;
  try {
    for (const command of await listCommands())
      if (!runs.some(({ id }) => id === command.id)) follow(command);
  } catch {
    isLoaded = false;
  }
}

function setRuns(next: readonly CommandRun[]): void {
  runs = next;
  listeners.notify();
}

const change = (id: string, fields: Partial<CommandRun>): void =>
  setRuns(runs.map((run) => (run.id === id ? { ...run, ...fields } : run)));

/** Settles when the command has ended. */
function follow(command: UserCommand): Promise<CommandResult> {
  const { id } = command;
  setRuns([...runs, { ...command, chunks: [], done: false }]);
  return new Promise((resolve) => {
    const end = (code: number, fields: Partial<CommandRun> = {}) => {
      change(id, { code, done: true, ...fields });
      const { chunks = [] } = runs.find((run) => run.id === id) ?? {};
      const textOf = (stream: TerminalChunk["stream"]) =>
        chunks.flatMap((chunk) => (chunk.stream === stream ? chunk.text : [])).join("");
      resolve({ code, stdout: textOf("stdout"), stderr: textOf("stderr") });
    };
    const connect = (attempt: number) => {
      // Each stream tells everything from the beginning.
      const chunks: TerminalChunk[] = [];
      let hasEnded = false;
      openCommandStream(
        command,
        (event) => {
          if ("code" in event) {
            hasEnded = true;
            end(event.code);
            return;
          }
          appendTerminalChunk(chunks, event);
          change(id, { chunks: [...chunks] });
        },
        () => {
          if (hasEnded) return;
          if (attempt < RECONNECTS) void wait(RECONNECT_MS).then(() => connect(attempt + 1));
          else end(UNKNOWN_END, { stopped: true });
        },
      );
    };
    connect(0);
  });
}

/** Answers once the command runs; `finished` settles at its end. */
export async function runUserCommand(
  request: UserCommandRequest,
): Promise<{ id: string; finished: Promise<CommandResult> }> {
  const command = await startCommand(request);
  return { id: command.id, finished: follow(command) };
}

/** Shows one that never ran, with the reason in place of its output. */
export function addEndedCommand(request: UserCommandRequest, code: number, reason: string): void {
  const startedAt = Date.now();
  const chunks: TerminalChunk[] = [{ stream: "stderr", text: reason }];
  setRuns([...runs, { ...request, id: `refused-${startedAt}`, startedAt, code, chunks, done: true }]);
}

export async function stopUserCommand(id: string): Promise<void> {
  const run = runs.find((other) => other.id === id);
  if (run) await stopCommand(run);
  change(id, { stopped: true });
}

/** Takes one that has ended from the list. */
export function dismissUserCommand(id: string): void {
  const run = runs.find((other) => other.id === id);
  setRuns(runs.filter((other) => other !== run));
  if (run) void forgetCommand(run).catch(() => undefined);
}
