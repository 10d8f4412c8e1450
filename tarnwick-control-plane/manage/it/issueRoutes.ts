import { z } from "zod";
import type { App, Services } from "../../shared/group.ts";
import { valid } from "../../shared/validation.ts";
import { requirePresent } from "../../spaces/messages.ts";
import { changeIssue, listChanges, moveIssue } from "./changes.ts";
import { addComment, listComments } from "./comments.ts";
import { createIssue, type IssueStatus, PRIORITIES, requireIssue, STATUSES } from "./issues.ts";

const newIssue = z.object({
  project_id: z.string(),
  title: z.string().trim().min(1, "Give the issue a title.").max(200, "The title is too long."),
  description: z.string().max(21_000, "The description is too long.").default(""),
  /** The message in Spaces that it is made of. */
  from_message_id: z.int().optional(),
});
const status = z.enum(Object.keys(STATUSES) as IssueStatus[]);
const changes = z.object({
  status: status.optional(),
  priority: z.enum(PRIORITIES).optional(),
  assignee_user_id: z.string().optional(),
  unassign: z.literal(true).optional(),
  sprint_id: z.string().optional(),
  to_backlog: z.literal(true).optional(),
});
const move = z.object({ status, rank: z.number() });
const newComment = z.object({
  body: z.string().trim().min(1, "Write a comment first.").max(20_000, "The comment is too long."),
  public: z.boolean().default(false),
});

export function mountIssues(app: App, { db }: Services): void {
  app.post("/v1/manage/it/issues", valid("json", newIssue), (c) => {
    const { account } = c.var;
    const { from_message_id, ...issue } = c.req.valid("json");
    if (from_message_id !== undefined) {
      const message = requirePresent(db, account, from_message_id);
      const place = message.channel_name ? `#${message.channel_name}` : "a direct message";
      const source = `From ${message.author} in ${place}, ${message.created_at.slice(0, 10)}:\n\n${message.body}`;
      issue.description = [issue.description, source].filter(Boolean).join("\n\n");
    }
    return c.json(createIssue(db, account, issue), 201);
  });

  app.get("/v1/manage/it/issues/:id", (c) => {
    const issue = requireIssue(db, c.var.account, c.req.param("id"));
    return c.json({
      ...issue,
      comments: listComments(db, issue.id),
      activity: listChanges(db, issue.id),
    });
  });

  app.patch("/v1/manage/it/issues/:id", valid("json", changes), (c) => {
    const { unassign, to_backlog, ...given } = c.req.valid("json");
    changeIssue(db, c.var.account, c.req.param("id"), {
      ...given,
      ...(unassign && { assignee_user_id: null }),
      ...(to_backlog && { sprint_id: null }),
    });
    return c.json({});
  });

  app.post("/v1/manage/it/issues/:id/move", valid("json", move), (c) => {
    const { status, rank } = c.req.valid("json");
    moveIssue(db, c.var.account, c.req.param("id"), status, rank);
    return c.json({});
  });

  app.post("/v1/manage/it/issues/:id/comments", valid("json", newComment), (c) => {
    const { account } = c.var;
    const issue = requireIssue(db, account, c.req.param("id"));
    addComment(db, issue.id, { ...c.req.valid("json"), author_user_id: account.id });
    return c.json({}, 201);
  });
}
