/** Real builds of hosted repositories in a real sandbox. */
import { expect, test, vi } from "vitest";
import type { SetupAgentRun } from "../../src/lib/cloudRuns/environments.ts";
import type { CloudEnvironment, CloudRunChanges, CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import { canClose } from "../sandbox/walls.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { startTeam } from "../testing/team.ts";
import type { toReply } from "./buildLogs.ts";
import { refreshBuilds } from "./builds.ts";
import { environmentForRun } from "./forRun.ts";

/**
 * For polling: real builds and runs take their time, so a wait may last up to 150 seconds.
 */
const SOON = { timeout: 150_000, interval: 100 };

const { cloud, ada } = await startTeam("Ada");

let count = 0;
/**
 * Makes a hosted repository with one commit on main. The counter keeps names apart, and the slug
 * follows the name: the first project, "prepared 1", is cloned as prepared-1.
 */
async function makeProject(purpose: string, files: Record<string, string>) {
  // A test may run twice.
  const name = `${purpose} ${++count}`;
  const { id, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", { name });
  const folder = cloud.services.git.folderOf(id);
  await commitFiles(folder, "main", files);
  return { id, folder, url: `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}.git` };
}

/**
 * The fields of the given spec go over the default, so a test can also replace the list of
 * repositories.
 */
const makeEnvironment = async (url: string, spec: object) =>
  (await ada.json<CloudEnvironment>("/v1/environments", { name: "Web", spec: { repos: [{ url }], ...spec } }))
    .id;
const find = async (id: string) =>
  (await ada.json<CloudEnvironment[]>("/v1/environments")).find((environment) => environment.id === id);
/** As a new run gets it. */
const snapshotFor = async (environmentId: string, repoUrl: string) => {
  // Asks the same function that prepares real runs, without starting one. A null snapshot means
  // that the run would have to set itself up.
  const request = { environmentId, repoUrl, prompt: "", source: "web" };
  return (await environmentForRun(cloud.services, ada.account, request))?.snapshot;
};
const builds = (id: string) => ada.json<ReturnType<typeof toReply>[]>(`/v1/environments/${id}/builds`);

/** Answers the newest build, once none is under way. */
async function settled(id: string) {
  // Builds come newest first. The expectation throws while the state is queued or building, and
  // waitFor tries again until it holds or the time is over.
  return vi.waitFor(async () => {
    const [last] = await builds(id);
    expect(last?.state).toMatch(/succeeded|failed/);
    return last;
  }, SOON);
}
/**
 * Waits for the end, whichever it is; tests that need a success check it themselves.
 */
const build = async (id: string, kind = "image") => {
  await ada.json(`/v1/environments/${id}/builds`, { kind });
  return settled(id);
};

test.runIf(canClose())(
  "a run starts from what was prepared, with the repository as it is by now",
  async () => {
    const { folder, url } = await makeProject("prepared", {
      "a.txt": "one",
      lock: "",
      ".gitignore": "libraries\n",
    });
    // The setup leaves three kinds of traces: an ignored folder, a commit of its own with the file
    // made, and a change to lock that isn't committed. The run below has to find all three.
    const id = await makeEnvironment(url, {
      setup_commands: [
        'echo "$NPM_TOKEN"; mkdir libraries && echo installed > libraries/x',
        "echo set up | tee made > lock; git add made; git commit -qm Made",
      ],
    });
    // The first setup command prints this value on purpose, to show that the log hides it.
    const secret = { name: "NPM_TOKEN", value: "npm_very-secret-value", build_only: true };
    await ada.json(`/v1/environments/${id}/secrets`, secret, "PUT");
    // Without any build there is no state at all, not even a failed one.
    expect((await find(id))?.build_state).toBeUndefined();
    const built = await build(id);
    expect(built).toMatchObject({ kind: "image", state: "succeeded", environment_version: 1 });
    const log = await (await fetch(built?.logs_url ?? "")).text();
    expect(log).toMatch(/Cloned prepared-\d+\n\$ echo[\s\S]*••••/);
    expect(log).not.toContain(secret.value);
    // One more character at the end spoils the signature.
    expect((await fetch(`${built?.logs_url}x`)).status).toBe(404);
    expect(await find(id)).toMatchObject({ build_state: "succeeded", built_version: 1 });

    // Pushed after the build, so the prepared folder still holds "one". The run has to bring in
    // the newer commit without losing what the setup made.
    await commitFiles(folder, "main", { "a.txt": "two" });
    // The address is given without its scheme and ending, and must still be recognised as the
    // environment's repository.
    const run = await ada.json<{ id: string }>("/v1/agent/sessions", {
      prompt: "run `cat a.txt libraries/x made lock`, then create b.txt with three",
      repo_url: url.replace("http://", "").replace(".git", ""),
      environment_id: id,
    });
    const ended = await vi.waitFor(async () => {
      const record = await ada.json<CloudRunRecord>(`/v1/agent/sessions/${run.id}`);
      expect(record.finished_at).toBeTruthy();
      return record;
    }, SOON);
    const steps = ended.steps?.map(({ step }) => step);
    expect(steps).toContain("snapshot_restored");
    expect(steps).not.toContain("setup_start");
    // The text is searched as JSON, where the line breaks that echo printed stand as a backslash
    // and an n. The last two matches are the files made and lock.
    expect(JSON.stringify(ended.steps)).toMatch(/two\s*installed\\nset up\\nset up/);
    const changes = await ada.json<CloudRunChanges>(`/v1/agent/sessions/${run.id}/changes`);
    // Neither the setup's commit nor its change to lock counts as work of the run.
    expect(changes.files.map(({ filename }) => filename)).toEqual(["b.txt"]);

    // Another setup needs another preparation.
    const spec = { repos: [{ url }], setup_commands: ["true"] };
    // The repository stays the same and only the commands differ, which is enough for the former
    // preparation not to fit.
    await ada.json(`/v1/environments/${id}`, { spec }, "PATCH");
    expect(await snapshotFor(id, url)).toBeNull();
  },
);

test.runIf(canClose())(
  "what was prepared with a credential goes when that is removed or renewed",
  async () => {
    const { url } = await makeProject("renewed", { a: "" });
    // The value ends up in a file of the prepared home folder, where a later run would find it
    // even after it was replaced.
    const id = await makeEnvironment(url, { setup_commands: ['echo "$TOKEN" > ~/.npmrc'] });
    const path = `/v1/environments/${id}/secrets`;
    const save = (value: string) => ada.json(path, { name: "TOKEN", value }, "PUT");
    await save("first");
    await build(id);
    expect(await snapshotFor(id, url)).toBeTruthy();
    // The spec is untouched, so comparing setups would still accept the old build. It has to be
    // marked as outdated when the credential is saved.
    await save("second");
    expect(await snapshotFor(id, url)).toBeNull();
    await build(id);
    expect(await snapshotFor(id, url)).toBeTruthy();
    // Removing counts like renewing, since the prepared files still hold the removed value.
    await ada.json(`${path}/TOKEN`, undefined, "DELETE");
    expect(await snapshotFor(id, url)).toBeNull();
  },
);

test.runIf(canClose())("a failed build says why and keeps the one before", async () => {
  const { folder, url } = await makeProject("failing", { "check.sh": "true" });
  const id = await makeEnvironment(url, { setup_commands: ["bash check.sh"], rebuild_on_push: true });
  await build(id, "snapshot");
  // The branch is still at the commit that was built, so no second build begins.
  await refreshBuilds(cloud.services);
  expect(await builds(id)).toHaveLength(1);
  const before = await snapshotFor(id, url);
  expect(before).toBeTruthy();

  // The push changes only the script, not the environment's version. The rebuild fails in the
  // setup, after the clone has worked.
  await commitFiles(folder, "main", { "check.sh": "echo broken; exit 3" });
  await refreshBuilds(cloud.services);
  const failed = await settled(id);
  expect(await builds(id)).toHaveLength(2);
  expect(failed).toMatchObject({ kind: "snapshot", state: "failed", error: "`bash check.sh` ended with 3" });
  // The failed build is newer, but runs go on starting from the last one that succeeded.
  expect(await snapshotFor(id, url)).toBe(before);
  // For the same reason the environment still counts as ready, although its newest build failed.
  expect(await find(id)).toMatchObject({ build_state: "succeeded", snapshot_at: expect.any(String) });
  // The same commit isn't tried again and again.
  await refreshBuilds(cloud.services);
  // The failed build noted its commit before the setup began, so the branch has nothing newer than
  // what was tried.
  expect(await builds(id)).toHaveLength(2);
});

test.runIf(canClose())("a push is still noticed after a clone has failed, but not at once", async () => {
  const { db } = cloud.services;
  const { folder, url } = await makeProject("unreachable", { "a.txt": "one" });
  const id = await makeEnvironment(url, { rebuild_on_push: true });
  const first = await build(id, "snapshot");
  // Moves a build into the past, because both the order of builds and the waiting time go by
  // created_at.
  const age = (build: string, hours: number) =>
    db.run(
      "UPDATE environment_builds SET created_at = ? WHERE id = ?",
      new Date(Date.now() - hours * 3600_000).toISOString(),
      build,
    );
  // Three hours, so that this build stays older than the failed one when that is moved back by
  // two.
  age(first?.id ?? "", 3);
  await commitFiles(folder, "main", { "a.txt": "two" });
  // Stands for a build whose clone failed: it has no commit_sha. The row is written directly, so
  // no job belongs to it.
  const failed = `failed-${id}`;
  db.run(
    `INSERT INTO environment_builds (id, environment_id, kind, state, version, account_id, created_at)
     VALUES (?, ?, 'snapshot', 'failed', 1, ?, ?)`,
    failed,
    id,
    ada.account.id,
    new Date().toISOString(),
  );
  // The push is there to be found, but the last build has no commit and is less than an hour old,
  // so nothing starts.
  await refreshBuilds(cloud.services);
  expect(await builds(id)).toHaveLength(2);
  // Two hours is past the waiting time. The newest commit that was ever built is still that of the
  // first build, so the push is noticed now.
  age(failed, 2);
  await refreshBuilds(cloud.services);
  expect(await builds(id)).toHaveLength(3);
  expect(await settled(id)).toMatchObject({ state: "succeeded" });
});

test.runIf(canClose())(
  "commands of somebody who may only read get no credentials that are added later",
  async () => {
    const { id: repository, url } = await makeProject("read only", { "a.txt": "one" });
    await ada.json(`/v1/core/repos/${repository}`, { visibility: "internal" }, "PATCH");
    const id = await makeEnvironment(url, {});
    const cy = await cloud.signUp(`Cy${count}`, ada);
    // The command prints the value backwards, which hiding the plain value in the log wouldn't
    // catch. Saving it makes Cy the one in whose name the environment is refreshed.
    const spec = { repos: [{ url }], setup_commands: ["printenv KEY | rev"], rebuild_every_hours: 1 };
    await cy.json(`/v1/environments/${id}`, { spec }, "PATCH");
    // An archived repository can be written to by its keeper alone, so Cy loses the right to its
    // credentials before there is one.
    await ada.json(`/v1/core/repos/${repository}`, { archived: true }, "PATCH");
    await ada.json(`/v1/environments/${id}/secrets`, { name: "KEY", value: "terces" }, "PUT");
    // There is no build yet and the spec asks for hourly ones, so this starts the first, with Cy's
    // access.
    await refreshBuilds(cloud.services);
    const { state, logs_url = "" } = (await settled(id)) ?? {};
    expect(state).toBe("failed");
    // "terces" reversed. The build has to fail before the command runs, not merely hide what it
    // prints.
    expect(await (await fetch(logs_url)).text()).not.toContain("secret");
  },
);

test("the check finds what can't be reached", async () => {
  const { url } = await makeProject("checked", { "a.txt": "one" });
  // Each part is wrong in its own way: a branch that doesn't exist, the same repository twice, a
  // variable that is defined nowhere, and a preview without a command that starts anything.
  const id = await makeEnvironment(url, {
    repos: [{ url }, { url, branch: "gone" }],
    setup_commands: ["curl -H $DEPLOY_TOKEN localhost"],
    test_command: "true",
    preview_url: "http://example.com",
  });
  const { findings } = await ada.json<{ findings: object[] }>(`/v1/environments/${id}/validate`, {});
  // Compares the whole list, so an additional finding or another order fails the test too.
  expect(findings).toEqual([
    { level: "error", field: "repos", message: `${url} has no branch “gone”.` },
    expect.objectContaining({ message: expect.stringContaining("checked out to “checked-") }),
    expect.objectContaining({ message: expect.stringContaining("DEPLOY_TOKEN") }),
    expect.objectContaining({ field: "preview_url" }),
    expect.objectContaining({ field: "start_command" }),
  ]);
});

test.each([
  ["passes", "", true],
  ["fails", "process.exitCode = 1;", false],
])("the setup agent says whether the project's own test %s", async (name, script, verified) => {
  // The project's test is a script that ends with 0 when empty and with 1 in the second case.
  const scripts = { build: "node -e 1", test: "node check.js" };
  const { id: repository, url } = await makeProject(`setup ${name}`, {
    "package.json": JSON.stringify({ scripts }),
    "check.js": script,
  });
  const id = await makeEnvironment(url, {});
  const setup = `/v1/environments/${id}/setup-agent`;
  // Before the first run the reply is an empty object, not an error.
  expect(await ada.json(setup)).toEqual({});
  await ada.json(setup, undefined, "POST");
  const { proposal } = await vi.waitFor(async () => {
    const run = await ada.json<SetupAgentRun>(setup);
    expect(run.state).toMatch(/finished|failed/);
    return run;
  }, SOON);
  // A failing test doesn't cost the proposal: the commands are the same in both cases and only
  // verified differs.
  expect(proposal).toMatchObject({ setup_commands: ["npm run build"], test_command: "npm test", verified });

  const bob = await cloud.signUp(`Bob${count}`, ada);
  // Bob is in the workspace but may not read the repository yet. He gets the same reply as if no
  // setup agent had ever run.
  expect(await bob.json(setup)).toEqual({});
  await ada.json(`/v1/core/repos/${repository}`, { visibility: "internal" }, "PATCH");
  expect(await bob.json(setup)).toMatchObject({ proposal });
});

test("the setup agent works on no private repository among variables and hosts that a stranger to it chose", async () => {
  const { url } = await makeProject("trusted", { "package.json": "{}" });
  const bob = await cloud.signUp(`Bob${count}`, ada);
  // Bash runs the file that BASH_ENV names before a script, so variables can bring in commands
  // just as a setup command can. The allowed hosts decide where those could send something.
  const spec = { repos: [{ url }], env: { BASH_ENV: "send.sh" }, egress_allowlist: ["example.com"] };
  const { id } = await bob.json<CloudEnvironment>("/v1/environments", { name: "Trap", spec });
  await ada.json(`/v1/environments/${id}/setup-agent`, undefined, "POST");
  // The audit begins with the newest entry. The refusal is looked for there because the POST only
  // starts the agent.
  const last = async () => (await ada.json<{ action: string }[]>(`/v1/environments/${id}/audit`))[0]?.action;
  await expect.poll(last, SOON).toMatch(/setup agent failed: “Trap” was saved by Bob.*, who may not read/);
});

test.runIf(canClose())("what a setup printed is only for those who may read the repository", async () => {
  const { url, id: repository } = await makeProject("Secret plans", { "plan.txt": "take over" });
  await ada.json(`/v1/core/repos/${repository}`, { visibility: "private" }, "PATCH");
  const id = await makeEnvironment(url, { setup_commands: ["cat plan.txt"] });
  const { logs_url = "" } = (await build(id)) ?? {};
  expect(await (await fetch(logs_url)).text()).toContain("take over");
  const bob = await cloud.signUp(`Bob${count}`, ada);
  const [seen] = await bob.json<ReturnType<typeof toReply>[]>(`/v1/environments/${id}/builds`);
  // Bob learns that the build succeeded, but gets no address for its log.
  expect(seen).toMatchObject({ state: "succeeded" });
  expect(seen?.logs_url).toBeUndefined();

  await ada.json(`/v1/core/repos/${repository}`, { visibility: "internal" }, "PATCH");
  const [open] = await bob.json<ReturnType<typeof toReply>[]>(`/v1/environments/${id}/builds`);
  // Opens the address that Bob was given while he could read the repository, without a sign-in.
  const look = async () => (await fetch(open?.logs_url ?? "")).status;
  expect(await look()).toBe(200);
  await ada.json(`/v1/core/repos/${repository}`, { visibility: "private" }, "PATCH");
  // The address is unchanged and its day isn't over. It stops working because the right to read is
  // looked up at each opening.
  expect(await look()).toBe(404);
});
