/** Ada and Bob, of the same workspace, each with a window of their own. */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import { freePort } from "../system/testing/freePort.ts";
import { createInvitation } from "../tarnwick-control-plane/accounts/invitations.ts";
import { type ControlPlane, startControlPlane } from "../tarnwick-control-plane/server.ts";
import { makeSettings } from "../tarnwick-control-plane/settings.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { ADA, signIn } from "./userSteps.ts";

/**
 * Starts a control plane of its own, signs up two users in one workspace and opens an application
 * for each. Ada signs up first, which creates the workspace, and Bob follows with an invitation to
 * it. On request, Ada's application reaches the control plane through a forwarder that delays data
 * or drops answers, while Bob's goes straight there. The data folder and the port stay fixed, so
 * the control plane can be restarted beneath both windows.
 */
export const BOB = { name: "Bob Miller", email: "bob@example.org", password: "correct horse" };

export interface TwoPeople {
  ada: Tarnwick;
  bob: Tarnwick;
  /**
   * A restart replaces this, so read it from the object each time: a copy taken earlier is the
   * closed one.
   */
  cloud: ControlPlane;
  /** With the same data, at the same address. */
  restartCloud(whileDown?: () => Promise<void>): Promise<void>;
  stop(): Promise<void>;
}

interface Line {
  /** Each piece waits for so long, there and back. */
  delayMs?: number;
  /** Whether the connection ends in place of this answer. */
  losesAnswer?(): boolean;
}

/** Forwards to the port. Answers its own address. */
async function startBadLine(port: number, line: Line): Promise<{ url: string; close(): void }> {
  const server = createServer((near) => {
    const far = connect(port, "127.0.0.1");
    const pass = (from: Socket, to: Socket) => {
      // With a delay of 200, a question and its answer take 400 ms together. The other side may
      // have closed in the meantime, hence the check before writing.
      from.on("data", (piece) => setTimeout(() => to.writable && to.write(piece), line.delayMs));
      // The end waits as long as the data does, so pieces already on their way still arrive before
      // it.
      for (const end of ["close", "error"]) from.on(end, () => setTimeout(() => to.destroy(), line.delayMs));
    };
    pass(near, far);
    // Runs when the answer comes back, so the control plane has already acted on the request.
    // `near` is destroyed before the delayed write, which then finds it unwritable and drops the
    // piece.
    far.prependListener("data", () => line.losesAnswer?.() && near.destroy());
    pass(far, near);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, close: () => server.close() };
}

/** `bad`: Ada's way to the control plane has these faults, as they are at the time. */
export async function startTwoPeople(bad?: Line): Promise<TwoPeople> {
  const folder = mkdtempSync(path.join(tmpdir(), "tarnwick-two-e2e-"));
  const port = await freePort();
  const startCloud = () =>
    startControlPlane(makeSettings({ models: { url: "practice" } }, { dataFolder: folder, port }));
  const cloud = await startCloud();
  // Goes directly to the control plane, never over the bad line.
  const signUp = (user: typeof ADA, invitation = "") =>
    fetch(`${cloud.url}/auth/sign-up`, {
      method: "POST",
      headers: { origin: cloud.url },
      body: new URLSearchParams({ ...user, invitation }),
      redirect: "manual",
    });
  await signUp(ADA);
  const { db } = cloud.services;
  // Ada's workspace is the only one at this point, so the query needs no condition.
  const workspace = db.get<{ id: string }>("SELECT id FROM tenants")?.id ?? "";
  await signUp(BOB, createInvitation(db, workspace, BOB.email));
  const line = bad ? await startBadLine(port, bad) : null;
  const start = (controlPlaneUrl = cloud.url) => startTarnwick({ controlPlaneUrl });
  const [ada, bob] = await Promise.all([start(line?.url), start()]);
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
      // The applications go first, while what they talk to still runs. The data folder goes last,
      // after the control plane that uses it has closed.
      await Promise.all([ada.stop(), bob.stop()]);
      line?.close();
      await people.cloud.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
  return people;
}
