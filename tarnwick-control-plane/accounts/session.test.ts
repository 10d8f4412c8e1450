/*
 * Checks that work is refused once the sign-in behind it has ended, and that requests which arrive
 * too slowly are cut off. Most tests share one control plane and the account Ada; two start a
 * small server of their own, so that they can use very short limits. The recurring method is a
 * race made certain: a request is sent but held open, something changes meanwhile, and only then
 * is the rest sent or the answer awaited.
 */
import { once } from "node:events";
import type { Server } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { text } from "node:stream/consumers";
import { createAdaptorServer } from "@hono/node-server";
import { Hono } from "hono";
import { expect, onTestFinished, test, vi } from "vitest";
import { arrivalLimits } from "../server.ts";
import { answerError } from "../shared/errors.ts";
import { receiveBody } from "../shared/validation.ts";
import { holdRequest } from "../testing/heldRequest.ts";
import { startTeam } from "../testing/team.ts";
import type { TestAccount } from "../testing/testControlPlane.ts";
import { pollDevice, startDevice, submit } from "../testing/visitor.ts";
import { checkPassword } from "./passwords.ts";

const { cloud, ada } = await startTeam("Ada");

/**
 * The path decides how the sender proves who they are: "/v1/memory" goes with the API token and
 * JSON, "/dashboard/invite" with the cookie, an origin and a form, as a browser would send it.
 */
const hold = (who: TestAccount, path: string, body: Record<string, string>) =>
  path.startsWith("/v1/")
    ? holdRequest(
        cloud.url + path,
        { authorization: `Bearer ${who.apiToken}`, "content-type": "application/json" },
        JSON.stringify(body),
      )
    : holdRequest(
        cloud.url + path,
        { cookie: who.cookie, origin: cloud.url, "content-type": "application/x-www-form-urlencoded" },
        new URLSearchParams(body).toString(),
      );

test("what began to arrive while somebody was signed in isn't done after that ended", async () => {
  const thief = await cloud.signUp("Mallory");
  const leaver = await cloud.signUp("Bob", ada);
  // Held before the sign-ins end, so the API's first look at the token still succeeds. What
  // refuses these two is the second look, once the body is complete.
  const held = [
    await hold(thief, "/dashboard/invite", { email: "friend@example.com" }),
    await hold(thief, "/v1/memory", { content: "Left behind" }),
    await hold(leaver, "/v1/memory", { content: "Left behind" }),
  ];
  // The counterpart: held just as long, but Ada stays signed in. It shows that the 401s don't come
  // from the holding itself.
  const allowed = await hold(ada, "/v1/memory", { content: "Remembered" });
  const change = { password: "correct horse", new_password: "a new horse" };
  // From another browser, so that none of these sign-ins is kept.
  const form = new URLSearchParams({ email: "mallory@example.com", password: "correct horse" });
  // Redirects aren't followed, because the cookie is in the headers of this very answer.
  const signIn = await fetch(`${cloud.url}/auth/sign-in`, {
    method: "POST",
    headers: { origin: cloud.url },
    body: form,
    redirect: "manual",
  });
  const cookie = signIn.headers.get("set-cookie")?.split(";")[0] ?? "";
  await fetch(`${cloud.url}/auth/password`, {
    method: "POST",
    headers: { origin: cloud.url, cookie },
    body: new URLSearchParams(change),
    redirect: "manual",
  });
  await ada.page("/dashboard/end-access", { person: leaver.account.id });

  const replies = await Promise.all(held.map(({ finish }) => finish()));
  expect(replies.map(({ status }) => status)).toEqual([401, 401, 401]);
  expect((await allowed.finish()).status).toBeLessThan(300);
  expect(cloud.services.db.get("SELECT 1 FROM invitations WHERE email = 'friend@example.com'")).toBe(
    undefined,
  );
  // Compares the whole table, so a test placed before this one must not save a memory.
  expect(cloud.services.db.all("SELECT content FROM memories")).toEqual([{ content: "Remembered" }]);
});

test("a computer that was signed out right after it had come gets no tokens again", async () => {
  const { device_code, user_code } = await startDevice(cloud.url);
  await submit(cloud.url, "/auth/device", { code: user_code, decision: "approve" }, ada.cookie);
  const redeem = async () => (await pollDevice(cloud.url, device_code)).status;
  // The elements are awaited one after the other, so the second poll starts when the first has its
  // answer.
  expect([await redeem(), await redeem()], "the first answer may have been lost").toEqual([200, 200]);
  // Takes the newest token, which has to be the computer's: nobody else may sign in between.
  const grant = cloud.services.db.get<{ id: string }>(
    "SELECT grant_id AS id FROM tokens ORDER BY rowid DESC LIMIT 1",
  );
  await ada.page("/dashboard/revoke", { grant: grant?.id ?? "" });
  expect(await redeem()).toBe(410);
});

test("a body that doesn't arrive in time is refused, with a sentence", async () => {
  const app = new Hono().use(receiveBody(100, 30)).post("/", (c) => c.text("done"));
  app.onError(answerError);
  const server = createAdaptorServer(app) as Server;
  await once(server.listen(0, "127.0.0.1"), "listening");
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // The body is never finished; the answer has to come while the request is still open.
  const { answer } = await holdRequest(url, {}, "text");
  expect(await answer).toMatchObject({ status: 408, body: expect.stringContaining("took too long") });
  server.close();
});

test("only a file may take longer than a minute to arrive", async () => {
  const { id } = await ada.json<{ id: string }>("/v1/chat-library", { kind: "stack", name: "Papers" });
  // Dates stay real, so no sign-in ages. The faked timers also move along with real time, so short
  // waits elsewhere still end.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const form = new FormData();
  form.append("file", new File(["text"], "a.txt"));
  // Header and body must come from the same response, since the header names the boundary that
  // separates the parts in the body.
  const sent = new Response(form);
  const headers = {
    authorization: `Bearer ${ada.apiToken}`,
    "content-type": sent.headers.get("content-type") ?? "",
  };
  const file = await holdRequest(`${cloud.url}/v1/chat-library/${id}/files`, headers, await sent.text());
  const note = await hold(ada, "/v1/memory", { content: "Late" });
  await vi.advanceTimersByTimeAsync(61_000);
  expect((await note.answer).status).toBe(408);
  expect(await file.finish()).toMatchObject({ status: 201 });
});

test("whoever never ends the headers of a request doesn't keep the connection", async () => {
  const server = createAdaptorServer({
    fetch: new Hono().fetch,
    serverOptions: arrivalLimits(100),
  }) as Server;
  await once(server.listen(0, "127.0.0.1"), "listening");
  const socket = connect((server.address() as AddressInfo).port, "127.0.0.1");
  // Without a line end and an empty line, the server goes on waiting for headers.
  socket.write("POST / HTTP/1.1\r\nhost: x\r\nx-slow: ");
  // Reading ends when the socket does, so this also proves that the server closed the connection.
  expect(await text(socket)).toMatch(/^HTTP\/1.1 408/);
  server.close();
});

test("a password that is replaced while it is checked signs nobody in", async () => {
  const { account } = await cloud.signUp("Eve", ada);
  const { db } = cloud.services;
  const check = () => checkPassword(db, account.email, "correct horse");
  // Shows that the password is right at first, so that the null below can only come from the
  // replacement.
  expect(await check()).toMatchObject({ id: account.id });
  // Not awaited, so that the row changes while the check is still under way.
  const late = check();
  db.run("UPDATE accounts SET password = 'another' WHERE id = ?", account.id);
  expect(await late).toBeNull();
});
