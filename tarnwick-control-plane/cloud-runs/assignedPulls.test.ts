/** An agent that was assigned to a pull request works on its branch, as long as that is open. */
import { rmSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { SESSIONS, startRuns } from "../testing/cloudRuns.ts";
import { commitFiles } from "../testing/commitFiles.ts";

/**
 * The tests share one cloud, but each makes a project of its own, so its first pull request is
 * number 1 and the one that follows is number 2.
 */
const { cloud, ada, makeProject, endPull, watch, reached, holdOn, goOn, fileOf } = await startRuns();

test("an agent that was assigned to a pull request proposes its work anew when that is merged meanwhile", async () => {
  const project = await makeProject();
  await commitFiles(project.folder, "topic", { "b.txt": "one\n" }, "main");
  const pulls = `/v1/core/repos/${project.id}/pulls`;
  await ada.json(pulls, { title: "Topic", source_branch: "topic", target_branch: "main" });
  const { session_id: id } = await ada.json<{ session_id: string }>(`${pulls}/1/agent`, {
    instruction: `create c.txt with two, then ${holdOn}`,
  });
  // The agent has to be in the middle of its work when the pull request is merged. Without this
  // wait the merge could come before c.txt is written, and without the hold after the run has
  // ended.
  await reached(id, "~/go");
  await endPull(project, 1, "merge");
  goOn(id);
  await watch(id);
  // The project had one pull request so far, so number 2 can only be the one that the run opened
  // for its remaining work.
  const pull = await ada.json<{ source_branch: string }>(`${pulls}/2`);
  expect(pull).toMatchObject({
    state: "open",
    target_branch: "main",
    title: expect.stringMatching(/^create c.txt/),
  });
  // Who reads the merged one learns where it went on.
  expect(await ada.json(`${pulls}/1/comments`)).toEqual([
    expect.objectContaining({ body: expect.stringMatching(/new pull request: http.*\/pulls\/2$/) }),
  ]);
  // There is no run record at hand, only the branch that the new pull request names, hence the
  // cast.
  expect(await fileOf(project.folder, { branch: pull.source_branch } as never, "c.txt")).toBe("two");
});

// Both ways a merge can leave the source branch, still there or deleted, have to lead to a new
// pull request.
test.each([true, false])(
  "an assigned agent whose files were cleared away leaves a merged branch (deleted: %s)",
  async (deletes) => {
    const project = await makeProject();
    await commitFiles(project.folder, "topic", { "b.txt": "one\n" }, "main");
    const pulls = `/v1/core/repos/${project.id}/pulls`;
    await ada.json(pulls, { title: "Topic", source_branch: "topic", target_branch: "main" });
    const instruction = "create c.txt with two";
    const { session_id: id } = await ada.json<{ session_id: string }>(`${pulls}/1/agent`, { instruction });
    await watch(id);
    await endPull(project, 1, "merge", deletes);
    // The next message finds nothing of the run on disk, so its work has to start from what the
    // repository holds.
    rmSync(path.join(cloud.services.settings.dataFolder ?? "", "agent-runs", id), { recursive: true });
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create d.txt with three" });
    await watch(id);
    const pull = await ada.json(`${pulls}/2`);
    // Only d.txt counts: b.txt and c.txt came to main with the first merge. A count above 1 would
    // mean that merged work is proposed again.
    expect(pull).toMatchObject({ state: "open", target_branch: "main", changed_files: 1 });
  },
);

test.each([true, false])(
  "an assigned agent may write commits anew, and its work outlives a closed pull request (files there: %s)",
  async (areThere) => {
    const project = await makeProject();
    await commitFiles(project.folder, "topic", { "b.txt": "one\n" }, "main");
    // Main moves on after topic has left it, so that the rebase has a commit to take in.
    await commitFiles(project.folder, "main", { "a.txt": "two\n" });
    const pulls = `/v1/core/repos/${project.id}/pulls`;
    await ada.json(pulls, { title: "Topic", source_branch: "topic", target_branch: "main" });
    // Rebase and amend both replace commits, so the old tip of topic is no ancestor of the new
    // one, and an ordinary push would be refused.
    const instruction =
      "run `git rebase -q origin/main`, then run `echo two > b.txt; git commit -q --all --amend --no-edit`";
    const { session_id: id } = await ada.json<{ session_id: string }>(`${pulls}/1/agent`, { instruction });
    await watch(id);
    const topic = { branch: "topic" } as never;
    // "two" in a.txt shows that the rebase arrived, and in b.txt that the amended commit did. The
    // one changed file is b.txt, since a.txt is now the same as in main.
    expect([
      await fileOf(project.folder, topic, "a.txt"),
      await fileOf(project.folder, topic, "b.txt"),
      await ada.json(`${pulls}/1`),
    ]).toEqual(["two", "two", expect.objectContaining({ mergeable: true, changed_files: 1 })]);

    await endPull(project, 1, "close");
    const files = path.join(cloud.services.settings.dataFolder ?? "", "agent-runs", id);
    // With the files gone, the work can go on only from what was pushed before.
    if (!areThere) rmSync(files, { recursive: true });
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with three" });
    await watch(id);
    expect(await ada.json(`${pulls}/2`)).toMatchObject({ state: "open", target_branch: "main" });
  },
);
