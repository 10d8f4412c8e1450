import type { TestAccount } from "../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { updateAccount } from "../account.ts";

/** From now on this person uses the window. Unlike after a real sign-in, the one before stays signed in as well. */
export const actAs = ({ apiToken, account: { email } }: Pick<TestAccount, "apiToken" | "account">) =>
  updateAccount({ email, apiToken, accessToken: apiToken, server: buildSettings.accountServer });
