/** The signed-in user, and the token that cloud calls and the local service's model calls carry. */

import { buildSettings } from "../lib/buildSettings.ts";
import { createListeners } from "../lib/listeners.ts";
import { getDesktopBridge } from "./desktopBridge.ts";
import { endSignIn } from "./endedSignIns.ts";
import { readStorage, writeStorage } from "./localStore.ts";
import { forgetPlaces } from "./places.ts";

const KEY = "tarnwick.account";

export interface AccountRecord {
  email: string;
  /** Full name as the sign-in gave it. */
  name?: string;
  firstName: string;
  lastName: string;
  accountType: string;
  plan: string;
  role?: string;
  tenantName?: string;
  accessToken: string;
  /** Preferred over the access token for cloud calls. */
  apiToken?: string;
  shareData: boolean;
  gitConnected: boolean;
  /** Which server gave the tokens, as in the build settings: no other one gets them. */
  server?: string;
  /** ISO 8601. */
  createdAt: string;
}

/** Replies of the device sign-in. */
export interface DeviceTokenReply {
  access_token: string;
  api_token?: string | null;
}
export interface DeviceProfile {
  email: string;
  name?: string | null;
  plan?: string | null;
  role?: string | null;
  tenant_name?: string | null;
}

function readAccount(): AccountRecord | null {
  try {
    const stored = JSON.parse(readStorage(KEY) ?? "null") as AccountRecord | null;
    return typeof stored === "object" ? stored : null;
  } catch {
    return null;
  }
}

const serverOf = ({ server = buildSettings.accountServer }: AccountRecord): string => server;
const tokenOf = (account: AccountRecord | null): string | null =>
  account?.apiToken || account?.accessToken || null;

/** null also when the account is on another server than the one in use. */
export function getAccount(): AccountRecord | null {
  const stored = readAccount();
  return stored && serverOf(stored) === buildSettings.accountServer ? stored : null;
}

/** Throws when the record can't be stored: a sign-in that would be forgotten has failed. */
export function writeAccount(record: AccountRecord): void {
  if (!writeStorage(KEY, JSON.stringify(record))) throw new Error("The account could not be stored.");
}

/** An undefined member of the patch removes the stored value. */
export function updateAccount(patch: Partial<AccountRecord>): AccountRecord {
  const record = { ...(getAccount() ?? freshAccount()), ...patch };
  writeAccount(record);
  return record;
}

export function accountFromLogin(token: DeviceTokenReply, user: DeviceProfile): AccountRecord {
  const former = readAccount();
  const [firstName = "", ...otherNames] = (user.name ?? "").split(/\s+/).filter(Boolean);
  const record = updateAccount({
    email: user.email,
    name: user.name ?? undefined,
    firstName,
    lastName: otherNames.join(" "),
    plan: user.plan ?? "free",
    role: user.role ?? "Software Engineer",
    tenantName: user.tenant_name ?? undefined,
    accessToken: token.access_token,
    apiToken: token.api_token ?? undefined,
    server: buildSettings.accountServer,
  });
  // Nobody could end it later: it is forgotten here, mostly for one on another server.
  const formerToken = tokenOf(former);
  if (former && formerToken && formerToken !== tokenOf(record)) void endSignIn(formerToken, serverOf(former));
  syncModelAuth();
  return record;
}

/** Accounts of earlier versions don't say where they are: they belong to the server that they are first used with. */
export function claimAccount(): void {
  const account = getAccount();
  if (account && account.server === undefined)
    writeStorage(KEY, JSON.stringify({ ...account, server: buildSettings.accountServer }));
}

/** Signs out on this computer at once; the server hears of it as soon as it can. */
export function signOut(): void {
  const token = controlPlaneToken();
  if (token) void endSignIn(token, buildSettings.accountServer);
  forgetPlaces();
  writeStorage(KEY, null);
  syncModelAuth();
}

/** Shows the first character and the domain only. */
export const maskedEmail = (email: string): string => email.replace(/^(.?)[^@]*(?=@)/, "$1•••");

export function isSignedIn(): boolean {
  const account = getAccount();
  return Boolean(account?.accessToken && account.email);
}

/** The bearer token of every cloud call, read afresh so that signing in or out counts at once. */
export const controlPlaneToken = (): string | null => tokenOf(getAccount());

const endings = createListeners<void>();
/** Told once for each token that the server no longer takes: it was signed out elsewhere. */
export const onSignInEnded = endings.add;
let endedToken: string | null = null;

export function noteSignInEnded(token: string | null): void {
  if (!token || token === endedToken || token !== controlPlaneToken()) return;
  endedToken = token;
  endings.notify();
}

/** Hands the token to the shell, which passes it on to the local service for its model calls. */
export function syncModelAuth(): void {
  getDesktopBridge()
    ?.orchestrator.setModelAuth(controlPlaneToken())
    .catch((error: unknown) => console.warn("The local service did not get the account's token:", error));
}

function freshAccount(): AccountRecord {
  return {
    email: "",
    firstName: "",
    lastName: "",
    accountType: "individual",
    plan: "free",
    accessToken: "",
    shareData: true,
    gitConnected: false,
    createdAt: new Date().toISOString(),
  };
}
