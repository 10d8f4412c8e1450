/** Sign-in with a code that the user approves in the browser. */
import { wait } from "../../lib/wait.ts";
import type { DeviceProfile, DeviceTokenReply } from "../account.ts";
import { webAppBase } from "./client.ts";

export interface DeviceCodeTicket {
  device_code: string;
  /** The short code that the user confirms. */
  user_code: string;
  /** Seconds between polls. */
  interval?: number;
  /** Seconds. */
  expires_in?: number;
}

/** An error whose message is a sentence for the user. */
export class SignInError extends Error {
  override name = "SignInError";
}

const JSON_HEADERS = { "content-type": "application/json" };
const EXPIRED = 410;

export async function startDeviceSignIn(): Promise<DeviceCodeTicket> {
  const reply = await fetch(`${webAppBase()}/api/auth/device/start`, {
    method: "POST",
    headers: JSON_HEADERS,
  });
  if (!reply.ok) throw new SignInError(`Could not start sign-in (${reply.status})`);
  return (await reply.json()) as DeviceCodeTicket;
}

export const deviceVerificationUrl = (ticket: DeviceCodeTicket): string =>
  `${webAppBase()}/auth/device?code=${encodeURIComponent(ticket.user_code)}&auto=1`;

/** Waits for the user's approval. Network failures meanwhile are not the end. */
export async function pollDeviceToken(
  ticket: DeviceCodeTicket,
  signal?: AbortSignal,
): Promise<DeviceTokenReply> {
  const intervalMs = Math.max(2, ticket.interval || 5) * 1000;
  const deadline = Date.now() + (ticket.expires_in || 600) * 1000;
  while (Date.now() < deadline) {
    if (!(await wait(intervalMs, signal))) throw new SignInError("Sign-in cancelled");
    const reply = await requestToken(ticket.device_code);
    if (reply?.ok) return (await reply.json()) as DeviceTokenReply;
    if (reply?.status === EXPIRED) throw new SignInError("Sign-in code expired. Try again.");
    // 428 says that the approval is pending; anything else may pass too.
  }
  throw new SignInError("Sign-in timed out. Try again.");
}

export async function getDeviceProfile(token: string): Promise<DeviceProfile> {
  const reply = await fetch(`${webAppBase()}/api/auth/device/me`, {
    headers: { authorization: `Bearer ${token}` },
  });
  if (!reply.ok) throw new SignInError(`Could not load profile (${reply.status})`);
  return (await reply.json()) as DeviceProfile;
}

const requestToken = (deviceCode: string): Promise<Response | null> =>
  fetch(`${webAppBase()}/api/auth/device/token`, {
    method: "POST",
    headers: JSON_HEADERS,
    body: JSON.stringify({ device_code: deviceCode }),
  }).catch(() => null);
