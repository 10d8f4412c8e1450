/** The conversations of a workspace: public and private channels, and direct messages. */
import { compareNames } from "../../src/lib/format/compareNames.ts";
import type { NewChannel, SpacesChannel } from "../../src/lib/spaces/records.ts";
import { type Account, listMembers } from "../accounts/accounts.ts";
import { READABLE_CHANNELS } from "../rights/channels.ts";
import type { Database, Migrations } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { newId } from "../shared/ids.ts";

export const channelMigrations: Migrations = {
  group: "spaces-channels",
  steps: [
    `CREATE TABLE spaces_channels (
       id TEXT PRIMARY KEY,
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       -- 'public', 'private', 'dm'; 'importing' until its old messages are complete
       kind TEXT NOT NULL,
       name TEXT NOT NULL,
       topic TEXT NOT NULL,
       -- Of a direct message: its people. Of an imported channel: where it comes from.
       key TEXT,
       UNIQUE (tenant_id, key)
     );
     CREATE TABLE spaces_members (
       account_id TEXT NOT NULL REFERENCES accounts (id) ON DELETE CASCADE,
       channel_id TEXT NOT NULL REFERENCES spaces_channels (id) ON DELETE CASCADE,
       last_read_id INTEGER NOT NULL,
       PRIMARY KEY (account_id, channel_id)
     );
     CREATE INDEX spaces_members_by_channel ON spaces_members (channel_id);`,
    `-- Direct messages are many times as many as the channels that all may read.
     CREATE INDEX spaces_channels_by_kind ON spaces_channels (tenant_id, kind, id);`,
  ],
};

export type Channel = SpacesChannel;

/** In the middle of a sentence. */
export const placeOf = ({ kind, name }: Pick<Channel, "kind" | "name">): string =>
  kind === "dm" ? "a direct message" : `#${name}`;

/** Of a message `s`, for a member `m` of its channel. */
const IS_UNREAD =
  "s.id > m.last_read_id AND s.source_id IS NULL AND s.deleted = 0 AND s.author_id IS NOT m.account_id";

/** More isn't counted: nobody reads the difference. */
const MOST_UNREAD = 100;

const CHANNEL = `SELECT c.id, c.kind, c.name, c.topic, m.account_id IS NOT NULL AS member,
    (SELECT count(*) FROM (
       SELECT 1 FROM spaces_messages s WHERE s.channel_id = c.id AND ${IS_UNREAD} LIMIT ${MOST_UNREAD}
     )) AS unread,
    (SELECT json_group_array(json_array(a.id, a.name)) FROM spaces_members o JOIN accounts a ON a.id = o.account_id
       WHERE c.kind = 'dm' AND o.channel_id = c.id AND o.account_id <> ?2) AS others
  FROM spaces_channels c LEFT JOIN spaces_members m ON m.channel_id = c.id AND m.account_id = ?2
  WHERE c.id IN ${READABLE_CHANNELS}`;

interface ChannelRow extends Omit<Channel, "member" | "people"> {
  member: number;
  others: string;
}

function toChannel({ others: list, ...row }: ChannelRow): Channel {
  const others = JSON.parse(list) as [id: string, name: string][];
  return {
    ...row,
    name: row.kind === "dm" ? others.map(([, name]) => name).join(", ") : row.name,
    member: row.member === 1,
    people: others.map(([id]) => id),
  };
}

export const listChannels = (db: Database, account: Account): Channel[] =>
  db
    .all<ChannelRow>(CHANNEL, account.tenantId, account.id)
    .map(toChannel)
    .sort((a, b) => compareNames(a.name, b.name));

/** Fails in the same way for a conversation that isn't there and one of others. */
export function requireChannel(db: Database, account: Account, id: string): Channel {
  const row = db.get<ChannelRow>(`${CHANNEL} AND c.id = ?3`, account.tenantId, account.id, id);
  if (!row) throw failure(404, "That conversation isn't available to you.");
  return toChannel(row);
}

/** A direct message whose other people have all left would be written to nobody. */
export function requireReader(db: Database, { tenantId }: Account, { kind, name, people }: Channel): void {
  if (kind !== "dm" || people.length === 0) return;
  const members = listMembers(db, tenantId);
  if (members.some(({ id }) => people.includes(id))) return;
  throw failure(409, `${name} ${people.length > 1 ? "have" : "has"} left the workspace and can't read this.`);
}

export function createChannel(db: Database, account: Account, channel: Required<NewChannel>): Channel {
  const { name, topic } = channel;
  const isTaken = db.get(
    "SELECT 1 FROM spaces_channels WHERE tenant_id = ? AND kind = 'public' AND name = ? COLLATE NOCASE",
    account.tenantId,
    name,
  );
  // Whether there is a private one of the name is nobody's business.
  if (isTaken && !channel.private) throw failure(409, `There is already a channel “${name}”.`);
  const id = addChannel(db, account.tenantId, { kind: channel.private ? "private" : "public", name, topic });
  for (const person of teammates(db, account, channel.member_ids)) join(db, person, id);
  return requireChannel(db, account, id);
}

/** The same people always get the same conversation. */
export function openDirectMessage(db: Database, account: Account, userIds: string[]): string {
  const people = teammates(db, account, userIds);
  if (people.length < 2) throw failure(422, "Choose somebody of your workspace to write to.");
  return directMessageOf(db, account.tenantId, people);
}

export function directMessageOf(db: Database, tenantId: string, people: readonly string[]): string {
  const key = [...people].sort().join(" ");
  const known = db.get<{ id: string }>(
    "SELECT id FROM spaces_channels WHERE tenant_id = ? AND key = ?",
    tenantId,
    key,
  );
  if (known) return known.id;
  const id = addChannel(db, tenantId, { kind: "dm", name: "", topic: "", key });
  for (const person of people) join(db, person, id);
  return id;
}

interface ChannelFields {
  kind: Channel["kind"] | "importing";
  name: string;
  topic: string;
  key?: string;
}

export function addChannel(
  db: Database,
  tenantId: string,
  { kind, name, topic, key }: ChannelFields,
): string {
  const id = newId("chan");
  db.run(
    "INSERT INTO spaces_channels VALUES (?, ?, ?, ?, ?, ?)",
    id,
    tenantId,
    kind,
    name,
    topic,
    key ?? null,
  );
  return id;
}

/** The account, and those of the ids that belong to its workspace. */
function teammates(db: Database, account: Account, ids: readonly string[]): string[] {
  const members = listMembers(db, account.tenantId).map(({ id }) => id);
  return members.filter((id) => id === account.id || ids.includes(id));
}

const UNREAD = `FROM spaces_messages s JOIN spaces_members m ON m.channel_id = s.channel_id AND m.account_id = ?
  WHERE s.channel_id = ? AND ${IS_UNREAD}`;

/** Whether the message still lies in the channel, unread by this member. */
export const hasUnread = (db: Database, accountId: string, channelId: string, messageId: string): boolean =>
  db.get(`SELECT 1 ${UNREAD} AND s.id = CAST(? AS INTEGER)`, accountId, channelId, messageId) !== undefined;

export const newestUnread = (db: Database, accountId: string, channelId: string): number | null =>
  db.get<{ id: number | null }>(`SELECT max(s.id) AS id ${UNREAD}`, accountId, channelId)?.id ?? null;

/** What was said before counts as read; imported messages always do. */
export function join(db: Database, accountId: string, channelId: string): void {
  db.run(
    `INSERT INTO spaces_members
     SELECT ?1, ?2, coalesce(max(id), 0) FROM spaces_messages WHERE channel_id = ?2 AND source_id IS NULL
     ON CONFLICT DO NOTHING`,
    accountId,
    channelId,
  );
}

export const leave = (db: Database, accountId: string, channelId: string) =>
  db.run("DELETE FROM spaces_members WHERE account_id = ? AND channel_id = ?", accountId, channelId);

export const markRead = (db: Database, account: Account, channelId: string, lastId: number) =>
  db.run(
    "UPDATE spaces_members SET last_read_id = max(last_read_id, ?) WHERE account_id = ? AND channel_id = ?",
    lastId,
    account.id,
    channelId,
  );

/** Who may read the channel. */
export const readersOf = (db: Database, tenantId: string, channelId: string): string[] =>
  db
    .all<{ id: string }>(
      `SELECT a.id FROM accounts a JOIN spaces_channels c ON c.id = ?2 AND c.tenant_id = a.tenant_id
       WHERE a.tenant_id = ?1 AND (c.kind = 'public'
         OR EXISTS (SELECT 1 FROM spaces_members m WHERE m.account_id = a.id AND m.channel_id = c.id))`,
      tenantId,
      channelId,
    )
    .map(({ id }) => id);
