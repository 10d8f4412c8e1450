/** The client against the control plane that comes with the application. */
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { type ControlPlane, startControlPlane } from "../../../tarnwick-control-plane/server.ts";
import { makeSettings } from "../../../tarnwick-control-plane/settings.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { controlPlaneToken, getAccount, isSignedIn, signOut } from "../account.ts";
import { tellEndedSignIns } from "../endedSignIns.ts";
import { findModel, ingestRemoteModelCatalog, modelRequestParams } from "../models/index.ts";
import { signInTo } from "../testing/signInTo.ts";
import { chatOnce, getLastRequestId, streamChat, streamEdit } from "./chat.ts";
import { cloudRequest } from "./client.ts";
import { indexQuery } from "./codeIndex.ts";
import { pollDeviceToken, SignInError, startDeviceSignIn } from "./deviceSignIn.ts";
import { sendFeedback } from "./feedback.ts";
import { memoryAdd, memoryDelete, memoryList } from "./memories.ts";
import { fetchModels } from "./models.ts";
import { tabComplete } from "./tab.ts";
import { buyCredits, fetchUsagePools, setAutoTopup } from "./usagePools.ts";

/**
 * All tests share this server. The sign-in made before them is checked by the first test and ended
 * by the fourth, so a test that needs an account must stand before that one or sign in itself.
 */
let cloud: ControlPlane;
beforeAll(async () => {
  cloud = await startControlPlane(makeSettings({ models: { url: "practice" } }));
  await signInTo(cloud);
});
afterAll(() => cloud.close());

it("signs in by a code approved in the browser", () => expect(isSignedIn()).toBe(true));

it("stops waiting for the approval when the user cancels", async () => {
  const cancel = new AbortController();
  // The ticket is awaited first, so the polling has already begun its first pause, of two seconds
  // or more, when the cancel comes. The pause then ends early and the poll throws before it has
  // asked for a token even once.
  const waiting = pollDeviceToken(await startDeviceSignIn(), cancel.signal);
  cancel.abort();
  await expect(waiting).rejects.toThrow(new SignInError("Sign-in cancelled"));
});

it("gets answers from the models that the cloud lists", async () => {
  // The catalogue has to be taken in before findModel and modelRequestParams look up "auto" in it.
  ingestRemoteModelCatalog(await fetchModels());
  expect(findModel("auto")?.group).toBe("VARO");
  const messages = [{ role: "user" as const, content: "Hello" }];
  let pieces = 0;
  // Empty pieces don't count. More than one piece with content shows that the answer comes as a
  // stream and not in a single block.
  for await (const piece of streamChat(messages, [], undefined, { model: modelRequestParams("auto") }))
    pieces += piece ? 1 : 0;
  expect(pieces).toBeGreaterThan(1);
  expect(getLastRequestId()).toBeTruthy();
  expect(await chatOnce(messages)).not.toBe("");
  const edit = { instruction: "replace a with b", file_path: "x.ts", language: "typescript", selection: "a" };
  let replacement = "";
  for await (const piece of streamEdit({ ...edit, full_file: "a" })) replacement += piece;
  expect(replacement.trim()).toBe("b");
  expect(await tabComplete("const x = ", ";", "typescript")).toHaveProperty("text");
});

it("keeps memories, finds code and tells the usage", async () => {
  const note = await memoryAdd("Use tabs", { repoId: "r" });
  // toMatchObject also compares the length of a list, so exactly one memory may be there, with the
  // id that adding it returned.
  expect(await memoryList("r", "repo")).toMatchObject([{ id: note?.id, content: "Use tabs" }]);
  expect(await memoryDelete(note?.id ?? "")).toBe(true);
  expect(await memoryList()).toEqual([]);
  const chunk = { path: "engine.ts", chunk_idx: 0, content: "function turnTheWheel() {}", content_hash: "1" };
  // The chunk goes up by a bare request, since codeIndex.ts only queries. Its content holds the
  // very word that the query below looks for.
  await cloudRequest("/v1/index/upload", { method: "POST", body: { repo_id: "r", chunks: [chunk] } });
  expect(await indexQuery("r", "turnTheWheel")).toMatchObject([{ path: "engine.ts" }]);
  // Has no answer to check; the test fails here only if the call throws.
  await sendFeedback("Splendid", { plan: "free" });
  expect((await fetchUsagePools())?.pools[0]?.pool).toBe("auto");
  expect(await setAutoTopup(true, 5, 20)).toMatchObject({ auto_topup_enabled: true });
  expect(await buyCredits(10)).toMatch(/^http/);
});

it("signing out ends the sign-in on the server, without a connection at the next chance", async () => {
  const account = getAccount();
  // Asks the server itself whether a token still counts, 200 for yes and 401 for no. It takes the
  // token as an argument, so it works on after the client has forgotten its account.
  const status = async (token = "") => {
    const headers = { authorization: `Bearer ${token}` };
    return (await fetch(`${cloud.url}/v1/auth/me`, { headers })).status;
  };
  expect([await status(account?.apiToken), await status(account?.accessToken)]).toEqual([200, 200]);
  // Nothing is expected to listen on this port, so the sign-out can't reach a server and has to be
  // kept for later.
  buildSettings.controlPlaneBase = "http://127.0.0.1:1";
  signOut();
  await tellEndedSignIns();
  // The failed attempt has ended nothing: the server still accepts the token.
  expect(await status(account?.apiToken)).toBe(200);
  // Another server hears nothing of it, whatever the window uses by then.
  buildSettings.accountServer = cloud.url;
  buildSettings.controlPlaneBase = cloud.url;
  await tellEndedSignIns();
  // The connection is back, yet the token still counts, because the account server was changed
  // before this attempt.
  expect(await status(account?.apiToken)).toBe(200);
  buildSettings.accountServer = "";
  await tellEndedSignIns();
  // One sign-out ends both tokens of the account, the API token as well as the access token.
  expect([await status(account?.apiToken), await status(account?.accessToken)]).toEqual([401, 401]);
  // An ended sign-in leaves the stored list once its server has heard of it, so that it isn't told
  // again.
  expect(localStorage.getItem("tarnwick.endedSignIns")).toBe("[]");

  await signInTo(cloud);
  // Read before signOut, since the account is gone afterwards.
  const token = controlPlaneToken() ?? "";
  signOut();
  // With the server in reach signOut alone is enough. It isn't awaited, so the status is asked
  // until it changes.
  await expect.poll(() => status(token)).toBe(401);
});

it("a server that was away when the user signed out hears of it while the window stays open", async () => {
  await signInTo(cloud);
  // The header is built while the user is signed in and keeps the token for the checks after the
  // sign-out.
  const headers = { authorization: `Bearer ${controlPlaneToken()}` };
  const status = async () => (await fetch(`${cloud.url}/v1/auth/me`, { headers })).status;
  // Only these two are faked, so the next attempt can be brought forward while the other clocks
  // run on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    buildSettings.controlPlaneBase = "http://127.0.0.1:1";
    signOut();
    await tellEndedSignIns();
    buildSettings.controlPlaneBase = cloud.url;
    // The server can be reached again but hasn't been told yet. This shows that the timer below
    // brings the change, and not the attempt above.
    expect(await status()).toBe(200);
    // Jumps a minute ahead, which sets off the waiting attempt without a further call of
    // tellEndedSignIns.
    vi.advanceTimersByTime(60_000);
  } finally {
    // Also runs when a check above fails, so that the faked timers don't reach into other tests.
    vi.useRealTimers();
  }
  await expect.poll(status).toBe(401);
});
