/*
 * Lets a client keep an index of its code and search it. It lists the hashes held, uploads chunks
 * that differ, cuts files at their present ends and then asks. Input is checked before a handler
 * runs, and the account comes from the request's context, so a repo_id reaches nothing of another
 * account.
 */
import { z } from "zod";
import type { Group } from "../group.ts";
import { valid } from "../shared/validation.ts";
import { codeIndexMigrations, cutFiles, listFiles, searchChunks, storeChunks } from "./codeIndex.ts";

const repoId = z.string().min(1).max(1000);
const upload = z.object({
  repo_id: repoId,
  chunks: z
    .array(
      z.object({
        path: z.string().min(1).max(2000),
        chunk_idx: z.int().min(0),
        content: z.string().max(400_000),
        content_hash: z.string().max(128),
      }),
    )
    .max(128),
});
/**
 * chunks is a count: 3 keeps the indexes 0 to 2 and drops those from 3 on.
 */
const cut = z.object({
  repo_id: repoId,
  files: z.array(z.object({ path: z.string().min(1).max(2000), chunks: z.int().min(0) })).max(1000),
});
const query = z.object({
  repo_id: repoId,
  query: z.string().max(10_000),
  top_k: z.int().min(1).max(100).default(12),
});

export const codeIndexGroup: Group = {
  migrations: [codeIndexMigrations],
  mount(app, { db }) {
    app.post("/v1/index/upload", valid("json", upload), (c) => {
      const { repo_id, chunks } = c.req.valid("json");
      storeChunks(db, c.var.account.id, repo_id, chunks);
      return c.json({ indexed: chunks.length });
    });
    app.get("/v1/index/files", valid("query", z.object({ repo_id: repoId })), (c) =>
      c.json(listFiles(db, c.var.account.id, c.req.valid("query").repo_id)),
    );
    app.post("/v1/index/cut", valid("json", cut), (c) => {
      const { repo_id, files } = c.req.valid("json");
      cutFiles(db, c.var.account.id, repo_id, files);
      return c.body(null, 204);
    });
    app.post("/v1/index/query", valid("json", query), (c) => {
      // In this handler query is the text asked for and hides the schema of the same name.
      const { repo_id, query, top_k } = c.req.valid("json");
      return c.json(searchChunks(db, c.var.account.id, repo_id, query, top_k));
    });
  },
};
