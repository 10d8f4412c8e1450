/*
 * Drives a control plane over HTTP, as a browser and a waiting computer would. A computer gets two
 * codes: it polls with the device code while a person approves the user code in a form. Polling
 * answers 428 while nobody has decided, 200 with tokens after approval and 410 once the code is
 * over. The forms answer 403 to what is refused and 429 after too many tries. Each test starts
 * with a fresh control plane in `cloud`, so accounts and counted tries don't carry over.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { UI_ORIGIN } from "../../src/lib/uiOrigins.ts";
import { startTestControlPlane, type TestControlPlane } from "../testing/testControlPlane.ts";
import { cookieOf, pollDevice, startDevice, submit } from "../testing/visitor.ts";

let cloud: TestControlPlane;
beforeEach(async () => {
  // With "first", one person can sign up without an invitation, and the next one is refused.
  cloud = await startTestControlPlane({ sign_up: "first" });
});
afterEach(async () => {
  // Some tests move the clock. It has to be set back even when they fail, or the next test would
  // start in the future.
  vi.useRealTimers();
  await cloud.close();
});

/**
 * The capital letter in the address is on purpose: the account is expected to hold it in lower
 * case. The workspace takes its name from the first word of the name, here "Ada".
 */
const ada = { name: "Ada Lovelace", email: "Ada@example.com", password: "correct horse" };

describe("signing in a computer", () => {
  test("the first person creates the account on the approval page, a later sign-in uses its password", async () => {
    const { url } = cloud;
    const first = await startDevice(url);
    expect((await pollDevice(url, first.device_code)).status).toBe(428);
    const page = await fetch(`${url}/auth/device?code=${first.user_code}&auto=1`);
    expect(await page.text()).toContain(first.user_code);
    expect((await pollDevice(url, first.device_code)).status, "opening the page approves nothing").toBe(428);

    // There is no account yet, so this form both creates it and approves the code. Further down,
    // the same fields only sign in.
    await submit(url, "/auth/device", { code: first.user_code, decision: "approve", ...ada });
    const tokens = (await (await pollDevice(url, first.device_code)).json()) as Record<string, string>;
    const me = (token: string | undefined) =>
      fetch(`${url}/api/auth/device/me`, { headers: { authorization: `Bearer ${token}` } });
    expect(await (await me(tokens.access_token)).json()).toMatchObject({
      email: "ada@example.com",
      name: "Ada Lovelace",
      tenant_name: "Ada's workspace",
    });

    const second = await startDevice(url);
    // All tries use the same code: a failed one must leave it waiting, so that the right password
    // can still approve it.
    const approve = (fields: object) =>
      submit(url, "/auth/device", { code: second.user_code, decision: "approve", ...fields });
    expect((await approve({ ...ada, password: "wrong" })).status).toBe(403);
    expect((await approve({ ...ada, email: "eve@example.com" })).status, "nobody else can sign up").toBe(403);
    expect((await pollDevice(url, second.device_code)).status).toBe(428);
    expect((await approve(ada)).status).toBe(200);
    expect((await pollDevice(url, second.device_code)).status).toBe(200);
  });

  test("only the application begins one, no web page", async () => {
    const start = (origin: string) =>
      fetch(`${cloud.url}/api/auth/device/start`, { method: "POST", headers: { origin } });
    const refused = await start("https://evil.example");
    expect(refused.status).toBe(403);
    // Without this header a browser doesn't let the foreign page read the reply.
    expect(refused.headers.get("access-control-allow-origin")).toBeNull();
    expect((await start(UI_ORIGIN)).status).toBe(200);
  });

  test("a reply that got lost can be fetched again for a minute, and only its tokens count", async () => {
    const { url } = cloud;
    const { device_code, user_code } = await startDevice(url);
    await submit(url, "/auth/device", { code: user_code, decision: "approve", ...ada });
    // Polls twice after one approval. The second reply brings new tokens, and those of the first
    // stop working.
    const lost = (await (await pollDevice(url, device_code)).json()) as Record<string, string>;
    const kept = (await (await pollDevice(url, device_code)).json()) as Record<string, string>;
    const status = async (token: string | undefined) =>
      (await fetch(`${url}/v1/modules`, { headers: { authorization: `Bearer ${token}` } })).status;
    expect(await status(lost.api_token)).toBe(401);
    expect(await status(kept.api_token)).toBe(200);
    // Only Date is faked. Timers stay real, since the requests to the server depend on them. 61
    // seconds are just over the minute.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 61_000 });
    expect((await pollDevice(url, device_code)).status).toBe(410);
  });

  test("a refused or expired code ends the wait", async () => {
    const { url } = cloud;
    const refused = await startDevice(url);
    await submit(url, "/auth/device", { code: refused.user_code, decision: "refuse" });
    expect((await pollDevice(url, refused.device_code)).status).toBe(410);
    const late = await startDevice(url);
    // 601 seconds are one more than ten minutes. Neither the computer nor the person can use the
    // code after that.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 601_000 });
    expect((await pollDevice(url, late.device_code)).status).toBe(410);
    const reply = await submit(url, "/auth/device", { code: late.user_code, decision: "approve", ...ada });
    expect(reply.status).toBe(410);
  });

  test("another site can't approve in the name of a signed-in browser", async () => {
    const { url } = cloud;
    const cookie = cookieOf(await submit(url, "/auth/sign-up", ada));
    const { device_code, user_code } = await startDevice(url);
    // No address and no password: the cookie alone would say who approves.
    const form = { code: user_code, decision: "approve" };
    // Changes only the port, say from 41873 to 1. That is another origin on the same host, and
    // since cookies don't heed ports, a browser would send the cookie along.
    const foreign = url.replace(/\d+$/, "1");
    expect((await submit(url, "/auth/device", form, cookie, foreign)).status).toBe(403);
    expect((await pollDevice(url, device_code)).status).toBe(428);
    const page = await fetch(`${url}/auth/device?code=${user_code}`, { headers: { cookie } });
    // Keeps browsers from showing the page in a frame, where another site could lure somebody into
    // clicking the button.
    expect(page.headers.get("content-security-policy")).toContain("frame-ancestors 'none'");
  });
});

test("guessing a password is stopped, also by tries at the same time", async () => {
  const { url } = cloud;
  await submit(url, "/auth/sign-up", ada);
  // All twelve are under way together. If a try were counted only after its password was checked,
  // all of them could pass the limit of ten.
  const tries = Array.from({ length: 12 }, () =>
    submit(url, "/auth/sign-in", { email: ada.email, password: "guess" }),
  );
  const statuses = (await Promise.all(tries)).map(({ status }) => status);
  expect(statuses.filter((status) => status === 403)).toHaveLength(10);
  expect((await submit(url, "/auth/sign-in", ada)).status, "the right one has to wait as well").toBe(429);
});

describe("a server that others reach", () => {
  // The visitor is the last address in the header. The first one stays the same for everybody: if
  // the server went by it, the tests below would see one single visitor. Redirects aren't
  // followed, so that a successful sign-in shows as 302.
  const from = (visitor: string, path: string, form: Record<string, string>) =>
    fetch(cloud.url + path, {
      method: "POST",
      headers: { origin: cloud.url, "x-forwarded-for": `203.0.113.9, ${visitor}` },
      body: new URLSearchParams(form),
      redirect: "manual",
    });
  beforeEach(async () => {
    // The outer beforeEach has already started one. It is closed before `cloud` is replaced, as
    // the outer afterEach closes only the last.
    await cloud.close();
    cloud = await startTestControlPlane({ sign_up: "first" }, { publicUrl: "https://tarnwick.example.com" });
  });

  test("belongs to whoever knows the code that it printed", async () => {
    // Tries both forms that can create the first account. With the right code, the sign-up creates
    // it and redirects (302), and the approval then finds the account and answers 200.
    const ways = async (form: Record<string, string>) => {
      const { user_code: code } = await startDevice(cloud.url);
      const replies = [
        await from("1.1.1.1", "/auth/sign-up", form),
        await from("1.1.1.1", "/auth/device", { ...form, code, decision: "approve" }),
      ];
      return replies.map(({ status }) => status);
    };
    expect(await ways(ada)).toEqual([403, 403]);
    expect(await ways({ ...ada, first_account_code: "AAAA-AAAA" })).toEqual([403, 403]);
    // The code counts in lower case too, as somebody may type it.
    const first_account_code = cloud.services.firstAccountCode.toLowerCase();
    expect(await ways({ ...ada, first_account_code })).toEqual([302, 200]);
  });

  test("whoever guesses shuts nobody else out", async () => {
    await cloud.signUp("Ada");
    const guess = { email: ada.email, password: "guess" };
    // Uses up both limits from one address: wrong passwords, and codes that don't exist. After
    // that even the right ones get 429 there, while the same forms work from another address.
    for (let n = 0; n < 10; n++) await from("1.1.1.1", "/auth/sign-in", guess);
    for (let n = 0; n < 30; n++) await from("1.1.1.1", "/auth/device", { code: "AAAA-AAAA" });
    const { user_code: code } = await startDevice(cloud.url);
    const approve = { ...ada, code, decision: "approve" };
    expect((await from("1.1.1.1", "/auth/device", approve)).status).toBe(429);
    expect((await from("1.1.1.1", "/auth/sign-in", ada)).status).toBe(429);
    expect((await from("2.2.2.2", "/auth/device", approve)).status).toBe(200);
    expect((await from("2.2.2.2", "/auth/sign-in", ada)).status).toBe(302);
  });

  test("guesses from ever new places are stopped, not those who sign in where they did before", async () => {
    await cloud.signUp("Ada");
    expect((await from("2.2.2.2", "/auth/sign-in", ada)).status).toBe(302);
    const guess = { email: ada.email, password: "guess" };
    // `n` stands in the fourth group, so each try comes from another /64 network and a limit per
    // visitor never fills. What stops them has to count across places: of 55 tries at most 50 get
    // as far as a 403.
    const tries = Array.from({ length: 55 }, (_, n) => from(`2001:db8:0:${n}::1`, "/auth/sign-in", guess));
    const statuses = (await Promise.all(tries)).map(({ status }) => status);
    expect(statuses.filter((status) => status === 403).length).toBeLessThanOrEqual(50);
    expect(statuses).toContain(429);
    expect((await from("2.2.2.2", "/auth/sign-in", ada)).status).toBe(302);
  });
});

test("an invitation lets one person join the workspace", async () => {
  const { url } = cloud;
  const cookie = cookieOf(await submit(url, "/auth/sign-up", ada));
  expect(await (await submit(url, "/dashboard/invite", {}, cookie)).text()).toContain(
    "Enter an e-mail address.",
  );
  const page = await (await submit(url, "/dashboard/invite", { email: "Bob@example.com" }, cookie)).text();
  const invitation = /invitation=([\w-]+)/.exec(page)?.[1] ?? "";
  // What was meant for a colleague before that one came must not go to whoever takes the address first.
  const join = (name: string) =>
    submit(url, "/auth/sign-up", {
      invitation,
      name,
      email: "colleague@example.com",
      password: "long enough",
    });
  const bob = await join("bob");
  expect(bob.status).toBe(302);
  // The first sign-up has used up the invitation.
  expect((await join("eve")).status).toBe(403);
  const dashboard = await fetch(`${url}/dashboard`, {
    headers: { cookie: cookieOf(bob), accept: "text/html" },
  });
  const text = await dashboard.text();
  expect(text).toContain("Ada&#39;s workspace");
  expect(text).toContain("bob@example.com");
  expect(text).not.toContain("colleague@example.com");
  expect(
    (await submit(url, "/dashboard/invite", { email: "eve@example.com" }, cookieOf(bob))).status,
    "members can't invite",
  ).toBe(403);
});

test("an invitation that went to a wrong address is seen and taken back", async () => {
  const { url } = cloud;
  const cookie = cookieOf(await submit(url, "/auth/sign-up", ada));
  const page = await (await submit(url, "/dashboard/invite", { email: "wrong@example.com" }, cookie)).text();
  // The page holds two values: the one in the link lets somebody join, the one in the hidden field
  // names the invitation to take back.
  const link = /invitation=([\w-]+)/.exec(page)?.[1] ?? "";
  const invitation = /name="invitation" value="(\w+)"/.exec(page)?.[1] ?? "";
  expect(page).toContain("Take back the invitation of wrong@example.com");
  expect((await submit(url, "/dashboard/withdraw-invitation", { invitation }, cookie)).status).toBe(302);
  const join = { invitation: link, name: "Eve", email: "wrong@example.com", password: "long enough" };
  expect((await submit(url, "/auth/sign-up", join)).status).toBe(403);
});

test("after signing in, the browser never leaves for another site", async () => {
  // Browsers read "//host" as another site with the same scheme. They also take a backslash for a
  // slash and drop tabs, so the last two mean the same as the second.
  for (const next of ["https://evil.example", "//evil.example", "/\\evil.example", "/\t/evil.example"]) {
    const reply = await submit(cloud.url, "/auth/sign-up", { ...ada, email: `${Math.random()}@x.io`, next });
    expect(reply.headers.get("location") ?? "/dashboard").toBe("/dashboard");
  }
});
