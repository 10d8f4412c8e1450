/*
 * Gives documents, boards and flows the same four routes for comments, mounted once for each kind.
 * A request first has to pass requireItem, with “viewer” for reading and the kind's own level for
 * changes; then the functions of comments.ts do the work. After a change onChange is told, which
 * doesn't happen if something before it throws.
 */
import { z } from "zod";
import type { Account } from "../accounts/accounts.ts";
import type { App, Services } from "../group.ts";
import { type Level, levelOf, reaches } from "../rights/items.ts";
import { valid } from "../shared/validation.ts";
import { addComment, deleteComment, listComments, resolveComment } from "./comments.ts";

/**
 * The body is trimmed before its length is checked, so blanks alone are refused.
 */
const newComment = z
  .object({
    body: z.string().trim().min(1, "Write something first.").max(4000, "The comment is too long."),
    parent_id: z.string().nullable().default(null),
    quote: z.string().max(500).default(""),
    anchor: z.string().max(40).nullable().default(null),
    x: z.number().nullable().default(null),
    y: z.number().nullable().default(null),
  })
  .refine(({ x, y }) => (x === null) === (y === null), "A spot needs both x and y.");
/**
 * A query carries text, and stringbool reads “false” as false, where a plain conversion would make
 * it true.
 */
const removal = z.object({ answers: z.stringbool().default(false) });

/** A kind of thing that can be commented on. */
export interface Commented {
  path: "/v1/docs" | "/v1/design/boards" | "/v1/design/flows";
  /** Fails when the account has less access to the item. */
  requireItem(account: Account, id: string, needed: Level): void;
  /** Who may take part. */
  writers: Level;
  /** Told after each change. */
  onChange?(id: string): void;
}

export function mountComments(app: App, { db }: Pick<Services, "db">, commented: Commented): void {
  const { requireItem, writers, onChange } = commented;
  const path = `${commented.path}/:id/comments` as const;

  app.get(path, (c) => {
    const id = c.req.param("id");
    requireItem(c.var.account, id, "viewer");
    // Merely tells the client whether to offer writing; the other routes check for themselves.
    const can_comment = reaches(levelOf(db, c.var.account, id), writers);
    return c.json({ comments: listComments(db, id), can_comment });
  });
  app.post(path, valid("json", newComment), (c) => {
    const id = c.req.param("id");
    requireItem(c.var.account, id, writers);
    const comment = addComment(db, c.var.account, id, c.req.valid("json"));
    onChange?.(id);
    return c.json({ id: comment }, 201);
  });
  app.post(`${path}/:comment/resolve`, valid("json", z.object({ resolved: z.boolean() })), (c) => {
    const { id, comment } = c.req.param();
    requireItem(c.var.account, id, writers);
    resolveComment(db, id, comment, c.req.valid("json").resolved);
    onChange?.(id);
    return c.json({});
  });
  app.delete(`${path}/:comment`, valid("query", removal), (c) => {
    const { id, comment } = c.req.param();
    requireItem(c.var.account, id, writers);
    // Being a writer is enough to get this far. Whether this comment may go is decided in
    // deleteComment.
    deleteComment(db, c.var.account, id, comment, c.req.valid("query").answers);
    onChange?.(id);
    return c.body(null, 204);
  });
}
