import { createState } from "../../../../lib/createState.ts";
import { BoardConflictError } from "../../../client.ts";
import type { BoardContent } from "./boardFormat.ts";

export type BoardSaveState = "saved" | "saving" | "dirty" | "stale";

const PAUSE_MS = 1000;
/** Somebody who draws without a pause must not lose more than this. */
const LONGEST_MS = 10_000;
const LAST_TRIES = 3;

export interface AutosaveOptions {
  version: number;
  start: BoardContent;
  read(): BoardContent;
  /**
   * Fails with a `BoardConflictError` when the stored board has another version. `isNews`: the others may not have
   * got all of it over their connections, and must load it.
   */
  write(content: BoardContent, version: number, isNews: boolean): Promise<{ version: number }>;
  /** Own changes on top of what is stored by now, for the last save: nobody is asked any more. */
  merge(stored: BoardContent): Promise<{ content: BoardContent; version: number }>;
  /** While others edit too, "joining" means that their changes aren't all here yet. */
  connection(): "none" | "joining" | "current";
  /** Called before a write. */
  startSaving(): Promise<void>;
  /** Waits for what others did until now; answers whether it is all here. */
  catchUp(): Promise<boolean>;
  /** Notes on this computer what isn't stored since this board, for the next opening; null when all is stored. */
  keep(stored: BoardContent | null): void;
  /** Null when a save has worked. */
  onError(error: unknown): void;
}

/** Stores the board a second after the last change, one write at a time, and once more when the editor is left. */
export function createAutosave(options: AutosaveOptions) {
  const { read, write, connection, keep, onError } = options;
  const state = createState<{ save: BoardSaveState }>({ save: "saved" });
  let { version, start: stored } = options;
  /** The newest version of the others. It counts once all that is in it has arrived here. */
  let heard = version;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let firstUnsaved = 0;
  let running: Promise<void> | null = null;
  let isStopped = false;

  const is = (save: BoardSaveState) => state.get().save === save;
  const saveIn = (ms: number) => {
    clearTimeout(timer);
    if (!isStopped) timer = setTimeout(() => void store(), ms);
  };

  function markSaved(): void {
    state.set({ save: "saved" });
    keep(null);
  }

  function touch(): void {
    const now = Date.now();
    if (!is("dirty")) firstUnsaved = now;
    state.set({ save: "dirty" });
    saveIn(Math.max(0, Math.min(PAUSE_MS, firstUnsaved + LONGEST_MS - now)));
  }

  function store(): Promise<void> {
    // Whoever kills the window doesn't wait for the answer, and an earlier write may still be without one.
    if (is("dirty")) keep(stored);
    running ??= storeNow().finally(() => {
      running = null;
    });
    return running;
  }

  async function storeNow(): Promise<void> {
    clearTimeout(timer);
    if (!is("dirty")) return;
    await options.startSaving();
    if (connection() === "joining") return saveIn(PAUSE_MS);
    if (connection() === "current") version = Math.max(version, heard);
    state.set({ save: "saving" });
    const content = read();
    try {
      const reply = await write(content, version, connection() === "none");
      version = Math.max(version, reply.version);
      stored = content;
      if (is("saving")) markSaved();
      onError(null);
    } catch (error) {
      const newer = error instanceof BoardConflictError ? error.version : undefined;
      if (newer && connection() !== "none") {
        if (await options.catchUp()) heard = Math.max(heard, newer);
        state.set({ save: "dirty" });
      } else {
        state.set({ save: error instanceof BoardConflictError ? "stale" : "dirty" });
        keep(stored);
        onError(error);
      }
    }
    // Edits that were made while it saved are still to be saved.
    if (is("dirty")) saveIn(PAUSE_MS);
  }

  async function writeMerged(): Promise<void> {
    let content = read();
    if (connection() === "joining") ({ content, version } = await options.merge(stored));
    for (let tries = 1; ; tries++) {
      try {
        return void (await write(content, version, true));
      } catch (error) {
        if (tries === LAST_TRIES || !(error instanceof BoardConflictError)) throw error;
        ({ content, version } = await options.merge(stored));
      }
    }
  }

  /** The page goes away: one write leaves, and nobody hears of the answer. */
  const leave = () => {
    if (!is("saved")) keep(stored);
    if (is("dirty")) void write(read(), version, true).catch(() => {});
  };
  // Not "pagehide": what a page tells the shell from there on no longer arrives.
  window.addEventListener("beforeunload", leave);

  return {
    subscribe: state.subscribe,
    get: state.get,
    touch,
    version: () => version,
    /** The board in the cloud, as far as this editor knows. */
    stored: () => stored,
    markStale: () => state.set({ save: "stale" }),
    /** Somebody else stored what this board has, too. */
    raise(newer: unknown) {
      if (typeof newer === "number" && newer > heard) heard = newer;
    },
    adopt(board: BoardContent, newVersion: number) {
      clearTimeout(timer);
      version = newVersion;
      stored = board;
      markSaved();
    },
    /** Stores at once what isn't yet. Answers whether all is stored now. */
    async flush(): Promise<boolean> {
      await running;
      await store();
      return is("saved");
    },
    /**
     * For the end of the editor: what is unsaved is written, whatever others have stored meanwhile. Fails when that
     * can't be done.
     */
    async finish(): Promise<void> {
      clearTimeout(timer);
      await running;
      if (is("saved") || isStopped) return;
      try {
        await writeMerged();
        markSaved();
      } catch (error) {
        touch();
        keep(stored);
        throw error;
      }
    },
    /** From now on nothing is stored. */
    stop() {
      isStopped = true;
      clearTimeout(timer);
      window.removeEventListener("beforeunload", leave);
    },
  };
}
