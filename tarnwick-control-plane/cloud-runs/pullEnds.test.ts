/** What an agent does reaches somebody, though its pull request or the branch that it is for ends meanwhile. */
import { expect, test } from "vitest";
import { gitLine } from "../hosted-git/git.ts";
import { SESSIONS, startRuns } from "../testing/cloudRuns.ts";
import { commitFiles } from "../testing/commitFiles.ts";

const { ada, makeProject, endPull, launch, read, watch, reached, holdOn, goOn, fileOf } = await startRuns();

// After a merge b.txt is already in the target, so the second pull request takes its title from
// the second message. After a close nothing was taken over, and the first message still names the
// whole work.
test.each([
  ["merged", "merge", true, /^create c.txt/],
  ["merged, with its branch kept", "merge", false, /^create c.txt/],
  ["closed", "close", false, /^create b.txt/],
] as const)(
  "what an agent does while its pull request is %s is in an open one afterwards",
  async (_, how, deletes, title) => {
    const project = await makeProject();
    const id = await launch(project.url, "create b.txt with one");
    await watch(id);
    await ada.json(`${SESSIONS}/${id}/messages`, { content: `create c.txt with two, then ${holdOn}` });
    await reached(id, "~/go");
    // The end has to fall between `reached` and `goOn`: earlier, the agent wouldn't be at work
    // yet, and later, c.txt might already be in the first pull request.
    await endPull(project, 1, how, deletes);
    goOn(id);
    await watch(id);
    const run = await read(id);
    expect(run).toMatchObject({ state: "succeeded", pr_url: expect.stringMatching(/pulls\/2$/) });
    expect(await ada.json(`/v1/core/repos/${project.id}/pulls/2`)).toMatchObject({
      state: "open",
      source_branch: run.branch,
      title: expect.stringMatching(title),
    });
    expect(await fileOf(project.folder, run, "c.txt")).toBe("two");
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create d.txt with three" });
    await watch(id);
    const later = await read(id);
    // A further message to the same run must add to pull request 2 and not open a third: the
    // address stays, c.txt is still there and d.txt joins it.
    expect([
      later.pr_url,
      await fileOf(project.folder, later, "c.txt"),
      await fileOf(project.folder, later, "d.txt"),
    ]).toEqual([run.pr_url, "two", "three"]);
  },
);

test("what was for a branch that is merged and gone is proposed for the default one", async () => {
  const project = await makeProject();
  await commitFiles(project.folder, "feature", { "f.txt": "one\n" }, "main");
  const id = await launch(project.url, `create b.txt with one, then ${holdOn}`, { branch: "feature" });
  await reached(id, "~/go");
  // This moves main straight to the commit of feature, with no merge commit. It must come before
  // the deletion, as the name feature is resolved here.
  await gitLine(project.folder, ["update-ref", "refs/heads/main", "feature"]);
  await gitLine(project.folder, ["branch", "-D", "feature"]);
  goOn(id);
  await watch(id);
  const pull = await ada.json(`/v1/core/repos/${project.id}/pulls/1`);
  // f.txt came to main with feature, so b.txt is the one file that may differ. A count of 2 would
  // mean that the work was compared with an outdated main.
  expect(pull).toMatchObject({ state: "open", target_branch: "main", changed_files: 1 });
});
