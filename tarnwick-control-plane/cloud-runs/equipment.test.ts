/** What a run is given besides its repository, and what it shows. */
import { expect, test } from "vitest";
import type { CloudRunChanges } from "../../src/lib/cloudRuns/records.ts";
import { kinds, SESSIONS, startRuns } from "../testing/cloudRuns.ts";

/**
 * Starts whole runs and judges them from outside, by the steps that `watch` gives, the record that
 * `read` returns, and what stands on the branch. The tests share one cloud and one account, but
 * each makes its own project, so neither files nor branches meet. In each, `watch` is awaited
 * before results are checked, as the record, the changes and the branch count only once the run
 * has ended.
 */
const { cloud, ada, client, makeProject, cloneProject, launch, read, watch, fileOf } = await startRuns();

test("credentials reach the programs, but no step, and those for the setup not the agent", async () => {
  const project = await makeProject();
  // The second setup command fails on purpose: the agent's output is still expected below, so exit
  // code 3 must not end the run. The first leaves a file with only a hash of the key, to be looked
  // for among the changes.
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
  // The `grep` counts matches in the environments of all processes it can read, `-a` because these
  // hold null bytes. The brackets keep the pattern from matching its own text.
  const task =
    "run `echo $COLOR/$BUILD_KEY/$RUN_KEY; cat /proc/*/environ 2>/dev/null | grep -ac the-build[-]only`";
  const id = await launch(project.url, task, { environment_id: environment });
  const steps = JSON.stringify(await watch(id));
  expect(steps).toContain("building with ••••");
  // Colour, an empty build key, the masked run key, then a count of 0. The backslash is doubled
  // because the steps were turned into JSON.
  expect(steps).toContain("green//••••\\n0");
  // Both values start with `for-the`, while the task's own text doesn't contain that, so a match
  // can only be a leaked credential.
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
  // The order matters: the work is pushed before the video is recorded, and `finish` comes last.
  expect(kinds(await watch(id)).slice(-3)).toEqual(["pushed", "video_recorded", "finish"]);
  const { artifacts } = await read(id);
  const load = async (url = "") => {
    const reply = await fetch(url);
    return { type: reply.headers.get("content-type"), size: (await reply.bytes()).length };
  };
  const picture = await load(artifacts?.screenshots?.[0]);
  const video = await load(artifacts?.video_url);
  expect([picture.type, video.type]).toEqual(["image/png", "video/webm"]);
  // The smaller of the two must pass, so neither an empty picture nor an empty video gets by.
  expect(Math.min(picture.size, video.size)).toBeGreaterThan(2000);
});

test("a run whose files were cleared away goes on from its branch", async () => {
  const project = await makeProject();
  const id = await launch(project.url, "create b.txt with one");
  await watch(id);
  const { db, clock } = cloud.services;
  // With an end that far back and the clock run a day ahead, the clearing of old files falls due
  // without waiting.
  db.run("UPDATE agent_runs SET finished_at = '2020-01-01' WHERE id = ?", id);
  await clock.runDue(new Date(Date.now() + 24 * 3600_000));
  const { branch } = await read(id);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "run `cat b.txt`, then create c.txt with two" });
  // `b.txt` was made before the clearing, so its content can only have come back from the pushed
  // branch.
  expect(JSON.stringify(await watch(id))).toContain("one\\nExit code 0");
  const run = await read(id);
  expect(run.branch).toBe(branch);
  expect(await fileOf(project.folder, run, "c.txt")).toBe("two");
  // The changes span both messages, not just the last one.
  const { files } = await ada.json<CloudRunChanges>(`${SESSIONS}/${id}/changes`);
  expect(files.map(({ filename }) => filename)).toEqual(["b.txt", "c.txt"]);
});

test("other modules have runs work on a branch that is there, or only ask, and hear of the end", async () => {
  const project = await cloneProject();
  await client.push(project.name, "feature", { "b.txt": "one\n" });
  const { runs } = cloud.services;
  const ended: [string, string, unknown][] = [];
  // Registered before the first launch, so that no end is missed. The cause carries the mode as
  // its id, which tells the two entries apart.
  runs.onEnded(({ state, cause }, summary) => ended.push([state, summary.split("\n")[0] ?? "", cause]));
  const start = (prompt: string, mode: "agent" | "ask") => {
    const cause = { kind: "test", id: mode };
    const request = { prompt, mode, cause, repoUrl: project.url, branch: "feature", ownBranch: false };
    return runs.launch(ada.account, { ...request, source: "web" });
  };
  await watch(start("create c.txt with two", "agent"));
  await client.git(project.name, "pull", "-q", "origin", "feature");
  // Newest first: the run's commit lies directly on the one pushed before, so the work went onto
  // `feature` itself.
  expect(await client.git(project.name, "log", "--format=%s %an", "-2")).toBe(
    "create c.txt with two Ada\nChange Ada Byron",
  );
  // Started only after the first run was watched to its end: `c.txt` must be there to read, and
  // `ended` is compared in order.
  await watch(start("read c.txt", "ask"));
  expect(ended).toEqual([
    ["succeeded", "Created `c.txt`.", { kind: "test", id: "agent" }],
    ["succeeded", expect.stringContaining("c.txt"), { kind: "test", id: "ask" }],
  ]);
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls`)).toEqual([]);
});
