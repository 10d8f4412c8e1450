/*
 * Runs the GitHub connection against a fake GitHub server and a local test workspace: pasted
 * tokens, the secret store, sign-in by code, and the `gh` login as fallback. Before each test the
 * modules are loaded afresh, because the connection keeps its token in module variables; the host
 * is then pointed at the fake. Storage, the shell's bridge and the timers are put back after each
 * test. The server and the workspace are shared by all tests, so a test that changes the fake's
 * behaviour or `PATH` has to undo it itself.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import type { BuildSettings } from "../../lib/buildSettings.ts";
import { installFakeGh } from "../testing/fakeGh.ts";
import { type FakeGitHub, startFakeGitHub } from "../testing/fakeGitHub.ts";
import { startTestWorkspace, type TestWorkspace } from "../testing/localService.ts";
import type * as GitHub from "./index.ts";

/** Keeps secrets, and sends requests as the shell does. */
function createShell(secrets: Record<string, string> = {}) {
  return {
    secrets,
    bridge: {
      secrets: {
        // null for an unknown name, which lets the connection go on to the older copy in local
        // storage.
        get: async (name: string) => secrets[name] ?? null,
        set: async (name: string, value: string) => {
          secrets[name] = value;
          return true;
        },
        delete: async (name: string) => delete secrets[name],
      },
      fetch: async (url: string, init: RequestInit) => {
        const reply = await fetch(url, init);
        // The body is read here already, so the caller gets plain text and no stream.
        return { ok: reply.ok, status: reply.status, headers: {}, body: await reply.text() };
      },
    },
  };
}

/**
 * The shell's bridge hangs on the global object. Tests that leave it unset run as in a browser
 * without a shell.
 */
const page = globalThis as { tarnwick?: unknown };
let fake: FakeGitHub;
let workspace: TestWorkspace;
let github: typeof GitHub;
let buildSettings: BuildSettings;

beforeAll(async () => {
  fake = await startFakeGitHub();
  workspace = await startTestWorkspace();
});
afterAll(() => Promise.all([fake.close(), workspace.close()]));
beforeEach(async () => {
  fake.tokens = { good: "ada" };
  // Emptied in place, so that the server and the tests go on sharing one array.
  fake.requests.length = 0;
  sessionStorage.setItem("tarnwick.orchestrator.override", workspace.url);
  // Must come before the host is set: `github` is assigned in there, and would otherwise still be
  // the last test's module.
  await openWindow();
  github.setGitHubHost(fake.host);
});
afterEach(() => {
  delete page.tarnwick;
  localStorage.clear();
  vi.useRealTimers();
});

/** The token is read once per window. */
async function openWindow() {
  // Without this the import would answer the cached module, with the token and the finished
  // loading of the window before. Local storage and the bridge outlive it, as they do a reload.
  vi.resetModules();
  github = await import("./index.ts");
  ({ buildSettings } = await import("../../lib/buildSettings.ts"));
}

it("derives the addresses of a host, however it was typed", () => {
  github.setGitHubHost(" https://git.example.org/ ");
  expect([github.getGitHubHost(), github.githubApiBase(), github.githubGraphqlUrl()]).toEqual([
    "git.example.org",
    "https://git.example.org/api/v3",
    "https://git.example.org/api/graphql",
  ]);
  github.setGitHubHost("github.com");
  // The default host leaves no entry behind.
  expect(localStorage.getItem("tarnwick.github.host")).toBeNull();
  expect(github.githubApiBase()).toBe("https://api.github.com");
});

it("verifies a pasted token, without a shell too, and sends it to its own host only", async () => {
  await expect(github.signInWithToken("  ")).rejects.toThrow("Paste a Personal Access Token to continue.");
  // A blank token is turned down before anything is sent.
  expect(fake.requests).toEqual([]);
  fake.rateLimited = true;
  // Whoever is about to connect isn't told to.
  await expect(github.signInWithToken("good")).rejects.toThrow(/used up until [\d:]+\s?\w*\.$/);
  fake.rateLimited = false;
  await expect(github.signInWithToken("bad")).rejects.toThrow("GitHub rejected the token: Bad credentials");
  // Signing in at another host fails here, and must leave the chosen host as it was, which the
  // next line checks.
  await expect(github.signInWithToken("good", "127.0.0.1:9")).rejects.toThrow();
  expect(github.getGitHubHost()).toBe(fake.host);
  expect(await github.signInWithToken(" good ", fake.url)).toBe("ada");
  expect(await github.getGitHubToken()).toBe("good");
  const { cloneAccess } = await import("../git/remoteAccess.ts");
  expect(await cloneAccess(`${fake.url}/ada/shop`, workspace.folder)).toContain(
    `credential.${fake.url}.helper`,
  );
  expect(JSON.stringify({ ...localStorage })).not.toContain("good");
  // The token is still held but belongs to the fake's host, so for another one the answer is null,
  // and cloning gets no credentials either.
  github.setGitHubHost("elsewhere.example.org");
  expect(await github.getGitHubToken()).toBeNull();
  expect(await cloneAccess(`${fake.url}/ada/shop`, workspace.folder)).not.toContain("credential");
});

it("says when the sign-in has ended, or GitHub is down", async () => {
  // The fake's tokens hold only `good`, so this one plays a token that GitHub no longer takes.
  // Storing it asks nobody.
  await github.storeGitHubToken("revoked", "ada");
  // Imported after `openWindow`, so it shares the connection module, and with it the token just
  // stored.
  const { getGitHubAuthStatus } = await import("./authStatus.ts");
  expect(await getGitHubAuthStatus()).toMatchObject({
    authed: false,
    ended: true,
    error: expect.stringContaining("has ended"),
  });
  fake.override = (_request, response) => {
    response.writeHead(502);
    return response.end("<html>Bad gateway</html>");
  };
  await expect(github.signInWithToken("good")).rejects.toThrow("It may be down");
  await expect((await import("./repositories.ts")).searchGitHubRepos("x")).rejects.toThrow(
    "GitHub has trouble",
  );
  fake.override = undefined;
});

it("keeps the token in the secret store, and moves an older copy there", async () => {
  const shell = createShell();
  page.tarnwick = shell.bridge;
  localStorage.setItem("tarnwick.github.token", "good");
  // Opened again, now with the bridge and the older copy in place, as at a start after an update.
  await openWindow();
  expect(await github.getGitHubToken()).toBe("good");
  expect(shell.secrets).toEqual({ GITHUB_TOKEN: "good" });
  expect(localStorage.getItem("tarnwick.github.token")).toBeNull();
  // By now the older copy is gone, so this window can have the token from the secret store only.
  await openWindow();
  expect(await github.getGitHubAuthStatus()).toEqual({ authed: true, login: "ada", viaApp: true });
  await github.disconnectGitHub();
  expect(shell.secrets).toEqual({});
});

it("signs in by a code, as slowly as GitHub asks for", async () => {
  page.tarnwick = createShell().bridge;
  await expect(github.startDeviceFlow()).rejects.toThrow("Connect with a personal access token instead.");
  // Set on the instance that `openWindow` imported; the next test's window gets a fresh one.
  buildSettings.githubOAuthClientId = "Iv1client";
  fake.deviceAnswers = [{ error: "slow_down" }, { error: "authorization_pending" }, { access_token: "good" }];
  // `setImmediate` stays real: the loop below needs it to let the requests to the fake server get
  // through while the clock stands still.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  const started = Date.now();
  let shown = "";
  const login = github.signInWithDeviceFlow((code) => {
    shown = code.user_code;
  });
  // Notes the time at the moment of success, since the loop may move the clock on past it.
  const ended = login.then(() => Date.now());
  while (fake.deviceAnswers.length > 1 || !(await github.getGitHubToken())) {
    await vi.advanceTimersByTimeAsync(1000);
    // Moving the fake clock only starts the next request. This gives its real answer a turn to
    // arrive.
    await new Promise((resolve) => setImmediate(resolve));
  }
  expect([shown, await login]).toEqual(["AB-CD", "ada"]);
  const seconds = ((await ended) - started) / 1000;
  // The first wait is 5 seconds. `slow_down` adds 5 to the interval, so the two later ones take 10
  // each: 25 at least.
  expect(seconds).toBeGreaterThanOrEqual(5 + 10 + 10);
});

it("takes the gh login where there is no token, until the user disconnects", async () => {
  const PATH = process.env.PATH;
  // Each call replaces the script before it, so one test can play several states of `gh`.
  const gh = (script: string) =>
    writeFileSync(path.join(workspace.folder, "gh"), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  try {
    // The folder goes first, so that the fake is found before a `gh` that is really installed.
    process.env.PATH = `${workspace.folder}:${PATH}`;
    // `gh api` fails without a word, which leaves it to the text of `gh auth status` to name the
    // user.
    gh('[ "$1" = api ] && exit 1\necho "Logged in to github.com account ada (keyring)"');
    expect(await github.getGitHubAuthStatus()).toEqual({ authed: true, login: "ada", viaApp: false });
    gh(
      '[ "$1" = api ] && exit 1\necho "X Timeout trying to log in to github.com account ada (keyring)"; exit 1',
    );
    expect(await github.getGitHubAuthStatus()).toMatchObject({ authed: true, login: "ada" });
    // Calls the token invalid and names no account. After a 502 this must not count as signed out.
    const UNTRIED =
      'echo "X github.com: authentication failed - The github.com token is no longer valid."; exit 1';
    gh(`[ "$1" = api ] && { echo "HTTP 502 (https://api.github.com/user)" >&2; exit 1; }\n${UNTRIED}`);
    expect(await github.getGitHubAuthStatus(), "in an outage").toMatchObject({ authed: true });
    gh(
      '[ "$1" = api ] && { echo "error connecting to git.acme.example" >&2; exit 1; }\necho "You are not logged into any GitHub hosts."; exit 1',
    );
    expect(await github.getGitHubAuthStatus(), "nobody, in an outage").toMatchObject({ authed: false });
    await github.disconnectGitHub();
    expect(await github.getGitHubAuthStatus()).toMatchObject({ authed: false });
    // Takes back the disconnecting, or the scripts below would never be run.
    github.clearGitHubDisconnected();
    // This text has none of the wordings looked for in `gh auth status`, so the missing login must
    // be recognized from the failed `api` call.
    gh('echo "To get started with GitHub CLI, please run:  gh auth login" >&2; exit 4');
    const out = await github.getGitHubAuthStatus();
    expect(out).toMatchObject({ authed: false });
    expect(out).not.toHaveProperty("missing");
    // 127 is the shell's exit code for a command that it can't find.
    gh("exit 127");
    expect(await github.getGitHubAuthStatus()).toMatchObject({ authed: false, missing: true });
  } finally {
    process.env.PATH = PATH;
  }
});

it("reads with the gh login what only its user can see, of organizations too", async () => {
  const gh = installFakeGh(workspace.folder);
  try {
    gh.answer("auth token", "good\n");
    // An empty list from `gh`, so the organization's repository below has to be found in another
    // way.
    gh.answer("repo list", []);
    fake.repos = { "acme/secret": { private: true, branches: { main: {} } } };
    expect(await github.validateGitHubRepo("acme", "secret")).toEqual({ ok: true, defaultBranch: "main" });
    expect((await github.listGitHubRepos()).repos).toMatchObject([{ nameWithOwner: "acme/secret" }]);
  } finally {
    gh.restore();
  }
});
