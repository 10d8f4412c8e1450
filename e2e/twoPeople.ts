/** Ada and Bob, of the same workspace, each with a window of their own. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInvitation } from "../tarnwick-control-plane/accounts/invitations.ts";
import { type ControlPlane, startControlPlane } from "../tarnwick-control-plane/server.ts";
import { makeSettings } from "../tarnwick-control-plane/settings.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { ADA, signIn } from "./userSteps.ts";

export const BOB = { name: "Bob Miller", email: "bob@example.org", password: "correct horse" };

export interface TwoPeople {
  ada: Tarnwick;
  bob: Tarnwick;
  cloud: ControlPlane;
  /** With the same data, at the same address. */
  restartCloud(whileDown?: () => Promise<void>): Promise<void>;
  stop(): Promise<void>;
}

/** No system gives these to outgoing connections, so the port is still free when the control plane comes back. */
const PORT = 20_000 + (process.pid % 2000) * 5;

export async function startTwoPeople(): Promise<TwoPeople> {
  const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-two-e2e-"));
  const startCloud = () =>
    startControlPlane(makeSettings({ models: { url: "practice" } }, { dataFolder: folder, port: PORT }));
  const cloud = await startCloud();
  const signUp = (user: typeof ADA, invitation = "") =>
    fetch(`${cloud.url}/auth/sign-up`, {
      method: "POST",
      headers: { origin: cloud.url },
      body: new URLSearchParams({ ...user, invitation }),
      redirect: "manual",
    });
  await signUp(ADA);
  const { db } = cloud.services;
  const workspace = db.get<{ id: string }>("SELECT id FROM tenants")?.id ?? "";
  await signUp(BOB, createInvitation(db, workspace, BOB.email));
  const start = () => startTarnwick({ controlPlaneUrl: cloud.url });
  const [ada, bob] = await Promise.all([start(), start()]);
  await Promise.all([signIn(ada, ADA), signIn(bob, BOB)]);
  for (const { page } of [ada, bob]) await page.locator(".aw-nav ::-p-text(Spaces)").click();
  const people: TwoPeople = {
    ada,
    bob,
    cloud,
    async restartCloud(whileDown) {
      await people.cloud.close();
      await whileDown?.();
      people.cloud = await startCloud();
    },
    async stop() {
      await Promise.all([ada.stop(), bob.stop()]);
      await people.cloud.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  return people;
}
