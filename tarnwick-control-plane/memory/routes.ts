/*
 * Keeps short notes per account in one table and lets their owner list, add and delete them over
 * HTTP. Requests pass a zod schema first where they carry a query or a body, and each handler then
 * binds the signed-in account's id into its SQL. That binding is what separates the accounts, so a
 * new query needs it too.
 */
import { z } from "zod";
import type { Group } from "../group.ts";
import type { Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";
import { valid } from "../shared/validation.ts";

const migrations: Migrations = {
  group: "memory",
  steps: [
    `CREATE TABLE memories (
       id TEXT PRIMARY KEY,
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       scope TEXT NOT NULL,
       repo_id TEXT,
       content TEXT NOT NULL,
       source TEXT NOT NULL,
       created_at TEXT NOT NULL
     );
     CREATE INDEX memories_by_account ON memories (account_id, scope, repo_id);`,
  ],
};

const scope = z.enum(["repo", "user"]);
/**
 * Trimming comes before the length check, so a note of blanks is refused as empty.
 */
const newMemory = z.object({
  content: z.string().trim().min(1, "There is nothing to remember.").max(20_000),
  scope: scope.default("repo"),
  repo_id: z.string().max(1000).nullable().default(null),
  source: z.string().max(40).default("shell"),
});
const listQuery = z.object({ repo_id: z.string().optional(), scope: scope.optional() });

const COLUMNS = "id, content, scope, repo_id, source, created_at";

/** A repository id may be no more than a folder's path, so notes stay with the account that wrote them. */
export const memoryGroup: Group = {
  migrations: [migrations],
  mount(app, { db }) {
    app.get("/v1/memory", valid("query", listQuery), (c) => {
      const { repo_id = null, scope = null } = c.req.valid("query");
      // The parameters are numbered because two of them are used twice. A filter that is null
      // switches itself off; with a repo_id given, notes whose repo_id is NULL are left out, since
      // NULL equals nothing. The rowid keeps notes of the same millisecond in the order they were
      // written.
      const memories = db.all(
        `SELECT ${COLUMNS} FROM memories
         WHERE account_id = ?1 AND (?2 IS NULL OR repo_id = ?2) AND (?3 IS NULL OR scope = ?3)
         ORDER BY created_at, rowid`,
        c.var.account.id,
        repo_id,
        scope,
      );
      return c.json(memories);
    });

    app.post("/v1/memory", valid("json", newMemory), (c) => {
      const { content, scope, repo_id, source } = c.req.valid("json");
      const id = newId("mem");
      const now = new Date().toISOString();
      // No columns are named, so the seven values must follow the order of CREATE TABLE, and a
      // column added by a later step would break this insert.
      db.run(
        "INSERT INTO memories VALUES (?, ?, ?, ?, ?, ?, ?)",
        id,
        c.var.account.id,
        scope,
        repo_id,
        content,
        source,
        now,
      );
      return c.json(db.get(`SELECT ${COLUMNS} FROM memories WHERE id = ?`, id), 201);
    });

    app.delete("/v1/memory/:id", (c) => {
      // The account is part of the condition, so someone else's note gets the same 404 as one that
      // was never there.
      const gone = db.run(
        "DELETE FROM memories WHERE id = ? AND account_id = ?",
        c.req.param("id"),
        c.var.account.id,
      );
      if (!gone) throw failure(404, "This memory doesn't exist any more.");
      return c.body(null, 204);
    });
  },
};
