import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import type { CloudRunChanges, CloudRunRecord, CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { canClose } from "../sandbox/walls.ts";
import { createGitClient, httpAddress } from "../testing/gitClient.ts";
import { startTeam } from "../testing/team.ts";
import { readEvents } from "../testing/testControlPlane.ts";

const SESSIONS = "/v1/agent/sessions";

vi.setConfig({ testTimeout: 90_000 });

const { cloud, ada } = await startTeam("Ada");
const client = createGitClient();
afterAll(client.remove);

/** A hosted repository with one file, and a clone of it. */
async function makeProject() {
  const name = randomUUID();
  const { id, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", { name });
  await client.git("", "clone", "-q", httpAddress(cloud, ada, slug), name);
  await client.push(name, "main", { "a.txt": "one\n" });
  return { id, name, url: `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}` };
}

const launch = async (repo_url: string, prompt: string, more: object = {}) =>
  (await ada.json<{ id: string }>(SESSIONS, { prompt, mode: "remote", repo_url, ...more })).id;
const read = (id: string) => ada.json<CloudRunRecord>(`${SESSIONS}/${id}`);
const kinds = (steps: CloudRunStep[] = []) => steps.map(({ step }) => step);

/** What somebody who watches sees, until the run ends. */
async function watch(id: string): Promise<CloudRunStep[]> {
  const events = await readEvents(await ada.request(`${SESSIONS}/${id}/events`));
  expect(events.at(-1)).toEqual({ done: true });
  return events.flatMap(({ step }) => (step ? [step as CloudRunStep] : []));
}

test("an agent works on a fresh clone, pushes a branch and opens a pull request", async () => {
  const project = await makeProject();
  const id = await launch(project.url, "create b.txt with hello, then run `cat b.txt`");
  expect(kinds(await watch(id))).toEqual([
    "user",
    "cloned",
    canClose() ? "egress_restricted" : "not_closed_off",
    "plan_start",
    ...["message", "tool_call", "diff", "tool_result"],
    ...["message", "tool_call", "tool_result"],
    "pushed",
    "finish",
  ]);
  const run = await read(id);
  expect(run).toMatchObject({ state: "succeeded", mine: true, repo_url: project.url });
  await client.git(project.name, "fetch", "-q", "origin", run.branch ?? "");
  expect(await client.git(project.name, "show", "FETCH_HEAD:b.txt")).toBe("hello");
  expect(await ada.json<CloudRunChanges>(`${SESSIONS}/${id}/changes`)).toMatchObject({
    files: [{ filename: "b.txt", additions: 1, deletions: 0, truncated: false }],
    additions: 1,
    source: "branch",
    base: "main",
  });
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/1`)).toMatchObject({
    source_branch: run.branch,
    target_branch: "main",
    state: "open",
  });
});

/** Until the run has told a step of the kind. */
const reached = (id: string, step: string) =>
  expect.poll(async () => kinds((await read(id)).steps), { timeout: 30_000 }).toContain(step);
const fileOf = async (project: string, { branch = "" }: CloudRunRecord, file: string) => {
  await client.git(project, "fetch", "-q", "origin", branch);
  return client.git(project, "show", `FETCH_HEAD:${file}`);
};

test("an agent hears what is said while it works, and goes on after its end", async () => {
  const project = await makeProject();
  const id = await launch(project.url, "run `echo begun`, then wait 3 seconds, then create b.txt with one");
  await reached(id, "tool_call");
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
  await watch(id);
  const first = await read(id);
  expect(first.state).toBe("succeeded");
  expect([await fileOf(project.name, first, "b.txt"), await fileOf(project.name, first, "c.txt")]).toEqual([
    "one",
    "two",
  ]);

  await client.push(project.name, first.branch ?? "", { "d.txt": "by Ada\n" });
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create e.txt with three" });
  // Only what is new: whoever watched has the rest.
  const steps = await watch(id);
  expect(kinds(steps)).toEqual([
    "follow_up",
    "message",
    "tool_call",
    "diff",
    "tool_result",
    "pushed",
    "finish",
  ]);
  const second = await read(id);
  expect(second).toMatchObject({ state: "succeeded", branch: first.branch, pr_url: first.pr_url });
  expect(await fileOf(project.name, second, "e.txt")).toBe("three");
  expect(await fileOf(project.name, second, "d.txt")).toBe("by Ada");
});

test("a stopped run has no program left, and can be taken up again", async () => {
  const project = await makeProject();
  const id = await launch(project.url, "run `echo $TARNWICK_SANDBOX; sleep 612`");
  await reached(id, "tool_call");
  const sleeping = () => execFileSync("ps", ["-eo", "args"], { encoding: "utf8" }).includes("sleep 612");
  await expect.poll(sleeping).toBe(true);
  await ada.json(`/v1/sandboxes/${id}/stop`, {});
  await expect.poll(sleeping).toBe(false);
  expect(await read(id)).toMatchObject({ state: "cancelled" });
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create b.txt with one" });
  await watch(id);
  expect(await fileOf(project.name, await read(id), "b.txt")).toBe("one");
  expect((await ada.request(`${SESSIONS}/${id}`, undefined, "DELETE")).status).toBe(200);
  expect((await ada.request(`${SESSIONS}/${id}`)).status).toBe(404);
});

test("a run that was stopped while it pushed goes on with the branch", async () => {
  const origin = path.join(client.folder, "slow.git");
  await client.git("", "init", "-q", "--bare", "-b", "main", origin);
  await client.git("", "clone", "-q", origin, "slow");
  await client.push("slow", "main", { "a.txt": "one\n" });
  const hook = `#!/bin/sh\n[ -e ${origin}/pushed ] && exit\ntouch ${origin}/pushed\nsleep 5\n`;
  writeFileSync(path.join(origin, "hooks/post-receive"), hook, { mode: 0o755 });
  const id = await launch(origin, "create b.txt with one");
  await expect.poll(() => existsSync(path.join(origin, "pushed")), { timeout: 30_000 }).toBe(true);
  await ada.json(`/v1/sandboxes/${id}/stop`, {});
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
  await watch(id);
  const run = await read(id);
  expect([await fileOf("slow", run, "b.txt"), await fileOf("slow", run, "c.txt")]).toEqual(["one", "two"]);
});

test("ten runs work at once, and the control plane answers meanwhile", async () => {
  const project = await makeProject();
  const numbers = Array.from({ length: 10 }, (_, number) => number);
  const ids = await Promise.all(numbers.map((n) => launch(project.url, `create ${n}.txt with ${n}`)));
  const started = Date.now();
  await ada.json(SESSIONS);
  const answered = Date.now() - started;
  await Promise.all(ids.map(watch));
  const runs = await Promise.all(ids.map(read));
  expect(runs.map(({ state }) => state)).toEqual(numbers.map(() => "succeeded"));
  expect(new Set(runs.map(({ branch }) => branch)).size).toBe(10);
  expect(answered).toBeLessThan(2000);
});

test("credentials reach the programs, but no step, and those for the setup not the agent", async () => {
  const project = await makeProject();
  const spec = {
    repos: [{ url: project.url }],
    setup_commands: ["echo building with $BUILD_KEY; echo $BUILD_KEY | md5sum > built.txt", "exit 3"],
    env: { COLOR: "green" },
  };
  const { id: environment } = await ada.json<{ id: string }>("/v1/environments", { name: "Secrets", spec });
  const save = (name: string, value: string, build_only: boolean) =>
    ada.json(`/v1/environments/${environment}/secrets`, { name, value, build_only }, "PUT");
  await save("BUILD_KEY", "for-the-build-only", true);
  await save("RUN_KEY", "for-the-agent-too", false);
  const task =
    "run `echo $COLOR/$BUILD_KEY/$RUN_KEY; cat /proc/*/environ 2>/dev/null | grep -ac the-build[-]only`";
  const id = await launch(project.url, task, { environment_id: environment });
  const steps = JSON.stringify(await watch(id));
  expect(steps).toContain("building with ••••");
  expect(steps).toContain("green//••••\\n0");
  expect(steps).not.toMatch(/for-the/);
  // What the setup leaves behind isn't part of the change.
  expect(await ada.json(`${SESSIONS}/${id}/changes`)).toMatchObject({ files: [] });
});

test("a run shows the project's page after the change", async () => {
  const project = await makeProject();
  const spec = {
    repos: [{ url: project.url }],
    start_command: "python3 -m http.server 8111",
    preview_url: "http://localhost:8111/a.html",
  };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Page", spec });
  const id = await launch(project.url, "create a.html that says hello", { environment_id, record: true });
  expect(kinds(await watch(id)).slice(-3)).toEqual(["pushed", "video_recorded", "finish"]);
  const { artifacts } = await read(id);
  const load = async (url = "") => {
    const reply = await fetch(url);
    return { type: reply.headers.get("content-type"), size: (await reply.bytes()).length };
  };
  const picture = await load(artifacts?.screenshots?.[0]);
  const video = await load(artifacts?.video_url);
  expect([picture.type, video.type]).toEqual(["image/png", "video/webm"]);
  expect(Math.min(picture.size, video.size)).toBeGreaterThan(2000);
});

test("a run whose files were cleared away goes on from its branch", async () => {
  const project = await makeProject();
  const id = await launch(project.url, "create b.txt with one");
  await watch(id);
  const { db, clock } = cloud.services;
  db.run("UPDATE agent_runs SET finished_at = '2020-01-01' WHERE id = ?", id);
  await clock.runDue(new Date(Date.now() + 24 * 3600_000));
  const { branch } = await read(id);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "run `cat b.txt`, then create c.txt with two" });
  expect(JSON.stringify(await watch(id))).toContain("one\\nExit code 0");
  const run = await read(id);
  expect(run.branch).toBe(branch);
  expect(await fileOf(project.name, run, "c.txt")).toBe("two");
  const { files } = await ada.json<CloudRunChanges>(`${SESSIONS}/${id}/changes`);
  expect(files.map(({ filename }) => filename)).toEqual(["b.txt", "c.txt"]);
});

test.each([true, false])(
  "after its pull request is merged a run goes on in a new one (branch deleted: %s)",
  async (delete_source) => {
    const project = await makeProject();
    const id = await launch(project.url, "create b.txt with one");
    await watch(id);
    const first = await read(id);
    const pulls = `/v1/core/repos/${project.id}/pulls`;
    const { source_commit } = await ada.json<{ source_commit: string }>(`${pulls}/1`);
    await ada.json(`${pulls}/1/merge`, { delete_source, source_commit });
    await client.git(project.name, "pull", "-q", "origin", "main");
    await client.push(project.name, "main", { "c.txt": "by Ada\n" });

    await ada.json(`${SESSIONS}/${id}/messages`, {
      content: "run `cat b.txt c.txt`, then create d.txt with two",
    });
    const steps = JSON.stringify(await watch(id));
    expect(steps).toContain("one\\nby Ada");
    const second = await read(id);
    expect(second.state).toBe("succeeded");
    expect(second.branch).not.toBe(first.branch);
    for (const { pr_url } of [first, second]) expect(steps).toContain(pr_url);
    expect(await ada.json(`${pulls}/2`)).toMatchObject({
      state: "open",
      source_branch: second.branch,
      title: "run `cat b.txt c.txt`, then create d.txt with two",
    });
    const { files } = await ada.json<CloudRunChanges>(`${SESSIONS}/${id}/changes`);
    expect(files.map(({ filename }) => filename)).toEqual(["d.txt"]);
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create e.txt with three" });
    await watch(id);
    expect(await read(id)).toMatchObject({ branch: second.branch, pr_url: second.pr_url });
  },
);

test("what others push while the agent works stays, and the setup's changes stay out", async () => {
  const project = await makeProject();
  const spec = {
    repos: [{ url: project.url }],
    setup_commands: ["echo setup >> a.txt; mkdir docs; touch docs/a"],
  };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Set up", spec });
  const id = await launch(project.url, "create docs/b.txt with one", { environment_id });
  await watch(id);
  const { branch = "" } = await read(id);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two, then wait 3 seconds" });
  await expect
    .poll(async () => JSON.stringify((await read(id)).steps), { timeout: 30_000 })
    .toContain("c.txt");
  await client.git(project.name, "fetch", "-q", "origin", branch);
  await client.git(project.name, "switch", "-q", "--detach", "FETCH_HEAD");
  await client.push(project.name, branch, { "d.txt": "by Ada\n" });
  await watch(id);
  expect((await read(id)).state).toBe("succeeded");
  await client.git(project.name, "fetch", "-q", "origin", branch);
  const files = await client.git(project.name, "diff", "--name-only", "origin/main", "FETCH_HEAD");
  expect(files.split("\n")).toEqual(["c.txt", "d.txt", "docs/b.txt"]);
});

test("where others have changed the same the agent makes one version of both, before anything is pushed", async () => {
  const project = await makeProject();
  const id = await launch(project.url, "create b.txt with one");
  await watch(id);
  const { branch = "" } = await read(id);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create b.txt with two, then wait 4 seconds" });
  await expect
    .poll(async () => JSON.stringify((await read(id)).steps), { timeout: 30_000 })
    .toMatch(/two.*tool_result/);
  await client.git(project.name, "fetch", "-q", "origin", branch);
  await client.git(project.name, "switch", "-q", "--detach", "FETCH_HEAD");
  await client.push(project.name, branch, { "b.txt": "by Ada\n" });
  await watch(id);
  const failed = await read(id);
  expect(failed.state).toBe("failed");
  expect(failed.steps?.at(-1)?.payload?.error).toContain("Both versions still stand in: b.txt");
  expect(await fileOf(project.name, failed, "b.txt")).toBe("by Ada");
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create b.txt with both" });
  await watch(id);
  const ended = await read(id);
  expect(ended.state).toBe("succeeded");
  expect(await fileOf(project.name, ended, "b.txt")).toBe("both");
});

test("other modules have runs work on a branch that is there, or only ask, and hear of the end", async () => {
  const project = await makeProject();
  await client.push(project.name, "feature", { "b.txt": "one\n" });
  const { runs } = cloud.services;
  const ended: [string, string, unknown][] = [];
  runs.onEnded(({ state, cause }, summary) => ended.push([state, summary.split("\n")[0] ?? "", cause]));
  const start = (prompt: string, mode: "agent" | "ask") => {
    const cause = { kind: "test", id: mode };
    const request = { prompt, mode, cause, repoUrl: project.url, branch: "feature", ownBranch: false };
    return runs.launch(ada.account, { ...request, source: "web" });
  };
  await watch(start("create c.txt with two", "agent"));
  await client.git(project.name, "pull", "-q", "origin", "feature");
  expect(await client.git(project.name, "log", "--format=%s %an", "-2")).toBe(
    "create c.txt with two Ada\nChange Ada Byron",
  );
  await watch(start("read c.txt", "ask"));
  expect(ended).toEqual([
    ["succeeded", "Created `c.txt`.", { kind: "test", id: "agent" }],
    ["succeeded", expect.stringContaining("c.txt"), { kind: "test", id: "ask" }],
  ]);
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls`)).toEqual([]);
});
