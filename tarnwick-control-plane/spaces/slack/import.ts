/*
 * Copies a Slack export into Spaces as a job that can stop and go on. The work runs through
 * channels, their day lists and batches of messages in a fixed order, and the place reached is
 * saved inside the transactions that write the rows. Slack users are linked to accounts by mail
 * address. Channel keys and time stamps from the export let a later run recognise what is here
 * already.
 */
import { setImmediate as breathe } from "node:timers/promises";
import type { SlackImportJob } from "../../../src/lib/spaces/records.ts";
import { type Account, listConfirmed, listFormerConfirmed, listMembers } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import type { Job } from "../../jobs/jobs.ts";
import type { Database } from "../../shared/database.ts";
import { addChannel, directMessageOf, join, leave } from "../channels.ts";
import { tellReaders } from "../liveSpaces.ts";
import { addMessage } from "../writing.ts";
import { openSlackArchive, type SlackArchive } from "./archive.ts";
import {
  nameOfUser,
  type SlackMessage,
  type SlackUser,
  slackChannel,
  slackMessage,
  slackUser,
} from "./records.ts";
import { plainText, plainWords } from "./text.ts";

export type ImportStats = SlackImportJob["stats"];

/** Up to where everything is in the database. */
export interface ImportState {
  /**
   * Index in the list from listSourceChannels, so that list has to keep its order between two runs
   * of a job.
   */
  channel: number;
  /**
   * Index among the channel's day lists, not a date: 2 means that the first two are done.
   */
  day: number;
  /**
   * Offset in the day's list after it was sorted by time; it moves in steps of AT_ONCE.
   */
  message: number;
  stats: ImportStats;
}

export type SlackJob = Job<{ fileId: string }, ImportState>;

/** Chats go on between two pieces. */
const AT_ONCE = 200;

interface SourceChannel {
  kind: "public" | "private" | "dm";
  /**
   * Made from the Slack id, which a later run looks up even if the channel got another name here.
   */
  key: string;
  name: string;
  topic: string;
  folder: string;
  /**
   * Ids of accounts here, each once; people without an account are left out.
   */
  members: string[];
}

/**
 * Takes over the channels of an export, each shown once it is complete. Run again, also with a later export, it adds
 * what is missing, and links people who have got an account since.
 */
export async function importSlack(services: Services, job: SlackJob): Promise<ImportStats> {
  const archive = await openSlackArchive(services.files, job.input.fileId);
  try {
    return await takeOverChannels(services, job, archive);
  } finally {
    archive.close();
  }
}

async function takeOverChannels(
  services: Services,
  job: SlackJob,
  archive: SlackArchive,
): Promise<ImportStats> {
  const { db } = services;
  const { tenantId, accountId } = job;
  const users = await archive.readList("users.json", slackUser);
  const former = listFormerConfirmed(db, tenantId);
  // Accounts of people who left still count as authors, but the import doesn't put them back into
  // channels.
  const hasLeft = new Set(former.map(({ id }) => id));
  // Former people go first because a later entry with the same address wins in the map, so a
  // present account is preferred.
  const people = new People(users, [...former, ...listConfirmed(db, tenantId)]);
  const channels = await listSourceChannels(archive, people);
  const noStats = { messages: 0, channels: 0, matched_people: people.matched };
  // The same matching with listMembers in place of listConfirmed; when it matches 2 people and the
  // confirmed list 1, there is 1 unconfirmed.
  const unconfirmed = new People(users, [...former, ...listMembers(db, tenantId)]).matched - people.matched;
  let state = job.state ?? { channel: 0, day: 0, message: 0, stats: noStats };
  const save = (next: Partial<ImportState>) => {
    state = { ...state, ...next };
    job.save(state);
  };

  // Sliced once from the saved place; the saves within the loop don't shift what is still to come.
  for (const channel of channels.slice(state.channel)) {
    const channelId = db.transaction(() => {
      const known = findChannel(db, tenantId, channel.key);
      if (channel.kind === "dm") return takeOverTalk(db, tenantId, channel.members, known);
      if (known) return known;
      // Only a channel that is made now is counted. A resumed job finds it by its key above and
      // doesn't count it twice.
      save({ stats: { ...state.stats, channels: state.stats.channels + 1 } });
      const { topic, key } = channel;
      return addChannel(db, tenantId, {
        kind: "importing",
        name: freeName(db, tenantId, channel.name),
        topic,
        key,
      });
    });
    for (const [day, name] of archive.daysOf(channel.folder).entries()) {
      if (day < state.day) continue;
      const messages = await archive.readList(name, slackMessage);
      // Answers look up the message that they belong to, so the older one must be written first.
      // The saved offset also relies on this order.
      messages.sort((a, b) => Number(a.ts) - Number(b.ts));
      const begin = day === state.day ? state.message : 0;
      for (let place = begin; place < messages.length; place += AT_ONCE) {
        // Checked between transactions, so stopping leaves whole batches behind and the saved
        // place fits them.
        job.signal.throwIfAborted();
        const next = place + AT_ONCE;
        db.transaction(() => {
          const added = messages
            .slice(place, next)
            .filter((message) => takeOver(db, tenantId, channelId, message, people));
          const stats = { ...state.stats, messages: state.stats.messages + added.length };
          // With 450 messages the saved offsets are 200 and 400, and the third batch moves on to
          // the next day at 0.
          save(next < messages.length ? { day, message: next, stats } : { day: day + 1, message: 0, stats });
        });
        // Gives the event loop a turn, so that waiting requests are served before the next batch.
        await breathe();
      }
    }
    db.transaction(() => {
      // Makes a finished channel visible under its real kind. One that was known before isn't
      // 'importing' any more and keeps the kind it has.
      db.run(
        "UPDATE spaces_channels SET kind = ? WHERE id = ? AND kind = 'importing'",
        channel.kind,
        channelId,
      );
      // Nobody but its people gets into a private channel, also when none of them has an account yet.
      if (channel.kind === "private" && !channel.members.includes(accountId)) leave(db, accountId, channelId);
      for (const member of channel.members) if (!hasLeft.has(member)) join(db, member, channelId);
      save({ channel: state.channel + 1, day: 0, message: 0 });
    });
    // Told after the transaction, when the channel has its final kind and its members.
    tellReaders(services, tenantId, channelId, "member");
    // A channel without messages doesn't reach the pause in the inner loop, so there is one for
    // each channel too.
    await breathe();
  }
  return { ...state.stats, unconfirmed_people: unconfirmed };
}

async function listSourceChannels(archive: SlackArchive, people: People): Promise<SourceChannel[]> {
  const read = async (name: string, kind: "public" | "private", hasName: boolean) =>
    (await archive.readList(name, slackChannel)).map((channel): SourceChannel => {
      // Two Slack users with the same address lead to one account, which the set keeps once.
      const members = [...new Set(channel.members.flatMap((member) => people.accountOf(member) ?? []))];
      // A nameless conversation becomes a direct message only if each of its people has an account
      // of their own. With accounts for 2 of 3 people it stays a private channel.
      const isTalk = !hasName && members.length > 1 && members.length === new Set(channel.members).size;
      return {
        kind: isTalk ? "dm" : kind,
        key: `slack ${channel.id}`,
        name: hasName ? channel.name : channel.members.map(people.nameOf).join(", "),
        topic: plainWords(channel.topic.value, people.nameOf),
        folder: channel.name || channel.id,
        members,
      };
    });
  // The saved channel index counts through these four lists in this order.
  return [
    ...(await read("channels.json", "public", true)),
    ...(await read("groups.json", "private", true)),
    ...(await read("mpims.json", "private", false)),
    ...(await read("dms.json", "private", false)),
  ];
}

/** The people of the export, and their accounts here by mail address. */
class People {
  readonly #users = new Map<string, { name: string; accountId: string | null }>();
  constructor(users: readonly SlackUser[], members: readonly Account[]) {
    const accounts = new Map(members.map(({ email, id }) => [email.toLowerCase(), id]));
    for (const user of users) {
      const accountId = accounts.get(user.profile.email?.toLowerCase() ?? "") ?? null;
      this.#users.set(user.id, { name: nameOfUser(user), accountId });
    }
  }
  /**
   * Counts users of the export rather than accounts: two with the same address count as two.
   */
  get matched(): number {
    return [...this.#users.values()].filter(({ accountId }) => accountId).length;
  }
  /**
   * An arrow function keeps its `this` when it is handed on bare, as to plainText and map. An
   * unknown id stands for itself.
   */
  nameOf = (userId: string): string => this.#users.get(userId)?.name ?? userId;
  accountOf = (userId: string): string | null => this.#users.get(userId)?.accountId ?? null;
}

/** Of people who all have accounts: their talk here, in which the old one goes on. */
function takeOverTalk(
  db: Database,
  tenantId: string,
  people: string[],
  imported: string | undefined,
): string {
  const talk = directMessageOf(db, tenantId, people);
  // There is such a channel when an earlier import ran before all of these people had accounts.
  if (imported) {
    // What the talk has already, from an earlier import, comes no second time; answers to it are answers there.
    const twin = `SELECT there.id FROM spaces_messages here JOIN spaces_messages there
      ON there.channel_id = ?1 AND there.source_id = here.source_id WHERE here.channel_id = ?2`;
    // Must run before the delete below, which removes the very rows that pair an old root with its
    // twin. A root without a twin keeps its id, as it moves along with its answers.
    db.run(
      `UPDATE spaces_messages SET thread_root_id = coalesce((${twin} AND here.id = spaces_messages.thread_root_id),
         thread_root_id) WHERE channel_id = ?2 AND thread_root_id IS NOT NULL`,
      talk,
      imported,
    );
    db.run(
      `DELETE FROM spaces_messages WHERE channel_id = ?2
       AND source_id IN (SELECT source_id FROM spaces_messages WHERE channel_id = ?1)`,
      talk,
      imported,
    );
    // What is left has no twin in the talk and moves over; after that the emptied channel can go.
    db.run("UPDATE spaces_messages SET channel_id = ? WHERE channel_id = ?", talk, imported);
    db.run("DELETE FROM spaces_channels WHERE id = ?", imported);
  }
  return talk;
}

const findChannel = (db: Database, tenantId: string, key: string) =>
  db.get<{ id: string }>("SELECT id FROM spaces_channels WHERE tenant_id = ? AND key = ?", tenantId, key)?.id;

/** Beside a channel that has the name already, the imported one tells where it comes from. */
function freeName(db: Database, tenantId: string, name: string): string {
  // Case doesn't matter here, so an existing "General" turns an imported "general" into
  // "general-slack". Direct messages don't take up names.
  const isTaken = db.get(
    "SELECT 1 FROM spaces_channels WHERE tenant_id = ? AND name = ? COLLATE NOCASE AND kind <> 'dm'",
    tenantId,
    name,
  );
  return isTaken ? `${name}-slack` : name;
}

/** Answers whether the message is new here. */
function takeOver(
  db: Database,
  tenantId: string,
  channelId: string,
  message: SlackMessage,
  people: People,
): boolean {
  const { ts, thread_ts, user, subtype } = message;
  const find = (source: string) =>
    db.get<{ id: number; author_id: string | null; thread_root_id: number | null }>(
      "SELECT id, author_id, thread_root_id FROM spaces_messages WHERE channel_id = ? AND source_id = ?",
      channelId,
      source,
    );
  const accountId = people.accountOf(user);
  const known = find(ts);
  if (known) {
    // The author had no account at the earlier import and has one now. The message is linked but
    // isn't counted as new.
    if (accountId && !known.author_id) {
      db.run("UPDATE spaces_messages SET author_id = ? WHERE id = ?", accountId, known.id);
    }
    return false;
  }
  // A thread's first message carries its own time as thread_ts and is no answer. When the message
  // found is an answer itself, its root is used below, which keeps threads one level deep.
  const root = thread_ts && thread_ts !== ts ? find(thread_ts) : undefined;
  // The empty subtype is an ordinary message. Notices such as channel_join, and messages without a
  // user, are shown as coming from the system.
  const isPerson = Boolean(user) && /^(|me_message|thread_broadcast|file_share)$/.test(subtype);
  // The id is the time in microseconds: "1600000000.000100" gives 1600000000000100, which a number
  // still holds exactly. That sorts old messages by age, and the cap at the present keeps a wrong
  // time from lying in the future.
  addMessage(db, {
    id: freeId(db, Math.min(Number(ts.replace(".", "")), Date.now() * 1000)),
    tenant_id: tenantId,
    channel_id: channelId,
    thread_root_id: root?.thread_root_id ?? root?.id ?? null,
    author_id: accountId,
    author_name: user ? people.nameOf(user) : message.username || message.bot_profile.name || "Bot",
    author_kind: isPerson ? "user" : "system",
    body: subtype === "tombstone" ? "" : plainText(message, people.nameOf),
    created_at: new Date(Number(ts) * 1000).toISOString(),
    edited: Boolean(message.edited),
    deleted: subtype === "tombstone",
    source_id: ts,
  });
  return true;
}

/** Two channels may hold messages of the same microsecond. */
function freeId(db: Database, wanted: number): number {
  let id = wanted;
  while (db.get("SELECT 1 FROM spaces_messages WHERE id = ?", id)) id++;
  return id;
}
