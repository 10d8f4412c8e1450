/*
 * Runs git against a GitHub server and a control plane started for these tests, to check that the
 * user's sign-in opens private repositories and doesn't reach hooks, other servers or other
 * computers. The setup signs in to both servers once and leaves an address on each in `addresses`,
 * which the tests share along with one workspace folder. `clone` gives a test a fresh copy under
 * its own name, and most cases then hang on whether that folder is trusted. The text SIGN_IN, in
 * an access prefix or in an environment that a program recorded, is the sign of a sign-in. Tests
 * that change the host, the token or the environment put them back for those that follow.
 */
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import http from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import {
  type GithubServer,
  startGithubServer,
} from "../../../tarnwick-control-plane/testing/githubServer.ts";
import {
  startTestControlPlane,
  type TestControlPlane,
} from "../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { cloudRequest, controlPlaneBase } from "../controlPlane/client.ts";
import { clearGitHubDisconnected, disconnectGitHub, storeGitHubToken } from "../github/connection.ts";
import { githubWebBase, setGitHubHost } from "../github/host.ts";
import { exec } from "../orchestrator/workspace.ts";
import { installFakeGh } from "../testing/fakeGh.ts";
import { git, refuseTrust } from "../testing/localService.ts";
import { signInTo } from "../testing/signInTo.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { noteOwnRepository, trustRoot } from "../workspace/folderTrust.ts";
import { commitAndPush } from "./commitActions.ts";
import { cloneAccess, remoteAccess } from "./remoteAccess.ts";
import { fetchPrune, pullCurrentBranch, pushCurrentBranch } from "./remotes.ts";
import { runGit } from "./run.ts";

// Nothing that is meant for this computer goes through it.
process.env.http_proxy = "http://127.0.0.1:9";
// As containers set them.
Object.assign(process.env, {
  GIT_CONFIG_COUNT: "1",
  GIT_CONFIG_KEY_0: "user.nickname",
  GIT_CONFIG_VALUE_0: "own setting",
});
const workspace = await openTestWorkspace();
let github: GithubServer;
/** Where GitHub keeps it. */
let repository: string;
let cloud: TestControlPlane;
/** Private repositories, by whose sign-in opens them. */
const addresses = { github: "", account: "" };
/**
 * Shared by `clone` and the test of remotes elsewhere, so that no two folders get the same name.
 */
let count = 0;

beforeAll(async () => {
  github = await startGithubServer();
  // The key is the token itself, the same "secret" that is stored for ada below.
  github.users.secret = { id: 1, login: "ada" };
  repository = await github.addRepository("ada/shop");
  // Comes before the token is stored and before githubWebBase() is read, so that both concern the
  // test server.
  setGitHubHost(github.settings.host);
  await storeGitHubToken("secret", "ada");
  addresses.github = `${githubWebBase()}/ada/shop.git`;
  cloud = await startTestControlPlane();
  // Has to come before the repository is made, as that request goes out under this sign-in.
  await signInTo(cloud);
  type Repository = { tenant_id: string; slug: string };
  const body = { name: "shop" };
  const made = await cloudRequest<Repository>("/v1/core/repos", { method: "POST", body });
  addresses.account = `${controlPlaneBase()}/v1/core/git/${made.tenant_id}/${made.slug}.git`;
});
afterAll(() => Promise.all([github.close(), cloud.close()]));
beforeEach(() => localStorage.removeItem("tarnwick.ownRepositories"));

async function clone(url: string): Promise<string> {
  // The space in the name is why the script quotes it, and it puts the quoting of paths to the
  // test everywhere else.
  const name = `clone ${count++}`;
  const script = `${await cloneAccess(url.replace(/^--\S+ /, ""), workspace.folder)}git clone -q ${url} '${name}'`;
  expect(await exec(script, "", workspace.folder)).toMatchObject({ code: 0 });
  const root = path.join(workspace.folder, name);
  // Gives the clone a commit of its own, so that a push has something to send.
  git(root, "commit", "-q", "--allow-empty", "-m", name);
  return root;
}

// The rows hold names, not addresses, because they are read before beforeAll has filled
// `addresses`.
it.each(["github", "account"] as const)(
  "with the %s's sign-in, a private repository is cloned, pushed and fetched, and hooks don't see it",
  async (which) => {
    const root = await clone(addresses[which]);
    noteOwnRepository(root);
    // This fetch runs before trustRoot, with only the note that the repository is the user's own.
    expect(await fetchPrune(root)).toMatchObject({ ok: true });
    trustRoot(root);
    const seen = path.join(workspace.folder, `seen ${count}`);
    // Records everything a hook could see: its path and first argument, its input, its environment
    // and git's settings, as a sign-in could be handed over in either of the last two. It appends
    // because both hooks write to one file and reference-transaction runs more than once.
    const hook = `#!/bin/sh\n{ echo "$0 $1"; cat; env; git config --list; } >>'${seen}'\n`;
    const hooks = path.join(root, ".husky");
    git(root, "config", "core.hooksPath", ".husky");
    await exec("mkdir .husky", "", root);
    for (const name of ["pre-push", "reference-transaction"])
      writeFileSync(path.join(hooks, name), hook, { mode: 0o755 });
    expect(await pushCurrentBranch(root)).toMatchObject({ ok: true });
    expect(await fetchPrune(root)).toMatchObject({ ok: true });
    expect(await pullCurrentBranch(root)).toMatchObject({ ok: true });
    const told = readFileSync(seen, "utf8");
    // The hook still has its own path as $0, the remote's name as its argument and the pushed refs
    // as its input.
    expect(told).toContain(".husky/pre-push origin\nrefs/heads/main ");
    expect(told).toContain("reference-transaction committed");
    expect(told).not.toMatch(/SIGN_IN|password/);
    // The setting that came in through GIT_CONFIG_COUNT must survive whatever is added for the
    // sign-in.
    expect(told).toContain("user.nickname=own setting");
    expect(readdirSync(path.join(root, ".git")).join()).not.toContain("tarnwick-hooks");

    // The file exists already and so stays executable. A hook that fails must still stop the push,
    // and its words must reach the caller.
    writeFileSync(path.join(hooks, "pre-push"), "#!/bin/sh\necho not today; exit 1\n");
    git(root, "commit", "-q", "--allow-empty", "-m", "more");
    expect(await pushCurrentBranch(root)).toMatchObject({
      ok: false,
      output: expect.stringMatching("not today"),
    });
  },
);

it("hooks of the user's template run at a clone, and don't see the sign-in", async () => {
  const [template, seen] = ["template", "seen"].map((name) => path.join(workspace.folder, name)) as [
    string,
    string,
  ];
  mkdirSync(path.join(template, "hooks"), { recursive: true });
  for (const name of ["post-checkout", "reference-transaction"]) {
    const hook = `#!/bin/sh\n{ echo "${name} $1"; env; git config --list; } >>'${seen}'\n`;
    writeFileSync(path.join(template, "hooks", name), hook, { mode: 0o755 });
  }
  // Git copies the hooks of this folder into a new repository, so they run during the clone
  // itself.
  vi.stubEnv("GIT_TEMPLATE_DIR", template);
  await clone(addresses.github);
  vi.unstubAllEnvs();
  const told = readFileSync(seen, "utf8");
  // After a clone, post-checkout is told an all-zero commit as the previous one, hence "0000".
  for (const name of ["post-checkout 0000", "reference-transaction committed"]) expect(told).toContain(name);
  expect(told).not.toMatch(/SIGN_IN|password/);
});

// In the second row the hook's file only loads .git/own-pre-push, so the call of `git lfs` doesn't
// appear in its own text.
it.each([
  ["itself", (hook: string) => hook],
  // As tools for hooks do it.
  ["from a file beside it", () => '#!/bin/sh\n. "$(dirname "$0")/../own-pre-push"\n'],
])(
  "a hook that calls the storage for large files %s gets no sign-in, but the storage does",
  async (_, hookOf) => {
    const root = await clone(addresses.github);
    trustRoot(root);
    mkdirSync(path.join(root, ".git/lfs"));
    const [sent, seen] = ["sent", "seen"].map((name) => path.join(root, name)) as [string, string];
    const programs = path.join(root, "programs");
    mkdirSync(programs);
    const record = (file: string) => `{ cat; env; } >>'${file}'\n`;
    // Git runs a program named git-lfs from the PATH for `git lfs`; this one records its input and
    // environment.
    writeFileSync(path.join(programs, "git-lfs"), `#!/bin/sh\n${record(sent)}`, { mode: 0o755 });
    // With GIT_LFS_SKIP_PUSH set, the `||` passes over the storage and the hook goes straight on
    // to its own record.
    const hook = `#!/bin/sh\n[ -n "$GIT_LFS_SKIP_PUSH" ] ||\ngit lfs pre-push "$@"\n${record(seen)}`;
    writeFileSync(path.join(root, ".git/own-pre-push"), hook);
    writeFileSync(path.join(root, ".git/hooks/pre-push"), hookOf(hook), { mode: 0o755 });
    vi.stubEnv("PATH", `${programs}:${process.env.PATH}`);
    expect(await pushCurrentBranch(root)).toMatchObject({ ok: true });
    vi.unstubAllEnvs();
    expect(readFileSync(sent, "utf8")).toMatch(/^refs\/heads\/main [\s\S]*SIGN_IN/);
    // The recording git-lfs reads its input to the end. That the refs are still there for the
    // hook's own record shows that the hook didn't call it.
    expect(readFileSync(seen, "utf8")).toMatch(/^refs\/heads\/main /);
    expect(readFileSync(seen, "utf8")).not.toMatch(/SIGN_IN|password/);
  },
);

it("what a clone lacks of a private repository is loaded when a branch is switched to", async () => {
  const full = await clone(addresses.github);
  trustRoot(full);
  git(full, "checkout", "-q", "-b", "art");
  writeFileSync(path.join(full, "lamp.txt"), "bright\n");
  git(full, "add", "lamp.txt");
  git(full, "commit", "-q", "-m", "Lamp");
  expect(await pushCurrentBranch(full)).toMatchObject({ ok: true });
  // The server has to permit both: the filter for the partial clone, and wants of any object for
  // loading single files later.
  git(repository, "config", "uploadpack.allowFilter", "true");
  git(repository, "config", "uploadpack.allowAnySHA1InWant", "true");

  const root = await clone(`--filter=blob:none ${addresses.github}`);
  noteOwnRepository(root);
  const seen = path.join(root, ".git/seen");
  writeFileSync(path.join(root, ".git/hooks/post-checkout"), `#!/bin/sh\nenv >'${seen}'\n`, { mode: 0o755 });
  // The clone left out the content of lamp.txt, which only this branch has. Git must therefore
  // fetch it in the middle of the checkout, which takes the sign-in.
  expect(await runGit("checkout art", root)).toMatchObject({ ok: true });
  expect(readFileSync(path.join(root, "lamp.txt"), "utf8")).toBe("bright\n");
  expect(readFileSync(seen, "utf8")).not.toMatch(/SIGN_IN|password/);
});

it("signs in nowhere in a folder that isn't trusted, but asks whether it is", async () => {
  const root = await clone(addresses.github);
  refuseTrust();
  expect(await fetchPrune(root)).toMatchObject({ ok: false, output: expect.stringContaining("trust") });
  trustRoot(root);
  // The same fetch now succeeds, so trust was all it lacked.
  expect(await fetchPrune(root)).toMatchObject({ ok: true });
});

it("signs in with the user's gh login where there is no token", async () => {
  const gh = installFakeGh(workspace.folder);
  await disconnectGitHub();
  // Registered before the first expectation, so the token comes back for later tests even if this
  // one fails.
  onTestFinished(async () => {
    gh.restore();
    await storeGitHubToken("secret", "ada");
  });
  gh.answer("auth token", "secret\n");
  gh.answer("auth git-credential get", "username=ada\npassword=secret\n");
  // gh could answer by now, but after a disconnect its login must stay unused until
  // clearGitHubDisconnected.
  expect(await cloneAccess(addresses.github, workspace.folder)).not.toContain("credential");
  clearGitHubDisconnected();
  const root = await clone(addresses.github);
  noteOwnRepository(root);
  expect(await pushCurrentBranch(root)).toMatchObject({ ok: true });
});

it("signs in as soon as the user has trusted the folder", async () => {
  const root = await clone(addresses.account);
  writeFileSync(path.join(root, ".git/hooks/pre-push"), "#!/bin/sh\n", { mode: 0o755 });
  // Nothing here calls trustRoot or noteOwnRepository first, so the fetch itself has to get as far
  // as the sign-in.
  expect(await fetchPrune(root)).toMatchObject({ ok: true });

  const other = await clone(addresses.github);
  writeFileSync(path.join(other, "new.txt"), "new");
  expect(await commitAndPush("New", null, other)).toEqual({ ok: true, note: "Committed & pushed." });
});

it.each([
  ["a remote elsewhere", "https://git.example.org/ada/shop.git"],
  ["a server whose name begins alike", () => `${githubWebBase()}.example.org/ada/shop.git`],
  ["another place on the control plane", () => `${controlPlaneBase()}/v1/core/gitlab/shop`],
  ["a remote over SSH", "git@github.com:ada/shop.git"],
])("%s gets no sign-in", async (_, url) => {
  const address = typeof url === "string" ? url : url();
  const root = path.join(workspace.folder, `elsewhere ${count++}`);
  git(workspace.folder, "init", "-q", root);
  git(root, "remote", "add", "origin", address);
  // With the folder trusted, a missing sign-in can only be due to the address.
  trustRoot(root);
  expect(await remoteAccess(root)).not.toContain("SIGN_IN");
  expect(await cloneAccess(address, workspace.folder)).not.toContain("SIGN_IN");
});

it("no sign-in goes along to where a server sends git on", async () => {
  const seen: unknown[] = [];
  // Git's line format: four hex digits of length, which count themselves, then the text. "#
  // service=git-upload-pack\n" has 26 characters, so 30 in all, and begins with "001e".
  const line = (text: string) => (text.length + 4).toString(16).padStart(4, "0") + text;
  // Offers a branch, so that git goes on from its GET to the POST that asks for the commit.
  const branch = `${"1".repeat(40)} refs/heads/main\0multi_ack_detailed no-done side-band-64k\n`;
  const stranger = http.createServer((request, reply) => {
    seen.push([request.method, request.headers.authorization]);
    // Refusing the POST ends the clone, which is why its exit code isn't looked at.
    if (request.method === "POST") reply.writeHead(403).end();
    else
      reply
        .setHeader("content-type", "application/x-git-upload-pack-advertisement")
        .end(`${line("# service=git-upload-pack\n")}0000${line(branch)}0000`);
  });
  const addressOf = (server: http.Server) => `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const near = http.createServer((request, reply) => {
    // Sends git on to the other server with the same path, as a host does that has moved.
    reply.writeHead(302, { location: addressOf(stranger) + request.url }).end();
  });
  try {
    for (const server of [stranger, near]) await once(server.listen(0, "127.0.0.1"), "listening");
    setGitHubHost(addressOf(near));
    await storeGitHubToken("secret", "ada");
    const url = `${githubWebBase()}/ada/shop.git`;
    const access = await cloneAccess(url, workspace.folder);
    // Makes sure that there was a sign-in to lose; without it the check below would prove nothing.
    expect(access).toContain("SIGN_IN");
    await exec(`${access}git clone -q ${url} gone`, "", workspace.folder);
    // `undefined` means that no Authorization header came, neither with the redirected GET nor
    // with the POST that git sends to the new place.
    expect(seen).toEqual([
      ["GET", undefined],
      ["POST", undefined],
    ]);
  } finally {
    setGitHubHost(github.settings.host);
    await storeGitHubToken("secret", "ada");
    // Connections that git or the servers kept open are cut, so none outlives the test.
    for (const server of [stranger, near]) server.close().closeAllConnections();
  }
});

it("no sign-in goes to another computer", async () => {
  // Trusted on purpose: what holds the sign-in back is that the folder lies on another computer.
  trustRoot("ssh://ada@devbox/w");
  expect(await remoteAccess("ssh://ada@devbox/w")).not.toContain("SIGN_IN");
  for (const url of Object.values(addresses))
    expect(await cloneAccess(url, "ssh://ada@devbox/w")).not.toContain("SIGN_IN");
});

it("finds the repositories of a control plane that has moved to another port of this computer", async () => {
  const root = await clone(addresses.account);
  // Turns a port such as :8123/ into :1/, as if the clone dated from before the move.
  git(root, "remote", "set-url", "origin", addresses.account.replace(/:\d+\//, ":1/"));
  trustRoot(root);
  expect(await pushCurrentBranch(root)).toMatchObject({ ok: true });
  // The push found the present port without rewriting the address that the clone has stored.
  expect(git(root, "config", "remote.origin.url")).toContain(":1/");
});
