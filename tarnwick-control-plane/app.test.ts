/*
 * Sends real HTTP requests to one running control plane and checks first what stands before the
 * routes (token, preflight, body limits), then a sample of the features behind them. The server
 * and two accounts, Ada and the unrelated Eve, are made once and shared, so what one test saves is
 * still there for the next. Eve mostly plays the outsider: she asks for Ada's data with the right
 * ids and must neither see nor change it. The server runs in the test's own process, which lets
 * one test reach its database directly.
 */
import { describe, expect, test } from "vitest";
import type { Target } from "../src/lib/target.ts";
import type { Account } from "./accounts/accounts.ts";
import { listNotifications, notify } from "./notifications/notifications.ts";
import { startTeam } from "./testing/team.ts";
import type { TestAccount } from "./testing/testControlPlane.ts";

const { cloud, ada } = await startTeam("Ada");
const eve = await cloud.signUp("Eve");

const API = [
  ["GET", "/v1/models"],
  ["POST", "/v1/chat"],
  ["POST", "/v1/chat/completions"],
  ["POST", "/v1/edit"],
  ["POST", "/v1/tab/complete"],
  ["POST", "/v1/tab/event"],
  ["GET", "/v1/modules"],
  ["GET", "/v1/notifications"],
  ["POST", "/v1/remote/devices"],
  ["GET", "/v1/mcp/policy"],
  ["POST", "/v1/marketplace/suggest"],
  ["GET", "/v1/memory"],
  ["POST", "/v1/index/upload"],
  ["POST", "/v1/index/query"],
  ["GET", "/v1/index/files"],
  ["POST", "/v1/index/cut"],
  ["POST", "/v1/feedback"],
  ["POST", "/v1/events"],
  ["GET", "/v1/billing/pools"],
  ["GET", "/v1/org/cloud-settings"],
  ["GET", "/v1/chat-library"],
  ["POST", "/v1/files"],
  ["GET", "/v1/core/repos"],
  ["GET", "/v1/not-there"],
] as const;

describe.each(API)("%s %s", (method, path) => {
  test("wants a token, which a browser's session isn't", async () => {
    const session = ada.cookie.split("=")[1];
    // In turn: nothing, the session's value passed off as a token, and the cookie as a browser
    // would send it. The last shows that a signed-in browser can't be made to use the API by
    // another page.
    for (const headers of [{}, { authorization: `Bearer ${session}` }, { cookie: ada.cookie }]) {
      const reply = await fetch(cloud.url + path, { method, headers: headers as Record<string, string> });
      expect(reply.status).toBe(401);
    }
  });
  test("lets a page ask beforehand without one", async () => {
    const headers = {
      origin: "app://bundle",
      "access-control-request-method": method,
      "access-control-request-headers": "authorization,content-type",
    };
    // A browser sends this question without the token. Were it to pass through the token check
    // first, it would get 401 and the real call would not be made.
    const reply = await fetch(cloud.url + path, { method: "OPTIONS", headers });
    expect(reply.status).toBe(204);
    expect(reply.headers.get("access-control-allow-headers")).toContain("authorization");
  });
});

test("strangers can't have large bodies read", async () => {
  const send = async (path: string, size: number, headers: Record<string, string> = {}) => {
    // The wrapping adds 18 characters, so a size of 200,000 makes a body of 200,018.
    const body = `{"device_code":"${"x".repeat(size)}"}`;
    const options = { method: "POST", headers: { "content-type": "application/json", ...headers }, body };
    return (await fetch(cloud.url + path, options)).status;
  };
  // The first four fall under the small limit for visitors. Addresses below `/hooks/` have a wider
  // one, so there the same body passes and it is the unknown address that gets 404.
  for (const path of ["/api/auth/device/token", "/auth/sign-in", "/book/x", "/v1/help/x", "/hooks/run/x"])
    expect(await send(path, 200_000), path).toBe(path.startsWith("/hooks/") ? 404 : 413);
  // 401 and not 413: the token is checked before the body is received, so its size doesn't come
  // into it.
  expect(await send("/v1/events", 30_000_000)).toBe(401);
  const authorization = `Bearer ${ada.apiToken}`;
  // With a token 1 MB is let through and fails only because the fields aren't those of feedback;
  // 30 MB is stopped by its size.
  expect(await send("/v1/feedback", 1_000_000, { authorization })).toBe(422);
  expect(await send("/v1/feedback", 30_000_000, { authorization })).toBe(413);
});

test("health names the process", async () => {
  const health = await (await fetch(`${cloud.url}/health`)).json();
  expect(health).toMatchObject({ pid: process.pid });
});

test("memories are kept per account and found by repository and scope", async () => {
  const item = await ada.json("/v1/memory", {
    content: "Use tabs",
    scope: "repo",
    repo_id: "r1",
    source: "shell",
  });
  await ada.json("/v1/memory", { content: "Likes tea", scope: "user", repo_id: null, source: "shell" });
  const contents = async (who: TestAccount, query: string) =>
    (await who.json<{ content: string }[]>(`/v1/memory?${query}`)).map(({ content }) => content);
  expect(await contents(ada, "")).toEqual(["Use tabs", "Likes tea"]);
  expect(await contents(ada, "repo_id=r1&scope=repo")).toEqual(["Use tabs"]);
  expect(await contents(eve, "repo_id=r1&scope=repo")).toEqual([]);
  // Eve gets the answer for an id that doesn't exist, so she doesn't learn that it is someone's.
  expect((await eve.request(`/v1/memory/${item.id}`, undefined, "DELETE")).status).toBe(404);
  expect((await ada.request(`/v1/memory/${item.id}`, undefined, "DELETE")).status).toBe(204);
  expect(await contents(ada, "scope=repo")).toEqual([]);
});

test("the code index finds parts of names, replaces chunks and keeps accounts apart", async () => {
  // Path and `chunk_idx` together say which chunk is meant: sending the same pair again replaces
  // the content.
  const chunk = (path: string, content: string) => ({ path, chunk_idx: 0, content, content_hash: "x" });
  const upload = (chunks: object[]) => ada.json("/v1/index/upload", { repo_id: "/home/dev/app", chunks });
  const find = async (who: TestAccount, query: string) =>
    (
      await who.json<{ path: string }[]>("/v1/index/query", { repo_id: "/home/dev/app", query, top_k: 8 })
    ).map(({ path }) => path);
  const login = chunk("src/login.ts", "export function parseUserName(text: string) {}");
  const cart = chunk("src/cart.ts", "const total = prices.reduce(add)");
  expect(await upload([login, cart])).toEqual({ indexed: 2 });
  expect(await find(ada, "where is the user parsed?")).toEqual(["src/login.ts"]);
  // The quote and the open `NEAR(` are operators in full-text search syntax. They have to be taken
  // as plain words, or the query would fail.
  expect(await find(ada, 'total" OR NEAR(')).toEqual(["src/cart.ts"]);
  expect(await find(eve, "user")).toEqual([]);
  // Where it is defined comes before where it is used, however often.
  await upload([chunk("src/home.ts", "parseUserName(user); greet(user); showUser(user.name)")]);
  // `src/home.ts` has "user" five times and `src/login.ts` once, yet the definition comes first.
  expect(await find(ada, "parse the user's name")).toEqual(["src/login.ts", "src/home.ts"]);
  await upload([chunk("src/login.ts", "empty"), chunk("src/home.ts", "empty")]);
  expect(await find(ada, "user")).toEqual([]);

  const files = () => ada.json("/v1/index/files?repo_id=/home/dev/app");
  // The same path with index 1 adds a second chunk beside the first, so the file then lists two
  // hashes.
  await upload([{ ...cart, chunk_idx: 1, content: "function payInvoice() {}", content_hash: "y" }]);
  expect(await files()).toEqual([
    { path: "src/cart.ts", hashes: ["x", "y"] },
    { path: "src/home.ts", hashes: ["x"] },
    { path: "src/login.ts", hashes: ["x"] },
  ]);
  // `chunks` is how many a file has left: 1 keeps index 0 and drops index 1, and 0 removes the
  // file from the index.
  const ends = [
    { path: "src/cart.ts", chunks: 1 },
    { path: "src/home.ts", chunks: 0 },
    { path: "src/login.ts", chunks: 0 },
  ];
  const cut = (who: TestAccount) =>
    who.request("/v1/index/cut", { repo_id: "/home/dev/app", files: ends }).then(({ status }) => status);
  // Eve's call succeeds but reaches only her own index, though the `repo_id` is the same.
  expect(await cut(eve)).toBe(204);
  expect(await find(ada, "invoice")).toEqual(["src/cart.ts"]);
  expect(await cut(ada)).toBe(204);
  expect(await find(ada, "invoice")).toEqual([]);
  expect(await files()).toEqual([{ path: "src/cart.ts", hashes: ["x"] }]);
});

test("feedback reaches the owner as a notification, which can be read once", async () => {
  await ada.json("/v1/feedback", { message: "The cart is empty", context: { plan: "free" } });
  type List = { items: { id: string; title: string; read_at: string | null }[]; unread: number };
  const list = () => ada.json<List>("/v1/notifications?limit=30");
  // The count is compared with this first reading, since the account is shared with other tests.
  const { items, unread } = await list();
  expect(items[0]).toMatchObject({ title: "Feedback from Ada", read_at: null });
  await eve.json("/v1/notifications/read", { ids: [items[0]?.id] });
  expect((await list()).unread).toBe(unread);
  await ada.json("/v1/notifications/read", { ids: [items[0]?.id] });
  expect((await list()).unread).toBe(unread - 1);

  // One that comes while the reader marks all that they see.
  const until = new Date().toISOString();
  // Without the pause the next notification could get the same millisecond as `until` and be
  // marked as well.
  await new Promise((resolve) => setTimeout(resolve, 5));
  await ada.json("/v1/feedback", { message: "And slow", context: { plan: "free" } });
  await ada.json("/v1/notifications/read", { all: true, until });
  expect((await list()).unread).toBe(1);
  await ada.json("/v1/notifications/read", { all: true });
  expect((await list()).unread).toBe(0);
});

test("the bell takes as long for years of unread notifications as for a few", () => {
  const { db } = cloud.services;
  const target = (id: number) => ({ module: "manage", kind: "issue", id: String(id) }) as const;
  db.transaction(() => {
    for (let n = 0; n < 1000; n++) notify(db, eve.account.id, { title: `Issue ${n}`, target: target(n) });
  });
  const lookedAt: string[] = [];
  // `push` returns the new length, which is above 0, so this notes the id and then decides by
  // whether it is even.
  const isEven = (_: Account, { id }: Target) => lookedAt.push(id) > 0 && Number(id) % 2 === 0;
  const { items, unread } = listNotifications({ db, mayOpen: isEven }, eve.account, 30);
  // Newest first with the odd ones left out: from 998 down to 998 - 2 * 29 = 940.
  expect(items.map(({ title }) => title)).toEqual(
    Array.from({ length: 30 }, (_, n) => `Issue ${998 - 2 * n}`),
  );
  // 500 may be opened, but counting stops at 100. Those lie among the newest 200, so fewer than
  // 300 need a look.
  expect(unread).toBe(100);
  expect(lookedAt.length).toBeLessThan(300);
});

test("what the application shows whole is a plain sentence", async () => {
  const reply = await ada.request("/v1/feedback", { message: " " });
  expect(reply.status).toBe(422);
  expect(await reply.text()).toBe("Write a message first.");
});

test("the owner decides on modules, MCP servers and the cloud limit", async () => {
  await ada.page("/dashboard/modules", { enabled: "run" });
  const { modules } = await ada.json<{ modules: { id: string; org_enabled: boolean }[] }>("/v1/modules");
  // "build" is on although the form named only "run".
  expect(modules.filter((module) => module.org_enabled).map(({ id }) => id)).toEqual(["build", "run"]);
  await ada.page("/dashboard/mcp-policy", { managed: "on", allowlist: "on", allowed: "github, linear" });
  expect(await ada.json("/v1/mcp/policy")).toMatchObject({
    managed: true,
    mode: "allowlist",
    allowed: ["github", "linear"],
    allow_custom: false,
  });
  expect(await eve.json("/v1/mcp/policy")).toMatchObject({
    managed: false,
    mode: "open",
    allow_custom: true,
  });
  expect(await ada.json("/v1/org/cloud-settings")).toEqual({
    team_follow_ups: false,
    cloud_spend_limit_usd: null,
  });
  // A limit of 0 has to come back as 0 and not turn into null, the value before one was set.
  const saved = { team_follow_ups: true, cloud_spend_limit_usd: 0 };
  expect(await ada.json("/v1/org/cloud-settings", saved, "PUT")).toEqual(saved);
  // From a page that was opened before.
  const read = { team_follow_ups: false, cloud_spend_limit_usd: null };
  // `read` is what the page had loaded. The limit is null in both, so it wasn't changed here and
  // the saved 0 stays; only `team_follow_ups` differs and is written.
  const change = { ...read, team_follow_ups: true, read };
  expect(await ada.json("/v1/org/cloud-settings", change, "PUT")).toEqual(saved);
});

test("a change that is sent again is made once, for whoever sent it", async () => {
  const add = async (who: TestAccount, id: string, title = "Plan") => {
    const times = { starts_at: "2026-05-04T09:00:00Z", ends_at: "2026-05-04T10:00:00Z", tz: "UTC" };
    const reply = await fetch(`${cloud.url}/v1/calendar/events`, {
      method: "POST",
      headers: {
        authorization: `Bearer ${who.apiToken}`,
        "content-type": "application/json",
        "idempotency-key": id,
      },
      body: JSON.stringify({ ...times, title }),
    });
    return `${reply.status} ${(await reply.json()).id}`;
  };
  // What was refused may be tried anew.
  expect(await add(ada, "one", "")).toMatch("422");
  // Both are under way at once, so the second can't rely on a finished answer being there already.
  const both = await Promise.all([add(ada, "one"), add(ada, "one")]);
  expect([...both, await add(ada, "one")]).toEqual(Array(3).fill(both[0]));
  expect(both[0]).toMatch(/^201 mtg/);
  expect(await add(ada, "two")).not.toBe(both[0]);
  // The same key from another account is another change.
  expect(await add(eve, "one")).not.toBe(both[0]);
});
