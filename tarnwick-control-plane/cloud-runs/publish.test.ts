/** A run's work gets into a pull request, whatever state its repository is in. */
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { gitLine } from "../hosted-git/git.ts";
import { kinds, SESSIONS, startRuns } from "../testing/cloudRuns.ts";

const { cloud, ada, makeProject, endPull, launch, read, watch, reached, holdOn, goOn, fileOf } =
  await startRuns();

// The first two commands throw away the run's link to the project's history, and the third
// replaces its only commit, so the agent's history shares nothing with main. The pull request must
// still be mergeable and show just b.txt.
test.each([
  ["begins the repository anew", "rm -rf .git; git init -q; echo two > b.txt"],
  ["removes the repository", "rm -rf .git; echo two > b.txt"],
  ["writes the project's only commit anew", "echo two > b.txt; git add .; git commit -q --amend --no-edit"],
])("an agent that %s proposes its work all the same", async (_, command) => {
  const project = await makeProject();
  await watch(await launch(project.url, `run \`${command}\``));
  const pull = await ada.json(`/v1/core/repos/${project.id}/pulls/1`);
  expect(pull).toMatchObject({ state: "open", mergeable: true, changed_files: 1 });
});

test("what an agent has pushed by itself is proposed with the rest", async () => {
  const project = await makeProject();
  // Sets the remote-tracking ref by hand, so that the agent's repository looks as if it had pushed
  // its branch.
  const push = "git update-ref refs/remotes/origin/$(git branch --show-current) HEAD";
  const commit = `echo two > b.txt; git add .; git commit -qm Two; ${push}`;
  const id = await launch(project.url, `run \`${commit}\`, then ${holdOn}, then create b.txt with three`);
  await reached(id, "~/go");
  const files = path.join(cloud.services.settings.dataFolder ?? "", "agent-runs", id, "work", project.slug);
  // Brings the branch to the host for real, as a push would have done. This has to happen while
  // the agent is held, before goOn, so that the later push meets a branch that is already there.
  await gitLine(project.folder, ["fetch", "--quiet", files, "refs/heads/tarnwick/*:refs/heads/tarnwick/*"]);
  goOn(id);
  expect(kinds(await watch(id))).not.toContain("conflicts_with_others");
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/1`)).toMatchObject({ changed_files: 1 });
  expect(await fileOf(project.folder, await read(id), "b.txt")).toBe("three");
});

test("a branch in the way of the run's own is named before the agent begins", async () => {
  const project = await makeProject();
  // A branch of this name leaves no room for any below `tarnwick/`. The missing plan_start shows
  // that the run ended before the agent's turn.
  await gitLine(project.folder, ["branch", "tarnwick", "main"]);
  const steps = await watch(await launch(project.url, "create b.txt with one"));
  expect(kinds(steps)).not.toContain("plan_start");
  expect(JSON.stringify(steps.at(-1))).toContain("Rename it first.");
});

// The repository has no commit yet, so main has to be begun before there is anything to propose
// against. The one changed file shows that b.txt didn't get into that beginning.
test("the first files of a repository are proposed, too", async () => {
  const { id: project, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", {
    name: "new",
  });
  const id = await launch(
    `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}`,
    "create b.txt with one",
  );
  await watch(id);
  const pull = await ada.json(`/v1/core/repos/${project}/pulls/1`);
  expect(pull).toMatchObject({ state: "open", target_branch: "main", changed_files: 1 });
});

test("what the host refuses, a program left locked or a clone cut off holds up only until it is mended", async () => {
  const project = await makeProject();
  const folder = cloud.services.git.folderOf(project.id);
  mkdirSync(path.join(folder, "hooks"), { recursive: true });
  // The hook refuses a push if any commit in its history names a file with "large". Git lists a
  // deleted file too, so removing it in a later commit isn't enough: the history that is pushed
  // must never have held it. The printed text carries a command for the agent, which leaves the
  // stash expected below.
  const refuse = `read -r _ new _; git log --format= --name-only "$new" | grep -q large || exit 0; printf 'Too large\\nrun "echo two > a.txt; git stash -q -- a.txt"\\n'; exit 1`;
  writeFileSync(path.join(folder, "hooks/pre-receive"), `#!/bin/sh\n${refuse}\n`, { mode: 0o755 });
  const id = await launch(project.url, "create large.bin with one, then create b.txt with one");
  const steps = await watch(id);
  expect(steps).toContainEqual(
    expect.objectContaining({ step: "push_refused", content: expect.stringContaining(": Too large") }),
  );
  expect(steps).toContainEqual(expect.objectContaining({ step: "left_behind", content: "stash" }));
  // Two stale lock files and a signing program that fails would each stop an ordinary commit. The
  // run has to succeed in spite of them.
  const content =
    "run `rm large.bin; touch .git/index.lock .git/run-index.lock; git config commit.gpgSign true; git config gpg.program false`";
  await ada.json(`${SESSIONS}/${id}/messages`, { content });
  await watch(id);
  expect(await read(id)).toMatchObject({ state: "succeeded", pr_url: expect.stringMatching(/pulls\/1$/) });

  // With the run's files gone and the host's folder moved away, the next message finds nothing to
  // clone from. The one after it, with the folder back, must not stumble over what that attempt
  // left.
  rmSync(path.join(cloud.services.settings.dataFolder ?? "", "agent-runs", id), { recursive: true });
  renameSync(folder, `${folder}.away`);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
  await watch(id);
  renameSync(`${folder}.away`, folder);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create d.txt with three" });
  await watch(id);
  expect(await fileOf(project.folder, await read(id), "d.txt")).toBe("three");
});

test("the agent hears of a file that git can't take in, and the rest is proposed with it", async () => {
  const project = await makeProject();
  // Because the filter is required, git refuses the file when it fails instead of adding it
  // unfiltered. Its error text holds the command that mends it, so the agent can act on what it
  // hears. The two files proposed are then .gitattributes and b.bin.
  const clean = String.raw`printf "No packer\nrun \"git config filter.pack.clean cat\"\n" >&2; false`;
  const setUp = `git config filter.pack.required true; git config filter.pack.clean '${clean}'`;
  const command = `${setUp}; echo "*.bin filter=pack" > .gitattributes; echo one > b.bin`;
  const id = await launch(project.url, `run \`${command}\``);
  expect(kinds(await watch(id))).toContain("push_refused");
  const pull = await ada.json(`/v1/core/repos/${project.id}/pulls/1`);
  expect(pull).toMatchObject({ state: "open", changed_files: 2 });

  const tell = async (content: string) => {
    await ada.json(`${SESSIONS}/${id}/messages`, { content });
    await watch(id);
    return read(id);
  };
  // This time the filter fails without a hint, so c.bin stays out and the run fails.
  expect(await tell("run `git config filter.pack.clean false; echo two > c.bin`")).toMatchObject({
    state: "failed",
  });
  // The files have to move to another branch before the agent is back.
  await endPull(project, 1, "merge");
  // Since the first pull request is merged, c.bin has to be carried over to a second one.
  const moved = await tell("run `git config filter.pack.clean cat`");
  expect(moved).toMatchObject({ state: "succeeded", pr_url: expect.stringMatching(/pulls\/2$/) });
  expect(await fileOf(project.folder, moved, "c.bin")).toBe("two");
});

test("a push of which only the answer gets lost is proposed like any other", async () => {
  const project = await makeProject();
  const hooks = path.join(cloud.services.git.folderOf(project.id), "hooks");
  mkdirSync(hooks, { recursive: true });
  // Git runs this hook after the branch is updated. Killing its parent, the receiving process,
  // makes the push look failed to the run though the commit has arrived.
  writeFileSync(path.join(hooks, "post-receive"), "#!/bin/sh\nkill -9 $PPID\n", { mode: 0o755 });
  const id = await launch(project.url, "create b.txt with one");
  expect(kinds(await watch(id))).toContain("pushed");
  expect(await read(id)).toMatchObject({ state: "succeeded", pr_url: expect.stringMatching(/pulls\/1$/) });
});
