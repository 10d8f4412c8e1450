/** Who hears of a message in the bell. */
import { type Account, listMembers } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { notify, notifyAgain, unreadTargets } from "../notifications/notifications.ts";
import type { Database } from "../shared/database.ts";
import { type Channel, hasUnread, newestUnread, placeOf, readersOf } from "./channels.ts";
import { SPACES } from "./liveSpaces.ts";
import { findMentioned } from "./mentions.ts";
import { type Message, requireMessage } from "./messages.ts";

const UNSEEN = "spaces-unseen-message";
/** Whoever has Spaces open and sees a message there has read it by then. */
const SEEN_MS = 3000;

type Said = Pick<Message, "id" | "channel_id" | "author" | "body">;
interface Unseen {
  accountId: string;
  said: Said;
}

const targetOf = (id: number | string) => ({ module: "spaces", kind: "message", id: String(id) }) as const;
const noticeOf = ({ id, body }: Said) => ({ body: body.slice(0, 300), target: targetOf(id) });

/** Each message rings, and the newest stands for all that is unread in its conversation. */
function ring(db: Database, { accountId, said }: Unseen): void {
  const isUnread = (id: string) => hasUnread(db, accountId, said.channel_id, id);
  if (!isUnread(String(said.id))) return;
  const told = unreadTargets(db, accountId, "message").filter(isUnread).map(targetOf);
  notifyAgain(db, accountId, { title: `${said.author} wrote to you`, ...noticeOf(said) }, told);
}

export const defineNotices = ({ db, clock }: Services): void =>
  clock.define<Unseen>(UNSEEN, ({ payload }) => ring(db, payload));

function readersBeside(
  { db }: Services,
  { id, tenantId }: { id?: string | undefined; tenantId: string },
  channelId: string,
): Account[] {
  const readers = readersOf(db, tenantId, channelId);
  return listMembers(db, tenantId).filter((member) => member.id !== id && readers.includes(member.id));
}

export function tellOthers(services: Services, account: Account, channel: Channel, message: Message): void {
  const { db } = services;
  const others = readersBeside(services, account, channel.id);
  const mentioned = findMentioned(message.body, others);
  for (const { id } of mentioned) {
    notify(db, id, { title: `${account.name} mentioned you in ${placeOf(channel)}`, ...noticeOf(message) });
  }
  const unnamed = others.filter((person) => !mentioned.includes(person));
  if (channel.kind === "dm") ringFor(services, unnamed, message);
}

/** What an agent or VARO has said in a direct message. */
export const tellOfReply = (
  services: Services,
  { tenantId, askerId }: { tenantId: string; askerId?: string },
  said: Said,
): void => ringFor(services, readersBeside(services, { id: askerId, tenantId }, said.channel_id), said);

/** With a deleted message its notice goes, which has spoken for what came after it. */
export function tellOfRest(services: Services, account: Account, channel: Channel, deletedId: number): void {
  if (channel.kind !== "dm") return;
  for (const person of readersBeside(services, account, channel.id)) {
    if (!unreadTargets(services.db, person.id, "message").includes(String(deletedId))) continue;
    const rest = newestUnread(services.db, person.id, channel.id);
    if (rest !== null) ringFor(services, [person], requireMessage(services.db, person, rest));
  }
}

function ringFor({ db, live, clock }: Services, people: readonly Account[], message: Said): void {
  const { id, channel_id, author, body } = message;
  for (const person of people) {
    const unseen: Unseen = { accountId: person.id, said: { id, channel_id, author, body } };
    // Spaces may be open behind other windows, or on a computer that nobody sits at.
    if (live.online(SPACES, person.tenantId).includes(person.id))
      clock.at(UNSEEN, `${person.id} ${id}`, new Date(Date.now() + SEEN_MS), unseen);
    else ring(db, unseen);
  }
}
