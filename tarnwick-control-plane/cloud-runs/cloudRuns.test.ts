/*
 * These tests drive agent runs from outside, mostly through the HTTP routes of a control plane
 * that startRuns sets up once for the whole file. A typical test makes a project, launches a run
 * with a prompt that says which files or commands it wants, waits for its steps, and then compares
 * the run's record with what stands on its branch. Accounts and services are shared between the
 * tests, so each takes a project, an origin or an account of its own. Where timing matters, a run
 * is held at a known point before the test acts on it.
 */
import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import type { CloudRunChanges, CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import { commandLines } from "../../system/testing/commandLines.ts";
import { canClose } from "../sandbox/walls.ts";
import { kinds, RUN, SESSIONS, startRuns } from "../testing/cloudRuns.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { connectComputer } from "../testing/visitor.ts";
import { createMessages } from "./messages.ts";

const { cloud, ada, client, makeProject, launch, read, watch, reached, holdOn, goOn, fileOf } =
  await startRuns();

test("an agent works on a fresh clone, pushes a branch and opens a pull request", async () => {
  const project = await makeProject();
  const id = await launch(project.url, "create b.txt with hello, then run `cat b.txt`");
  // The order counts as much as the kinds: the pull request can only come of the branch that
  // "pushed" reports, and "finish" has to be last. The third step depends on the machine, because
  // canClose tells whether its sandbox can restrict the network.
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
  expect(await fileOf(project.folder, run, "b.txt")).toBe("hello");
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

test("whoever signs out of the computer that began a run still gets its pull request", async () => {
  const project = await makeProject();
  const laptop = await connectComputer(cloud.url, ada.cookie);
  // Requests go out with the laptop's token and not with Ada's cookie, so that signing out ends
  // the very access that began the run.
  const ask = (path: string, body?: object) =>
    fetch(cloud.url + path, {
      method: "POST",
      headers: { authorization: `Bearer ${laptop.api_token}`, "content-type": "application/json" },
      ...(body && { body: JSON.stringify(body) }),
    });
  const task = { prompt: `${holdOn}, then create b.txt with one`, repo_url: project.url };
  const { id } = (await (await ask(SESSIONS, task)).json()) as { id: string };
  // The run has to be in the middle of its work when the token ends. Without this wait it might
  // not have begun, or be over already.
  await reached(id, "~/go");
  expect((await ask("/v1/auth/sign-out")).status).toBe(204);
  goOn(id);
  await watch(id);
  expect(await read(id)).toMatchObject({ state: "succeeded", pr_url: expect.stringContaining(project.id) });
});

test("an agent hears what is said while it works, and goes on after its end", async () => {
  const project = await makeProject();
  const id = await launch(project.url, `${holdOn}, then create b.txt with one`);
  await reached(id, "~/go");
  // The run is still held here, so this reaches an active run and starts no second activity. Both
  // files are then expected from one "succeeded".
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
  goOn(id);
  await watch(id);
  const first = await read(id);
  expect(first.state).toBe("succeeded");
  expect([
    await fileOf(project.folder, first, "b.txt"),
    await fileOf(project.folder, first, "c.txt"),
  ]).toEqual(["one", "two"]);

  // Somebody else's commit on the run's branch: the follow-up has to build on it. If it pushed
  // over it, d.txt would be missing at the end.
  await commitFiles(project.folder, first.branch ?? "", { "d.txt": "by Ada\n" });
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create e.txt with three" });
  // Only what is new: whoever watched has the rest.
  const steps = await watch(id);
  // No "cloned" and no "plan_start": the second activity goes on with the files and the session of
  // the first.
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
  // The same branch and the same pull request, so a follow-up adds to what was proposed and opens
  // nothing new.
  expect(second).toMatchObject({ state: "succeeded", branch: first.branch, pr_url: first.pr_url });
  expect(await fileOf(project.folder, second, "e.txt")).toBe("three");
  expect(await fileOf(project.folder, second, "d.txt")).toBe("by Ada");
});

test("an agent no longer hears what somebody has said whose access ended meanwhile", async () => {
  const project = await makeProject();
  const setVisibility = (visibility: string) =>
    ada.json(`/v1/core/repos/${project.id}`, { visibility }, "PATCH");
  await setVisibility("internal");
  const id = await launch(project.url, "create b.txt with one");
  await watch(id);
  const cy = await cloud.signUp("Cy", ada);
  // This queue works on the same database but has nobody to tell, and adding to it directly
  // doesn't set the finished run going. So nothing takes the message away between the checks.
  const messages = createMessages(cloud.services.db, () => {});
  messages.add(id, "create c.txt with two", cy.account.id);
  expect(messages.next(id)).toMatchObject({ text: "create c.txt with two" });
  await setVisibility("private");
  // The right to be heard is looked up when the message is read, not when it was written. It comes
  // back with "internal" below, which shows that the message was passed over and not deleted.
  expect(messages.next(id)).toBeUndefined();
  await setVisibility("internal");
  expect(messages.next(id)).toBeDefined();
  await ada.page("/dashboard/end-access", { person: cy.account.id });
  expect(messages.next(id)).toBeUndefined();
});

test("a stopped run has no program left, brings away what it has, and can be taken up again", async () => {
  const project = await makeProject();
  // Nobody else on this computer sleeps exactly so long.
  const sleep = `sleep ${(600 + Math.random()).toFixed(9)}`;
  // The file is written before the sleep, so at the stop there is something uncommitted to bring
  // away.
  const id = await launch(project.url, `run \`echo one > left.txt; ${sleep}\``);
  await reached(id, "sleep");
  // Looks at the processes of the whole computer, since the point is that the program itself ends
  // and not just that the record says so.
  const sleeping = () => commandLines().some((line) => line.includes(sleep));
  await expect.poll(sleeping).toBe(true);
  await ada.json(`/v1/sandboxes/${id}/stop`, {});
  await expect.poll(sleeping).toBe(false);
  expect(await read(id)).toMatchObject({ state: "cancelled" });
  // Whoever watches sees that, too.
  expect(kinds(await watch(id)).at(-1)).toBe("pushed");
  expect(await fileOf(project.folder, await read(id), "left.txt")).toBe("one");
  // What a stopped run leaves is pushed but not proposed. Only after the follow-up below has
  // succeeded is there a pull request.
  expect(await read(id)).not.toHaveProperty("pr_url");
  expect(await ada.json(`${SESSIONS}/${id}/changes`)).toMatchObject({ files: [{ filename: "left.txt" }] });
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create b.txt with one" });
  await watch(id);
  expect(await fileOf(project.folder, await read(id), "b.txt")).toBe("one");
  expect(await read(id)).toHaveProperty("pr_url");
  expect((await ada.request(`${SESSIONS}/${id}`, undefined, "DELETE")).status).toBe(200);
  expect((await ada.request(`${SESSIONS}/${id}`)).status).toBe(404);
});

test("a run that was stopped while it pushed goes on with the branch", async () => {
  const origin = path.join(client.folder, "slow.git");
  await client.git("", "init", "-q", "--bare", "-b", "main", origin);
  await client.git("", "clone", "-q", origin, "slow");
  await client.push("slow", "main", { "a.txt": "one\n" });
  // The hook runs after the origin has taken the push. The first push leaves a mark and then hangs
  // for 5 seconds, later ones find the mark and exit at once, so only the first can be
  // interrupted.
  const hook = `#!/bin/sh\n[ -e ${origin}/pushed ] && exit\ntouch ${origin}/pushed\nsleep 5\n`;
  writeFileSync(path.join(origin, "hooks/post-receive"), hook, { mode: 0o755 });
  const id = await launch(origin, "create b.txt with one");
  // Once the mark exists, the branch is at the origin while the run still waits for its push to
  // return. The stop has to fall into these 5 seconds.
  await expect.poll(() => existsSync(path.join(origin, "pushed")), RUN).toBe(true);
  await ada.json(`/v1/sandboxes/${id}/stop`, {});
  // Sent straight after the stop, while the former work may still be clearing up. The new work has
  // to wait for that and then accept that its branch is there already.
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
  await watch(id);
  const run = await read(id);
  expect([await fileOf(origin, run, "b.txt"), await fileOf(origin, run, "c.txt")]).toEqual(["one", "two"]);
});

test("ten runs work at once, and the control plane answers meanwhile", async () => {
  const project = await makeProject();
  const numbers = Array.from({ length: 10 }, (_, number) => number);
  const ids = await Promise.all(numbers.map((n) => launch(project.url, `create ${n}.txt with ${n}`)));
  const meanwhile = await ada.json<CloudRunRecord[]>(SESSIONS);
  // The list was answered while at least one run had no end yet; otherwise the test would show
  // nothing about answering under load.
  expect(meanwhile.filter(({ finished_at }) => !finished_at)).not.toEqual([]);
  await Promise.all(ids.map(watch));
  const runs = await Promise.all(ids.map(read));
  expect(runs.map(({ state }) => state)).toEqual(numbers.map(() => "succeeded"));
  // All ten began from the same commit at nearly the same time, and none may share a branch with
  // another.
  expect(new Set(runs.map(({ branch }) => branch)).size).toBe(10);
});

test("what automations make pushes none of one's own runs out of the list", async () => {
  const { runs } = cloud.services;
  const cy = await cloud.signUp("Cyd", ada);
  const start = (prompt: string, kind?: string) => {
    const cause = kind && { cause: { kind, id: "1" } };
    const id = runs.launch(cy.account, {
      prompt,
      repoUrl: "https://example.com/a/b",
      source: "web",
      ...cause,
    });
    // Stopped in the same breath as it was launched, so the records exist without an agent having
    // to work on them.
    runs.stop(cy.account, id);
    return id;
  };
  const own = ["one", "two", "three"].map((prompt) => start(prompt));
  const made = ["a", "b", "c", "d"].map((prompt) => start(prompt, "automation"));
  const list = async (limit: number) =>
    (await cy.json<CloudRunRecord[]>(`${SESSIONS}?limit=${limit}`)).map(({ id }) => id);
  // The limit counts for each sort by itself: with 2, the newest two of four automated runs and
  // the newest two of three own ones come back, which makes 4 entries, newest first.
  expect(await list(2)).toEqual([made[3], made[2], own[2], own[1]]);
  // A limit far above the number of runs is accepted and gives all 7.
  expect(await list(5000)).toEqual([...own, ...made].reverse());
});
