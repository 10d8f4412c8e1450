import type { Account } from "../accounts/accounts.ts";
import { environmentForRun } from "../environments/forRun.ts";
import type { Services } from "../group.ts";
import { learnReadable } from "./readers.ts";
import { findReadableRun, type Run } from "./records.ts";

/**
 * Whose words may move a run's agent besides its user's: it would hand out its files and credentials to whoever asks,
 * so only those who may have them.
 */
export async function maySteer(
  services: Pick<Services, "db" | "vault" | "settings" | "ownAddress">,
  account: Account,
  { id, accountId, request }: Run,
): Promise<boolean> {
  if (account.id === accountId) return true;
  await learnReadable(services, account);
  if (!findReadableRun(services.db, account, id)) return false;
  const environment = await environmentForRun(services, account, request);
  return !environment?.withheld;
}
