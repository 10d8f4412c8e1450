import { setTimeout as sleep } from "node:timers/promises";
import { messageOf } from "../../src/lib/messageOf.ts";
import { isAlive } from "../../system/processes.ts";
import type { Database, Migrations } from "./database.ts";

export const leaseMigrations: Migrations = {
  group: "lease",
  steps: [
    `CREATE TABLE lease (
       only_one INTEGER PRIMARY KEY CHECK (only_one = 1),
       holder TEXT NOT NULL,
       pid INTEGER NOT NULL,
       seen_at INTEGER NOT NULL
     );`,
  ],
};

const RENEW_MS = 10_000;
const TRY_AGAIN_MS = 500;
/** A holder that is there but said nothing for so long hangs, or its number went to another program. */
const SILENT_MS = 60_000;
/** The process has to end soon, whether its work does or not. */
const LONGEST_PAUSE_MS = 1000;

/** What only one process at a time may do on a database. */
export interface Background {
  begin(): void;
  /** Resolves when nothing of it runs any more. */
  pause(): Promise<void>;
}

interface Lease {
  holder: string;
  pid: number;
  seen_at: number;
}

/** Who is at work on the database: after a crash or a power cut its number may have gone to any other program. */
function leaseHolder(db: Database): Lease | undefined {
  const found = db.get<Lease>("SELECT * FROM lease");
  return found && isAlive(found.pid) && Date.now() - found.seen_at <= SILENT_MS ? found : undefined;
}

/** Takes or renews it. Answers who has it instead. */
export function takeLease(db: Database, me: string): Lease | null {
  return db.transaction(() => {
    const found = leaseHolder(db);
    if (found && found.holder !== me) return found;
    db.run("INSERT OR REPLACE INTO lease VALUES (1, ?, ?, ?)", me, process.pid, Date.now());
    return null;
  });
}

/**
 * Lets background work run in one process only: an application that is started again may meet the control plane of
 * the one before it, which hasn't ended yet. Answers how to end the work and hand it on.
 */
export function holdLease(db: Database, me: string, work: readonly Background[]): () => Promise<void> {
  const begun = new Set<Background>();
  let timer: NodeJS.Timeout;
  const check = () => {
    try {
      const isHeld = takeLease(db, me) === null;
      for (const part of work) {
        if (isHeld === begun.has(part)) continue;
        if (isHeld) part.begin();
        else void part.pause();
        if (isHeld) begun.add(part);
        else begun.delete(part);
      }
    } catch (error) {
      // While the disk is full, nobody else can take it either.
      console.error("[control-plane] The lease can't be renewed:", messageOf(error));
    }
    timer = setTimeout(check, begun.size === work.length ? RENEW_MS : TRY_AGAIN_MS);
  };
  check();
  return async () => {
    clearTimeout(timer);
    const isDone = await Promise.race([
      Promise.all(work.map((part) => part.pause())).then(() => true),
      sleep(LONGEST_PAUSE_MS, false, { ref: false }),
    ]);
    // Where work is left, the next process waits until this one is gone.
    if (isDone) db.run("DELETE FROM lease WHERE holder = ?", me);
  };
}
