/*
 * Checks that an AI review says where the diff was cut, and is silent about it when nothing was
 * cut. A fake `gh` supplies the diffs and a model server always answers the same, so only the
 * length of the diff makes a difference. The setup has an order: the control plane needs the
 * model's URL, and signing in needs the control plane.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type ControlPlane, startControlPlane } from "../../../tarnwick-control-plane/server.ts";
import { makeSettings } from "../../../tarnwick-control-plane/settings.ts";
import { startModelServer, streamText } from "../../../tarnwick-control-plane/testing/modelServer.ts";
import { type FakeGh, installFakeGh } from "../../services/testing/fakeGh.ts";
import {
  createRepository,
  startTestWorkspace,
  type TestWorkspace,
} from "../../services/testing/localService.ts";
import { signInTo } from "../../services/testing/signInTo.ts";
import { draftAiReview } from "./aiReview.ts";

let workspace: TestWorkspace;
let gh: FakeGh;
let model: Awaited<ReturnType<typeof startModelServer>>;
let cloud: ControlPlane;
beforeAll(async () => {
  workspace = await startTestWorkspace();
  gh = installFakeGh(workspace.folder);
  model = await startModelServer((_, reply) => streamText(reply, "Looks good."));
  cloud = await startControlPlane(makeSettings({ models: { url: model.url } }));
  await signInTo(cloud);
});
afterAll(async () => {
  gh.restore();
  await Promise.all([cloud.close(), model.close(), workspace.close()]);
});

test("a review by the model says of how much it is", async () => {
  const root = createRepository(workspace, "lamp", {});
  // 500 lines of 16 characters and a header of 25 make 8,025 characters, so one file stays below
  // the `MAX_DIFF` of 18,000.
  const file = (name: string) => `diff --git a/${name} b/${name}\n${"+ one more line\n".repeat(500)}`;
  const review = () => draftAiReview({ number: 7, title: "Brighter" }, root);
  gh.answer("pr diff", file("a.ts"));
  expect(await review()).toBe("Looks good.");
  // The third file begins at 2 × 8,025 = 16,050, so a cut at 18,000 falls into `c.ts`.
  gh.answer("pr diff", ["a.ts", "b.ts", "c.ts", "d.ts"].map(file).join(""));
  expect(await review()).toMatch(/^Looks good\.\n\n.*up to `c.ts`/);
});
