/** Sign-ins that the user has ended, until their servers know. Without a connection that is at a later start. */
import { buildSettings } from "../lib/buildSettings.ts";
import { getDesktopBridge } from "./desktopBridge.ts";
import { createLocalStore } from "./localStore.ts";

interface EndedSignIn {
  token: string;
  /** As in the build settings: "" is this computer's own control plane. */
  server: string;
}

const ended = createLocalStore<EndedSignIn[]>({
  key: "tarnwick.endedSignIns",
  read: (stored) => (Array.isArray(stored) ? (stored as EndedSignIn[]) : []),
});

/** One whose token no longer counts is over as well. */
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

export async function tellEndedSignIns(): Promise<void> {
  await Promise.all(
    ended.get().map(async (signIn) => {
      if (await tellServer(signIn)) ended.set((all) => all.filter(({ token }) => token !== signIn.token));
    }),
  );
}

export function endSignIn(token: string, server: string): Promise<void> {
  ended.set((all) => [...all, { token, server }]);
  return tellEndedSignIns();
}

globalThis.addEventListener?.("online", () => void tellEndedSignIns());
