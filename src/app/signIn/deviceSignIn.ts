/** One attempt to sign in with the browser, from asking for a code to the stored account. */
import { accountFromLogin } from "../../services/account.ts";
import {
  type DeviceCodeTicket,
  deviceVerificationUrl,
  getDeviceProfile,
  pollDeviceToken,
  SignInError,
  startDeviceSignIn,
} from "../../services/controlPlane/deviceSignIn.ts";
import { openExternalUrl } from "../../services/openExternal.ts";

/** Nothing is stored before the profile has been read; an aborted attempt stores nothing at all. */
export async function signInWithBrowser(
  signal: AbortSignal,
  onTicket: (ticket: DeviceCodeTicket) => void,
): Promise<void> {
  const ticket = await startDeviceSignIn();
  signal.throwIfAborted();
  onTicket(ticket);
  await openExternalUrl(deviceVerificationUrl(ticket));
  const token = await pollDeviceToken(ticket, signal);
  const profile = await getDeviceProfile(token.access_token);
  signal.throwIfAborted();
  accountFromLogin(token, profile);
}

export const signInErrorText = (error: unknown): string =>
  error instanceof SignInError ? error.message : "Something went wrong during sign-in. Please try again.";
