import { chmodSync, existsSync, mkdirSync, renameSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { messageOf } from "../../src/lib/messageOf.ts";
import { withoutAccents } from "../../src/lib/withoutAccents.ts";
import { HopelessError } from "../../system/hopeless.ts";
import { isDatabaseFull, isDiskFull } from "./disk.ts";
import { newId } from "./ids.ts";
import { takeLease } from "./lease.ts";
import { foundWords } from "./searchWords.ts";

/** The one SQLite file. Calls are synchronous and short: no request waits for another one's disk access. */
export interface Database {
  all<T>(sql: string, ...values: SQLInputValue[]): T[];
  get<T>(sql: string, ...values: SQLInputValue[]): T | undefined;
  /** Answers how many rows changed. */
  run(sql: string, ...values: SQLInputValue[]): number;
  /** All of the work or, when it throws, none. May be nested. */
  transaction<T>(work: () => T): T;
  /** Does this in each transaction before its first change. */
  beforeChange(note: () => void): void;
  /** Asked when the disk is full: whether a single change is only noted on the side, and may be missing. */
  letLack(mayLack: () => boolean): void;
  /** Tells others of a change, which they may only hear of once it is stored. Outside of a transaction: at once. */
  afterCommit(tell: () => void): void;
  close(): void;
}

/** Steps that bring one group's tables up to date. Released steps never change: append a new one. */
export interface Migrations {
  group: string;
  steps: readonly string[];
}

/** Another process works with data that have yet to be converted. */
export class DataInUseError extends Error {}

/** SQLite's codes for a file that is damaged, or no database. */
const DAMAGES = [11, 26];
/** SQLite's codes for a file that belongs to somebody else, and for one that can't even be opened. */
const CLOSED = [8, 14];
/** In SQLite's own 2 MB, each list of a large company drives out the next. Small data never fill this. */
const CACHE_KB = 64 * 1024;
const BUSY = 5;
/** Other processes hold the file for moments only. */
const PATIENCE_MS = 5000;
const LOOK_AGAIN_MS = 20;
const copyOf = (file: string): string => `${file}.before-update`;

interface OpenOptions {
  /** No copy is kept when the data are brought up to date. */
  isExpendable?: boolean;
  /** In whose name the lease is taken before that. */
  holder?: string;
}

/** `file` null: in memory, for tests. */
export function openDatabase(
  file: string | null,
  migrations: readonly Migrations[],
  options: OpenOptions = {},
): Database {
  if (file) mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  if (file && isEmptied(file)) throw damaged(file);
  try {
    return open(file, migrations, options);
  } catch (error) {
    const code = (error as { errcode?: number }).errcode ?? 0;
    if (isDiskFull(error))
      throw Object.assign(new Error(`The disk is full that holds ${file}.`, { cause: error }), {
        code: "ENOSPC",
      });
    if (CLOSED.includes(code & 0xff))
      throw new Error(`${file} can't be written to. It has to belong to whoever runs Tarnwick.`, {
        cause: error,
      });
    if (!file || !DAMAGES.includes(code)) throw error;
    throw damaged(file, error);
  }
}

/** SQLite would begin anew, as if nobody had ever had an account. What lies beside it was made after the first tables. */
const isEmptied = (file: string): boolean =>
  statSync(file, { throwIfNoEntry: false })?.size === 0 && existsSync(path.join(path.dirname(file), "files"));

function damaged(file: string, cause?: unknown): HopelessError {
  const copy = copyOf(file);
  const way = existsSync(copy) ? `, for instance ${copy} from before the last update` : "";
  return new HopelessError(`${file} is damaged. Put a copy in its place${way}.`, { cause });
}

const FUNCTIONS: Record<string, (text: string) => string> = {
  // SQLite's own lower() and NOCASE know A to Z only.
  fold: (text) => text.toLowerCase(),
  without_accents: withoutAccents,
  found_words: foundWords,
};
function addFunctions(connection: DatabaseSync): void {
  for (const [name, change] of Object.entries(FUNCTIONS)) {
    connection.function(name, { deterministic: true }, (value) =>
      typeof value === "string" ? change(value) : value,
    );
  }
}

/** A second connection that only reads, for another thread. */
export function openReader(file: string): Pick<Database, "all"> {
  const connection = new DatabaseSync(file, { readOnly: true });
  connection.exec(`PRAGMA busy_timeout = ${PATIENCE_MS};`);
  addFunctions(connection);
  return {
    all: <T>(sql: string, ...values: SQLInputValue[]) => connection.prepare(sql).all(...values) as T[],
  };
}

const waitSync = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);

/** SQLite waits for other processes, but not here. */
function writeAhead(connection: DatabaseSync): void {
  for (const deadline = Date.now() + PATIENCE_MS; ; waitSync(LOOK_AGAIN_MS))
    try {
      connection.exec("PRAGMA journal_mode = WAL");
      return;
    } catch (error) {
      if ((error as { errcode?: number }).errcode !== BUSY || Date.now() > deadline) throw error;
    }
}

interface Prepared {
  statement: StatementSync;
  columns: string[];
}

/** Node.js's own records have no prototype: to copy them and to write them as JSON takes twice as long. */
function toRecord(columns: readonly string[], values: readonly unknown[]): Record<string, unknown> {
  const record: Record<string, unknown> = {};
  columns.forEach((name, index) => {
    record[name] = values[index];
  });
  return record;
}

function open(
  file: string | null,
  migrations: readonly Migrations[],
  { isExpendable = false, holder = newId("proc") }: OpenOptions,
): Database {
  const connection = new DatabaseSync(file ?? ":memory:");
  if (file) chmodSync(file, 0o600);
  connection.exec(`PRAGMA busy_timeout = ${PATIENCE_MS}; PRAGMA foreign_keys = ON;`);
  writeAhead(connection);
  connection.exec(`PRAGMA cache_size = -${CACHE_KB}`);
  addFunctions(connection);
  const statements = new Map<string, Prepared>();
  const prepare = (sql: string) => {
    let prepared = statements.get(sql);
    if (!prepared) {
      const statement = connection.prepare(sql);
      statement.setReturnArrays(true);
      prepared = { statement, columns: statement.columns().map(({ name }) => name) };
      statements.set(sql, prepared);
    }
    return prepared;
  };
  let depth = 0;
  let noteChange = () => {};
  let mayLack = () => false;
  let isNoted = false;
  let untold: (() => void)[] = [];
  /** What made SQLite end a whole transaction by itself, as it does when the disk is full. */
  let breakdown: unknown;
  /** Fails once SQLite has ended the transaction: whatever followed would be stored without what came before it. */
  const requireWhole = () => {
    if (depth > 0 && !connection.isTransaction) throw breakdown;
  };
  const ask = <T>(sql: string, question: (prepared: Prepared) => T): T => {
    requireWhole();
    try {
      return question(prepare(sql));
    } catch (error) {
      breakdown = error;
      throw error;
    }
  };
  const tellAll = () => {
    const now = untold;
    untold = [];
    for (const tell of now)
      try {
        tell();
      } catch (error) {
        console.error("[control-plane] A change is stored, but others weren't told:", error);
      }
  };
  /** The statements around a transaction. Of an inner one, only its own changes are taken back. */
  const marks = () =>
    depth === 0
      ? { begin: "BEGIN IMMEDIATE", keep: "COMMIT", undo: "ROLLBACK" }
      : { begin: "SAVEPOINT part", keep: "RELEASE part", undo: "ROLLBACK TO part; RELEASE part" };
  const db: Database = {
    all: <T>(sql: string, ...values: SQLInputValue[]) =>
      ask(sql, ({ statement, columns }) => {
        const rows: unknown[] = statement.all(...values);
        // Each row is replaced in the same list, for there may be a hundred thousand.
        rows.forEach((row, index) => {
          rows[index] = toRecord(columns, row as unknown[]);
        });
        return rows as T[];
      }),
    get: <T>(sql: string, ...values: SQLInputValue[]) =>
      ask(sql, ({ statement, columns }) => {
        const row = statement.get(...values) as unknown[] | undefined;
        return row && (toRecord(columns, row) as T);
      }),
    run(sql, ...values) {
      const change = () => {
        if (!isNoted) {
          isNoted = true;
          noteChange();
        }
        return ask(sql, ({ statement }) => Number(statement.run(...values).changes));
      };
      if (depth > 0) return change();
      try {
        return db.transaction(change);
      } catch (error) {
        if (isDatabaseFull(error) && mayLack()) return 0;
        throw error;
      }
    },
    transaction(work) {
      requireWhole();
      const { begin, keep, undo } = marks();
      connection.exec(begin);
      if (depth === 0) isNoted = false;
      const toldBefore = untold.length;
      let result: ReturnType<typeof work>;
      depth++;
      try {
        result = work();
        requireWhole();
        connection.exec(keep);
      } catch (error) {
        untold.length = toldBefore;
        isNoted = false;
        if (connection.isTransaction) connection.exec(undo);
        else breakdown = error;
        throw error;
      } finally {
        depth--;
      }
      if (depth === 0) tellAll();
      return result;
    },
    beforeChange(note) {
      noteChange = note;
    },
    letLack(isOnTheSide) {
      mayLack = isOnTheSide;
    },
    afterCommit(tell) {
      if (depth > 0) untold.push(tell);
      else tell();
    },
    close: () => connection.close(),
  };
  try {
    if (file && hasToConvert(db, migrations)) {
      keepOthersAway(db, holder);
      if (!isExpendable) keepCopy(db, file);
    }
    db.transaction(() => migrate(connection, db, migrations));
  } catch (error) {
    connection.close();
    throw error;
  }
  return db;
}

const hasTable = (db: Database, name: string) =>
  db.get("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?", name) !== undefined;

const stepsDone = (db: Database, group: string) =>
  db.get<{ done: number }>('SELECT done FROM migrations WHERE "group" = ?', group)?.done ?? 0;

/** Whether tables of an earlier version have to be brought up to date. */
function hasToConvert(db: Database, migrations: readonly Migrations[]): boolean {
  if (!hasTable(db, "migrations")) return false;
  for (const { group, steps } of migrations)
    if (stepsDone(db, group) > steps.length)
      throw new HopelessError(
        `Your data was written by a newer version of Tarnwick (${group}). Update Tarnwick, or bring back a copy from before the update.`,
      );
  return migrations.some(({ group, steps }) => stepsDone(db, group) < steps.length);
}

/** An earlier version that is at work would find tables that it doesn't know. */
function keepOthersAway(db: Database, me: string): void {
  const other = hasTable(db, "lease") && takeLease(db, me);
  if (other && other.pid !== process.pid)
    throw new DataInUseError(
      `An earlier version of Tarnwick (process ${other.pid}) still works with this data. End it first.`,
    );
}

/** The way back to the earlier version. Only the latest copy is kept. */
function keepCopy(db: Database, file: string): void {
  const copy = copyOf(file);
  const unfinished = `${copy}.tmp`;
  rmSync(unfinished, { force: true });
  try {
    db.get("VACUUM INTO ?", unfinished);
    chmodSync(unfinished, 0o600);
    renameSync(unfinished, copy);
  } catch (cause) {
    rmSync(unfinished, { force: true });
    if (isDiskFull(cause)) throw cause;
    throw new HopelessError(
      `Your data can't be brought up to date, since no copy of them can be made beside ${file}: ${messageOf(cause)}`,
    );
  }
}

function migrate(connection: DatabaseSync, db: Database, migrations: readonly Migrations[]): void {
  connection.exec('CREATE TABLE IF NOT EXISTS migrations ("group" TEXT PRIMARY KEY, done INTEGER NOT NULL)');
  for (const { group, steps } of migrations) {
    for (const step of steps.slice(stepsDone(db, group))) connection.exec(step);
    db.run(
      'INSERT INTO migrations VALUES (?, ?) ON CONFLICT ("group") DO UPDATE SET done = excluded.done',
      group,
      steps.length,
    );
  }
}
