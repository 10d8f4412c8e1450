/** Who hears of a message in the bell. */
import { type Account, listMembers } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { notify, unreadTargets } from "../notifications/notifications.ts";
import type { Database } from "../shared/database.ts";
import { type Channel, hasUnread, placeOf, readersOf } from "./channels.ts";
import { SPACES } from "./liveSpaces.ts";
import { findMentioned } from "./mentions.ts";
import type { Message } from "./messages.ts";

const UNSEEN = "spaces-unseen-message";
/** Whoever has Spaces open and sees a message there has read it by then. */
const SEEN_MS = 30_000;

type Said = Pick<Message, "id" | "channel_id" | "author" | "body">;
interface Unseen {
  accountId: string;
  said: Said;
}

const noticeOf = ({ id, body }: Said) =>
  ({ body: body.slice(0, 300), target: { module: "spaces", kind: "message", id: String(id) } }) as const;

/** Once for each conversation, until they have read it. */
function ring(db: Database, { accountId, said }: Unseen): void {
  const isUnread = (ids: string[]) => hasUnread(db, accountId, said.channel_id, ids);
  if (!isUnread([String(said.id)]) || isUnread(unreadTargets(db, accountId, "message"))) return;
  notify(db, accountId, { title: `${said.author} wrote to you`, ...noticeOf(said) });
}

export const defineNotices = ({ db, clock }: Services): void =>
  clock.define<Unseen>(UNSEEN, ({ payload }) => ring(db, payload));

export function tellOthers(services: Services, account: Account, channel: Channel, message: Message): void {
  const { db, live, clock } = services;
  const readers = readersOf(db, account.tenantId, channel.id);
  const others = listMembers(db, account.tenantId).filter(
    ({ id }) => id !== account.id && readers.includes(id),
  );
  const mentioned = findMentioned(message.body, others);
  for (const { id } of mentioned) {
    notify(db, id, { title: `${account.name} mentioned you in ${placeOf(channel)}`, ...noticeOf(message) });
  }
  if (channel.kind !== "dm") return;
  const { id, channel_id, author, body } = message;
  const online = live.online(SPACES, account.tenantId);
  for (const person of others) {
    if (mentioned.includes(person)) continue;
    const unseen: Unseen = { accountId: person.id, said: { id, channel_id, author, body } };
    // Spaces may be open behind other windows, or on a computer that nobody sits at.
    if (online.includes(person.id))
      clock.at(UNSEEN, `${person.id} ${id}`, new Date(Date.now() + SEEN_MS), unseen);
    else ring(db, unseen);
  }
}
