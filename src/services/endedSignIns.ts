/** Sign-ins that the user has ended, until their servers know, at a later start if need be. */
import { buildSettings } from "../lib/buildSettings.ts";
import { getDesktopBridge } from "./desktopBridge.ts";
import { createLocalStore } from "./localStore.ts";

interface EndedSignIn {
  token: string;
  /** The server's address as in the build settings: "" is this computer's own control plane. */
  server: string;
}

const ended = createLocalStore<EndedSignIn[]>({
  key: "tarnwick.endedSignIns",
  read: (stored) => (Array.isArray(stored) ? (stored as EndedSignIn[]) : []),
});

/** Answers after which a sign-in is over: a token that no longer counts has ended as well. */
const IS_OVER = [204, 401];

async function tellServer({ token, server }: EndedSignIn): Promise<boolean> {
  const isCurrent = server === buildSettings.accountServer;
  const base = isCurrent ? buildSettings.controlPlaneBase : server;
  if (!base) return false;
  const address = `${base.replace(/\/$/, "")}/v1/auth/sign-out`;
  const request = { method: "POST", headers: { authorization: `Bearer ${token}` } };
  const reply = await (getDesktopBridge()?.fetch ?? fetch)(address, request).catch(() => null);
  return reply !== null && IS_OVER.includes(reply.status);
}

const AGAIN_MS = 60_000;
let again: ReturnType<typeof setTimeout> | undefined;

/** A server can be away without this computer being offline, so whatever it hasn't heard is told again. */
export async function tellEndedSignIns(): Promise<void> {
  clearTimeout(again);
  await Promise.all(
    ended.get().map(async (signIn) => {
      if (await tellServer(signIn)) ended.set((all) => all.filter(({ token }) => token !== signIn.token));
    }),
  );
  clearTimeout(again);
  if (ended.get().length > 0) again = setTimeout(() => void tellEndedSignIns(), AGAIN_MS);
}

export function endSignIn(token: string, server: string): Promise<void> {
  ended.set((all) => [...all, { token, server }]);
  return tellEndedSignIns();
}

globalThis.addEventListener?.("online", () => void tellEndedSignIns());
