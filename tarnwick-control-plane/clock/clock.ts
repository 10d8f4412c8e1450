import { Cron } from "croner";
import { messageOf } from "../../src/lib/messageOf.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { isDatabaseFull } from "../shared/disk.ts";
import { failure } from "../shared/errors.ts";
import type { Background } from "../shared/lease.ts";

export const clockMigrations: Migrations = {
  group: "clock",
  steps: [
    `CREATE TABLE due_times (
       kind TEXT NOT NULL,
       key TEXT NOT NULL,
       due_at INTEGER NOT NULL,
       cron TEXT,
       payload TEXT NOT NULL,
       PRIMARY KEY (kind, key)
     );
     CREATE INDEX due_times_by_time ON due_times (due_at);`,
  ],
};

export interface Due<Payload> {
  key: string;
  /** When it should have been; long ago when the computer was off. */
  dueAt: Date;
  payload: Payload;
}

/**
 * Due times are rows: what comes due while the control plane is off runs once at its start.
 *
 * A time is done when its action returns, however that ends. What may fail or takes long starts a job.
 */
export interface Clock extends Background {
  define<Payload>(kind: string, run: (due: Due<Payload>) => void | Promise<void>): void;
  /** One time for each key; a new one takes the place of the old. */
  at(kind: string, key: string, when: Date, payload?: unknown): void;
  /** `cron`: five fields, in UTC. Said again with the same schedule, it keeps a time that was missed. */
  every(kind: string, key: string, cron: string, payload?: unknown): void;
  /** Makes now the next time of the key. One that is just running runs once more. */
  hurry(kind: string, key: string): void;
  cancel(kind: string, key: string): void;
  /** Works off all that is due until then, at once. */
  runDue(until?: Date): Promise<void>;
}

/** The first time after `after`. Fails with a sentence for the user when the schedule can't be read or never comes. */
export function nextTime(cron: string, after: Date): Date {
  let next: Date | null;
  try {
    next = new Cron(cron.trim(), { timezone: "UTC", mode: "5-part" }).nextRun(after);
  } catch {
    throw failure(
      422,
      `“${cron}” isn't a schedule. Write five fields, such as “0 9 * * 1” for Mondays at 9.`,
    );
  }
  if (!next) throw failure(422, `The time “${cron}” never comes.`);
  return next;
}

type Action = (due: Due<unknown>) => void | Promise<void>;

interface Row {
  kind: string;
  key: string;
  due_at: number;
  cron: string | null;
  payload: string;
}

/** Timers stand still while a computer sleeps, so the clock is looked at again and again. */
const LOOK_MS = 1000;

export function createClock(db: Database): Clock {
  const kinds = new Map<string, Action>();
  const running = new Map<string, Promise<void>>();
  let timer: NodeJS.Timeout | undefined;

  const put = (kind: string, key: string, dueAt: Date, cron: string | null, payload: unknown) =>
    db.run(
      `INSERT INTO due_times VALUES (?, ?, ?, ?, ?) ON CONFLICT DO UPDATE SET
       due_at = iif(cron = excluded.cron, due_at, excluded.due_at), cron = excluded.cron, payload = excluded.payload`,
      kind,
      key,
      dueAt.getTime(),
      cron,
      JSON.stringify(payload ?? null),
    );

  const finish = ({ kind, key, due_at, cron }: Row, until: Date) => {
    // The action may have set another time for itself.
    const isSame = "WHERE kind = ? AND key = ? AND due_at = ? AND cron IS ?";
    if (cron === null) db.run(`DELETE FROM due_times ${isSame}`, kind, key, due_at, cron);
    else {
      const next = nextTime(cron, new Date(Math.max(until.getTime(), Date.now()))).getTime();
      db.run(`UPDATE due_times SET due_at = ? ${isSame}`, next, kind, key, due_at, cron);
    }
  };

  /** What the action does in the database before it first waits counts together with the time being done. */
  const run = async (row: Row, action: Action, until: Date) => {
    const due = { key: row.key, dueAt: new Date(row.due_at), payload: JSON.parse(row.payload) as unknown };
    try {
      const rest = db.transaction(() => {
        const result = action(due);
        if (!result) finish(row, until);
        return result;
      });
      if (!rest) return;
      await rest;
    } catch (error) {
      // Nothing of it is stored: it stays due until there is room.
      if (isDatabaseFull(error)) throw error;
      console.error(`[control-plane] ${row.kind} ${row.key}:`, error);
    }
    finish(row, until);
  };

  const runDue = async (until = new Date()) => {
    const due = db.all<Row>("SELECT * FROM due_times WHERE due_at <= ? ORDER BY due_at", until.getTime());
    for (const row of due) {
      const id = `${row.kind} ${row.key}`;
      const action = kinds.get(row.kind);
      if (!action || running.has(id)) continue;
      running.set(
        id,
        run(row, action, until)
          .catch((error: unknown) => console.error(`[control-plane] ${id}:`, messageOf(error)))
          .finally(() => running.delete(id)),
      );
    }
    await Promise.all(running.values());
  };

  /** Set while the computer's clock was ahead, the next time may be hours away. */
  const mendTimes = () => {
    const now = new Date();
    for (const { kind, key, due_at, cron } of db.all<Row & { cron: string }>(
      "SELECT * FROM due_times WHERE cron IS NOT NULL AND due_at > ?",
      now.getTime(),
    )) {
      const next = nextTime(cron, now).getTime();
      if (next < due_at)
        db.run("UPDATE due_times SET due_at = ? WHERE kind = ? AND key = ?", next, kind, key);
    }
  };
  let lookedAt = Number.POSITIVE_INFINITY;
  const look = async () => {
    // The first look mends the times, too, for the clock may have been put right while nothing ran.
    if (Date.now() < lookedAt) mendTimes();
    lookedAt = Date.now();
    await runDue();
  };

  return {
    define: (kind, run) => void kinds.set(kind, run as Action),
    at: (kind, key, when, payload) => void put(kind, key, when, null, payload),
    every: (kind, key, cron, payload) => void put(kind, key, nextTime(cron, new Date()), cron, payload),
    hurry: (kind, key) =>
      void db.run("UPDATE due_times SET due_at = ? WHERE kind = ? AND key = ?", Date.now(), kind, key),
    cancel: (kind, key) => void db.run("DELETE FROM due_times WHERE kind = ? AND key = ?", kind, key),
    runDue,
    begin() {
      lookedAt = Number.POSITIVE_INFINITY;
      timer = setInterval(
        () => void look().catch((error) => console.error("[control-plane] clock:", messageOf(error))),
        LOOK_MS,
      );
    },
    async pause() {
      clearInterval(timer);
      await Promise.all(running.values());
    },
  };
}
