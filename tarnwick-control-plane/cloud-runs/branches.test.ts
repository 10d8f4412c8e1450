/** Where a run's work goes while others work there, too. */
import { expect, test } from "vitest";
import type { CloudRunChanges } from "../../src/lib/cloudRuns/records.ts";
import { gitLine } from "../hosted-git/git.ts";
import { SESSIONS, startRuns } from "../testing/cloudRuns.ts";
import { commitFiles } from "../testing/commitFiles.ts";

/**
 * All tests use this one cloud. Those that need others to act in the middle of a run use holdOn,
 * reached and goOn in that order.
 */
const { ada, makeProject, launch, read, watch, reached, holdOn, goOn, fileOf } = await startRuns();

test.each([true, false])(
  "after its pull request is merged a run goes on in a new one (branch deleted: %s)",
  async (delete_source) => {
    const project = await makeProject();
    const id = await launch(project.url, "create b.txt with one");
    await watch(id);
    const first = await read(id);
    const pulls = `/v1/core/repos/${project.id}/pulls`;
    // The merge is asked for with the commit that the pull request has now, so this is read first.
    const { source_commit } = await ada.json<{ source_commit: string }>(`${pulls}/1`);
    await ada.json(`${pulls}/1/merge`, { delete_source, source_commit });
    // This reaches main after the merge, so the agent can print c.txt only if its files were
    // brought up to the newest main before it began again.
    await commitFiles(project.folder, "main", { "c.txt": "by Ada\n" });

    await ada.json(`${SESSIONS}/${id}/messages`, {
      content: "run `cat b.txt c.txt`, then create d.txt with two",
    });
    const steps = JSON.stringify(await watch(id));
    // The steps are searched as JSON, where a line break is a backslash and an n, hence the
    // doubled backslash.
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
    // b.txt is in main by now, so the changes count from where the second branch began and show
    // d.txt alone.
    expect(files.map(({ filename }) => filename)).toEqual(["d.txt"]);
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create e.txt with three" });
    await watch(id);
    // The second pull request is still open, so a further message stays on its branch instead of
    // opening a third.
    expect(await read(id)).toMatchObject({ branch: second.branch, pr_url: second.pr_url });
  },
);

test("what others push while the agent works stays, and the setup's changes stay out", async () => {
  const project = await makeProject();
  // The setup alters a.txt and puts docs/a into the folder where the agent will write docs/b.txt.
  // The two have to be told apart by file, not by folder.
  const spec = {
    repos: [{ url: project.url }],
    setup_commands: ["echo setup >> a.txt; mkdir docs; touch docs/a"],
  };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Set up", spec });
  const id = await launch(project.url, "create docs/b.txt with one", { environment_id });
  await watch(id);
  const { branch = "" } = await read(id);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: `create c.txt with two, then ${holdOn}` });
  await reached(id, "~/go");
  // This goes to the run's own branch while the agent is held, so the run has to join it with
  // c.txt when it delivers.
  await commitFiles(project.folder, branch, { "d.txt": "by Ada\n" });
  goOn(id);
  await watch(id);
  expect((await read(id)).state).toBe("succeeded");
  const files = await gitLine(project.folder, ["diff", "--name-only", "main", branch]);
  // Neither a.txt nor docs/a is here, though the setup touched both, and Ada's d.txt has survived
  // the push.
  expect(files.split("\n")).toEqual(["c.txt", "d.txt", "docs/b.txt"]);
});

test("an agent takes in what has come to the target since it began, and only its own work is proposed", async () => {
  const project = await makeProject();
  const id = await launch(project.url, "create a.txt with two");
  await watch(id);
  await commitFiles(project.folder, "main", { "a.txt": "by Ada\n", "c.txt": "by Ada\n" });
  // Both sides have changed a.txt. With "-X ours" the merge settles that in favour of the agent's
  // "two", while c.txt comes in untouched.
  await ada.json(`${SESSIONS}/${id}/messages`, {
    content: "run `git fetch -q; git merge -q -X ours origin/main`, then create d.txt with three",
  });
  await watch(id);
  const run = await read(id);
  expect([run.state, await fileOf(project.folder, run, "c.txt")]).toEqual(["succeeded", "by Ada"]);
  // The two files are a.txt, which differs from main's "by Ada", and d.txt. c.txt equals main's
  // and doesn't count.
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/1`)).toMatchObject({
    mergeable: true,
    changed_files: 2,
  });
});

test("where others have changed the same the agent makes one version of both, before anything is pushed", async () => {
  const project = await makeProject();
  const id = await launch(project.url, "create b.txt with one");
  await watch(id);
  const { branch = "" } = await read(id);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: `create b.txt with two, then ${holdOn}` });
  await reached(id, "~/go");
  // The agent has already written "two" to this file, so the two versions can't be merged by
  // themselves.
  await commitFiles(project.folder, branch, { "b.txt": "by Ada\n" });
  goOn(id);
  await watch(id);
  const failed = await read(id);
  expect(failed.state).toBe("failed");
  expect(failed.steps?.at(-1)?.payload?.error).toContain("Both versions still stand in: b.txt");
  // The failed run has pushed nothing: the branch still holds what Ada wrote.
  expect(await fileOf(project.folder, failed, "b.txt")).toBe("by Ada");
  // Writing the file whole replaces both versions with one, which lets the same run deliver after
  // its failure.
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create b.txt with both" });
  await watch(id);
  const ended = await read(id);
  expect(ended.state).toBe("succeeded");
  expect(await fileOf(project.folder, ended, "b.txt")).toBe("both");
});
