/*
 * Runs the connectors end to end against a local HTTP server that takes the place of the chat apps
 * and records what it is asked. Every test but the last two works on one shared control plane, and
 * most connect the same agent of Ada's. Requests to that agent's hooks are signed as each service
 * would sign them. Only the recorded calls are emptied between tests; connectors and tasks pile
 * up, so the order of the tests matters.
 */
import { createHmac } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { ConnectorKind } from "../../../src/lib/agentTeam/records.ts";
import { splitText } from "../../shared/splitText.ts";
import { hire, listTasksOf } from "../../testing/team.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../testing/testControlPlane.ts";
import { CHAT_APPS } from "./connectors.ts";
import { slack } from "./slack.ts";
import { sms } from "./sms.ts";
import { telegram } from "./telegram.ts";

/**
 * Nothing listens at this address. hookOf swaps it for the real one of the test server, while
 * signatures are still made over the public form.
 */
const PUBLIC = "https://tarnwick.example.com";
/**
 * Copied before beforeAll changes the table, so that afterAll can put the entries back.
 */
const real = { ...CHAT_APPS };

/** What Slack, Telegram and Twilio were asked. */
const calls: { url: string; body: string }[] = [];
/**
 * Makes the next request fail with 503. It resets itself, so the one after that succeeds.
 */
let isBusy = false;
/** Done before the next answer. */
let meanwhile: (() => Promise<unknown>) | null = null;
const apps = createServer(async (request, reply) => {
  const url = request.url ?? "";
  // A refused request isn't recorded, so whatever a test finds in calls did get an answer.
  if (isBusy) {
    isBusy = false;
    reply.writeHead(503).end();
    return;
  }
  calls.push({ url, body: await text(request) });
  const before = meanwhile;
  // Cleared before it runs, so that it happens once and later requests, such as the one that
  // disconnects, don't start it again.
  meanwhile = null;
  await before?.();
  // One object carries the fields that Slack and Telegram look for. The token stands in the path
  // of Telegram's requests, so "1:wrong" is refused by the address alone.
  const answer = url.includes("PhoneNumber=")
    ? { incoming_phone_numbers: [{ phone_number: "+15550001111" }] }
    : {
        ok: !url.includes("bot1:wrong"),
        description: "Unauthorized",
        team: "Acme",
        user: "mia",
        result: { username: "mia_bot" },
      };
  reply.end(JSON.stringify(answer));
});

let cloud: TestControlPlane;
let ada: TestAccount;
let agentId: string;
beforeAll(async () => {
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => apps.listen(0, "127.0.0.1", resolve));
  const api = `http://127.0.0.1:${(apps.address() as AddressInfo).port}`;
  // The entries are replaced within the same object, because addConnector and the others look an
  // app up there at the time of each call.
  Object.assign(CHAT_APPS, { slack: slack(api), telegram: telegram(api), sms: sms(api) });
  cloud = await startTestControlPlane({}, { publicUrl: PUBLIC });
  ada = await cloud.signUp("Ada");
  agentId = (await hire(ada, "Mia")).id;
});
beforeEach(() => {
  calls.length = 0;
});
afterAll(async () => {
  Object.assign(CHAT_APPS, real);
  await cloud.close();
  apps.close();
});

const connect = (kind: ConnectorKind, credentials: object, allowed_senders: string[] = []) =>
  ada.request(`/v1/run/agents/${agentId}/connectors`, { kind, credentials, allowed_senders });
/**
 * Reads the body of the reply, which works only once: whoever needs it as well has to clone the
 * reply first.
 */
const hookOf = async (reply: Response) => {
  const { webhook_url } = await reply.json();
  expect(webhook_url).toMatch(`${PUBLIC}/hooks/chat/`);
  return (body: string, headers: Record<string, string>) =>
    fetch(webhook_url.replace(PUBLIC, cloud.url), { method: "POST", headers, body });
};
/**
 * The answer is sent by a job after the hook has replied, so this asks again until a matching call
 * turns up.
 */
const answerTo = (place: string) =>
  vi.waitFor(() => {
    const sent = calls.find(({ url }) => url.includes(place));
    expect(sent).toBeTruthy();
    return sent?.body ?? "";
  });

test("whoever was signed out while the app was silent has connected nothing", async () => {
  const dan = await cloud.signUp("Dan", ada);
  const { id } = await hire(dan, "Bo");
  const path = `/v1/run/agents/${id}/connectors`;
  // Dan loses his access while addConnector waits for the app, after the first checks have passed.
  // Only the check after the wait can stop the connector from being stored.
  meanwhile = () => ada.page("/dashboard/end-access", { person: dan.account.id });
  const telegram = { kind: "telegram", credentials: { bot_token: "2:abc" }, allowed_senders: ["7"] };
  expect((await dan.request(path, telegram)).status).toBe(401);
  expect(await ada.json(path)).toMatchObject({ connectors: [] });
  expect(calls.at(-1)?.url, "nor does the app write here any more").toContain("deleteWebhook");
});

test("Slack: only signed, fresh requests count, and each message once", async () => {
  const post = await hookOf(await connect("slack", { bot_token: "xoxb", signing_secret: "secret" }));
  const send = (event: object, secret = "secret", age = 0) => {
    // Each event has the same id. The bot's message is dropped before its key is stored, so it
    // doesn't use up "E1" for the mention that follows.
    const body = JSON.stringify({ type: "event_callback", event_id: "E1", event });
    const time = String(Math.floor(Date.now() / 1000) - age);
    const signature = createHmac("sha256", secret).update(`v0:${time}:${body}`).digest("hex");
    return post(body, { "x-slack-request-timestamp": time, "x-slack-signature": `v0=${signature}` });
  };
  const mention = { type: "app_mention", user: "U1", channel: "C1", ts: "1.2", text: "<@U9> Write a haiku" };
  expect((await send(mention, "other")).status).toBe(403);
  // The signature is right here, so only the age of 900 seconds can be the reason for the refusal.
  expect((await send(mention, "secret", 900)).status).toBe(403);
  expect((await send({ ...mention, bot_id: "B1" })).status).toBe(200);
  for (const _ of [1, 2]) expect((await send(mention)).status).toBe(200);
  const sent = Object.fromEntries(new URLSearchParams(await answerTo("chat.postMessage")));
  // The mention has no thread of its own, so its ts, "1.2", becomes the thread of the answer.
  expect(sent).toMatchObject({ channel: "C1", thread_ts: "1.2" });
  // Compares the whole list, so tests before this one may not leave Ada any tasks.
  expect((await listTasksOf(ada)).map(({ title }) => title)).toEqual(["Write a haiku"]);
});

test("Telegram: sets its own address, and only chosen people are heard", async () => {
  const refused = await connect("telegram", { bot_token: "1:abc" });
  expect([refused.status, (await refused.json()).detail]).toEqual([
    422,
    expect.stringMatching(/at your cost/),
  ]);
  expect((await connect("telegram", { bot_token: "1:wrong" }, ["7"])).status).toBe(422);
  const post = await hookOf(await connect("telegram", { bot_token: "1:abc" }, ["7"]));
  // The secret was sent to the app in the last call of connect, so it has to be read before
  // anything else is asked of the server.
  const { secret_token } = JSON.parse(calls.at(-1)?.body ?? "");
  const send = (from: number, secret = secret_token) => {
    const message = { text: `Hello from ${from}`, chat: { id: 70 + from }, from: { id: from } };
    const headers = { "x-telegram-bot-api-secret-token": secret };
    return post(JSON.stringify({ update_id: from, message }), headers);
  };
  expect((await send(7, "wrong")).status).toBe(403);
  // A stranger gets 200 like everybody else; that the message was ignored shows only in the tasks.
  expect((await send(8)).status).toBe(200);
  // The first try to send the answer meets a 503, so the answer arrives only if the job tries
  // again.
  isBusy = true;
  expect((await send(7)).status).toBe(200);
  // The chat is 70 + 7 = 77, unlike the sender's id 7, which shows that the answer goes to the
  // chat.
  expect(JSON.parse(await answerTo("sendMessage"))).toMatchObject({ chat_id: "77" });
  const titles = (await listTasksOf(ada)).map(({ title }) => title);
  expect(titles).not.toContain("Hello from 8");
});

test("SMS: the signature covers the address and every field", async () => {
  const credentials = { account_sid: "AC1", auth_token: "token", phone_number: "+15550001111" };
  const reply = await connect("sms", credentials, ["+15552223333"]);
  const { webhook_url: url } = await reply.clone().json();
  const post = await hookOf(reply);
  const form = { From: "+15552223333", Body: "When do you open?", MessageSid: "SM1" };
  // The public address, then each name followed directly by its value, in the order of the names:
  // Body, From, MessageSid.
  const signed = `${url}BodyWhen do you open?From+15552223333MessageSidSM1`;
  const headers = {
    "content-type": "application/x-www-form-urlencoded",
    "x-twilio-signature": createHmac("sha1", "token").update(signed).digest("base64"),
  };
  expect((await post(String(new URLSearchParams({ ...form, Body: "Changed" })), headers)).status).toBe(403);
  expect((await post(String(new URLSearchParams(form)), headers)).status).toBe(200);
  expect(Object.fromEntries(new URLSearchParams(await answerTo("/Messages.json")))).toMatchObject({
    To: "+15552223333",
    From: "+15550001111",
  });
  const { connectors } = await ada.json<{ connectors: object[] }>(`/v1/run/agents/${agentId}/connectors`);
  // The agent has Slack, Telegram and SMS connectors by now, so this covers the credentials of all
  // three.
  expect(JSON.stringify(connectors)).not.toMatch(/token|xoxb/);
});

test("only managers and whoever hired an agent connect it", async () => {
  const [bob, eve] = [await cloud.signUp("Bob", ada), await cloud.signUp("Eve")];
  const statusFor = async (who: TestAccount) =>
    (await who.request(`/v1/run/agents/${agentId}/connectors`, { kind: "slack", credentials: {} })).status;
  // Bob belongs to Ada's team but may not connect her agent; Eve is outside it and doesn't even
  // learn that it exists. Both checks come before the empty credentials are looked at.
  expect([await statusFor(bob), await statusFor(eve)]).toEqual([403, 404]);

  await ada.page("/dashboard/roles", { manager: bob.account.id });
  const post = await hookOf(
    await bob.request(`/v1/run/agents/${agentId}/connectors`, {
      kind: "telegram",
      credentials: { bot_token: "1:abc" },
      allowed_senders: ["7"],
    }),
  );
  const { secret_token } = JSON.parse(calls.at(-1)?.body ?? "");
  const send = (text: string) => {
    const message = { text, chat: { id: 7 }, from: { id: 7 } };
    const headers = { "x-telegram-bot-api-secret-token": secret_token };
    // The lengths of the three texts are 15, 19 and 27, so no update passes for a repeat of
    // another.
    return post(JSON.stringify({ update_id: text.length, message }), headers);
  };
  await send("While a manager");
  await ada.page("/dashboard/roles", { hr: bob.account.id });
  await send("No manager any more");
  const titles = (await listTasksOf(ada)).map(({ title }) => title);
  expect(titles).toContain("While a manager");
  expect(titles).not.toContain("No manager any more");
  const { items } = await ada.json<{ items: object[] }>("/v1/notifications");
  expect(items[0]).toMatchObject({ title: "Mia doesn't answer over Telegram any more" });

  // Whoever switches it on answers for it from then on.
  const { connectors } = await ada.json<{ connectors: { id: string; enabled: boolean }[] }>(
    `/v1/run/agents/${agentId}/connectors`,
  );
  // Only Bob's connector was switched off; those of the earlier tests are still on.
  const link = `/v1/run/connectors/${connectors.find(({ enabled }) => !enabled)?.id}`;
  // Bob still owns the connector, but switching it on also takes the right to the agent, which he
  // has lost.
  expect((await bob.request(link, { enabled: true }, "PATCH")).status).toBe(403);
  await ada.json(link, { enabled: true }, "PATCH");
  await send("Taken over by somebody else");
  expect((await listTasksOf(ada)).map(({ title }) => title)).toContain("Taken over by somebody else");
});

test("a control plane that nobody can reach says so", async () => {
  const local = await startTestControlPlane();
  try {
    const eve = await local.signUp("Eve");
    const { id } = await hire(eve, "Mia");
    const path = `/v1/run/agents/${id}/connectors`;
    expect(await eve.json(path)).toEqual({ connectors: [], reachable: false });
    // The empty credentials would be refused too, but whether anybody can reach the control plane
    // is checked first.
    const reply = await eve.request(path, { kind: "slack", credentials: {} });
    expect([reply.status, (await reply.json()).detail]).toEqual([
      409,
      expect.stringMatching(/no public address/),
    ]);
  } finally {
    await local.close();
  }
});

test("long answers are cut at lines, and never within a character", () => {
  // "one\ntwo" has 7 characters and the next line doesn't fit into 8; the line break at the cut is
  // dropped.
  expect(splitText("one\ntwo\nthree", 8)).toEqual(["one\ntwo", "three"]);
  // The emoji takes two UTF-16 units, so a cut after 4 would split it. The first part ends after 3
  // instead.
  expect(splitText("abc😀d", 4)).toEqual(["abc", "😀d"]);
});
