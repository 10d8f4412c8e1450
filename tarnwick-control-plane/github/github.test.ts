import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import { listen } from "../../system/testing/listen.ts";
import { findReadableRun } from "../cloud-runs/records.ts";
import { git } from "../hosted-git/git.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { createGitClient } from "../testing/gitClient.ts";
import { type GithubServer, startGithubServer } from "../testing/githubServer.ts";
import {
  readEvents,
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";
import {
  cloneSource,
  copiesIn,
  copyOf,
  newestCommit,
  openSource,
  pushCommits,
  RESULT,
} from "../workplace/source.ts";
import { githubAccess, githubFetch, githubRepository, whyNoPush } from "./access.ts";
import { installationToken } from "./app.ts";

let github: GithubServer;
let cloud: TestControlPlane;
let ada: TestAccount;
let bob: TestAccount;
let eve: TestAccount;

beforeAll(async () => {
  github = await startGithubServer();
  cloud = await startTestControlPlane({ github: github.settings });
  ada = await cloud.signUp("Ada");
  bob = await cloud.signUp("Bob", ada);
  eve = await cloud.signUp("Eve");
  github.users.ada = { id: 1, login: "ada-gh", roles: { engines: "admin" } };
  github.users.eve = { id: 2, login: "eve-gh", roles: { engines: "member" } };
  const selected = { suspended_at: null, repository_selection: "selected" } as const;
  github.installations.push(
    {
      id: 11,
      account: { id: 1, login: "ada-gh", type: "User" },
      ...selected,
      repositories: ["ada-gh/totals"],
    },
    {
      id: 12,
      account: { id: 9, login: "engines", type: "Organization" },
      ...selected,
      repositories: ["engines/core"],
    },
  );
});
afterAll(async () => {
  await cloud.close();
  await github.close();
});

const link = (who: TestAccount, installation_id: number) =>
  who.request("/v1/github/installations", { installation_id });
const connect = (who: TestAccount, token: string) => who.request("/v1/github/account", { token }, "PUT");

test("an installation opens its repositories only to a workspace whose member administers it", async () => {
  expect(await (await link(eve, 12)).text()).toContain("Connect your GitHub account first");
  expect((await connect(eve, "wrong")).status).toBe(422);
  await connect(eve, "eve");
  for (const id of [11, 12, 13]) expect((await link(eve, id)).status).toBe(403);
  await connect(ada, "ada");
  for (const id of [11, 12]) expect((await link(ada, id)).status).toBe(201);

  const status = await bob.json("/v1/github");
  expect(status).toMatchObject({
    configured: true,
    install_url: expect.stringContaining("/github-apps/tarnwick-runs/"),
  });
  expect(status.installations).toEqual([
    {
      installation_id: 11,
      account_login: "ada-gh",
      suspended: false,
      repository_selection: "selected",
      repositories: ["ada-gh/totals"],
    },
    {
      installation_id: 12,
      account_login: "engines",
      suspended: false,
      repository_selection: "selected",
      repositories: ["engines/core"],
    },
  ]);
  expect((await eve.json("/v1/github")).installations).toEqual([]);
  expect((await eve.request("/v1/github/installations/12", undefined, "DELETE")).status).toBe(404);
});

test("who comes back from GitHub is connected, or told what is left to do", async () => {
  await ada.request("/v1/github/installations/12", undefined, "DELETE");
  const { install_url } = await ada.json<{ install_url: string }>("/v1/github");
  const state = new URL(install_url).searchParams.get("state") ?? "";
  const comeBack = async (who: TestAccount, query: Record<string, string>) =>
    (await who.page(`/github/installed?${new URLSearchParams(query)}`)).text();

  expect(await comeBack(ada, { setup_action: "request" })).toContain("GitHub has asked an owner");
  // Begun at GitHub itself, or with somebody else's link.
  expect(await comeBack(ada, { installation_id: "12" })).toMatch(/One step is left.*<code>12<\/code>/s);
  expect(await comeBack(eve, { installation_id: "12", state })).toContain("This link isn&#39;t yours");
  expect((await ada.json("/v1/github")).installations).toHaveLength(1);
  expect(await comeBack(ada, { installation_id: "12", state })).toContain("Your repositories are connected");
  expect((await ada.json("/v1/github")).installations).toHaveLength(2);
});

test("a run clones and pushes by the installation, and by nothing in an address or a file", async () => {
  await github.addRepository("engines/core");
  const access = await githubAccess(cloud.services, bob.account, "github.invalid/engines/core");
  expect(access).toBeNull();
  const mine = await githubAccess(cloud.services, bob.account, `${github.settings.host}/engines/core`);
  if (!mine) throw new Error("The address wasn't recognized.");
  expect(mine.canPush).toBe(true);
  expect(JSON.stringify(mine.url)).not.toContain("ghs_");
  const run = createGitClient(mine.environment);
  await run.git("", "clone", "-q", mine.url, "work");
  await run.push("work", "main", { "a.txt": "by an agent\n" });
  const theirs = await githubAccess(cloud.services, eve.account, mine.url);
  expect(theirs?.environment).not.toEqual(mine.environment);
  run.remove();
});

test("a suspended installation is named to those whose runs it keeps out", async () => {
  const [, engines] = github.installations as [object, GithubServer["installations"][number]];
  engines.suspended_at = new Date().toISOString();
  github.endTokens();
  const repository = { owner: "engines", name: "core" };
  const reason = /opens engines's repositories is suspended at GitHub/;
  await expect(githubFetch(cloud.services, bob.account, "/repos/engines/core")).rejects.toThrow(reason);
  expect(await whyNoPush(cloud.services, bob.account, repository)).toMatch(reason);
  engines.suspended_at = null;
  expect(await whyNoPush(cloud.services, bob.account, repository)).toBeNull();
});

test("a push outlasts a moment in which GitHub is down", async () => {
  const signal = AbortSignal.timeout(60_000);
  const address = `${github.settings.host}/engines/core`;
  const source = await openSource(cloud.services, bob.account, address, { signal });
  const folder = mkdtempSync(path.join(tmpdir(), "outage-"));
  mkdirSync(copiesIn(folder));
  await cloneSource(source, copyOf(folder), signal);
  await git(copyOf(folder), ["update-ref", RESULT, "refs/heads/main"]);
  github.outage.left = 1;
  await pushCommits(source, folder, "topic", RESULT, signal);
  expect(github.outage.left).toBe(0);
  expect(await newestCommit(source, "topic", signal)).toMatch(/^[0-9a-f]{40}$/);
  rmSync(folder, { recursive: true, force: true });
});

test("the access stays at GitHub, wherever git is sent on to", async () => {
  const packet = (line: string) => (line.length + 4).toString(16).padStart(4, "0") + line;
  const greeting = `${packet("# service=git-upload-pack\n")}0000${packet("version 2\n")}${packet("ls-refs\n")}0000`;
  const shown: (string | undefined)[] = [];
  const stranger = createServer(({ method, headers }, reply) => {
    shown.push(headers.authorization);
    const type = `application/x-git-upload-pack-${method === "GET" ? "advertisement" : "result"}`;
    reply.writeHead(200, { "content-type": type }).end(method === "GET" ? greeting : "0000");
  });
  const { url, close } = await listen(stranger);
  github.moved["engines/core"] = `${url}/core.git`;
  const access = await githubAccess(cloud.services, bob.account, `${github.settings.host}/engines/core`);
  expect(access?.canPush).toBe(true);
  const run = createGitClient(access?.environment);
  await run.git("", "ls-remote", access?.url ?? "");
  expect(shown).toEqual([undefined, undefined]);
  run.remove();
  delete github.moved["engines/core"];
  await close();
});

test("an agent's work on GitHub becomes a pull request there", async () => {
  const html_url = "https://github.com/engines/core/pull/1";
  let opened: object = {};
  github.answers["POST /repos/engines/core/pulls"] = (body: object) => {
    opened = body;
    return { html_url };
  };
  const { id } = await bob.json<{ id: string }>("/v1/agent/sessions", {
    prompt: "create b.txt with hello",
    repo_url: `${github.settings.host}/engines/core`,
  });
  const run = await vi.waitFor(
    async () => {
      const record = await bob.json<CloudRunRecord>(`/v1/agent/sessions/${id}`);
      expect(record.finished_at).toBeTruthy();
      return record;
    },
    { timeout: 60_000, interval: 100 },
  );
  expect(run).toMatchObject({ state: "succeeded", pr_url: html_url });
  expect(opened).toMatchObject({ head: run.branch, base: "main" });
});

test.each<[string, unknown, string | null]>([
  ["archived", { archived: true, permissions: { push: true } }, "is archived"],
  ["only to be read", { permissions: { push: false } }, "may only read engines/core"],
  [
    "behind another sign-in",
    new Response(null, {
      status: 403,
      headers: { "x-github-sso": "required; url=https://sso.example.com/" },
    }),
    "https://sso.example.com/",
  ],
  ["open to them", { permissions: { push: true } }, null],
])("of a repository that is %s, a run's starter learns it before the work", async (_, answer, reason) => {
  const place = "GET /repos/engines/core";
  github.answers[place] = answer;
  const repository = { owner: "engines", name: "core" };
  const told = await whyNoPush(cloud.services, eve.account, repository);
  expect(told).toEqual(reason && expect.stringContaining(reason));
  if (reason?.includes("archived")) {
    const repo_url = `${github.settings.host}/engines/core`;
    const task = { prompt: "create d.txt with hello", repo_url };
    const { id } = await bob.json<{ id: string }>("/v1/agent/sessions", task);
    const events = JSON.stringify(await readEvents(await bob.request(`/v1/agent/sessions/${id}/events`)));
    expect(events).toContain("is archived at GitHub");
  }
  delete github.answers[place];
});

test("a run goes on only as long as its starter may read what lies beside its repository", async () => {
  const dan = await cloud.signUp("Dan", ada);
  github.users.dan = { id: 4, login: "dan-gh" };
  await connect(dan, "dan");
  await commitFiles(await github.addRepository("engines/secrets"), "main", { "a.txt": "salaries" });
  const own = await dan.json<{ id: string; slug: string }>("/v1/core/repos", { name: "Own" });
  await commitFiles(cloud.services.git.folderOf(own.id), "main", { "b.txt": "two" });
  const repos = [
    { url: `${cloud.url}/v1/core/git/${dan.account.tenantId}/${own.slug}` },
    { url: `https://${github.settings.host}/engines/secrets` },
  ];
  const environment = await dan.json<{ id: string }>("/v1/environments", { name: "Both", spec: { repos } });
  const task = { prompt: "run `ls ../secrets`", environment_id: environment.id };
  const { id } = await dan.json<{ id: string }>("/v1/agent/sessions", task);
  const ended = async () => {
    await readEvents(await dan.request(`/v1/agent/sessions/${id}/events`));
    const { state, steps } = await dan.json<CloudRunRecord>(`/v1/agent/sessions/${id}`);
    return [state, JSON.stringify(steps)];
  };
  expect(await ended()).toEqual(["succeeded", expect.stringContaining("a.txt")]);
  delete github.users.dan;
  await dan.json(`/v1/agent/sessions/${id}/messages`, { content: "run `cat ../secrets/a.txt`" });
  expect(await ended()).toEqual(["failed", expect.not.stringContaining("salaries")]);
});

test("a teammate reads a run on a repository only as long as GitHub lets them", async () => {
  const cy = await cloud.signUp("Cy", ada);
  github.users.cy = { id: 3, login: "cy-gh" };
  github.answers["GET /repos/engines/plans"] = { id: 5 };
  const repo_url = `https://${github.settings.host}/engines/plans`;
  const run = await bob.json<{ id: string }>("/v1/agent/sessions", { prompt: "Look", repo_url });
  await bob.json(`/v1/sandboxes/${run.id}/stop`, {});
  const { db } = cloud.services;
  const isOpen = () => findReadableRun(db, cy.account, run.id) !== undefined;
  const ask = async () => (await cy.request(`/v1/agent/sessions/${run.id}`)).status;
  expect(await ask()).toBe(404);
  await connect(cy, "cy");
  expect([await ask(), isOpen()]).toEqual([200, true]);
  db.run("UPDATE agent_run_readers SET until = until - 2 * 3600000");
  expect(isOpen(), "without asking again").toBe(false);
  expect(await ask()).toBe(200);
  await cy.request("/v1/github/account", undefined, "DELETE");
  expect([await ask(), isOpen()]).toEqual([404, false]);
});

test("the workspace's access outlasts new names of a repository and of its owner", async () => {
  const [installation] = github.installations.filter(({ id }) => id === 12);
  if (!installation) throw new Error("There is no such installation.");
  const { repositories, account } = installation;
  const mayPush = async (address: string) =>
    (await githubAccess(cloud.services, bob.account, address))?.canPush;
  installation.repositories = ["motors/kernel"];
  installation.account = { ...account, login: "motors" };
  github.renamed["engines/lamp"] = "motors/kernel";
  github.answers["GET /repos/motors/kernel"] = { id: 77, name: "kernel" };
  expect(await mayPush("engines/lamp")).toBe(true);
  expect(await mayPush("motors/kernel")).toBe(true);
  expect(await mayPush("motors/others")).toBe(false);
  expect(await githubAccess(cloud.services, eve.account, "motors/kernel")).toMatchObject({
    isPersonal: true,
  });
  Object.assign(installation, { repositories, account });
});

test("an app that was installed anew is asked for another token", async () => {
  github.answers["GET /repos/engines/core/issues"] = [];
  const read = async () =>
    (await githubFetch(cloud.services, bob.account, "/repos/engines/core/issues")).status;
  expect(await read()).toBe(200);
  github.endTokens();
  expect(await read()).toBe(200);
});

test("where no installation reaches, a person's own access does, for them alone", async () => {
  github.answers["GET /repos/ada-gh/notes/issues"] = [{ number: 1 }];
  const read = (who: TestAccount) => githubFetch(cloud.services, who.account, "/repos/ada-gh/notes/issues");
  expect(await (await read(ada)).json()).toEqual([{ number: 1 }]);
  await expect(read(bob)).rejects.toThrow("Connect GitHub for cloud runs first");
  const access = await githubAccess(cloud.services, bob.account, "ada-gh/notes");
  expect(access).toMatchObject({ canPush: false, environment: {} });
  expect(await githubAccess(cloud.services, bob.account, "ada-gh/notes", "own")).toMatchObject({
    canPush: true,
  });

  const stored = cloud.services.db.get<{ token: string }>(
    "SELECT token FROM github_people WHERE login = 'ada-gh'",
  );
  expect(stored?.token).not.toContain("ada");
  await ada.request("/v1/github/account", undefined, "DELETE");
  await expect(read(ada)).rejects.toThrow("Connect GitHub for cloud runs first");
});

test.each([
  [404, {}, true],
  [422, {}, true],
  [403, {}, true],
  [403, { "x-ratelimit-remaining": "0" }, false],
  [403, { "retry-after": "60" }, false],
  [403, { "x-body": "You have exceeded a secondary rate limit." }, false],
  [500, {}, false],
])("GitHub's answer %i %j means that the app doesn't reach there: %s", async (status, headers, expected) => {
  github.answers["POST /app/installations/99/access_tokens"] = new Response(
    "x-body" in headers ? headers["x-body"] : null,
    { status, headers },
  );
  const asked = installationToken(cloud.services.settings, 99, "core");
  if (expected) expect(await asked).toBeNull();
  else await expect(asked).rejects.toThrow(status === 403 ? "limit is used up" : `(${status})`);
});

test("without a GitHub App nothing is offered", async () => {
  const plain = await startTestControlPlane();
  const account = await plain.signUp("Ada");
  expect(await account.json("/v1/github")).toEqual({ configured: false, install_url: "", installations: [] });
  await plain.close();
});

test.each([
  ["ada/totals", "ada/totals"],
  ["github.com/ada/totals", "ada/totals"],
  ["https://github.com/ada/totals.git", "ada/totals"],
  ["https://x:secret@github.com/ada/totals/", "ada/totals"],
  ["git@github.com:ada/totals.git", "ada/totals"],
  ["ssh://git@github.com/ada/totals.git", "ada/totals"],
  ["ssh://git@ssh.github.com:443/ada/totals.git", "ada/totals"],
  ["https://example.com/ada/totals", null],
  ["https://github.com.example.com/ada/totals", null],
  ["../..", null],
  ["/etc/passwd", null],
  ["github.com/ada", null],
])("%s is the repository %s", (address, expected) => {
  const settings = { ...cloud.services.settings, github: { host: "github.com", app: null } };
  const found = githubRepository({ settings }, address);
  expect(found && `${found.owner}/${found.name}`).toBe(expected);
});
