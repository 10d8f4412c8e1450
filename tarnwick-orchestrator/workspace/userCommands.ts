/*
 * Runs commands apart from whoever reads them and keeps what they wrote, under the id of their
 * run. The run's callbacks store output and exit code in the entry before they tell its listeners.
 * Who subscribes later therefore gets the stored pieces first and live events from then on. Ended
 * commands stay until they are forgotten or newer ones push them out.
 */
import type { UserCommand, UserCommandEvent } from "../../src/lib/orchestratorApi.ts";
import { RequestError } from "../requestError.ts";
import { CommandRun } from "./commandRun.ts";

const KEPT_ENDED = 20;
const KEPT_CHARACTERS = 2_000_000;

type Listener = (event: UserCommandEvent) => void;

interface Entry {
  info: UserCommand;
  run: CommandRun;
  output: { stream: "stdout" | "stderr"; text: string }[];
  characters: number;
  listeners: Set<Listener>;
}

/** Commands that go on whether or not anybody reads along; who comes back finds them with all they wrote. */
export class UserCommands {
  readonly #entries = new Map<string, Entry>();

  start({ cmd, root, source }: Pick<UserCommand, "cmd" | "root" | "source">, cwd: string): UserCommand {
    const tell = (event: UserCommandEvent) => {
      // A copy, as a listener added during the round has had this event from its replay already.
      for (const listener of [...entry.listeners]) listener(event);
    };
    const run = new CommandRun(
      cmd,
      { cwd, keepBackground: true },
      {
        onOutput: (stream, text) => {
          entry.output.push({ stream, text });
          entry.characters += text.length;
          // Whole pieces go, oldest first: 1,500,000 and then 600,000 characters make 2,100,000,
          // so the first goes and 600,000 stay. A single piece above the limit goes itself.
          while (entry.characters > KEPT_CHARACTERS)
            entry.characters -= entry.output.shift()?.text.length ?? 0;
          tell({ stream, text });
        },
        onEnd: (code) => {
          entry.info.code = code;
          tell({ code });
        },
      },
    );
    const info: UserCommand = { id: run.id, cmd, root, source, startedAt: Date.now() };
    const entry: Entry = { info, run, output: [], characters: 0, listeners: new Set() };
    this.#forgetOldest();
    this.#entries.set(run.id, entry);
    return info;
  }

  list(): UserCommand[] {
    return [...this.#entries.values()].map(({ info }) => info);
  }

  stop(id: string): void {
    this.#find(id).run.stop();
  }

  /** For one that has ended. */
  forget(id: string): void {
    if (this.#find(id).info.code !== undefined) this.#entries.delete(id);
  }

  /** Gives everything from the beginning; returns how to stop that. */
  subscribe(id: string, listener: Listener): () => void {
    const { info, output, listeners } = this.#find(id);
    for (const piece of output) listener(piece);
    if (info.code !== undefined) listener({ code: info.code });
    // Nothing is awaited between replay and joining, so no event falls in between.
    listeners.add(listener);
    return () => listeners.delete(listener);
  }

  #find(id: string): Entry {
    const entry = this.#entries.get(id);
    if (!entry) throw new RequestError(404, "There is no such command.");
    return entry;
  }

  #forgetOldest(): void {
    const ended = this.list().filter(({ code }) => code !== undefined);
    // Leaves room for the one about to start: with 20 ended, slice(0, 1) drops the one started
    // first. Running ones have no code and don't count.
    for (const { id } of ended.slice(0, Math.max(0, ended.length - KEPT_ENDED + 1))) this.#entries.delete(id);
  }
}
