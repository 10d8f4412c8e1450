import { chmodSync, mkdirSync } from "node:fs";
import path from "node:path";
import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";

/** The one SQLite file. Calls are synchronous and short: no request waits for another one's disk access. */
export interface Database {
  all<T>(sql: string, ...values: SQLInputValue[]): T[];
  get<T>(sql: string, ...values: SQLInputValue[]): T | undefined;
  /** Answers how many rows changed. */
  run(sql: string, ...values: SQLInputValue[]): number;
  /** All of the work or, when it throws, none. May be nested. */
  transaction<T>(work: () => T): T;
  /** Does this first in each transaction, and so before each change. */
  beforeChange(note: () => void): void;
  close(): void;
}

/** Steps that bring one group's tables up to date. Released steps never change: append a new one. */
export interface Migrations {
  group: string;
  steps: readonly string[];
}

/** `file` null: in memory, for tests. */
export function openDatabase(file: string | null, migrations: readonly Migrations[]): Database {
  if (file) mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
  const connection = new DatabaseSync(file ?? ":memory:");
  if (file) chmodSync(file, 0o600);
  connection.exec("PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON; PRAGMA busy_timeout = 5000;");
  // SQLite's own lower() and NOCASE know A to Z only.
  connection.function("fold", { deterministic: true }, (value) =>
    typeof value === "string" ? value.toLowerCase() : value,
  );
  const statements = new Map<string, StatementSync>();
  const prepare = (sql: string) => {
    let statement = statements.get(sql);
    if (!statement) {
      statement = connection.prepare(sql);
      statements.set(sql, statement);
    }
    return statement;
  };
  let depth = 0;
  let noteChange = () => {};
  /** Of an inner part, only its own changes are taken back. */
  const marks = () =>
    depth === 0
      ? { begin: "BEGIN IMMEDIATE", keep: "COMMIT", undo: "ROLLBACK" }
      : { begin: "SAVEPOINT part", keep: "RELEASE part", undo: "ROLLBACK TO part; RELEASE part" };
  const db: Database = {
    all: <T>(sql: string, ...values: SQLInputValue[]) => prepare(sql).all(...values) as T[],
    get: <T>(sql: string, ...values: SQLInputValue[]) => prepare(sql).get(...values) as T | undefined,
    run(sql, ...values) {
      const change = () => Number(prepare(sql).run(...values).changes);
      return depth > 0 ? change() : db.transaction(change);
    },
    transaction(work) {
      const { begin, keep, undo } = marks();
      connection.exec(begin);
      depth++;
      try {
        if (depth === 1) noteChange();
        const result = work();
        connection.exec(keep);
        return result;
      } catch (error) {
        connection.exec(undo);
        throw error;
      } finally {
        depth--;
      }
    },
    beforeChange(note) {
      noteChange = note;
    },
    close: () => connection.close(),
  };
  db.transaction(() => migrate(connection, db, migrations));
  return db;
}

function migrate(connection: DatabaseSync, db: Database, migrations: readonly Migrations[]): void {
  connection.exec('CREATE TABLE IF NOT EXISTS migrations ("group" TEXT PRIMARY KEY, done INTEGER NOT NULL)');
  for (const { group, steps } of migrations) {
    const done = db.get<{ done: number }>('SELECT done FROM migrations WHERE "group" = ?', group)?.done ?? 0;
    if (done > steps.length) {
      throw new Error(`The data was written by a newer version of this control plane (${group}).`);
    }
    for (const step of steps.slice(done)) connection.exec(step);
    db.run(
      'INSERT INTO migrations VALUES (?, ?) ON CONFLICT ("group") DO UPDATE SET done = excluded.done',
      group,
      steps.length,
    );
  }
}
