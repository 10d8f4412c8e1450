/** The real git client at both doors. */
import { execFile, execFileSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { createServer, request } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import ssh2 from "ssh2";
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { createGitClient, type GitClient, httpAddress } from "../../testing/gitClient.ts";
import { startTeam } from "../../testing/team.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";
import { connectComputer } from "../../testing/visitor.ts";
import { accessForRun } from "./runAccess.ts";
import { makeKeyPair } from "./sshDoor.ts";

interface RepositoryReply {
  id: string;
  slug: string;
  empty: boolean;
  default_branch: string;
  size_bytes: number;
  pushed_at: string | null;
}

const { cloud, ada, bob } = await startTeam("Ada", "Bob");
const eve = await cloud.signUp("Eve");
let client: GitClient;
let sshAddress: (slug: string) => string;

/** Nothing of the settings and keys of whoever runs the tests. */
const SSH_OPTIONS = ["-F", "none", "-o", "IdentitiesOnly=yes", "-o", "BatchMode=yes"].concat([
  "-o",
  "StrictHostKeyChecking=no",
  "-o",
  "UserKnownHostsFile=/dev/null",
  "-o",
  "LogLevel=ERROR",
]);

function makeKey(type: string): string {
  const file = path.join(client.folder, type);
  execFileSync("ssh-keygen", ["-q", "-t", type, "-N", "", "-f", file]);
  return readFileSync(`${file}.pub`, "utf8");
}

beforeAll(async () => {
  client = createGitClient({ GIT_SSH_COMMAND: `ssh -i "$HOME/ed25519" ${SSH_OPTIONS.join(" ")}` });
  await ada.json("/v1/core/ssh-keys", { name: "Laptop", public_key: makeKey("ed25519") });
  await vi.waitFor(() => expect(cloud.services.git.sshPort).toBeTruthy());
  const { git_ssh_port: port } = await ada.json("/v1/auth/me");
  sshAddress = (slug) => `ssh://git@127.0.0.1:${port}/${ada.account.tenantId}/${slug}.git`;
});
afterAll(() => client.remove());

const create = (name: string, fields: object = {}) =>
  ada.json<RepositoryReply>("/v1/core/repos", { name, ...fields });
const read = ({ id }: RepositoryReply) => ada.json<RepositoryReply>(`/v1/core/repos/${id}`);
const refusal = (work: Promise<unknown>) =>
  work.then(
    () => "It worked.",
    (error: Error) => error.message,
  );

describe.each([
  ["http", (slug: string) => httpAddress(cloud, ada, slug)],
  ["ssh", (slug: string) => sshAddress(slug)],
])("over %s", (door, addressOf) => {
  test("git clones, pushes, fetches and pushes by force", async () => {
    const repository = await create(`app ${door}`);
    const address = addressOf(repository.slug);
    expect(await client.git("", "clone", address, door)).toContain("empty repository");
    const first = await client.push(door, "main", { "a.txt": "one\n" });
    const known = await read(repository);
    expect(known).toMatchObject({ empty: false, default_branch: "main" });
    expect(Date.now() - Date.parse(known.pushed_at ?? "")).toBeLessThan(60_000);
    expect(known.size_bytes).toBeGreaterThan(0);

    const other = `${door}-other`;
    await client.git("", "clone", "-q", address, other);
    const second = await client.push(other, "main", { "a.txt": "two\n" });
    await client.git(door, "fetch", "-q");
    expect(await client.git(door, "rev-parse", "origin/main")).toBe(second);

    await client.git(other, "reset", "-q", "--hard", first);
    const other1 = await refusal(client.push(other, "main", { "a.txt": "three\n" }));
    expect(other1).toMatch(/rejected.*(fetch first|non-fast-forward)/s);
    await client.git(other, "push", "-q", "--force");
    expect((await ada.json<{ subject: string }[]>(`/v1/core/repos/${repository.id}/commits`)).length).toBe(2);
  });

  test("an archived repository can be cloned and says why it takes no push", async () => {
    const repository = await create(`old ${door}`);
    const place = `old-${door}`;
    await client.git("", "clone", "-q", addressOf(repository.slug), place);
    await client.push(place, "main", { "a.txt": "one\n" });
    await ada.json(`/v1/core/repos/${repository.id}`, { archived: true }, "PATCH");
    expect(await refusal(client.push(place, "main", { "a.txt": "two\n" }))).toContain(
      "This repository is archived",
    );
    await client.git("", "clone", "-q", addressOf(repository.slug), `${place}-again`);
  });

  test("a large file travels whole", async () => {
    const repository = await create(`large ${door}`);
    const place = `large-${door}`;
    await client.git("", "clone", "-q", "-c", "core.compression=0", addressOf(repository.slug), place);
    // More than any request to the API may hold.
    await client.push(place, "main", { video: "x".repeat(25 * 1024 * 1024) });
    await client.git("", "clone", "-q", addressOf(repository.slug), `${place}-again`);
    const hash = (folder: string) => client.git(folder, "hash-object", "video");
    expect(await hash(`${place}-again`)).toBe(await hash(place));
  });
});

test("a private repository opens to nobody else, an internal one to the workspace", async () => {
  const { slug: own } = await create("own plans");
  const { slug: shared } = await create("shared plans", { visibility: "internal" });
  const look = (who: TestAccount, slug: string) =>
    refusal(client.git("", "ls-remote", httpAddress(cloud, who, slug, ada.account.tenantId)));
  expect(await look(bob, shared)).toBe("It worked.");
  const answers = [
    await look(bob, own),
    await look(eve, shared),
    await look(eve, own),
    await look(ada, "none"),
  ];
  for (const answer of answers) expect(answer).toMatch(/doesn't exist, or it isn't shared[\s\S]*not found/);

  await bob.json("/v1/core/ssh-keys", { name: "Bob's", public_key: makeKey("rsa") });
  const asBob = `core.sshCommand=ssh -i ${client.folder}/rsa ${SSH_OPTIONS.join(" ")}`;
  const bobsClient = createGitClient();
  onTestFinished(bobsClient.remove);
  const lookBySsh = (slug: string) => refusal(bobsClient.git("", "-c", asBob, "ls-remote", sshAddress(slug)));
  expect(await lookBySsh(shared)).toBe("It worked.");
  expect(await lookBySsh(own)).toContain("isn't shared with you");
});

test("without a valid token git is asked to sign in, and told what is wanted", async () => {
  const { slug } = await create("signed");
  const address = `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}.git`;
  expect(
    (await fetch(`${address}/info/refs?service=git-upload-pack`)).headers.get("www-authenticate"),
  ).toMatch(/^Basic/);
  const wrong = address.replace("//", "//git:wrong@");
  expect(await refusal(client.git("", "ls-remote", wrong))).toMatch(
    /remote: This isn't a valid API token[\s\S]*Authentication failed/,
  );
});

test("SSH opens no shell, no other command, and nothing without a registered key", async () => {
  const port = new URL(sshAddress("x")).port;
  const ssh = (command: string[], key = "ed25519") => {
    const who = ["-p", port, "-i", path.join(client.folder, key), "git@127.0.0.1"];
    return new Promise<string>((resolve) => {
      execFile("ssh", [...SSH_OPTIONS, ...who, ...command], (_error, output, messages) =>
        resolve(output + messages),
      );
    });
  };
  expect(await ssh([])).toContain("Hello Ada!");
  for (const command of ["id", "git-upload-pack '../../etc'", "git-upload-pack 'a/b'; id", "git-shell"]) {
    expect(await ssh([command])).not.toMatch(/uid=/);
    expect(await ssh([command])).toMatch(/Only repositories|doesn't exist/);
  }
  makeKey("ecdsa");
  expect(await ssh([], "ecdsa")).toContain("Permission denied");

  const keys =
    await ada.json<{ id: string; fingerprint: string; last_used_at: string }[]>("/v1/core/ssh-keys");
  const printed = execFileSync("ssh-keygen", ["-lf", path.join(client.folder, "ed25519.pub")], {
    encoding: "utf8",
  });
  expect(printed).toContain(keys[0]?.fingerprint);
  expect(keys[0]?.last_used_at).toBeTruthy();
  await ada.request(`/v1/core/ssh-keys/${keys[0]?.id}`, undefined, "DELETE");
  expect(await ssh([])).toContain("Permission denied");
});

test.each([
  ["-----BEGIN OPENSSH PRIVATE KEY-----\nabc", 422, "private half"],
  ["ssh-dss AAAA", 422, "ssh-dss aren't taken"],
  ["hello", 422, "isn't a public SSH key"],
])("%s is no key to register", async (public_key, status, reason) => {
  const reply = await ada.request("/v1/core/ssh-keys", { name: "Key", public_key });
  expect([reply.status, await reply.text()]).toEqual([status, expect.stringContaining(reason)]);
});

test("a run clones and pushes without anybody's password, in its own repository only", async () => {
  const repository = await create("for agents");
  const other = await create("for people");
  const { services, url } = cloud;
  // As the application names the origin of a folder.
  const id = `${url.replace("http://", "")}/v1/core/git/${ada.account.tenantId}/${repository.slug}`;
  const access = accessForRun(services, ada.account, id);
  if (!access) throw new Error("The address wasn't recognized.");
  const run = createGitClient(access.environment);
  onTestFinished(run.remove);
  await run.git("", "clone", "-q", access.url, "work");
  await run.push("work", "main", { "a.txt": "by an agent\n" });
  expect((await read(repository)).empty).toBe(false);
  expect(readFileSync(path.join(run.folder, "work/.git/config"), "utf8")).not.toContain("twrun");
  const secret = access.environment.GIT_CONFIG_VALUE_0 ?? "";
  const look = (slug: string, authorization: string) =>
    fetch(`${access.url.replace(repository.slug, slug)}/info/refs?service=git-upload-pack`, {
      headers: { authorization: authorization.replace("Authorization: ", "") },
    });
  expect((await look(other.slug, secret)).status).toBe(403);
  expect((await look(repository.slug, secret.replace(repository.id, other.id))).status).toBe(401);
  expect((await ada.request("/v1/core/repos")).status).toBe(200);
  expect((await fetch(`${url}/v1/core/repos`, { headers: { authorization: secret.slice(15) } })).status).toBe(
    401,
  );
  expect(accessForRun(services, ada.account, "github.com/ada/totals")).toBeNull();
  expect(() => accessForRun(services, bob.account, id)).toThrow("isn't shared with you");
});

test.each([
  ["the sign-in has ended", (token: string) => signOut(token)],
  ["the repository was archived", (_: string, id: string) => change(id, { archived: true })],
])("a push whose last byte comes after %s changes nothing", async (_, end) => {
  const repository = await create(`begun ${Math.random()}`);
  const { api_token } = await connectComputer(cloud.url, ada.cookie);
  const [begun, ended] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const slowLine = createServer(async (from, to) => {
    const body = await buffer(from);
    const { "transfer-encoding": _, ...headers } = from.headers;
    const options = { method: from.method, headers: { ...headers, "content-length": body.length } };
    const sent = request(cloud.url + from.url, options);
    sent.on("error", () => to.destroy());
    sent.on("response", (reply) => reply.pipe(to.writeHead(reply.statusCode ?? 0, reply.headers)));
    if (!from.url?.endsWith("/git-receive-pack")) return sent.end(body);
    await new Promise<void>((resolve) => sent.write(body.subarray(0, -1), () => resolve()));
    begun.resolve();
    await ended.promise;
    sent.end(body.subarray(-1));
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void slowLine.close());
  await once(slowLine, "listening");
  const { port } = slowLine.address() as AddressInfo;
  const place = `begun-${port}`;
  const address = `http://git:${api_token}@127.0.0.1:${port}/v1/core/git/${ada.account.tenantId}/${repository.slug}.git`;
  await client.git("", "clone", "-q", address, place);
  const push = refusal(client.push(place, "main", { "a.txt": "late\n" }));
  await begun.promise;
  await end(api_token, repository.id);
  ended.resolve();
  expect(await push).not.toBe("It worked.");
  expect((await read(repository)).empty).toBe(true);
});
const signOut = (token: string) =>
  fetch(`${cloud.url}/v1/auth/sign-out`, { method: "POST", headers: { authorization: `Bearer ${token}` } });
const change = (id: string, fields: object) => ada.json(`/v1/core/repos/${id}`, fields, "PATCH");

test("every host key that is made can be read again", () => {
  const keys = Array.from({ length: 2000 }, () => ssh2.utils.parseKey(makeKeyPair().private));
  expect(keys.filter((key) => key instanceof Error)).toEqual([]);
});
