/** Work that an agent has put somewhere else is asked about. */
import path from "node:path";
import { expect, test } from "vitest";
import { kinds, SESSIONS, startRuns } from "../testing/cloudRuns.ts";

const { ada, makeProject, launch, read, watch, fileOf } = await startRuns();

test.each([
  ["on another branch", "git switch -qc fix; echo two > a.txt; git commit -qam two; git switch -q -", "fix"],
  ["in a stash", "echo two > a.txt; git stash -q", "stash"],
  ["in a worktree", "git worktree add -q ../beside; echo two > ../beside/a.txt", "beside"],
  ["in a worktree inside", "git worktree add -q beside; echo two > beside/a.txt", "beside"],
])("an agent that has left work %s is asked about it, once", async (_, command, place) => {
  const project = await makeProject();
  const id = await launch(project.url, `run \`${command}\`, then create b.txt with one`);
  const asked = (await watch(id)).filter(({ step }) => step === "left_behind");
  expect(asked.map(({ content }) => path.basename(String(content)))).toEqual([place]);
  await ada.json(`${SESSIONS}/${id}/messages`, {
    content: "run `git merge -q fix || git stash pop || cp beside/a.txt . || cp ../beside/a.txt .`",
  });
  expect(kinds(await watch(id))).not.toContain("left_behind");
  expect(await fileOf(project.folder, await read(id), "a.txt")).toBe("two");
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/1`)).toMatchObject({ changed_files: 2 });
});
