/*
 * Runs the registry sync against a local HTTP server that serves `pages` one by one, and checks
 * separately how registry names become ids and texts become categories. Each test starts with
 * fresh modules and an empty localStorage, because the sync keeps its state in both. A test
 * therefore gets the sync through `load`, sets `pages` before calling it, and reads from `asked`
 * or the server's request list what was really fetched.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sendJson, startTestServer, type TestServer } from "../../services/testing/httpServer.ts";
import type { RegistryEntry } from "./registry.ts";
import { categorizeRegistryServer, registryServerId } from "./registryNames.ts";

/**
 * The defaults make an entry that is accepted: an https remote, and "API" in the description,
 * which yields a category. `more` replaces whole members, so a test of packages has to empty
 * `remotes`, which would otherwise win.
 */
const entry = (name: string, more: RegistryEntry["server"] = {}, official = {}): RegistryEntry => ({
  server: {
    name,
    description: "Weather API",
    remotes: [{ type: "http", url: "https://x.example/mcp" }],
    ...more,
  },
  _meta: { "io.modelcontextprotocol.registry/official": { status: "active", isLatest: true, ...official } },
});

test.each([
  ["com.example/Weather-MCP-Server", "example-weather"],
  ["com.example/mcp_github_tools", "example-github-tools"],
  ["com.example/mcp", "example"],
  ["au.com.example/example", "example"],
  ["com.aftership/tracking-public", "aftership-tracking-public"],
  ["io.github.ada/notes", null],
  ["ai.smithery/notes", null],
  ["local/notes", null],
  ["com.../../etc", null],
])("%s is listed as %s", (name, id) => expect(registryServerId(name)).toBe(id));

// The first text also contains "cloud", but Payments stands before Infrastructure in the word
// list.
test.each([
  ["com.x/y Invoices in the cloud", "Payments"],
  ["com.x/y-server Plain", "Infrastructure"],
  ["com.x/y Observability", "Observability"],
  ["ai.x/y Plain", "AI & ML"],
  ["com.x/y CI/CD", "Developer Tools"],
  ["com.x/y Plain", null],
])("“%s” is of %s", (text, category) => expect(categorizeRegistryServer(text)).toBe(category));

/** The pages that the registry has at the moment; a number is a refusal. */
let pages: (RegistryEntry[] | number)[];
let registry: TestServer;
/**
 * Request addresses are relative, so `URL` needs a base to parse them.
 */
const asked = () =>
  registry.requests.map(({ url }) => Object.fromEntries(new URL(url, registry.url).searchParams));

beforeEach(async () => {
  vi.resetModules();
  localStorage.clear();
  registry = await startTestServer(({ url }, response) => {
    // The cursor is the index of a page: none reads page 0, which answers with "1" as long as
    // there is a second page.
    const at = Number(new URL(url, "http://x").searchParams.get("cursor") ?? 0);
    const page = pages[at];
    if (typeof page === "number") return sendJson(response, page, {});
    return { servers: page, metadata: at + 1 < pages.length ? { nextCursor: String(at + 1) } : {} };
  });
});
afterEach(async () => {
  vi.useRealTimers();
  await registry.close();
});
/**
 * Both imports have to come after the module reset, so that the address is set on the same
 * settings object that the sync reads.
 */
const load = async () => {
  const settings = await import("../../lib/buildSettings.ts");
  settings.buildSettings.mcpRegistryUrl = registry.url;
  return import("./registry.ts");
};

test("vendors' current servers are kept, and leave when they are withdrawn", async () => {
  // Only `Date` is faked; real timers keep the HTTP traffic going.
  vi.useFakeTimers({ toFake: ["Date"] });
  const { syncMcpRegistry } = await load();
  pages = [
    [
      entry("com.a/one"),
      entry("com.b/old", {}, { isLatest: false }),
      entry("com.c/plain", { remotes: [{ url: "http://c" }] }),
    ],
    [
      entry("com.d/npm", {
        remotes: [],
        packages: [{ registryType: "npm", identifier: "@d/mcp" }],
        title: "D ",
      }),
      entry("com.e/option", { remotes: [], packages: [{ registryType: "npm", identifier: "--call=evil" }] }),
    ],
  ];
  // The second call joins the sync already under way, so one set of requests serves both.
  const [first, again] = await Promise.all([syncMcpRegistry(), syncMcpRegistry()]);
  expect(again).toBe(first);
  expect(first.map(({ id, name, mcp }) => [id, name, mcp])).toEqual([
    ["a-one", "A One", { type: "http", url: "https://x.example/mcp" }],
    ["d-npm", "D", { command: "npx", args: ["-y", "@d/mcp"] }],
  ]);
  await syncMcpRegistry();
  expect(asked()).toMatchObject([
    { version: "latest", limit: "100", updated_since: "2026-08-04T23:21:53.158Z" },
    { cursor: "1" },
  ]);

  pages = [[entry("com.a/one", {}, { status: "deprecated" })], 500];
  // 25 hours exceed the cache's 24. The failure on the second page discards the withdrawal read on
  // the first and leaves the sync time as it was, so the next call asks again at once.
  vi.setSystemTime(Date.now() + 25 * 3_600_000);
  expect(await syncMcpRegistry(), "half a sync counts for nothing").toHaveLength(2);
  pages.length = 1;
  expect((await syncMcpRegistry()).map(({ id }) => id)).toEqual(["d-npm"]);
});

test("more than is read at once is read the next time", async () => {
  const { syncMcpRegistry } = await load();
  // One sync reads at most 12 pages; the second goes on at the stored cursor "12" and fetches the
  // last two, and the third finds the cache fresh.
  pages = Array.from({ length: 14 }, (_, page) => [entry(`com.v${page}/x`)]);
  expect(await syncMcpRegistry()).toHaveLength(12);
  expect(await syncMcpRegistry()).toHaveLength(14);
  await syncMcpRegistry();
  expect(registry.requests).toHaveLength(14);
});
