/** People who are sent to another site, to allow something there, and come back with the browser. */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { failure } from "./errors.ts";

const LIFETIME_MS = 3600_000;
const signedText = (purpose: string, claims: string) => `${purpose} ${claims}`;

/** For the `state` that the other site hands back. */
export function wayBack({ vault }: Pick<Services, "vault">, account: Account, purpose: string): string {
  const claims = `${account.id}.${Date.now() + LIFETIME_MS}`;
  return `${claims}.${vault.sign(signedText(purpose, claims))}`;
}

/**
 * It must be the browser of the person who set out: else somebody could send their own link to an administrator over
 * there, and would be given what that one may open.
 */
export function requireOwnWay(
  { vault }: Pick<Services, "vault">,
  account: Account,
  purpose: string,
  state: string,
): void {
  const [accountId, until, signature = ""] = state.split(".");
  const isSigned = vault.isSigned(signedText(purpose, `${accountId}.${until}`), signature);
  if (!isSigned || accountId !== account.id || Number(until) < Date.now())
    throw failure(403, "This link isn't yours or has expired. Start again in Tarnwick.");
}
