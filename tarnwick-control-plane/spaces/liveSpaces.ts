/** Tells open windows of what is said and changed in the conversations. */
import { findAccount } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import type { LiveMessage } from "../live/room.ts";
import { READABLE_CHANNELS } from "../rights/channels.ts";
import { readersOf } from "./channels.ts";
import type { Message } from "./messages.ts";

export const SPACES = "spaces";

/** All windows of a workspace share one live channel; who hears what is decided with each message. */
export function defineLiveSpaces({ db, live }: Pick<Services, "db" | "live">): void {
  live.define(SPACES, {
    presence: "people",
    mayStay: ({ id }, tenantId) => findAccount(db, id)?.tenantId === tenantId,
    onMessage({ type, channel_id }, { account }) {
      if (type !== "typing" || typeof channel_id !== "string") return;
      const mayWrite = db.get(
        `SELECT 1 WHERE ?3 IN ${READABLE_CHANNELS}`,
        account.tenantId,
        account.id,
        channel_id,
      );
      if (!mayWrite) return;
      const others = readersOf(db, account.tenantId, channel_id).filter((id) => id !== account.id);
      const typing = { type, channel_id, user_id: account.id, name: account.name };
      live.send(SPACES, account.tenantId, typing, { accounts: others });
    },
  });
}

type Live = Pick<Services, "db" | "live">;

function tell({ db, live }: Live, tenantId: string, channelId: string, message: LiveMessage): void {
  const accounts = readersOf(db, tenantId, channelId);
  // When they are many, they don't ask all at once.
  live.send(SPACES, tenantId, { ...message, readers: accounts.length }, { accounts });
}

/** "changed": fetch what is new. "member": the list of conversations is another one, too. */
export const tellReaders = (
  services: Live,
  tenantId: string,
  channelId: string,
  type: "changed" | "member",
) => tell(services, tenantId, channelId, { type });

/** Brings the message along: nobody has to ask for it. */
export function tellMessage(services: Live, tenantId: string, message: Message): void {
  const { id, channel_id } = message;
  // Whoever lacks that one has missed something.
  const previous = services.db.get<{ id: number | null }>(
    "SELECT max(id) AS id FROM spaces_messages WHERE channel_id = ? AND source_id IS NULL AND id < ?",
    channel_id,
    id,
  );
  const previous_id = previous?.id ?? null;
  tell(services, tenantId, channel_id, { type: "changed", channel_id, message, previous_id });
}

/** What was said before is another text now, or has other marks: that is for those who have it open. */
export const tellChange = (services: Live, tenantId: string, channelId: string) =>
  tell(services, tenantId, channelId, { type: "changed", channel_id: channelId });
