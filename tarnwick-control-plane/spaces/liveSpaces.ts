/** Tells open windows that something has changed; what it is, they fetch themselves. */
import { findAccount } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { READABLE_CHANNELS } from "../rights/channels.ts";
import { readersOf } from "./channels.ts";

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

/** "changed": fetch what is new. "member": the list of conversations is another one, too. */
export const tellReaders = (
  { db, live }: Pick<Services, "db" | "live">,
  tenantId: string,
  channelId: string,
  type: "changed" | "member",
) => live.send(SPACES, tenantId, { type }, { accounts: readersOf(db, tenantId, channelId) });
