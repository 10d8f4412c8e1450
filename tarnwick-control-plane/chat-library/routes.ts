/*
 * Serves the chat library over HTTP: items, the documents in a stack, and questions to several
 * stacks at once. A request is checked against a schema first, then the item or stack is looked up
 * for the signed-in account, and only then is anything stored. The lookups throw the 404 and 403
 * replies themselves, so handlers go on only with a row that the account may use. Pasted text and
 * uploaded files end in the same call, which is told by the stack's own setting whether to scrub
 * personal details.
 */
import { z } from "zod";
import { LIBRARY_KINDS, type LibraryKind, type StackDocument } from "../../src/lib/chatLibrary/records.ts";
import type { Group } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { withRead } from "../shared/joinChanges.ts";
import { valid } from "../shared/validation.ts";
import {
  addDocument,
  documentMigrations,
  listDocuments,
  removeDocument,
  searchPassages,
} from "./documents.ts";
import { readFileText } from "./fileText.ts";
import {
  createItem,
  deleteItem,
  findItem,
  findStack,
  itemMigrations,
  listItems,
  scrubsPersonalDetails,
  updateItem,
} from "./items.ts";

const fields = z.object({
  name: z.string().trim().min(1, "Give it a name.").max(120),
  body: z.string().max(20_000).default(""),
  data: z.record(z.string(), z.unknown()).default({}),
  shared: z.boolean().default(false),
});
const newItem = fields.extend({ kind: z.enum(LIBRARY_KINDS) });

const stackIds = z.array(z.string().max(64)).max(10);
/**
 * One schema for each kind. Defaults fill what is left out, so a stack sent with {} is stored as {
 * pii_scrub: false }.
 */
const DATA = {
  persona: z.object({ model: z.string().max(200).default(""), stacks: stackIds.default([]) }),
  prompt: z.object({}),
  stack: z.object({ pii_scrub: z.boolean().default(false) }),
};

/** Only what belongs to the kind is kept. */
function withData<T extends z.output<typeof fields>>(kind: LibraryKind, item: T): T {
  // The request schema lets any record through as data. Parsing it here drops unknown keys: a
  // prompt sent with { model: "x" } keeps {}.
  const data = DATA[kind].safeParse(item.data);
  if (!data.success) throw failure(422, "Check the fields and try again.");
  return { ...item, data: data.data };
}

const title = z.string().trim().min(1, "Give it a title.").max(300);
const documentKey = z.string().regex(/^[\w.-]{1,64}$/, "This isn't a document key.");
const newDocument = z.object({
  title,
  text: z.string().max(2_000_000, "The text is too long."),
  url: z
    .url({ protocol: /^https?$/ })
    .max(2000)
    .optional(),
});
/**
 * 20 * 1024 * 1024 is 20,971,520 bytes, and a file of exactly that size still passes.
 */
const MAX_FILE = 20 * 1024 * 1024;
const upload = z.object({
  file: z.instanceof(File).refine(({ size }) => size <= MAX_FILE, "The file is larger than 20 MB."),
  key: documentKey.optional(),
});
const question = z.object({
  stacks: z.array(z.string().max(64)).max(200),
  query: z.string().max(2000),
  limit: z.int().min(1).max(20).default(6),
});

export const chatLibraryGroup: Group = {
  migrations: [itemMigrations, documentMigrations],
  mount(app, { db }) {
    app.get("/v1/chat-library", (c) => c.json({ items: listItems(db, c.var.account) }));
    app.post("/v1/chat-library", valid("json", newItem), (c) => {
      const { kind, ...item } = c.req.valid("json");
      return c.json(createItem(db, c.var.account, kind, withData(kind, item)), 201);
    });
    app.post("/v1/chat-library/query", valid("json", question), (c) => {
      const { stacks, query, limit } = c.req.valid("json");
      return c.json({ hits: searchPassages(db, c.var.account, stacks, query, limit) });
    });
    app.patch("/v1/chat-library/:id", valid("json", withRead(fields)), (c) => {
      // The kind comes from the stored row, since a change doesn't carry one and the data can't be
      // checked without it.
      const { id, kind } = findItem(db, c.var.account, c.req.param("id"));
      const { read, ...sent } = c.req.valid("json");
      // What the client had read is cut to the same keys as what it sends, so that a key dropped
      // from one side doesn't look like a change.
      const change = { ...withData(kind, sent), read: read && withData(kind, read) };
      return c.json(updateItem(db, c.var.account, id, change));
    });
    app.delete("/v1/chat-library/:id", (c) => {
      deleteItem(db, c.var.account, c.req.param("id"));
      return c.body(null, 204);
    });

    app.get("/v1/chat-library/:id/docs", (c) => {
      // Seeing a stack is enough to list its documents. The routes that add or remove them pass
      // true and ask for the right to edit.
      const stack = findStack(db, c.var.account, c.req.param("id"), false);
      return c.json({ documents: listDocuments(db, stack.id) satisfies StackDocument[] });
    });
    app.post("/v1/chat-library/:id/docs", valid("json", newDocument), (c) => {
      const stack = findStack(db, c.var.account, c.req.param("id"), true);
      const { title, text, url = "" } = c.req.valid("json");
      return c.json(addDocument(db, stack.id, { title, text, url }, scrubsPersonalDetails(stack)), 201);
    });
    app.post("/v1/chat-library/:id/files", valid("form", upload), async (c) => {
      const findTarget = () => findStack(db, c.var.account, c.req.param("id"), true);
      // Looked up only for its errors, so that nobody's file is read for a stack they can't
      // change.
      findTarget();
      const { file, key } = c.req.valid("form");
      const text = await readFileText({ name: file.name, bytes: new Uint8Array(await file.arrayBuffer()) });
      // Reading took a while: the stack may have gone, or changed what it keeps.
      const stack = findTarget();
      // A file name may be longer than the 300 characters that a title may have, so it is cut, not
      // refused.
      const document = { key, title: file.name.slice(0, 300), url: "", text };
      return c.json(addDocument(db, stack.id, document, scrubsPersonalDetails(stack)), 201);
    });
    app.delete("/v1/chat-library/:id/docs/:key", (c) => {
      const stack = findStack(db, c.var.account, c.req.param("id"), true);
      // Nothing removed means that the key isn't in this stack, which is told apart from a success
      // with 404.
      if (!removeDocument(db, stack.id, c.req.param("key"))) {
        throw failure(404, "This document isn't in the stack any more.");
      }
      return c.body(null, 204);
    });
  },
};
