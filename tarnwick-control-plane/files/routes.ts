/*
 * Exposes the file service over HTTP under /v1/files. Each handler passes the request's account to
 * the service, which does the work and may refuse; registering checks the body against a schema
 * first. Bytes don't pass through here.
 */
import { z } from "zod";
import type { Group } from "../group.ts";
import { valid } from "../shared/validation.ts";
import { fileMigrations, toFileRecord } from "./records.ts";

const newFile = z.object({
  name: z.string().default(""),
  size_bytes: z.int().min(0),
  content_type: z.string().default(""),
  module: z.string().regex(/^[\w-]{1,40}$/),
  visibility: z.enum(["private", "workspace"]).default("private"),
});

export const filesGroup: Group = {
  migrations: [fileMigrations],
  mount(app, { files }) {
    app.post("/v1/files", valid("json", newFile), (c) => {
      // The API's snake_case names become the service's camelCase here; name, module and
      // visibility go through as they are.
      const { size_bytes: sizeBytes, content_type: contentType, ...file } = c.req.valid("json");
      return c.json(files.register(c.var.account, { ...file, sizeBytes, contentType }), 201);
    });
    app.post("/v1/files/:id/complete", (c) => c.json(files.complete(c.var.account, c.req.param("id"))));
    app.get("/v1/files/:id", (c) =>
      c.json(toFileRecord(files.requireReadable(c.var.account, c.req.param("id")))),
    );
    app.get("/v1/files/:id/download", (c) =>
      c.json({ url: files.requireDownloadUrl(c.var.account, c.req.param("id")) }),
    );
  },
};
