/*
 * Adds routes to list, write, resolve and delete comments, the same for boards and flows. Handlers
 * call `requireItem` before they touch a comment, and since it throws, nothing after it runs for
 * an account without access. Changes are announced on the live channel once they are stored.
 */
import { z } from "zod";
import type { Account } from "../../accounts/accounts.ts";
import type { App, Services } from "../../shared/group.ts";
import { valid } from "../../shared/validation.ts";
import { addComment, deleteComment, listComments, resolveComment } from "./comments.ts";

/**
 * Blank text fails because it is trimmed before its length is checked. A missing coordinate
 * becomes null first, so `{x: 3}` alone is refused, while leaving out both is fine.
 */
const newComment = z
  .object({
    body: z.string().trim().min(1, "Write something first.").max(4000, "The comment is too long."),
    parent_id: z.string().nullable().default(null),
    anchor: z.string().max(40).nullable().default(null),
    x: z.number().nullable().default(null),
    y: z.number().nullable().default(null),
  })
  .refine(({ x, y }) => (x === null) === (y === null), "A spot needs both x and y.");

/** What can be commented on: boards or flows. */
export interface Commented {
  kind: "boards" | "flows";
  /** Fails when the account may not open the item. */
  requireItem(account: Account, id: string): void;
}

export function mountComments(app: App, { db, live }: Services, { kind, requireItem }: Commented): void {
  const path = `/v1/design/${kind}/:id/comments` as const;
  // Says that the comments of an item changed, not what changed, so listeners have to load the
  // list again.
  const tell = (id: string) => live.send(kind, id, { type: "comments" });

  app.get(path, (c) => {
    const id = c.req.param("id");
    requireItem(c.var.account, id);
    return c.json({ comments: listComments(db, id) });
  });
  app.post(path, valid("json", newComment), (c) => {
    const id = c.req.param("id");
    requireItem(c.var.account, id);
    const comment = addComment(db, c.var.account, id, c.req.valid("json"));
    tell(id);
    return c.json({ id: comment }, 201);
  });
  app.post(`${path}/:comment/resolve`, valid("json", z.object({ resolved: z.boolean() })), (c) => {
    const { id, comment } = c.req.param();
    requireItem(c.var.account, id);
    resolveComment(db, id, comment, c.req.valid("json").resolved);
    tell(id);
    return c.json({});
  });
  app.delete(`${path}/:comment`, (c) => {
    const { id, comment } = c.req.param();
    requireItem(c.var.account, id);
    deleteComment(db, c.var.account, id, comment);
    tell(id);
    return c.body(null, 204);
  });
}
