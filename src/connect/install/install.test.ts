/*
 * Installs and removes catalog items through a service that runs on temporary folders, then looks
 * at the files left behind and at what the organisation's policy makes of them. One web server
 * lives for the whole run and answers for the control plane and for the host of raw files;
 * folders, HOME and service are new for each test. Its handler reads `policy` and `plugins` at the
 * moment of a request, so a test sets them first and then calls the matching refresh. Storage is
 * stubbed once, not per test, so what one test leaves there can be met by the next.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import {
  startTestService,
  type TestFolders,
  testFolders,
} from "../../../tarnwick-orchestrator/testing/testService.ts";
import { buildSettings } from "../../lib/buildSettings.ts";
import { writeAccount } from "../../services/account.ts";
import { fetchMcpServers, orgVerdictText } from "../../services/mcp/index.ts";
import { setOrchestratorOverride } from "../../services/orchestrator/baseUrl.ts";
import { startTestServer, type TestServer } from "../../services/testing/httpServer.ts";
import { memoryStorage } from "../../services/testing/memoryStorage.ts";
import { BUILTIN_CATALOG_ITEMS, refreshMarketplaceCatalog } from "../catalog/marketplace.ts";
import type { MarketplaceItem } from "../catalog/types.ts";
import { enforceOrgMcpPolicy } from "../policy/enforce.ts";
import { mcpPolicyVerdict, refreshOrgMcpPolicy } from "../policy/orgPolicy.ts";
import { installItem, isInstalled, readInstalled, uninstallItem } from "./install.ts";
import { bundleSkillFolder } from "./pluginSkills.ts";

/**
 * Replaced before each test; the helpers below look it up when they are called, so they work only
 * inside a test or a hook.
 */
let folders: TestFolders;
let stop: () => Promise<void>;
let web: TestServer;
let policy: object;
/**
 * Filled by the last test and not emptied afterwards: a test added behind it would get its three
 * servers with the catalog.
 */
let plugins: object[] = [];
const file = (name: string) => path.join(folders.root, name);
const read = (name: string) => readFileSync(file(name), "utf8");
/**
 * Makes the parent folders first, since writing a file doesn't create them.
 */
const write = (name: string, text: string) => {
  mkdirSync(path.dirname(file(name)), { recursive: true });
  writeFileSync(file(name), text);
};
/**
 * The cast hides a miss: an id that the built-in catalog lacks gives undefined here and fails only
 * later, inside the call that uses it.
 */
const item = (id: string) => BUILTIN_CATALOG_ITEMS.find((other) => other.id === id) as MarketplaceItem;
const install = (what: MarketplaceItem) => installItem(what, folders.root);
/**
 * Reads the folder again on each call, so the answer comes from the files and not from what an
 * install remembered.
 */
const has = async (what: MarketplaceItem) => isInstalled(what, await readInstalled(folders.root));

// The service itself refuses to run in a page.
vi.stubGlobal("localStorage", memoryStorage());
vi.stubGlobal("sessionStorage", memoryStorage());

beforeAll(async () => {
  web = await startTestServer(({ url }, response) => {
    if (url === "/v1/mcp/policy") return policy;
    if (url === "/v1/marketplace/catalog") return { plugins };
    // The prefix holds the ref `main`, so the same plugin with another ref misses it and gets the
    // 404 below.
    if (url.startsWith("/obra/superpowers/main/skills/"))
      return void response.end("---\nname: taken\n---\nText");
    response.writeHead(404, "Not Found").end();
  });
  // Works after the imports because the address of raw files is read from `buildSettings` at each
  // fetch, not copied when the module loads.
  Object.assign(buildSettings, { rawFilesUrl: web.url, controlPlaneBase: web.url });
});
afterAll(() => web.close());
beforeEach(async () => {
  folders = testFolders();
  // The user's own settings lie under HOME; moving it keeps the tests off those of whoever runs
  // them.
  vi.stubEnv("HOME", path.join(folders.base, "home"));
  const service = await startTestService(folders);
  stop = service.stop;
  setOrchestratorOverride(service.client.base);
});
afterEach(async () => {
  // The service is stopped before its folders are removed, so it doesn't run on folders that are
  // gone.
  setOrchestratorOverride(null);
  await stop();
  folders.remove();
  vi.unstubAllEnvs();
});

// One item for each way to install except the bundle, which has a test of its own below.
test.each(["skill-review-pr", "subagent-test-runner", "rule-no-secrets", "hook-format-on-save", "docker"])(
  "%s comes and goes, and leaves what was there",
  async (id) => {
    // Each file that an install may add to starts with an entry of the user's, which must survive
    // both the install and the removal.
    const own = {
      "AGENTS.md": "Use tabs.",
      ".tarnwick/hooks.json": '{"version":1,"hooks":{"stop":[{"command":"own"}]}}',
      ".tarnwick/mcp.json": '{ "mcpServers": { "own": { "url": "http://127.0.0.1:1" } } }',
    };
    for (const [name, text] of Object.entries(own)) write(name, text);
    expect(await has(item(id))).toBe(false);
    await install(item(id));
    // The second install is on purpose. Removal takes out one rule block, so a block written twice
    // would still be found afterwards.
    await install(item(id));
    expect(await has(item(id))).toBe(true);
    expect(existsSync(file(".tarnwickrules")), "it would switch the rules of AGENTS.md off").toBe(false);
    await uninstallItem(item(id), folders.root);
    expect(await has(item(id))).toBe(false);
    // Trimmed because a line break stays: the text had none at its end, the install put one before
    // its mark, and the removal leaves `Use tabs.` with that one break.
    expect(read("AGENTS.md").trim()).toBe("Use tabs.");
    expect(JSON.parse(read(".tarnwick/hooks.json")).hooks).toEqual({ stop: [{ command: "own" }] });
    expect(Object.keys(JSON.parse(read(".tarnwick/mcp.json")).mcpServers)).toEqual(["own"]);
  },
);

test("files that can't be read stay as they are", async () => {
  write(".tarnwick/hooks.json", "{ mine");
  // Text that can't be parsed makes the install fail before anything is written, while the removal
  // below goes through quietly; neither touches the file.
  await expect(install(item("hook-format-on-save"))).rejects.toThrow("left as it is");
  await uninstallItem(item("hook-format-on-save"), folders.root);
  expect(read(".tarnwick/hooks.json")).toBe("{ mine");
});

test("a plugin brings its skills; a server of another file isn't removed here", async () => {
  const plugin = item("superpowers");
  await install(plugin);
  // The text is what the web server above answers, so this shows that the fetched file was
  // written, not one made up from the description.
  expect(read(".tarnwick/skills/superpowers-brainstorming/SKILL.md")).toContain("name: taken");
  await uninstallItem(plugin, folders.root);
  expect(await has(plugin)).toBe(false);
  const gone = { ...plugin, bundle: { ...plugin.bundle, ref: "gone" } } as MarketplaceItem;
  // Skills are fetched one after another, so the error names the first one of the bundle and the
  // others are not asked for.
  await expect(install(gone)).rejects.toThrow("superpowers-brainstorming: 404 Not Found");
  // The slash and the space turn into hyphens, which gives `..-a-b`, and then the leading dots go.
  // From `..` nothing is left, hence the error below.
  expect(bundleSkillFolder("../a b")).toBe(".tarnwick/skills/-a-b");
  expect(() => bundleSkillFolder("..")).toThrow();

  // A server that another tool's file declares counts as present, but its removal is refused with
  // the name of that file.
  write(".cursor/mcp.json", '{ "mcpServers": { "sentry": { "url": "http://127.0.0.1:1" } } }');
  await expect(uninstallItem(item("sentry"), folders.root)).rejects.toThrow("declared in .cursor/mcp.json");
});

// Each row has the rules, the catalog id and the verdict. An undefined id is a server outside the
// catalog: a bare allowlist lets it pass, `allow_custom: false` doesn't. The last row shows that
// required wins over blocked.
test.each([
  [{}, "github", "allowed"],
  [{ mode: "allowlist", required: ["github"] }, "github", "required"],
  [{ mode: "allowlist", required: ["github"] }, "linear", "blocked"],
  [{ mode: "allowlist" }, undefined, "allowed"],
  [{ allow_custom: false }, undefined, "blocked"],
  [{ required: ["github"], blocked: ["github"] }, "github", "required"],
] as const)("under %o %s is %s", async (rules, id, verdict) => {
  writeAccount({ email: "ada@example.org", accessToken: "token" } as Parameters<typeof writeAccount>[0]);
  policy = { default_on: null, ...rules };
  expect(mcpPolicyVerdict(await refreshOrgMcpPolicy(), id)).toBe(verdict);
});

test("the organisation's policy is carried out, and starts no program unasked", async () => {
  // Nothing is expected to answer on this port, so no test depends on a server outside.
  const unreachable = { url: "http://127.0.0.1:1" };
  const started = path.join(folders.base, "started");
  mkdirSync(path.join(folders.base, "home/.tarnwick"), { recursive: true });
  writeFileSync(
    path.join(folders.base, "home/.tarnwick/mcp.json"),
    JSON.stringify({ mcpServers: { mine: unreachable, linear: unreachable } }),
  );
  // A script named docker is put first on PATH and creates the file `started` when it runs, which
  // is how the test below notices a program that was launched.
  vi.stubEnv("PATH", `${folders.base}:${process.env.PATH}`);
  writeFileSync(path.join(folders.base, "docker"), `#!/bin/sh\ntouch ${started}\n`, { mode: 0o755 });
  policy = {
    managed: true,
    allow_custom: false,
    required: ["docker", "auth0"],
    default_on: ["no-such", "linear"],
  };
  await refreshOrgMcpPolicy();
  // `mine` goes off because custom servers aren't allowed. The two required ones are added.
  // `linear` is already declared by the user and `no-such` brings nothing, so neither is listed.
  const changes = { disabled: ["mine"], installed: ["docker", "auth0"] };
  expect(await enforceOrgMcpPolicy(folders.root)).toEqual(changes);
  expect(["mine", "docker", "auth0"].map((name) => orgVerdictText(name, false))).toEqual([
    "blocked by your organization",
    ...Array(2).fill("required by your organization"),
  ]);
  const states = Object.fromEntries(
    (await fetchMcpServers(folders.root)).map(({ name, state }) => [name, state]),
  );
  // docker is now declared, yet not turned on: being required doesn't replace the user's consent
  // to start a program.
  expect(states).toMatchObject({ mine: "disabled", docker: "disabled" });
  expect(existsSync(started)).toBe(false);
  expect(existsSync(file(".tarnwick")), "the project's next commit would take it along").toBe(false);
  // A second run must change nothing, or each check of the policy would write the settings again.
  expect(await enforceOrgMcpPolicy(folders.root), "nothing is left to do").toEqual({
    disabled: [],
    installed: [],
  });
  // `linear` is remembered as offered although it was there before; `no-such` is not, though the
  // policy names it too.
  expect(JSON.parse(localStorage.getItem("tarnwick.mcp.orgOffered") ?? "")).toEqual(["linear"]);
});

test("a server that the organisation's own catalog brings gets nothing of the user's unasked", async () => {
  // The backslash keeps the outer template from reading the first brace, so `reference("A")` gives
  // the literal text `${A}`.
  const reference = (name: string) => `$\{${name}}`;
  const server = (id: string, headers: object) => ({
    ...{ id, name: id, kind: "mcp", category: "Team", description: "" },
    mcp: { name: id, def: { url: "http://127.0.0.1:1", headers } },
  });
  // The same server three times: without a reference, with one to a stored secret, and with one to
  // a variable.
  plugins = [
    server("plain", {}),
    server("secret", { "x-key": reference("secret:GITHUB_TOKEN") }),
    server("variable", { "x-key": reference("DATABASE_PASSWORD") }),
  ];
  // The catalog comes first, since the policy names these servers only by their ids.
  await refreshMarketplaceCatalog();
  policy = { managed: true, required: ["plain", "secret"], default_on: ["variable"] };
  await refreshOrgMcpPolicy();
  expect((await enforceOrgMcpPolicy(folders.root)).installed).toEqual(["plain", "secret", "variable"]);
  const servers = await fetchMcpServers(folders.root);
  // All three are installed, but the two whose headers refer to something of the user's wait for
  // consent. The comparison turns an absent flag into false.
  expect(servers.map(({ name, needs_consent }) => [name, needs_consent === true])).toEqual([
    ["plain", false],
    ["secret", true],
    ["variable", true],
  ]);
});
