import { statSync } from "node:fs";
import { createListeners } from "../../src/lib/listeners.ts";
import { LanguageServer } from "./languageServer.ts";
import { findProjectCompiler } from "./projectCompiler.ts";
import { checkedFolderOf, pythonProjectOf } from "./projectPython.ts";
import { findServerCommand, type ServerCommand } from "./serverCommands.ts";

const IDLE_MS = 20 * 60_000;
/** Somebody may have mended its installation. */
const TRY_AGAIN_MS = 5 * 60_000;
const FAILS_AGAIN_MS = 60_000;
const MOST_ENDS = 3;

interface RunningServer {
  server: LanguageServer;
  root: string;
  isInstalled(): boolean;
  /** For those that would be better, but can't work as they are installed. */
  standsInFor: Failure[];
  idle: NodeJS.Timeout;
  /** The one that will take over. */
  next?: LanguageServer;
}

/** A program that has ended before it could answer anything, as a mere placeholder does. */
interface Failure {
  at: number;
  isInstalled(): boolean;
}

const idOf = (root: string, { command, args, parts = "" }: ServerCommand) =>
  [root, command, parts, ...args].join("\0");

/**
 * Whether the program is still the one that was there at first. Package managers replace it also by the same version, and
 * a server that finds its own parts gone meanwhile takes "Map" or "int" for unknown names from then on.
 */
function followInstallation({ command, parts = command }: ServerCommand): () => boolean {
  const look = () => {
    const found = statSync(parts, { throwIfNoEntry: false });
    return found && `${found.birthtimeMs} ${found.mtimeMs}`;
  };
  const first = look();
  return () => look() === first;
}

const partOf = (language: string, file: string, root: string) =>
  language === "python" ? pythonProjectOf(file, root) : root;

/** Starts a server for a language and folder when it is first asked, and ends it when nobody asks any more. */
export class LanguageServers {
  readonly #folder: string;
  readonly #running = new Map<string, RunningServer>();
  readonly #failures = new Map<string, Failure>();
  /** When some have last ended by themselves. */
  readonly #ends = new Map<string, number[]>();
  readonly #news = createListeners<string>();

  /** `folder`: for programs that are made for the servers. */
  constructor(folder: string) {
    this.#folder = folder;
  }

  /** Hears when the servers may find something else wrong in the folder's texts. Answers how to stop. */
  onNews(root: string, listener: () => void): () => void {
    return this.#news.add((changed) => changed === root && listener());
  }

  /** `file`: the one that it would be asked about. */
  isAvailable(language: string, root: string, isTrusted: boolean, file = root): boolean {
    return this.#find(language, root, isTrusted, partOf(language, file, root)) !== null;
  }

  /** Whether one is there, but has ended by itself, at once or again and again. */
  hasFailed(language: string, root: string, isTrusted: boolean, file = root): boolean {
    const passedOver: Failure[] = [];
    const found = this.#find(language, root, isTrusted, partOf(language, file, root), passedOver);
    return found === null && passedOver.length > 0;
  }

  #find(
    language: string,
    root: string,
    isTrusted: boolean,
    part = root,
    passedOver: Failure[] = [],
  ): ServerCommand | null {
    const canServe = (found: ServerCommand) => {
      const failure = this.#failures.get(idOf(root, found));
      if (!failure?.isInstalled() || Date.now() - failure.at > TRY_AGAIN_MS) return true;
      passedOver.push(failure);
      return false;
    };
    return findServerCommand(language, root, isTrusted, this.#folder, canServe, part);
  }

  /** Of the project's own compiler, where there is one. */
  projectVersion(language: string, root: string, file = root): string | undefined {
    return language === "typescript" ? findProjectCompiler(root, file)?.version : undefined;
  }

  /**
   * null when the computer has none. `isTrusted`: programs that were installed into the project may run. `file`: the one
   * that it will be asked about.
   */
  get(language: string, root: string, isTrusted = false, file = root): LanguageServer | null {
    const part = partOf(language, file, root);
    const folder = part === root ? root : checkedFolderOf(part, root);
    // Another one takes over as soon as the project has its own, or may run it.
    const compiler = isTrusted && language === "typescript" ? findProjectCompiler(root, file) : null;
    const runsProject = isTrusted && (language !== "typescript" || compiler !== null);
    // Each part may have installed the same one for itself.
    const key = [language, runsProject, root, part, folder, compiler?.version].join("\0");
    const start = (): RunningServer | null => {
      const standsInFor: Failure[] = [];
      const found = this.#find(language, root, isTrusted, compiler?.folder ?? part, standsInFor);
      if (!found) return null;
      const isInstalled = followInstallation(found);
      const isCurrent = () => this.#running.get(key)?.server === server;
      const events = {
        onEnd: (hasServed: boolean, wasKilled: boolean) => {
          if (!isCurrent()) return;
          this.#forget(key);
          const now = Date.now();
          const ends = [...(this.#ends.get(key) ?? []).filter((end) => now - end < FAILS_AGAIN_MS), now];
          this.#ends.set(key, ends);
          const endsAlways = ends.length > MOST_ENDS;
          // A server that was killed, as for want of memory, says nothing of its installation.
          const isUseless = endsAlways || (!hasServed && !wasKilled);
          if (isUseless) this.#failures.set(idOf(root, found), { at: now, isInstalled });
          // Whoever asks again starts the next one: not without end where each fails at the same text.
          if (isUseless || !endsAlways) this.#news.notify(root);
        },
        onNews: () => this.#news.notify(root),
      };
      const server = new LanguageServer(language, found, folder, events, root);
      const end = () => {
        if (isCurrent()) this.#forget(key);
        void server.stop();
      };
      const idle = setTimeout(end, IDLE_MS).unref();
      return { server, root, isInstalled, standsInFor, idle };
    };

    const known = this.#running.get(key);
    if (known?.isInstalled() && known.standsInFor.every((better) => better.isInstalled())) {
      known.idle.refresh();
      if (known.server.isOutdated && !known.next) void this.#renew(key, known, start());
      return known.server;
    }
    if (known) {
      this.#forget(key);
      void known.server.retire();
    }
    const started = start();
    if (started) this.#running.set(key, started);
    return started?.server ?? null;
  }

  /** An outdated one goes on answering until the next has read the project. */
  async #renew(key: string, known: RunningServer, next: RunningServer | null): Promise<void> {
    if (!next) return;
    known.next = next.server;
    const hasRead = await next.server.answerOf(next.server.takeOver(known.server)).then(
      () => true,
      () => false,
    );
    if (this.#running.get(key) !== known) return;
    known.next = undefined;
    this.#forget(key);
    void known.server.retire();
    if (hasRead) this.#running.set(key, next);
    else next.server.kill();
    this.#news.notify(known.root);
  }

  /** Ends one that hangs. Whoever waits for it, or asks again, gets another one. */
  replace(server: LanguageServer): void {
    for (const [key, running] of this.#running) {
      if (running.server !== server) continue;
      this.#forget(key);
      server.kill();
      this.#news.notify(running.root);
    }
  }

  /** For those that couldn't be started: the user may have mended something that nobody here can see. */
  tryAgain(root: string): void {
    for (const id of this.#failures.keys()) if (id.startsWith(`${root}\0`)) this.#failures.delete(id);
    this.#ends.clear();
    this.#news.notify(root);
  }

  async stopAll(): Promise<void> {
    const running = [...this.#running];
    for (const [key] of running) this.#forget(key);
    await Promise.all(running.map(([, { server }]) => server.stop()));
  }

  #forget(key: string): void {
    const running = this.#running.get(key);
    clearTimeout(running?.idle);
    void running?.next?.stop();
    this.#running.delete(key);
  }
}
