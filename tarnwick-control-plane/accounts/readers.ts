import { tryGetContext } from "hono/context-storage";
import type { Sender } from "../group.ts";
import type { Database } from "../shared/database.ts";
import { type Account, findAccount } from "./accounts.ts";
import { isSignedIn } from "./tokens.ts";

/**
 * For whom a signed address is that opens something by itself: the account, and the sign-in that asks for it, so that a
 * computer that is signed out keeps no address.
 */
export function readerNow(accountId: string): string {
  const signIn = tryGetContext<{ Variables: Partial<Sender> }>()?.get("sessionId");
  return signIn ? `${accountId}~${signIn}` : accountId;
}

/** Undefined once they have left or were signed out. */
export function findReader(db: Database, reader: string): Account | undefined {
  const [accountId = "", signIn] = reader.split("~");
  return signIn && !isSignedIn(db, accountId, signIn) ? undefined : findAccount(db, accountId);
}
