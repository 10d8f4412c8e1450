import type { Context } from "hono";
import type { Services } from "../group.ts";
import { servesOneUser } from "../settings.ts";
import { failure } from "../shared/errors.ts";
import { createGuessLimit } from "../shared/guessLimit.ts";
import { isSameText } from "../shared/isSameText.ts";
import { visitorAddress } from "../shared/visitorAddress.ts";
import { hasAccounts } from "./accounts.ts";

type FirstServices = Pick<Services, "db" | "settings" | "firstAccountCode">;

/**
 * The first account owns the server. Where others reach it, only who has started it may make that account: they read
 * the code there.
 */
export const needsFirstAccountCode = ({ db, settings }: Omit<FirstServices, "firstAccountCode">): boolean =>
  !servesOneUser(settings) && !hasAccounts(db);

/** Fails when the code is needed and isn't in the form. */
export type CheckFirstAccount = (c: Context, form: Record<string, string>) => void;

export function createFirstAccountCheck(services: FirstServices): CheckFirstAccount {
  const limit = createGuessLimit(10);
  return (c, form) => {
    if (!needsFirstAccountCode(services)) return;
    limit.attempt(visitorAddress(c, services.settings));
    const given = (form.first_account_code ?? "").toUpperCase().replace(/[^A-Z]/g, "");
    if (!isSameText(given, services.firstAccountCode.replace("-", "")))
      throw failure(403, "This isn't the code that the server printed at its start.");
  };
}
