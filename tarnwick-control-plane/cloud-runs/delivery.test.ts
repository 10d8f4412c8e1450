/** What of a run's files is pushed, and where to, as its user sees it. */
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import type { CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { git, gitLine } from "../hosted-git/git.ts";
import { kinds, SESSIONS, startRuns } from "../testing/cloudRuns.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { findRun } from "./records.ts";

const { cloud, ada, makeProject, launch, read, watch, fileOf } = await startRuns();

/**
 * Waits for the turn to end, so a test can look at the run and its branch right after.
 */
const say = async (id: string, content: string) => {
  await ada.json(`${SESSIONS}/${id}/messages`, { content });
  return watch(id);
};
const told = (steps: CloudRunStep[], kind: string) =>
  steps.flatMap(({ step, content }) => (step === kind ? [content] : []));
/**
 * Without a branch the name is just `refs/heads/`, which git can't resolve, so a run that pushed
 * nothing can't pass for one that changed nothing.
 */
const changedIn = async (folder: string, branch = "") =>
  (await gitLine(folder, ["diff", "--name-only", "main", `refs/heads/${branch}`])).split("\n");

test("what programs leave in a project without a list of ignored files stays out, and is named once", async () => {
  const project = await makeProject();
  // A committed file makes dist/ the project's own, so dist/new.js is proposed although a program
  // has made it. Nothing like that speaks for node_modules/.
  await commitFiles(project.folder, "main", { "dist/kept.js": "one" });
  const programs =
    "mkdir -p node_modules/x tests/__pycache__ dist; touch node_modules/x/a tests/t tests/__pycache__/t.pyc dist/new.js";
  // build/own.txt is written by the agent itself and not by a program. `push` hands the names of
  // such files to `takePicture`, so this one stays in.
  const id = await launch(project.url, `run \`${programs}\`, then create build/own.txt with one`);
  expect(told(await watch(id), "left_out")).toEqual(["node_modules/, tests/__pycache__/"]);
  const { branch } = await read(id);
  expect(await changedIn(project.folder, branch)).toEqual(["build/own.txt", "dist/new.js", "tests/t"]);
  expect(told(await say(id, "create b.txt with two"), "left_out")).toEqual([]);
  const titles = await gitLine(project.folder, ["log", "--format=%s", `main..${branch}`]);
  // The newest comes first. Each message has become one commit, titled after what was asked.
  expect(titles.split("\n")).toEqual(["create b.txt with two", expect.stringContaining("run `mkdir")]);
});

test("where the host takes only certain names of branches, the agent chooses one, or its user does", async () => {
  // Git calls the `update` hook once for each branch with its full name as `$1`, and a code other
  // than 0 refuses that branch. What it prints goes back to whoever pushes. It must be executable,
  // or git passes over it.
  const hooks = async (folder: string, advice: string) => {
    mkdirSync(path.join(folder, "hooks"), { recursive: true });
    const refuse = `case "$1" in refs/heads/feature/*|refs/heads/main) ;; *) printf '%s\\n' 'Creations are restricted. ${advice}'; exit 1 ;; esac`;
    writeFileSync(path.join(folder, "hooks/update"), `#!/bin/sh\n${refuse}\n`, { mode: 0o755 });
  };
  const project = await makeProject();
  await hooks(project.folder, 'run "git switch -qc feature/b"');
  const id = await launch(project.url, "create b.txt with one");
  // The refusal is told to the agent with the host's advice, which names a command. Once the agent
  // stands on feature/b, `takeAgentsBranch` goes over to that name.
  expect(kinds(await watch(id))).toContain("push_refused");
  expect(await read(id)).toMatchObject({
    state: "succeeded",
    branch: "feature/b",
    pr_url: expect.any(String),
  });

  const other = await makeProject();
  // Without advice the agent has nothing to go by, so the question goes to the user.
  await hooks(other.folder, "");
  const second = await launch(other.url, "create b.txt with one");
  expect((await watch(second)).at(-1)?.payload?.error).toContain("“call the branch …”");
  // This message changes no file. That b.txt arrives all the same shows that the refused work was
  // kept and only its branch has changed.
  await say(second, "run `git switch --create feature/c`");
  const run = await read(second);
  expect(run).toMatchObject({ state: "succeeded", branch: "feature/c" });
  expect(await fileOf(other.folder, run, "b.txt")).toBe("one");
});

test("submodules are there at their commits, and one that the agent moves on is proposed so", async () => {
  const [project, lib] = [await makeProject(), await makeProject()];
  // Taken before new.txt is added, so the project points to a commit that is one behind the
  // library's newest.
  const pinned = await gitLine(lib.folder, ["rev-parse", "main"]);
  // The first address is relative to the project's own. The second is a plain path on the machine,
  // which must not be fetched from.
  const submodules = `[submodule "lib"]\npath = lib\nurl = ../${lib.slug}\n[submodule "gone"]\npath = gone\nurl = /etc`;
  await commitFiles(project.folder, "main", { ".gitmodules": submodules });
  // 160000 is git's mode for a link to a submodule's commit. Written through fast-import, it needs
  // no checkout of the library.
  const links = ["lib", "gone"].map((name) => `M 160000 ${pinned} ${name}\n`).join("");
  const input = `commit refs/heads/main\ncommitter Ada <ada@example.com> now\ndata 0\nfrom refs/heads/main^0\n${links}`;
  await git(project.folder, ["fast-import", "--quiet", "--date-format=now"], { input });
  await commitFiles(lib.folder, "main", { "new.txt": "two\n" });
  const newest = await gitLine(lib.folder, ["rev-parse", "main"]);
  const id = await launch(
    project.url,
    "run `cat lib/a.txt; git -C lib checkout -q origin/main; cat lib/new.txt`",
  );
  const steps = await watch(id);
  // `one` comes from the pinned commit, and `two` is there only after the agent has moved on.
  expect(JSON.stringify(steps.at(-1))).toContain("one\\ntwo");
  expect(told(steps, "submodules_missing")).toEqual([expect.stringMatching(/^gone: .*names no host/)]);
  const run = await read(id);
  expect(run.state).toBe("succeeded");
  // For a submodule, `branch:lib` gives the commit that the link points to.
  expect(await gitLine(project.folder, ["rev-parse", `${run.branch}:lib`])).toBe(newest);
  expect(await changedIn(project.folder, run.branch)).toEqual(["lib"]);
  // Whoever sees the run may have to do with both.
  await ada.json(`/v1/core/repos/${project.id}`, { visibility: "internal" }, "PATCH");
  await ada.json(`/v1/core/repos/${lib.id}`, { visibility: "private" }, "PATCH");
  const bob = await cloud.signUp("Bob", ada);
  // The project alone would be open to Bob by now. The private library keeps the run from him, and
  // the answer is the same as for a run that doesn't exist.
  expect((await bob.request(`${SESSIONS}/${id}`)).status).toBe(404);
});

test("a run that began when more was kept of its way goes on with what was only in its files", async () => {
  const project = await makeProject();
  // Neither a.txt nor `made` may turn up in the final list. They show whether the run still knows
  // what came from the setup.
  const spec = { repos: [{ url: project.url }], setup_commands: ["echo setup >> a.txt; touch made"] };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Old", spec });
  const id = await launch(project.url, "create b.txt with one", { environment_id });
  await watch(id);
  const { db, settings } = cloud.services;
  const { work, ...rest } = findRun(db, id)?.progress ?? {};
  const folder = path.join(settings.dataFolder ?? "", "agent-runs", id);
  // Put there directly, so no commit, step or message knows of it. The folder is the only place to
  // find it.
  writeFileSync(path.join(folder, "work", project.slug, "unpushed.txt"), "two\n");
  // As it was then: what the setup has left is known to the sandbox alone.
  rmSync(path.join(folder, "home/.tarnwick/pictures"), { recursive: true });
  for (const ref of ["result", "found", "own"])
    await gitLine(path.join(folder, "repositories/0.git"), ["update-ref", "-d", `refs/run/${ref}`]);
  const base = { commit: await gitLine(project.folder, ["rev-parse", "main"]), branch: "main" };
  const ground = { known: work?.known, start: work?.found };
  // The same facts under their former names: `known` and `found` move into `ground`, and there is
  // no `work`. Going on means reading this shape.
  const former = { ...rest, branch: work?.branch, base, ground, earlier: 0, others: {}, leftIgnored: [] };
  db.run("UPDATE agent_runs SET progress = ? WHERE id = ?", JSON.stringify(former), id);
  await say(id, "create c.txt with three");
  const run = await read(id);
  expect(run).toMatchObject({
    state: "succeeded",
    branch: work?.branch,
    pr_url: expect.stringMatching(/pulls\/1$/),
  });
  // All three files are in the one pull request on the same branch, and the setup's changes are
  // still told apart.
  expect(await changedIn(project.folder, run.branch)).toEqual(["b.txt", "c.txt", "unpushed.txt"]);
});
