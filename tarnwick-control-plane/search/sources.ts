/** What people wrote down, and where it lies. Another module's texts become another entry of `SOURCES`. */
import type { SQLInputValue } from "node:sqlite";
import type { Target } from "../../src/lib/target.ts";
import { readItemText } from "../documents/readableText.ts";
import { findTitle } from "../documents/records.ts";
import { currentVersion } from "../drive/files.ts";
import type { Services } from "../group.ts";
import { levelOf, READABLE_ITEMS, type Reader } from "../rights/items.ts";
import type { Database } from "../shared/database.ts";

export interface TextSource {
  /** The module, as the application names it. */
  module: string;
  /** A query for the workspace of the text ?1, as long as it is there. */
  tenant: string;
  /** After which changes of which tables a text has to be read again, with the texts that each concerns. */
  changes: readonly { of: string; when: string; keys: string }[];
  /** Null when there is nothing to read in it. */
  read(services: Services, key: string): Promise<{ title: string; text: string } | null>;
  /** What to open to read it all. */
  target(db: Database, key: string): Target;
  /** A query for the keys of what the reader may open now. */
  readable(reader: Reader): { sql: string; values: SQLInputValue[] };
  /** Whether the reader may open one text. */
  mayRead(db: Database, reader: Reader, key: string): boolean;
}

/** The changes after which a text is read again, where texts come and go with the rows of a table. */
const rowsOf = (table: string, columns: string) => [
  { of: table, when: "INSERT", keys: "SELECT new.id" },
  { of: table, when: `UPDATE OF ${columns}`, keys: "SELECT new.id" },
  { of: table, when: "DELETE", keys: "SELECT old.id" },
];

const IN_PROJECT = "JOIN it_projects p ON p.id = t.project_id";
/** Everybody in the workspace reads the rows of such a table. */
const forAll = (table: string) => {
  const tenant = `SELECT p.tenant_id FROM ${table} t ${IN_PROJECT} WHERE t.id = ?1`;
  return {
    module: "manage",
    tenant,
    readable: ({ tenantId }: Reader) => ({
      sql: `SELECT t.id FROM ${table} t ${IN_PROJECT} WHERE p.tenant_id = ?`,
      values: [tenantId],
    }),
    mayRead: (db: Database, { tenantId }: Reader, key: string) =>
      db.get<{ tenant_id: string }>(tenant, key)?.tenant_id === tenantId,
  };
};

export const SOURCES: Record<string, TextSource> = {
  drive: {
    module: "spaces",
    tenant: "SELECT tenant_id FROM items WHERE id = ?1",
    changes: [
      { of: "items", when: "INSERT", keys: "SELECT new.id" },
      { of: "items", when: "DELETE", keys: "SELECT old.id" },
      ...rowsOf("documents", "title, updated_at, seq"),
      { of: "drive_versions", when: "INSERT", keys: "SELECT new.item_id" },
      { of: "drive_versions", when: "UPDATE", keys: "SELECT new.item_id" },
      { of: "drive_versions", when: "DELETE", keys: "SELECT old.item_id" },
      {
        of: "files",
        when: "UPDATE OF status, name",
        keys: "SELECT item_id FROM drive_versions WHERE file_id = new.id",
      },
    ],
    read: readItemText,
    target: (db, key) =>
      findTitle(db, key) === undefined
        ? { module: "spaces", kind: "file", id: currentVersion(db, key) ?? "" }
        : { module: "spaces", kind: "document", id: key },
    readable: READABLE_ITEMS,
    mayRead: (db, reader, key) => levelOf(db, reader, key) !== null,
  },
  issues: {
    ...forAll("it_issues"),
    changes: rowsOf("it_issues", "title, description"),
    read: async ({ db }, key) =>
      db.get(
        `SELECT p.key || '-' || t.number || ' ' || t.title AS title, t.title || char(10) || t.description AS text
         FROM it_issues t ${IN_PROJECT} WHERE t.id = ?`,
        key,
      ) ?? null,
    target: (_db, id) => ({ module: "manage", kind: "issue", id }),
  },
  articles: {
    ...forAll("it_articles"),
    changes: rowsOf("it_articles", "title, body"),
    read: async ({ db }, key) =>
      db.get("SELECT title, body AS text FROM it_articles WHERE id = ?", key) ?? null,
    target: (_db, id) => ({ module: "manage", kind: "article", id }),
  },
};
