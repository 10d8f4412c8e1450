import { AsyncLocalStorage } from "node:async_hooks";
import { setTimeout as sleep } from "node:timers/promises";
import { HTTPException } from "hono/http-exception";
import { messageOf } from "../../src/lib/messageOf.ts";
import { findAccount } from "../accounts/accounts.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { isDatabaseFull } from "../shared/disk.ts";
import { PassingFailure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import type { Background } from "../shared/lease.ts";

export const jobMigrations: Migrations = {
  group: "jobs",
  steps: [
    `CREATE TABLE jobs (
       id TEXT PRIMARY KEY,
       kind TEXT NOT NULL,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       input TEXT NOT NULL,
       status TEXT NOT NULL,
       state TEXT,
       result TEXT,
       error TEXT,
       runner TEXT,
       starts INTEGER NOT NULL DEFAULT 0,
       created_at TEXT NOT NULL,
       ended_at TEXT
     );
     CREATE INDEX jobs_by_status ON jobs (status);`,
    `-- What failed for a passing reason begins anew at this time
     ALTER TABLE jobs ADD COLUMN due_at TEXT;
     ALTER TABLE jobs ADD COLUMN retries INTEGER NOT NULL DEFAULT 0;`,
  ],
};

/** One run of a piece of long work, the first or one after an interruption. */
export interface Job<Input, State> {
  id: string;
  accountId: string;
  tenantId: string;
  input: Input;
  /** What was saved last; null when the work begins. */
  state: State | null;
  /**
   * Keeps how far the work has come. In one transaction with what a step changes in the database, the step is
   * done once, whenever the process dies. Throws when the job was stopped.
   */
  save(state: State): void;
  /** Aborted when the job is stopped and when the control plane ends. */
  signal: AbortSignal;
}

export interface JobRecord {
  id: string;
  kind: string;
  accountId: string;
  tenantId: string;
  status: "queued" | "running" | "done" | "failed" | "stopped";
  state: unknown;
  result: unknown;
  /** A sentence for the user, when it failed. */
  error: string | null;
  createdAt: string;
  endedAt: string | null;
}

interface JobOptions<Input> {
  /** How many of the kind may run beside each other; without it, all. */
  atOnce?: number;
  /**
   * After how many milliseconds it is tried again, once for each entry, when it ends with a `PassingFailure`. It then
   * goes on from what was saved last.
   */
  retryAfter?: readonly number[];
  /** The work is done in the name of whoever started it, and ends with their access. */
  endsWithAccess?: true;
  /** Told the reason in the transaction that ends the job as failed, also when nothing of it could run any more. */
  onFailure?(input: Input, reason: string, job: Pick<Job<Input, unknown>, "accountId" | "tenantId">): void;
}

/** Long work that is kept in the database, goes on after a crash and never runs twice at the same time. */
export interface Jobs extends Background {
  define<Input, State = null, Result = void>(
    kind: string,
    run: (job: Job<Input, State>) => Promise<Result>,
    options?: JobOptions<Input>,
  ): void;
  /** May be part of a transaction: the work begins when that has succeeded. */
  start(kind: string, job: { accountId: string; tenantId: string; input: unknown }): string;
  /** Does nothing to a job that has ended. */
  stop(id: string): void;
  /** Ends as failed what runs or waits in somebody's name. */
  endWorkOf(accountId: string, reason: string): void;
  /** Jobs are forgotten a month after their end. */
  find(id: string): JobRecord | undefined;
  /** Of a workspace, the newest first. */
  list(kind: string, tenantId: string): JobRecord[];
}

interface Row extends Omit<JobRecord, "state" | "result"> {
  input: string;
  state: string | null;
  result: string | null;
  starts: number;
  retries: number;
}

const JOB = `SELECT id, kind, account_id AS accountId, tenant_id AS tenantId, input, status, state, result, error,
  starts, retries, created_at AS createdAt, ended_at AS endedAt FROM jobs`;

const SECOND = 1000;
const MINUTE = 60 * SECOND;
/** For work whose result somebody waits for, or that comes from a service which tells it only once. */
export const RETRY_SOON = [2, 10, 30, 60, 120, 180, 300].map((seconds) => seconds * SECOND);
/** For letters: many mail servers take one from an unknown sender only after a while. */
export const RETRY_LETTER = [2 * SECOND, MINUTE, 5 * MINUTE, 20 * MINUTE, 60 * MINUTE, 180 * MINUTE];

const KEPT_MS = 30 * 24 * 3600_000;
/** Work that ends the process each time, before it has saved a step, would do so forever. */
const MOST_STARTS = 5;
/** A service that wants to be left alone for longer won't answer in time for whoever waits. */
const LONGEST_WAIT_MS = 3600_000;
/** What a full disk has stopped mustn't ask a model each second. */
const ROOM_WAIT_MS = 15_000;

const parse = (text: string | null): unknown => (text === null ? null : JSON.parse(text));
const stringify = (value: unknown): string => JSON.stringify(value ?? null);
const now = () => new Date().toISOString();

function toRecord({ input: _input, starts: _starts, retries: _retries, ...record }: Row): JobRecord {
  return { ...record, state: parse(record.state), result: parse(record.result) };
}

interface Kind extends JobOptions<unknown> {
  work(job: Job<unknown, unknown>): Promise<unknown>;
}

/** Sends what makes up one text, none of it twice when the job is tried again. */
export async function sendInTurn(
  parts: readonly string[],
  { state, save }: Pick<Job<unknown, number>, "state" | "save">,
  send: (part: string) => Promise<unknown>,
): Promise<void> {
  for (const [index, part] of parts.entries()) {
    if (index < (state ?? 0)) continue;
    await send(part);
    save(index + 1);
  }
}

/** Who had a job started may sign out before it ends: it belongs to no request. */
const outsideOfRequests = AsyncLocalStorage.snapshot();

export function createJobs(db: Database): Jobs {
  const kinds = new Map<string, Kind>();
  const running = new Map<string, { kind: string; controller: AbortController; ended: Promise<void> }>();
  /** Changes with every begin, so that what an earlier one left behind can't write any more. */
  let runner: string | null = null;
  let nextRetry: NodeJS.Timeout | undefined;

  const runWaiting = () => {
    if (runner === null) return;
    const waiting = db.all<{ id: string; kind: string; due: string | null }>(
      "SELECT id, kind, due_at AS due FROM jobs WHERE status = 'queued' ORDER BY created_at, rowid",
    );
    const time = now();
    const later = waiting.flatMap(({ due }) => (due && due > time ? Date.parse(due) : []));
    clearTimeout(nextRetry);
    if (later.length > 0) nextRetry = setTimeout(runWaiting, Math.min(...later) - Date.now() + 1);
    for (const { id, kind, due } of waiting) {
      if (due && due > time) continue;
      const known = kinds.get(kind);
      if (!known || running.has(id)) continue;
      const beside = [...running.values()].filter((other) => other.kind === kind).length;
      if (beside >= (known.atOnce ?? Number.POSITIVE_INFINITY)) continue;
      const controller = new AbortController();
      const runBy = runner;
      const ended = outsideOfRequests(run, id, known, runBy, controller.signal)
        .catch((error: unknown) => {
          console.error(`[control-plane] ${kind} ${id}:`, error);
          return putBack(id, runBy, controller.signal);
        })
        .finally(() => {
          running.delete(id);
          runWaiting();
        });
      running.set(id, { kind, controller, ended });
    }
  };

  /** What couldn't be stored goes on from its last step, once this can be. */
  const putBack = async (id: string, runBy: string, signal: AbortSignal) => {
    while (!signal.aborted) {
      await sleep(ROOM_WAIT_MS, undefined, { signal, ref: false }).catch(() => {});
      try {
        db.run(
          "UPDATE jobs SET status = 'queued' WHERE id = ? AND runner = ? AND status = 'running'",
          id,
          runBy,
        );
        return;
      } catch {}
    }
  };

  const run = async (
    id: string,
    { work, onFailure, retryAfter = [], endsWithAccess }: Kind,
    runBy: string,
    signal: AbortSignal,
  ) => {
    const row = db.get<Row>(`${JOB} WHERE id = ?`, id) as Row;
    const { accountId, tenantId } = row;
    const input = parse(row.input);
    const end = (status: JobRecord["status"], result: unknown, error: string | null) =>
      db.run(
        `UPDATE jobs SET status = ?, result = ?, error = ?, ended_at = ?
         WHERE id = ? AND runner = ? AND status = 'running'`,
        status,
        stringify(result),
        error,
        now(),
        id,
        runBy,
      );
    const fail = (reason: string) =>
      db.transaction(() => {
        if (end("failed", null, reason)) onFailure?.(input, reason, { accountId, tenantId });
      });
    const tryLater = (error: unknown): boolean => {
      const pause = retryAfter[row.retries];
      if (!(error instanceof PassingFailure) || pause === undefined || error.waitMs > LONGEST_WAIT_MS)
        return false;
      const due = new Date(Date.now() + Math.max(pause, error.waitMs)).toISOString();
      db.run(
        `UPDATE jobs SET status = 'queued', due_at = ?, retries = retries + 1, starts = 0
         WHERE id = ? AND runner = ? AND status = 'running'`,
        due,
        id,
        runBy,
      );
      return true;
    };
    const save = (state: unknown) => {
      signal.throwIfAborted();
      const isMine = db.run(
        "UPDATE jobs SET state = ?, starts = 1 WHERE id = ? AND runner = ? AND status = 'running'",
        stringify(state),
        id,
        runBy,
      );
      if (!isMine) throw new Error("This job was stopped.");
    };
    db.run("UPDATE jobs SET status = 'running', runner = ?, starts = starts + 1 WHERE id = ?", runBy, id);
    if (row.starts >= MOST_STARTS) {
      fail("This was interrupted too often. Start it again.");
      return;
    }
    // What had looked for work while their access ended may have found some.
    if (endsWithAccess && !findAccount(db, accountId)) {
      fail("Whoever had this done has left the workspace.");
      return;
    }
    try {
      const state = parse(row.state);
      const result = await work({ id, accountId, tenantId, input, state, save, signal });
      // Work that was told to stop may return early: only a whole run counts.
      if (!signal.aborted) end("done", result, null);
    } catch (error) {
      if (isDatabaseFull(error)) throw error;
      if (signal.aborted || tryLater(error)) return;
      if (!(error instanceof HTTPException)) console.error(`[control-plane] ${row.kind} ${id}:`, error);
      fail(messageOf(error));
    }
  };

  return {
    define(kind, work, options = {}) {
      kinds.set(kind, { work, ...options } as Kind);
      setImmediate(runWaiting);
    },
    start(kind, { accountId, tenantId, input }) {
      const id = newId("job");
      db.run(
        `INSERT INTO jobs (id, kind, account_id, tenant_id, input, status, created_at)
         VALUES (?, ?, ?, ?, ?, 'queued', ?)`,
        id,
        kind,
        accountId,
        tenantId,
        stringify(input),
        now(),
      );
      setImmediate(runWaiting);
      return id;
    },
    stop(id) {
      const isOpen = db.run(
        "UPDATE jobs SET status = 'stopped', ended_at = ? WHERE id = ? AND status IN ('queued', 'running')",
        now(),
        id,
      );
      if (isOpen) running.get(id)?.controller.abort();
    },
    endWorkOf(accountId, reason) {
      const open = db.all<{ id: string; kind: string; tenantId: string; input: string }>(
        "SELECT id, kind, tenant_id AS tenantId, input FROM jobs WHERE account_id = ? AND status IN ('queued', 'running')",
        accountId,
      );
      for (const { id, kind, tenantId, input } of open) {
        const known = kinds.get(kind);
        if (!known?.endsWithAccess) continue;
        db.transaction(() => {
          db.run(
            "UPDATE jobs SET status = 'failed', error = ?, ended_at = ? WHERE id = ?",
            reason,
            now(),
            id,
          );
          known.onFailure?.(parse(input), reason, { accountId, tenantId });
        });
        running.get(id)?.controller.abort();
      }
    },
    find(id) {
      const row = db.get<Row>(`${JOB} WHERE id = ?`, id);
      return row && toRecord(row);
    },
    list: (kind, tenantId) =>
      db
        .all<Row>(
          `${JOB} WHERE kind = ? AND tenant_id = ? ORDER BY created_at DESC, rowid DESC`,
          kind,
          tenantId,
        )
        .map(toRecord),
    begin() {
      db.run("DELETE FROM jobs WHERE ended_at < ?", new Date(Date.now() - KEPT_MS).toISOString());
      db.run("UPDATE jobs SET status = 'queued' WHERE status = 'running'");
      runner = newId("run");
      setImmediate(runWaiting);
    },
    async pause() {
      if (runner === null) return;
      // Ended in order: that is no interruption by the job's own fault.
      db.run("UPDATE jobs SET starts = 0, status = 'queued' WHERE runner = ? AND status = 'running'", runner);
      runner = null;
      clearTimeout(nextRetry);
      const left = [...running.values()];
      for (const { controller } of left) controller.abort();
      await Promise.all(left.map(({ ended }) => ended));
    },
  };
}
