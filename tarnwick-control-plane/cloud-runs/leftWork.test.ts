/** Work that an agent has put somewhere else is asked about. */
import path from "node:path";
import { expect, test } from "vitest";
import type { CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { kinds, SESSIONS, startRuns } from "../testing/cloudRuns.ts";

/**
 * Runs an agent that leaves work where a push wouldn't take it, then looks at the `left_behind`
 * steps and at what was pushed. Most tests send a second message to the same run, because a thing
 * is to be asked about once and must not come up again after it was told or taken in. `holdOn`,
 * `reached` and `goOn` pause a run at a known point, so that a stop or a merge can happen in
 * between.
 */
const { ada, makeProject, launch, read, watch, reached, holdOn, goOn, endPull, fileOf } = await startRuns();

test.each([
  ["on another branch", "git switch -qc fix; echo two > a.txt; git commit -qam two; git switch -q -", "fix"],
  ["in a stash", "echo two > a.txt; git stash -q", "stash"],
])("an agent that has left work %s is asked about it, once", async (_, command, place) => {
  const project = await makeProject();
  const id = await launch(project.url, `run \`${command}\`, then create b.txt with one`);
  const asked = (await watch(id)).filter(({ step }) => step === "left_behind");
  expect(asked.map(({ content }) => path.basename(String(content)))).toEqual([place]);
  // One command serves both cases: where there is no branch `fix`, the merge fails and the stash
  // is popped instead. Either way `a.txt` joins `b.txt`, which makes the two changed files.
  await ada.json(`${SESSIONS}/${id}/messages`, {
    content: "run `git merge -q fix || git stash pop`",
  });
  expect(kinds(await watch(id))).not.toContain("left_behind");
  expect(await fileOf(project.folder, await read(id), "a.txt")).toBe("two");
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/1`)).toMatchObject({ changed_files: 2 });
});

test("a branch that the agent has begun is nothing left once its commits are pushed", async () => {
  const project = await makeProject();
  // The agent stays on `mine` instead of switching back, so its commit is part of what is pushed.
  const id = await launch(
    project.url,
    "run `git switch -qc mine; echo two > a.txt; git commit -qam two`, then create b.txt with one",
  );
  await watch(id);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with one" });
  expect(kinds(await watch(id))).not.toContain("left_behind");
});

test("a stop names work that was left, and keeps back files that hold two versions", async () => {
  const project = await makeProject();
  const commit = "git add .; git commit -qm Work";
  // `app` is a repository begun inside the project, with a branch `fix` of its own that holds `b`.
  const app = `git init -q app; cd app; touch a; ${commit}; git switch -qc fix; touch b; ${commit}; git switch -q -`;
  // A commit made on no branch can be named only by its id, hence the twelve characters expected
  // between `stash` and `fix in app`.
  const loose = `git checkout -q --detach; touch c; ${commit}; git switch -q -`;
  const prompt = `run \`echo two > a.txt; git stash -q; ${loose}; ${app}\`, then ${holdOn}`;
  const id = await launch(project.url, prompt);
  await reached(id, "~/go");
  await ada.json(`/v1/sandboxes/${id}/stop`, {});
  expect(JSON.stringify(await watch(id))).toMatch(/"stash, \w{12}, fix in app"/);
  const say = async (content: string) => {
    await ada.json(`${SESSIONS}/${id}/messages`, { content });
    return JSON.stringify(await watch(id));
  };
  // `a.txt` becomes 3 on `other` and 4 on the branch that was left, so merging them ends in a
  // conflict.
  const merge = "git switch -qc other; echo 3 > a.txt; git commit -qam 3; git switch -q -; echo 4 > a.txt";
  expect(await say(`run \`${merge}; git commit -qam 4; git merge -q other\``)).toContain(
    "Both versions still stand in: a.txt",
  );
  await say("run `echo both > a.txt`");
  const run = await read(id);
  expect(run.state).toBe("succeeded");
  // `app/a` is empty because it was only touched. That it can be read at all shows that the inner
  // repository's files were pushed as those of a plain folder.
  expect([await fileOf(project.folder, run, "a.txt"), await fileOf(project.folder, run, "app/a")]).toEqual([
    "both",
    "",
  ]);
});

test("an ignored file is asked about, and isn't lost once it was added, though its pull request is merged then", async () => {
  const project = await makeProject();
  const id = await launch(
    project.url,
    "run `echo lib > .gitignore; mkdir -p lib/c; mv a.txt lib/c; touch lib/c/new lib/built`, then create lib/b.txt with two",
  );
  const askedFor = (steps: CloudRunStep[]) =>
    steps.filter(({ step }) => step === "left_behind").map(({ content }) => content);
  // Only the file from the `create` step is asked about, not those that the shell command moved or
  // touched under `lib`.
  expect(askedFor(await watch(id))).toEqual(["lib/b.txt (ignored)"]);
  await ada.json(`${SESSIONS}/${id}/messages`, {
    content: `create lib/b.txt with three, then run \`git add --force lib; touch lib/built\`, then ${holdOn}`,
  });
  await reached(id, "~/go");
  // The merge comes after `git add --force` but before the run ends, so the file has to reach a
  // branch although the first pull request is closed by then.
  await endPull(project, 1, "merge");
  goOn(id);
  expect(askedFor(await watch(id))).toEqual([]);
  expect(await fileOf(project.folder, await read(id), "lib/b.txt")).toBe("three");
});

test("a file beside the repository is asked about, once, and one that Git LFS would take is pushed itself", async () => {
  const project = await makeProject();
  // This filter makes git store the word `pointer` for each `.bin` file. `b.bin` is committed
  // through it and `c.bin` is left uncommitted, and both must arrive with their real content.
  const setUp = "git config filter.lfs.clean 'echo pointer'; echo '*.bin filter=lfs' > .gitattributes";
  const work = "echo two > b.bin; git add .; git commit -qm two; echo three > c.bin";
  const id = await launch(project.url, `run \`${setUp}; ${work}\`, then create ../notes/a.txt with one`);
  const asked = (await watch(id)).filter(({ step }) => step === "left_behind");
  expect(asked.map(({ content }) => content)).toEqual(["../notes/a.txt (beside the repository)"]);
  const run = await read(id);
  expect([await fileOf(project.folder, run, "b.bin"), await fileOf(project.folder, run, "c.bin")]).toEqual([
    "two",
    "three",
  ]);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create d.txt with four" });
  expect(kinds(await watch(id))).not.toContain("left_behind");
});
