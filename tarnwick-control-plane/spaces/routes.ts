/*
 * Answers the HTTP requests about conversations, their messages and files, and sets up the live
 * channel and the clock's jobs behind them. A request's values pass a schema where it has one,
 * then the account's access is checked, then the database changes. Open windows are told only
 * after that, because they fetch the new state as soon as they hear of it. Routes that change a
 * message read it again for their answer, so that its counts and marks are those this account
 * sees.
 */
import { z } from "zod";
import type { SpacesChannelList } from "../../src/lib/spaces/records.ts";
import { listFormerMembers, listMembers } from "../accounts/accounts.ts";
import type { Group } from "../group.ts";
import { failure } from "../shared/errors.ts";
import { valid } from "../shared/validation.ts";
import { defineAgentAnswers, handOffMentions } from "./agents.ts";
import { askVaro } from "./assistant.ts";
import { defineAttachments, requireAttachable, SPACES_FILES } from "./attachments.ts";
import {
  channelMigrations,
  createChannel,
  join,
  listChannels,
  markRead,
  openDirectMessage,
  requireChannel,
  requireReader,
} from "./channels.ts";
import { defineDeleting, deletedMigrations, deleteMessage, restoreMessage } from "./deleting.ts";
import { defineLiveSpaces, SPACES, tellChange, tellMessage, tellReaders } from "./liveSpaces.ts";
import {
  listMessages,
  listPins,
  listThread,
  messageMigrations,
  requireMessage,
  requirePresent,
} from "./messages.ts";
import { defineNotices, tellOfRest } from "./notices.ts";
import { searchMessages } from "./search.ts";
import { mountSlackImport } from "./slack/routes.ts";
import { readCursor, readUpdates } from "./updates.ts";
import { findSent, pinMessage, postMessage, toggleReaction } from "./writing.ts";

/**
 * Trimming comes before the length checks, so a name of three spaces becomes empty and is refused.
 */
const newChannel = z.object({
  name: z.string().trim().min(1, "Give the channel a name.").max(80, "The name is too long."),
  private: z.boolean().default(false),
  topic: z.string().trim().max(1000).default(""),
  member_ids: z.array(z.string()).max(1000).default([]),
});
const newDm = z.object({ user_ids: z.array(z.string()).max(50) });
/**
 * Paths and queries carry text: "42" becomes 42, while "4.5" and "-1" are refused.
 */
const messageId = z.coerce.number().int().min(0);
/**
 * before_id has no default here: left out, it stays undefined, and the lists start from the newest
 * message. Only then does listThread put the root in front of the replies.
 */
const page = z.object({ thread_id: messageId.optional(), before_id: messageId.optional() });
/**
 * A body of nothing but spaces passes if a file comes with it; without files it is refused.
 */
const newMessage = z
  .object({
    body: z.string().max(8000, "The message is too long."),
    thread_root_id: z.int().nullable().default(null),
    file_ids: z.array(z.string()).max(10, "A message takes 10 files at most.").default([]),
    draft_id: z.string().max(100).optional(),
  })
  .refine(({ body, file_ids }) => body.trim() || file_ids.length > 0, "Write something first.");
const newFile = z.object({
  name: z.string().default(""),
  size_bytes: z.int().min(0),
  content_type: z.string().default(""),
});
/**
 * Exactly one emoji, which may consist of several code points, such as a thumb with a skin tone;
 * two thumbs in a row fail. The pattern needs the v flag, since RGI_Emoji matches whole sequences.
 */
const reaction = z.object({ emoji: z.string().regex(/^\p{RGI_Emoji}$/v, "This isn't an emoji.") });
/**
 * Reads the word itself, so "false" turns into false, where a plain conversion to boolean would
 * make it true. Left out, it reaches toggleReaction as undefined.
 */
const reacted = z.object({ on: z.stringbool().optional() });
const updatesQuery = z.object({
  poll: z.string().optional(),
  after_id: messageId.default(0),
  changes_after: messageId.default(0),
});

/**
 * The channels' tables stand first: a step of the message migrations counts messages by joining
 * them with spaces_channels.
 */
export const spacesGroup: Group = {
  migrations: [channelMigrations, messageMigrations, deletedMigrations],
  mount(app, services) {
    const { db, live, files } = services;
    defineLiveSpaces(services);
    defineAttachments(services);
    defineAgentAnswers(services);
    defineNotices(services);
    defineDeleting(services);
    // Text that isn't a number becomes NaN, which SQLite takes for NULL. That equals no id, so
    // requireMessage answers with 404.
    const messageOf = (c: { req: { param(name: "id"): string } }) => Number(c.req.param("id"));

    app.get("/v1/spaces/people", (c) => {
      const { id: me, tenantId } = c.var.account;
      const online = new Set(live.online(SPACES, tenantId));
      const people = listMembers(db, tenantId).map(({ id, name }) => ({
        id,
        name,
        online: online.has(id),
        you: id === me,
      }));
      const former = listFormerMembers(db, tenantId).map(({ id, name }) => ({ id, name }));
      return c.json({ people, former });
    });
    // The ticket is for the channel under the workspace's id, the same pair that live.send uses
    // for every message here.
    app.post("/v1/spaces/live/ticket", (c) => c.json(live.ticket(c, SPACES, c.var.account.tenantId)));

    app.get("/v1/spaces/channels", (c) => {
      // The cursor is read before the list, so it can't be ahead of what the list shows.
      const { latest_id } = readCursor(db, c.var.account);
      return c.json({ channels: listChannels(db, c.var.account), latest_id } satisfies SpacesChannelList);
    });
    app.post("/v1/spaces/channels", valid("json", newChannel), (c) => {
      const { account } = c.var;
      const channel = db.transaction(() => createChannel(db, account, c.req.valid("json")));
      // After the transaction, as the readers to tell are looked up in the database and must
      // include those of the new channel.
      tellReaders(services, account.tenantId, channel.id, "member");
      return c.json(channel, 201);
    });
    app.post("/v1/spaces/dms", valid("json", newDm), (c) => {
      const { account } = c.var;
      const id = db.transaction(() => openDirectMessage(db, account, c.req.valid("json").user_ids));
      tellReaders(services, account.tenantId, id, "member");
      return c.json({ id });
    });
    app.post("/v1/spaces/channels/:id/join", (c) => {
      join(db, c.var.account.id, requireChannel(db, c.var.account, c.req.param("id")).id);
      return c.body(null, 204);
    });
    app.post("/v1/spaces/channels/:id/read", valid("json", z.object({ last_id: z.int().min(0) })), (c) => {
      const { account } = c.var;
      const { id: channel_id } = requireChannel(db, account, c.req.param("id"));
      const { last_id } = c.req.valid("json");
      markRead(db, account, channel_id, last_id);
      // Goes only to the account's own windows, so that the others of them can follow; nobody else
      // learns what was read.
      live.send(SPACES, account.tenantId, { type: "read", channel_id, last_id }, { accounts: [account.id] });
      return c.body(null, 204);
    });

    app.get("/v1/spaces/channels/:id/messages", valid("query", page), (c) => {
      const { account } = c.var;
      const { id } = requireChannel(db, account, c.req.param("id"));
      const { thread_id, before_id } = c.req.valid("query");
      // Compared with undefined because 0 passes the schema as an id. A channel with 250 top-level
      // messages comes in pages of 100, 100 and 50 when before_id is each time the id of the first
      // message received.
      const messages =
        thread_id === undefined
          ? listMessages(db, account, id, before_id)
          : listThread(db, account, thread_id, before_id);
      return c.json({ messages });
    });
    app.post("/v1/spaces/channels/:id/messages", valid("json", newMessage), (c) => {
      const { account } = c.var;
      const channel = requireChannel(db, account, c.req.param("id"));
      const draft = c.req.valid("json");
      // The same draft_id sent twice gets the stored message and the same 201. This stands before
      // the further checks and the transaction, so a repeat posts nothing, asks no agent and tells
      // no window again.
      const sent = findSent(db, account, draft.draft_id);
      if (sent) return c.json(sent, 201);
      requireReader(db, account, channel);
      requireAttachable(services, account, draft.file_ids);
      // Sent again after a crash, it is known: all that follows from it must be there as well.
      const message = db.transaction(() => {
        const posted = postMessage(services, account, channel, draft);
        handOffMentions(services, account, channel, posted);
        askVaro(services, account, channel, posted);
        return posted;
      });
      // Outside the transaction: if posting or one of the two steps after it throws, no window
      // hears of the message.
      tellMessage(services, account.tenantId, message);
      return c.json(message, 201);
    });
    app.get("/v1/spaces/channels/:id/pins", (c) => {
      const { id } = requireChannel(db, c.var.account, c.req.param("id"));
      return c.json({ messages: listPins(db, c.var.account, id) });
    });
    app.get("/v1/spaces/search", valid("query", z.object({ q: z.string().max(200) })), async (c) =>
      c.json(await searchMessages(services, c.var.account, c.req.valid("query").q)),
    );
    app.get("/v1/spaces/updates", valid("query", updatesQuery), (c) => {
      const { poll, after_id: latest_id, changes_after: changes_latest } = c.req.valid("query");
      const { account } = c.var;
      // Any text in poll asks for updates, even "0" or "false"; without it the answer is just the
      // cursor from which a window can start asking.
      return c.json(poll ? readUpdates(db, account, { latest_id, changes_latest }) : readCursor(db, account));
    });

    app.delete("/v1/spaces/messages/:id", (c) => {
      const { account } = c.var;
      const id = messageOf(c);
      const { channel_id } = requireMessage(db, account, id);
      deleteMessage(services, account, id);
      // Follows the deletion, because it looks for the newest message that is still unread and
      // lets that one ring instead.
      tellOfRest(services, account, requireChannel(db, account, channel_id), id);
      tellChange(services, account.tenantId, channel_id);
      return c.body(null, 204);
    });
    app.post("/v1/spaces/messages/:id/restore", (c) => {
      const { account } = c.var;
      const id = messageOf(c);
      restoreMessage(services, account, id);
      // Read only now, so that the answer holds the body, files and reactions that were just put
      // back.
      const message = requireMessage(db, account, id);
      tellChange(services, account.tenantId, message.channel_id);
      return c.json(message);
    });
    app.post("/v1/spaces/messages/:id/reactions", valid("json", reaction), valid("query", reacted), (c) => {
      const { account } = c.var;
      // Reading is enough to react, but a deleted message is refused with 410.
      const { id, channel_id } = requirePresent(db, account, messageOf(c));
      toggleReaction(db, account, id, c.req.valid("json").emoji, c.req.valid("query").on);
      tellChange(services, account.tenantId, channel_id);
      return c.json(requireMessage(db, account, id));
    });
    app.post("/v1/spaces/messages/:id/pin", valid("json", z.object({ pinned: z.boolean() })), (c) => {
      const { account } = c.var;
      const { id, channel_id } = requirePresent(db, account, messageOf(c));
      // A channel can be readable without membership, and pinning asks for more than reading.
      if (!requireChannel(db, account, channel_id).member) {
        throw failure(403, "Join the channel to pin its messages.");
      }
      pinMessage(db, id, c.req.valid("json").pinned);
      tellChange(services, account.tenantId, channel_id);
      return c.json(requireMessage(db, account, id));
    });

    mountSlackImport(app, services);

    // A file takes three requests: registered here, completed by the next route, then named in the
    // file_ids of a message. The channel is only checked, not noted with the file, which starts
    // out private.
    app.post("/v1/spaces/channels/:id/files", valid("json", newFile), (c) => {
      requireChannel(db, c.var.account, c.req.param("id"));
      const { name, size_bytes: sizeBytes, content_type: contentType } = c.req.valid("json");
      const file = { name, sizeBytes, contentType, module: SPACES_FILES, visibility: "private" as const };
      return c.json(files.register(c.var.account, file), 201);
    });
    app.post("/v1/spaces/files/:id/complete", (c) =>
      c.json(files.complete(c.var.account, c.req.param("id"))),
    );
    // Answers with the address as JSON instead of redirecting, so the window starts the download
    // itself.
    app.get("/v1/spaces/files/:id/download", (c) =>
      c.json({ url: files.requireDownloadUrl(c.var.account, c.req.param("id")) }),
    );
  },
};
