/*
 * These routes create, read, change, move and comment on issues, hand them to an agent and give
 * out links to their files. Input is checked by a schema before a handler runs. Handlers that load
 * the issue with `requireIssue` answer 404 for an id of another tenant, just as for one that
 * doesn't exist. The stored changes themselves are made by the modules called from here.
 */
import { z } from "zod";
import { type IssueStatus, type ItIssueDetails, PRIORITIES } from "../../../src/lib/manage/it.ts";
import type { App, Services } from "../../group.ts";
import { changeWhole } from "../../shared/answerOnce.ts";
import { applyChange } from "../../shared/joinChanges.ts";
import { valid } from "../../shared/validation.ts";
import { requirePresent } from "../../spaces/messages.ts";
import { ownWordsOf } from "../../spaces/ownWords.ts";
import { spot } from "../ranks.ts";
import { handToAgent, readAgentWork } from "./agentHelp.ts";
import { changeIssue, type IssueChanges, listChanges, moveIssue } from "./changes.ts";
import { addComment, listComments } from "./comments.ts";
import { answerRequester } from "./desk/answers.ts";
import { requireMailbox } from "./desk/settings.ts";
import { slaOfProject } from "./desk/targets.ts";
import { issueFileUrl, listIssueFiles } from "./issueFiles.ts";
import { createIssue, requireIssue, STATUSES } from "./issues.ts";
import { requireProject } from "./projects.ts";

const newIssue = z.object({
  project_id: z.string(),
  title: z.string().trim().min(1, "Give the issue a title.").max(200, "The title is too long."),
  description: z.string().max(21_000, "The description is too long.").default(""),
  /** The message in Spaces that it is made of. */
  from_message_id: z.int().optional(),
  own_words: z.string().max(21_000).optional(),
});
const status = z.enum(Object.keys(STATUSES) as IssueStatus[]);
/**
 * `assignee_user_id` and `sprint_id` take no null here; `unassign` and `to_backlog` stand for
 * clearing them. `read` may carry the values that the sender had before the change, or some of
 * them.
 */
const changes = z.object({
  status: status.optional(),
  priority: z.enum(PRIORITIES).optional(),
  assignee_user_id: z.string().optional(),
  unassign: z.literal(true).optional(),
  sprint_id: z.string().optional(),
  to_backlog: z.literal(true).optional(),
  read: z
    .object({
      status,
      priority: z.enum(PRIORITIES),
      assignee_user_id: z.string().nullable(),
      sprint_id: z.string().nullable(),
    })
    .partial()
    .optional(),
});
const move = z.object({ status, ...spot });
const newComment = z.object({
  body: z.string().trim().min(1, "Write a comment first.").max(20_000, "The comment is too long."),
  public: z.boolean().default(false),
});

export function mountIssues(app: App, services: Services): void {
  const { db } = services;
  app.post("/v1/manage/it/issues", valid("json", newIssue), (c) => {
    const { account } = c.var;
    // `from_message_id` is taken out because it is no field of the issue; it only serves to build
    // the description and the own words.
    const { from_message_id, ...issue } = c.req.valid("json");
    if (from_message_id !== undefined) {
      const message = requirePresent(db, account, from_message_id);
      const place = message.channel_name ? `#${message.channel_name}` : "a direct message";
      // A message without an author's user id adds nothing to the own words, though its text is
      // still quoted in the description.
      const said = message.author_user_id ? ownWordsOf(message.body) : "";
      // A title that occurs word for word in the message is taken as part of the quotation. For
      // the message "Printer is down again", the title "Printer is down" is left out, while
      // "Replace printer" is kept.
      const named = message.body.includes(issue.title) ? "" : issue.title;
      // Has to come before the description is extended below, or the whole quoted message would
      // count as own words.
      issue.own_words = [named, issue.description, said].filter(Boolean).join("\n\n");
      const source = `From ${message.author} in ${place}, ${message.created_at.slice(0, 10)}:\n\n${message.body}`;
      // What was typed in stands first and the quoted message after it, parted by an empty line.
      // An empty description leaves just the quotation.
      issue.description = [issue.description, source].filter(Boolean).join("\n\n");
    }
    const { project_id, ...fields } = issue;
    // `createIssue` answers only the id, so the issue is read back to return its key and rank as
    // stored.
    const id = createIssue(db, requireProject(db, account, project_id), { ...fields, creator: account });
    return c.json(requireIssue(db, account, id), 201);
  });

  app.get("/v1/manage/it/issues/:id", (c) => {
    const issue = requireIssue(db, c.var.account, c.req.param("id"));
    // `sla` is null for a plain task, as targets apply to requests and incidents alone.
    return c.json({
      ...issue,
      sla: slaOfProject(db, issue.project_id)(issue),
      files: listIssueFiles(db, issue.id),
      comments: listComments(db, c.var.account, issue.id),
      activity: listChanges(db, issue.id),
      agent_work: readAgentWork(db, c.var.account, issue),
    } satisfies ItIssueDetails);
  });

  app.patch("/v1/manage/it/issues/:id", valid("json", changes), (c) => {
    const { unassign, to_backlog, ...given } = c.req.valid("json");
    const { account } = c.var;
    const { id, status, priority, assignee_user_id, sprint_id } = requireIssue(
      db,
      account,
      c.req.param("id"),
    );
    // The two flags become null in the fields they clear. They are spread last, so `unassign` wins
    // over an `assignee_user_id` sent along with it. `read` stays in `given` and goes on to
    // `applyChange`.
    const change = {
      ...given,
      ...(unassign && { assignee_user_id: null }),
      ...(to_backlog && { sprint_id: null }),
    };
    // The current values are handed over next to the change, so that `applyChange` can work out
    // the new ones from both.
    changeIssue(
      db,
      account,
      id,
      applyChange<IssueChanges>({ status, priority, assignee_user_id, sprint_id }, change),
    );
    return c.json({});
  });

  app.post("/v1/manage/it/issues/:id/move", valid("json", move), (c) => {
    const { status, ...spot } = c.req.valid("json");
    moveIssue(db, c.var.account, c.req.param("id"), status, spot);
    return c.json({});
  });

  app.post("/v1/manage/it/issues/:id/comments", valid("json", newComment), async (c) => {
    const { account } = c.var;
    const { body, public: isPublic } = c.req.valid("json");
    const issue = requireIssue(db, account, c.req.param("id"));
    // Stops with 409 before anything is sent or stored when there is no mailbox to answer from.
    if (isPublic) requireMailbox(services);
    const comment = { body, public: isPublic, author_user_id: account.id };
    // Awaited before `changeWhole`, whose callback is synchronous and couldn't wait for it. If
    // answering throws, the request ends here.
    if (isPublic) await answerRequester(services, issue, comment);
    return changeWhole(db, () => {
      // Only internal comments are added here; a public one was already handed to
      // `answerRequester` above.
      if (!isPublic) addComment(db, issue.id, comment);
      return c.json({}, 201);
    });
  });

  app.post("/v1/manage/it/issues/:id/agent", valid("json", z.object({ agent_id: z.string() })), (c) => {
    const issue = requireIssue(db, c.var.account, c.req.param("id"));
    handToAgent(services, c.var.account, issue, c.req.valid("json").agent_id);
    return c.json({});
  });

  app.get("/v1/manage/it/issues/:id/files/:file/download", (c) => {
    // Loading the issue first ties it to the account's tenant, which `issueFileUrl` relies on and
    // doesn't check itself.
    const { id } = requireIssue(db, c.var.account, c.req.param("id"));
    return c.json({ url: issueFileUrl(services, c.var.account, id, c.req.param("file")) });
  });
}
