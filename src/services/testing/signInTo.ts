/** For tests of what the cloud does: points the client at a control plane and signs its first user in. */
import { buildSettings } from "../../lib/buildSettings.ts";
import { accountFromLogin } from "../account.ts";
import {
  deviceVerificationUrl,
  getDeviceProfile,
  pollDeviceToken,
  startDeviceSignIn,
} from "../controlPlane/deviceSignIn.ts";

export async function signInTo({ url }: { url: string }): Promise<void> {
  buildSettings.controlPlaneBase = url;
  buildSettings.webAppBase = url;
  const ticket = await startDeviceSignIn();
  const account = { name: "Ada Lovelace", email: "ada@example.org", password: "analytical" };
  const approved = await fetch(new URL("/auth/device", deviceVerificationUrl(ticket)), {
    method: "POST",
    body: new URLSearchParams({ code: ticket.user_code, decision: "approve", ...account }),
    headers: { origin: url },
  });
  if (!approved.ok) throw new Error(await approved.text());
  const tokens = await pollDeviceToken(ticket);
  accountFromLogin(tokens, await getDeviceProfile(tokens.access_token));
}
