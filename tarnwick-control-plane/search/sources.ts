/** What people wrote down, and where it lies. Another module's texts become another entry of `SOURCES`. */
import type { SQLInputValue } from "node:sqlite";
import type { Target } from "../../src/lib/target.ts";
import { readItemText } from "../documents/readableText.ts";
import { findTitle } from "../documents/records.ts";
import { CURRENT_VERSION, currentVersion } from "../drive/files.ts";
import type { Services } from "../group.ts";
import { READABLE_ITEMS, type Reader } from "../rights/items.ts";
import type { Database } from "../shared/database.ts";

export interface TextSource {
  /** The module, as the application names it. */
  module: string;
  /** A query for `key` and `stamp` of every text of the workspace ?1. A stamp changes with the title and the text. */
  list: string;
  /** Null when there is nothing to read in it. */
  read(services: Services, key: string): Promise<{ title: string; text: string } | null>;
  /** What to open to read it all. */
  target(db: Database, key: string): Target;
  /** A query for the keys of what the reader may open now. */
  readable(reader: Reader): { sql: string; values: SQLInputValue[] };
}

const IN_WORKSPACE = "JOIN it_projects p ON p.id = t.project_id WHERE p.tenant_id =";

export const SOURCES: Record<string, TextSource> = {
  drive: {
    module: "spaces",
    list: `SELECT d.id AS key, d.updated_at || ' ' || d.seq AS stamp
        FROM documents d JOIN items i ON i.id = d.id WHERE i.tenant_id = ?1
      UNION ALL SELECT i.id, f.id || ' ' || f.name
        FROM items i JOIN files f ON f.id = ${CURRENT_VERSION} WHERE i.tenant_id = ?1 AND f.status = 'clean'`,
    read: readItemText,
    target: (db, key) =>
      findTitle(db, key) === undefined
        ? { module: "spaces", kind: "file", id: currentVersion(db, key) ?? "" }
        : { module: "spaces", kind: "document", id: key },
    readable: READABLE_ITEMS,
  },
  issues: {
    module: "manage",
    list: `SELECT t.id AS key, t.title || char(10) || t.description AS stamp FROM it_issues t ${IN_WORKSPACE} ?1`,
    read: async ({ db }, key) =>
      db.get(
        `SELECT p.key || '-' || t.number || ' ' || t.title AS title, t.title || char(10) || t.description AS text
         FROM it_issues t JOIN it_projects p ON p.id = t.project_id WHERE t.id = ?`,
        key,
      ) ?? null,
    target: (_db, id) => ({ module: "manage", kind: "issue", id }),
    readable: ({ tenantId }) => ({
      sql: `SELECT t.id FROM it_issues t ${IN_WORKSPACE} ?`,
      values: [tenantId],
    }),
  },
  articles: {
    module: "manage",
    list: `SELECT t.id AS key, t.title || char(10) || t.body AS stamp FROM it_articles t ${IN_WORKSPACE} ?1`,
    read: async ({ db }, key) =>
      db.get("SELECT title, body AS text FROM it_articles WHERE id = ?", key) ?? null,
    target: (_db, id) => ({ module: "manage", kind: "article", id }),
    readable: ({ tenantId }) => ({
      sql: `SELECT t.id FROM it_articles t ${IN_WORKSPACE} ?`,
      values: [tenantId],
    }),
  },
};
