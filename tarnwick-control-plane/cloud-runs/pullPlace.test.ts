/** A run's work reaches somebody, whatever reviewers do meanwhile, and nothing with it that isn't theirs. */
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { kinds, SESSIONS, startRuns } from "../testing/cloudRuns.ts";

/**
 * All tests below share one setup and its account, so each makes a project of its own. That is why
 * they can count on pull request numbers that begin at 1.
 */
const { cloud, ada, client, makeProject, launch, read, watch, reached, holdOn, goOn, fileOf } =
  await startRuns();

/**
 * Closing ignores `delete_source` and leaves the branch. Merging first reads the source's commit
 * and sends it along, so the merge is asked for exactly the commit that the pull request holds at
 * that moment.
 */
async function endPull(
  project: { id: string },
  number: number,
  how: "merge" | "close",
  delete_source = true,
) {
  const pull = `/v1/core/repos/${project.id}/pulls/${number}`;
  if (how === "close") return ada.json(`${pull}/close`, {});
  const { source_commit } = await ada.json<{ source_commit: string }>(pull);
  return ada.json(`${pull}/merge`, { delete_source, source_commit });
}

test.each([
  ["merged", "merge", true],
  ["merged, with its branch kept", "merge", false],
  ["closed", "close", false],
] as const)(
  "what an agent does while its pull request is %s is in an open one afterwards",
  async (_, how, deletes) => {
    const project = await makeProject();
    const id = await launch(project.url, "create b.txt with one");
    await watch(id);
    await ada.json(`${SESSIONS}/${id}/messages`, { content: `create c.txt with two, then ${holdOn}` });
    await reached(id, "~/go");
    // Ends the pull request after the agent was seen at `~/go` and before `goOn` releases it, so
    // that c.txt is finished when pull request 1 can no longer take it.
    await endPull(project, 1, how, deletes);
    goOn(id);
    await watch(id);
    const run = await read(id);
    expect(run).toMatchObject({ state: "succeeded", pr_url: expect.stringMatching(/pulls\/2$/) });
    expect(await ada.json(`/v1/core/repos/${project.id}/pulls/2`)).toMatchObject({
      state: "open",
      source_branch: run.branch,
    });
    expect(await fileOf(project.name, run, "c.txt")).toBe("two");
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create d.txt with three" });
    await watch(id);
    const later = await read(id);
    // The third message finds pull request 2 open and must stay with it: the same address, c.txt
    // still on the branch and d.txt added.
    expect([
      later.pr_url,
      await fileOf(project.name, later, "c.txt"),
      await fileOf(project.name, later, "d.txt"),
    ]).toEqual([run.pr_url, "two", "three"]);
  },
);

test("an agent that was assigned to a pull request proposes its work anew when that is merged meanwhile", async () => {
  const project = await makeProject();
  await client.git(project.name, "switch", "-q", "--create", "topic");
  await client.push(project.name, "topic", { "b.txt": "one\n" });
  const pulls = `/v1/core/repos/${project.id}/pulls`;
  // Here the pull request exists before the run and its branch belongs to a person, unlike in the
  // test above, where the run made both.
  await ada.json(pulls, { title: "Topic", source_branch: "topic", target_branch: "main" });
  const { session_id: id } = await ada.json<{ session_id: string }>(`${pulls}/1/agent`, {
    instruction: `create c.txt with two, then ${holdOn}`,
  });
  await reached(id, "~/go");
  // Deletes topic too, by the default of `endPull`, so the agent's work has neither an open pull
  // request nor its branch to go to.
  await endPull(project, 1, "merge");
  goOn(id);
  await watch(id);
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
  // `fileOf` is given a run elsewhere. The branch is enough for it here, and the cast spares the
  // test from reading the whole run.
  expect(await fileOf(project.name, { branch: pull.source_branch } as never, "c.txt")).toBe("two");
});

// The first command throws the history away, the second replaces the root commit. Either way the
// agent's files no longer descend from main's commit, and git alone would find no common ancestor
// to compare with.
test.each([
  ["begins the repository anew", "rm -rf .git; git init -q; echo two > b.txt"],
  ["writes the project's only commit anew", "echo two > b.txt; git add .; git commit -q --amend --no-edit"],
])("an agent that %s proposes its work all the same", async (_, command) => {
  const project = await makeProject();
  await watch(await launch(project.url, `run \`${command}\``));
  const pull = await ada.json(`/v1/core/repos/${project.id}/pulls/1`);
  // Being mergeable with one changed file shows that the work was set on the project's own
  // history: b.txt is new, and a.txt, which is the same on both sides, doesn't count.
  expect(pull).toMatchObject({ state: "open", mergeable: true, changed_files: 1 });
});

// The last column is the name by which the agent is asked about the work. Each command leaves the
// checked-out files as they were, so a look at the run's own branch would miss the change to
// a.txt.
test.each([
  ["on another branch", "git switch -qc fix; echo two > a.txt; git commit -qam two; git switch -q -", "fix"],
  ["in a stash", "echo two > a.txt; git stash -q", "stash"],
  ["in a worktree", "git worktree add -q ../beside; echo two > ../beside/a.txt", "beside"],
  ["in a worktree inside", "git worktree add -q beside; echo two > beside/a.txt", "beside"],
])("an agent that has left work %s is asked about it, once", async (_, command, place) => {
  const project = await makeProject();
  const id = await launch(project.url, `run \`${command}\`, then create b.txt with one`);
  const asked = (await watch(id)).filter(({ step }) => step === "left_behind");
  // Compares the last part of the name only, as a worktree may be told by its full path. One entry
  // in the list also means that the question was put once in this turn.
  expect(asked.map(({ content }) => path.basename(String(content)))).toEqual([place]);
  // One command for all four rows, as `||` goes on to the next way when one fails. With a stash,
  // for example, the merge finds no such branch and `git stash pop` brings the change; for a
  // worktree both fail and one of the copies works.
  await ada.json(`${SESSIONS}/${id}/messages`, {
    content: "run `git merge -q fix || git stash pop || cp beside/a.txt . || cp ../beside/a.txt .`",
  });
  expect(kinds(await watch(id))).not.toContain("left_behind");
  expect(await fileOf(project.name, await read(id), "a.txt")).toBe("two");
  // b.txt from the first message and a.txt, which has been brought over from where it lay.
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/1`)).toMatchObject({ changed_files: 2 });
});

test("what is left in a submodule is told, and keeps no other work from being pushed", async () => {
  const project = await makeProject();
  await client.git(project.name, "init", "-q", "lib");
  // A repository can be recorded as a submodule only by a commit of its own, so lib gets an empty
  // one.
  await client.git(`${project.name}/lib`, "commit", "-q", "--allow-empty", "-m", "Begin");
  await client.push(project.name, "main", { ".gitmodules": '[submodule "lib"]\npath = lib\nurl = ../lib' });
  const setup_commands = ["git init -q lib; git -C lib commit -q --allow-empty -m Begin"];
  const spec = { repos: [{ url: project.url }], setup_commands };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Lib", spec });
  // Commits c inside lib, then commits b.txt in the project together with lib's new commit. The
  // `touch lib/d` that follows leaves a second file in lib that isn't committed at all.
  const commits = "touch b.txt lib/c; git -C lib add c; git -C lib commit -qm c; git add .; git commit -qm b";
  const id = await launch(project.url, `run \`${commits}; touch lib/d\``, { environment_id });
  // Both kinds of work in the submodule are told in one line: c, which was committed there, and d,
  // which wasn't.
  expect(await watch(id)).toContainEqual(
    expect.objectContaining({ step: "not_pushed", content: "lib: c, d" }),
  );
  // Only b.txt is proposed. If the move of lib to its new commit were proposed too, the count
  // would be 2, and others would get a pointer to a commit that they can't fetch.
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/1`)).toMatchObject({ changed_files: 1 });
});

test("a submodule that others have moved on isn't moved back", async () => {
  const project = await makeProject();
  const begin = "commit -q --allow-empty -m Begin";
  // Makes a new commit in lib and pushes to main. The text of .gitmodules is the same in both
  // calls, so the second one can bring nothing new but the commit that lib stands at.
  const move = async () => {
    await client.git(`${project.name}/lib`, "commit", "-q", "--allow-empty", "-m", "Begin");
    await client.push(project.name, "main", { ".gitmodules": '[submodule "lib"]\npath = lib\nurl = ../lib' });
  };
  await client.git(project.name, "init", "-q", "lib");
  await move();
  // Clones lib from a repository beside the project, so that in the run's files it is a real
  // submodule folder with a remote of its own.
  const setup_commands = [`git init -q ../up; git -C ../up ${begin}; git clone -q ../up lib`];
  const spec = { repos: [{ url: project.url }], setup_commands };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Lib", spec });
  const id = await launch(project.url, "create b.txt with one", { environment_id });
  await watch(id);
  await endPull(project, 1, "merge");
  // The client must have the merged main before it pushes again, or its push would be refused as
  // not a fast-forward. The option keeps git from trying to fetch lib along with it.
  await client.git(project.name, "pull", "-q", "--no-recurse-submodules", "origin", "main");
  await move();
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
  await watch(id);
  // c.txt alone. The run's files still hold lib at the older commit, and a second changed file
  // would mean that the pull request sets it back.
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/2`)).toMatchObject({ changed_files: 1 });
});

test("a branch in the way of the run's own is named before the agent begins", async () => {
  const project = await makeProject();
  // Git can't keep a branch called `tarnwick` beside one called `tarnwick/something`, because a
  // ref name can't also be the folder of another. This branch therefore blocks those below that
  // name.
  await client.git(project.name, "push", "-q", "origin", "main:tarnwick");
  const steps = await watch(await launch(project.url, "create b.txt with one"));
  // Without plan_start the agent hasn't begun, so the user learns of the obstacle before any work
  // is done that couldn't be pushed.
  expect(kinds(steps)).not.toContain("plan_start");
  expect(JSON.stringify(steps.at(-1))).toContain("Rename it first.");
});

test("the first files of a repository are proposed, too", async () => {
  // Created through the API and not by `makeProject`, so no files were pushed to it, and the
  // address for cloning is put together by hand below.
  const { id: project, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", {
    name: "new",
  });
  const id = await launch(
    `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}`,
    "create b.txt with one",
  );
  await watch(id);
  const pull = await ada.json(`/v1/core/repos/${project}/pulls/1`);
  // There was no main to start from or to compare with, yet the pull request must have one as its
  // target and show b.txt as its single change.
  expect(pull).toMatchObject({ state: "open", target_branch: "main", changed_files: 1 });
});

test("what was for a branch that is merged and gone is proposed for the default one", async () => {
  const project = await makeProject();
  await client.push(project.name, "feature", { "f.txt": "one\n" });
  const id = await launch(project.url, `create b.txt with one, then ${holdOn}`, { branch: "feature" });
  await reached(id, "~/go");
  // One push does both: it moves main on to feature's commit and deletes feature, so the agent's
  // target vanishes while its content lives on in main.
  await client.git(project.name, "push", "-q", "origin", "feature:main", ":feature");
  goOn(id);
  await watch(id);
  const pull = await ada.json(`/v1/core/repos/${project.id}/pulls/1`);
  // b.txt alone counts, since f.txt has reached main already.
  expect(pull).toMatchObject({ state: "open", target_branch: "main", changed_files: 1 });
});

test.each([true, false])(
  "an assigned agent whose files were cleared away leaves a merged branch (deleted: %s)",
  async (deletes) => {
    const project = await makeProject();
    await client.push(project.name, "topic", { "b.txt": "one\n" });
    const pulls = `/v1/core/repos/${project.id}/pulls`;
    await ada.json(pulls, { title: "Topic", source_branch: "topic", target_branch: "main" });
    const instruction = "create c.txt with two";
    const { session_id: id } = await ada.json<{ session_id: string }>(`${pulls}/1/agent`, { instruction });
    await watch(id);
    await endPull(project, 1, "merge", deletes);
    // Removes the run's files on disk, so the next message can't build on them and has to start
    // from what the hosted repository holds. With `deletes` false the merged topic is still there
    // and must not be taken up again.
    rmSync(path.join(cloud.services.settings.dataFolder ?? "", "agent-runs", id), { recursive: true });
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create d.txt with three" });
    await watch(id);
    const pull = await ada.json(`${pulls}/2`);
    // b.txt and c.txt came to main with the merge, which leaves d.txt as the one change.
    expect(pull).toMatchObject({ state: "open", target_branch: "main", changed_files: 1 });
  },
);

test("a run on any repository of its environment has the others there, and pushes nothing of them", async () => {
  const [site, theme] = [await makeProject(), await makeProject()];
  await client.git(site.name, "switch", "-q", "--create", "develop");
  await client.push(site.name, "develop", { "b.txt": "one\n" });
  // The theme lies inside the site's folder and yet is listed first, so the order of the list
  // can't simply be the order of cloning. The brackets in its path are wildcards to the shell and
  // to git, and have to be taken literally.
  const repos = [
    { url: theme.url, path: "site/[theme]" },
    { url: site.url, path: "site", branch: "develop" },
  ];
  const spec = { repos, setup_commands: ["touch made.txt"] };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Site", spec });
  // b.txt exists on develop alone, so copying it works only if the site has that branch and knows
  // it as origin/develop. The `mv` then changes the theme beside it.
  const command =
    "git reset -q --hard origin/develop; cat b.txt > c.txt; mv '[theme]/made.txt' '[theme]/d.txt'";
  const steps = await watch(await launch(site.url, `run \`${command}\``, { environment_id }));
  const told = steps.filter(({ step }) => step === "not_pushed").map(({ content }) => content);
  // The renamed file is told under both names, and as the theme's, not as part of the site in
  // whose folder it lies.
  expect(told).toEqual(["[theme]: d.txt, made.txt"]);
  const pull = await ada.json(`/v1/core/repos/${site.id}/pulls/1`);
  // c.txt is the only change: the theme's folder inside the site doesn't show up in the site's
  // pull request.
  expect(pull).toMatchObject({ state: "open", target_branch: "develop", changed_files: 1 });
});

test("credentials and changes beside the repository are never pushed, and both are told", async () => {
  const [project, second] = [await makeProject(), await makeProject()];
  // The setup itself writes the value into a.txt, a file that the project tracks, so it is there
  // before the agent does anything.
  const spec = {
    repos: [{ url: project.url }, { url: second.url, path: "second" }],
    setup_commands: ["echo key=$K >> a.txt"],
  };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Keys", spec });
  await ada.json(
    `/v1/environments/${environment_id}/secrets`,
    { name: "K", value: "top-secret-value", build_only: true },
    "PUT",
  );
  // The agent adds to the same a.txt, which then holds its work and the value together, and also
  // leaves a file in the second repository.
  const id = await launch(
    project.url,
    "run `echo debug=1 >> a.txt`, then run `echo new > ../second/new.txt`",
    { environment_id },
  );
  const steps = await watch(id);
  const run = await read(id);
  expect(kinds(steps)).toContain("credentials_in_files");
  // The failure has to come before the first push: no branch means that nothing has left the run's
  // files.
  expect([run.state, run.branch]).toEqual(["failed", undefined]);
  // `HEAD~0` is HEAD itself, so the checkout puts tracked files back as committed, and the echo
  // then overwrites a.txt with a single line that doesn't hold the value.
  await ada.json(`${SESSIONS}/${id}/messages`, {
    content: "run `git checkout -q HEAD~0 -- . ; echo debug=1 > a.txt`",
  });
  expect(JSON.stringify(await watch(id))).toContain("new.txt");
  const ended = await read(id);
  expect(await fileOf(project.name, ended, "a.txt")).toBe("debug=1");
});

test("a credential in the task isn't shown by its pull request, and one like a branch's name does no harm", async () => {
  const project = await makeProject();
  await client.git(project.name, "switch", "-q", "--create", "production");
  await client.push(project.name, "production", { "b.txt": "one\n" });
  const spec = { repos: [{ url: project.url }] };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Live", spec });
  // The first value appears in the task's text, the second is also the name of the target branch.
  // Hiding the second wherever it occurs would spoil the branch's name.
  const secrets = { KEY: "Tok-Secret-99", APP_ENV: "production" };
  for (const [name, value] of Object.entries(secrets))
    await ada.json(`/v1/environments/${environment_id}/secrets`, { name, value }, "PUT");
  const prompt = "The key is Tok-Secret-99.\ncreate c.txt with two";
  const id = await launch(project.url, prompt, { environment_id, branch: "production" });
  await watch(id);
  const pull = await ada.json(`/v1/core/repos/${project.id}/pulls/1`);
  expect(pull).toMatchObject({ state: "open", target_branch: "production" });
  // Ignores case, so that a form in small letters, as a branch name made from the task might have,
  // would be caught too.
  expect(JSON.stringify(pull)).not.toMatch(/tok-secret/i);
});

test.each([true, false])(
  "an assigned agent may write commits anew, and its work outlives a closed pull request (files there: %s)",
  async (areThere) => {
    const project = await makeProject();
    await client.git(project.name, "switch", "-q", "--create", "topic");
    await client.push(project.name, "topic", { "b.txt": "one\n" });
    // main moves on after topic has left it, which gives the rebase something to do: topic's
    // commit gets a new parent and thereby a new id.
    await client.push(project.name, "main", { "a.txt": "two\n" });
    const pulls = `/v1/core/repos/${project.id}/pulls`;
    await ada.json(pulls, { title: "Topic", source_branch: "topic", target_branch: "main" });
    const instruction =
      "run `git rebase -q origin/main`, then run `echo two > b.txt; git commit -q --all --amend --no-edit`";
    const { session_id: id } = await ada.json<{ session_id: string }>(`${pulls}/1/agent`, { instruction });
    await watch(id);
    const topic = { branch: "topic" } as never;
    // a.txt has main's newer text and b.txt the amended one, so the rewritten commits have
    // replaced the old ones on topic. a.txt is now the same on both sides, which leaves one
    // changed file.
    expect([
      await fileOf(project.name, topic, "a.txt"),
      await fileOf(project.name, topic, "b.txt"),
      await ada.json(`${pulls}/1`),
    ]).toEqual(["two", "two", expect.objectContaining({ mergeable: true, changed_files: 1 })]);

    await endPull(project, 1, "close");
    const files = path.join(cloud.services.settings.dataFolder ?? "", "agent-runs", id);
    // In one row the run goes on from its own files, in the other it has to get the closed work
    // back from the repository.
    if (!areThere) rmSync(files, { recursive: true });
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with three" });
    await watch(id);
    expect(await ada.json(`${pulls}/2`)).toMatchObject({ state: "open", target_branch: "main" });
  },
);

// In the second row .env is there before the agent begins and the agent merely overwrites it, so a
// check that looks only at files new since the setup would miss the value.
test.each([
  ["agent", []],
  ["setup", ["echo made > .env"]],
])(
  "a credential is kept back after it has left the environment, until its file is ignored (made by the %s)",
  async (_, setup_commands) => {
    const project = await makeProject();
    const spec = { repos: [{ url: project.url }], setup_commands };
    const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Env", spec });
    const secrets = `/v1/environments/${environment_id}/secrets`;
    const value = "top-secret-value";
    await ada.json(secrets, { name: "K", value }, "PUT");
    // A user who is called like the password doesn't make that a setting.
    await ada.json(secrets, { name: "K_USER", value, not_secret: true }, "PUT");
    const id = await launch(project.url, "run `echo $K > .env`", { environment_id });
    await watch(id);
    // From here on the environment no longer knows the value, but .env still holds it. The next
    // turn must fail nonetheless, so the run has to remember what it was given.
    await ada.json(`${secrets}/K`, undefined, "DELETE");
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
    await watch(id);
    expect(await read(id)).toMatchObject({ state: "failed" });
    // An ignored file isn't committed, so .env may stay on disk and the work that was held back
    // can go out.
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create .gitignore with .env" });
    await watch(id);
    const run = await read(id);
    // `FETCH_HEAD` is written by this fetch, so the listing after it shows what was really pushed
    // and not what lies in the run's files.
    await client.git(project.name, "fetch", "-q", "origin", run.branch ?? "");
    const files = await client.git(project.name, "ls-tree", "--name-only", "FETCH_HEAD");
    // c.txt from the failed turn arrives too, and .env isn't among the names.
    expect(files.split("\n")).toEqual([".gitignore", "a.txt", "c.txt"]);
  },
);

test("work with a value that is no secret waits until its user has said so", async () => {
  const project = await makeProject();
  const spec = { repos: [{ url: project.url }] };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Live", spec });
  const secrets = `/v1/environments/${environment_id}/secrets`;
  await ada.json(secrets, { name: "REGION", value: "us-east-1" }, "PUT");
  const id = await launch(project.url, "run `echo $REGION > region.txt`", { environment_id });
  // The message has to name the setting, the file and the environment, as the user needs all three
  // to decide whether the value may be shown.
  expect((await watch(id)).at(-1)).toMatchObject({
    step: "failed",
    payload: { error: expect.stringMatching(/REGION in region\.txt\..*tick “Not secret”.*“Live”/) },
  });
  await ada.json(`${secrets}/REGION`, { not_secret: true }, "PATCH");
  // The message asks for no new work. region.txt was kept from the failed turn and goes out once
  // the setting is marked.
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "continue" });
  await watch(id);
  expect(await read(id)).toMatchObject({ state: "succeeded", pr_url: expect.stringMatching(/pulls\/1$/) });
  expect(await fileOf(project.name, await read(id), "region.txt")).toBe("us-east-1");
});

test("what the host refuses, a program left locked or a clone cut off holds up only until it is mended", async () => {
  const project = await makeProject();
  const folder = cloud.services.git.folderOf(project.id);
  mkdirSync(path.join(folder, "hooks"), { recursive: true });
  // Git gives the hook one line for each ref, with the old commit, the new one and the name. The
  // log lists the files of all commits up to the new one, so deleting large.bin in a later commit
  // isn't enough: the push passes only if no commit in it ever held that file.
  const refuse = `read -r _ new _; git log --format= --name-only "$new" | grep -q large || exit 0; echo Too large; exit 1`;
  // Git skips a hook that can't be executed, hence the mode.
  writeFileSync(path.join(folder, "hooks/pre-receive"), `#!/bin/sh\n${refuse}\n`, { mode: 0o755 });
  const id = await launch(project.url, "create large.bin with one, then create b.txt with one");
  expect(await watch(id)).toContainEqual(
    expect.objectContaining({ step: "push_refused", content: expect.stringContaining(": Too large") }),
  );
  // Besides removing the large file, this leaves behind what a killed program would: a lock that
  // stops git from writing its index. The signing program `false` makes a commit fail wherever the
  // agent's git settings are followed.
  const content =
    "run `rm large.bin; touch .git/index.lock .git/run-index.lock; git config commit.gpgSign true; git config gpg.program false`";
  await ada.json(`${SESSIONS}/${id}/messages`, { content });
  await watch(id);
  expect(await read(id)).toMatchObject({ state: "succeeded", pr_url: expect.stringMatching(/pulls\/1$/) });

  rmSync(path.join(cloud.services.settings.dataFolder ?? "", "agent-runs", id), { recursive: true });
  // With the run's files gone it must clone again, and with the repository moved away the clone
  // fails. The message after the folder's return must not stumble over what the failed attempt
  // left.
  renameSync(folder, `${folder}.away`);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
  await watch(id);
  renameSync(`${folder}.away`, folder);
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create d.txt with three" });
  await watch(id);
  expect(await fileOf(project.name, await read(id), "d.txt")).toBe("three");
});

test("a push of which only the answer gets lost is proposed like any other", async () => {
  const project = await makeProject();
  const hooks = path.join(cloud.services.git.folderOf(project.id), "hooks");
  mkdirSync(hooks, { recursive: true });
  // This hook runs after the refs have been updated and kills the process that serves the push.
  // The branch is there, but the pushing side sees a broken connection, so success can be told
  // only by looking at the remote branch.
  writeFileSync(path.join(hooks, "post-receive"), "#!/bin/sh\nkill -9 $PPID\n", { mode: 0o755 });
  const id = await launch(project.url, "create b.txt with one");
  expect(kinds(await watch(id))).toContain("pushed");
  expect(await read(id)).toMatchObject({ state: "succeeded", pr_url: expect.stringMatching(/pulls\/1$/) });
});
