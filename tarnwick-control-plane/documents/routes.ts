/*
 * Serves documents over HTTP: creating, reading, renaming and deleting them, exchanging updates,
 * saving versions, export, comments and the assistant. A request is validated first, then
 * `openFor` settles whether its sender has the level that the route needs, and only then are
 * records.ts, sharedText.ts or the shared version functions called. Those don't check rights
 * themselves, so a new route under a document's id has to go through `openFor`, too. Text that is
 * saved or exported comes from the merged updates, not from the request.
 */
import { z } from "zod";
import type { DocNews, DocRecord, DocVersion } from "../../src/lib/documents/records.ts";
import { whileSignedIn } from "../accounts/session.ts";
import { commentMigrations } from "../comments/comments.ts";
import { mountComments } from "../comments/routes.ts";
import { requireFolder } from "../drive/folders.ts";
import type { Group, SignedIn } from "../group.ts";
import type { Level } from "../rights/items.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { applyChange, withRead } from "../shared/joinChanges.ts";
import { valid } from "../shared/validation.ts";
import { listVersions, readVersion, saveVersion } from "../shared/versions.ts";
import { ASSIST_TASKS, type AssistAction, assist } from "./assist.ts";
import {
  createDocument,
  DOCUMENT,
  deleteDocument,
  describeDocument,
  documentMigrations,
  renameDocument,
  requireDocument,
} from "./records.ts";
import { addUpdate, foldUpdates, readSince, readText, readWhole } from "./sharedText.ts";

/**
 * Trimming comes before the length checks, so a title of spaces alone is refused as empty.
 */
const title = z.string().trim().min(1, "Give the document a title.").max(200, "The title is too long.");
const newDocument = z.object({
  title,
  folder_id: z.string().nullable().default(null),
  visibility: z.enum(["private", "workspace"]).default("private"),
});
/** Other clients may also send what they take the text to be. It is merged here instead. */
const newUpdate = z.object({ update: z.base64().min(1) });
/**
 * The actions come from the keys of `ASSIST_TASKS`, so the two can't drift apart. The text is
 * trimmed before it is measured, and a selection of blanks is refused.
 */
const passage = z.object({
  action: z.enum(Object.keys(ASSIST_TASKS) as AssistAction[]),
  text: z.string().trim().min(1).max(100_000, "Select a shorter passage."),
  instruction: z.string().max(2000).default(""),
});

/** The id of the document that a request names, once its sender is known to have that much access. */
function openFor(c: Request, db: Database, needed?: Level): string {
  // Without `needed`, `requireDocument` falls back to "viewer". It throws when access is lacking,
  // so no caller has to look at a result.
  const id = c.req.param("id");
  requireDocument(db, c.var.account, id, needed);
  return id;
}
/**
 * Names just the parts of the context that `openFor` uses, so that the differently typed contexts
 * of all these routes fit.
 */
type Request = { req: { param(name: "id"): string }; var: SignedIn };

export const documentsGroup: Group = {
  migrations: [documentMigrations, commentMigrations],
  mount(app, services) {
    const { db } = services;

    app.post("/v1/docs", valid("json", newDocument), (c) => {
      const { folder_id: folderId, ...document } = c.req.valid("json");
      // Has to come before the creation, because `createDocument` takes the folder as given.
      if (folderId) requireFolder(db, c.var.account, folderId, "editor");
      return c.json(createDocument(db, c.var.account, { ...document, folderId }), 201);
    });
    app.get("/v1/docs/:id", (c) => {
      const id = openFor(c, db);
      return c.json({ ...describeDocument(db, c.var.account, id), ...readWhole(db, id) } satisfies DocRecord);
    });
    app.patch("/v1/docs/:id", valid("json", withRead(z.object({ title }))), (c) => {
      const id = openFor(c, db, "editor");
      // The present title is read from the database and handed to `applyChange` together with the
      // request; what comes back is stored.
      const now = { title: describeDocument(db, c.var.account, id).title };
      renameDocument(db, id, applyChange(now, c.req.valid("json")).title);
      return c.json(describeDocument(db, c.var.account, id) satisfies DocRecord);
    });
    app.delete("/v1/docs/:id", (c) => {
      deleteDocument(db, openFor(c, db, "owner"));
      return c.body(null, 204);
    });

    // Query values arrive as text: "3" becomes 3, while "-1" and "1.5" are refused. Without the
    // parameter it is 0, which asks for everything from the first update on.
    const after = z.object({ after: z.coerce.number().int().min(0).default(0) });
    app.get("/v1/docs/:id/updates", valid("query", after), (c) => {
      const id = openFor(c, db);
      const { title, access } = describeDocument(db, c.var.account, id);
      // Title and access are sent even when there are no updates, so a waiting client also learns
      // of a new name or a changed right.
      return c.json({ title, access, ...readSince(db, id, c.req.valid("query").after) } satisfies DocNews);
    });
    app.post("/v1/docs/:id/updates", valid("json", newUpdate), (c) => {
      const id = openFor(c, db, "editor");
      // The schema has only shown that this is base64. Whether the bytes are a Yjs update is found
      // out in `addUpdate`, which answers 422 if not.
      addUpdate(db, id, Buffer.from(c.req.valid("json").update, "base64"));
      return c.json({});
    });
    // Folds before the usual 200 updates have gathered. When nothing has come since the last fold,
    // it changes nothing.
    app.post("/v1/docs/:id/compact", (c) => {
      const id = openFor(c, db, "editor");
      foldUpdates(db, id);
      return c.json({});
    });

    app.get("/v1/docs/:id/versions", (c) => {
      const id = openFor(c, db);
      return c.json({ versions: listVersions(db, DOCUMENT, id) satisfies DocVersion[] });
    });
    app.post(
      "/v1/docs/:id/versions",
      valid("json", z.object({ note: z.string().max(500).default("") })),
      (c) => {
        const id = openFor(c, db, "editor");
        // Reads the merged text here, so that a version also holds words that the sender's editor
        // hasn't received yet.
        const data = { text: readText(db, id) };
        const { note } = c.req.valid("json");
        const version = saveVersion(db, {
          kind: DOCUMENT,
          itemId: id,
          accountId: c.var.account.id,
          data,
          note,
        });
        // Null means that no new version was made, as when the text is saved twice without a
        // change; the answer is then an empty object.
        return c.json(version === null ? {} : { version });
      },
    );
    app.get("/v1/docs/:id/versions/:version", (c) => {
      const id = openFor(c, db);
      const number = Number(c.req.param("version"));
      // Looked up in the document's own list, which also supplies the details beside the text. A
      // parameter that is no number becomes NaN, equals nothing and ends in the 404.
      const version = listVersions(db, DOCUMENT, id).find(({ version }) => version === number);
      if (!version) throw failure(404, "This version doesn't exist.");
      return c.json({ ...version, ...readVersion<{ text: string }>(db, DOCUMENT, id, number) });
    });

    mountComments(app, services, {
      path: "/v1/docs",
      // Lets the shared comment routes apply the rules for documents; only the order of the
      // arguments differs.
      requireItem: (account, id, needed) => requireDocument(db, account, id, needed),
      writers: "editor",
    });

    app.get(
      "/v1/docs/:id/export",
      valid("query", z.object({ format: z.literal("md").default("md") })),
      (c) => {
        // `openFor` is evaluated as an argument, so it refuses a stranger before any text is read.
        return c.text(readText(db, openFor(c, db)), 200, { "content-type": "text/markdown; charset=utf-8" });
      },
    );
    // Needs "editor" although it stores nothing in the document: the text only goes back to the
    // client, which has to send it as an update if it is to stay.
    app.post("/v1/docs/:id/assist", valid("json", passage), async (c) => {
      openFor(c, db, "editor");
      const text = await assist(services, c.var.account, {
        ...c.req.valid("json"),
        signal: whileSignedIn(c, services.db),
      });
      return c.json({ text });
    });
  },
};
