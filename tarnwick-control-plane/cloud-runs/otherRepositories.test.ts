/** A run pushes to its own repository only. */
import { expect, test } from "vitest";
import { SESSIONS, startRuns } from "../testing/cloudRuns.ts";
import { commitFiles } from "../testing/commitFiles.ts";

const { ada, client, makeProject, cloneProject, endPull, launch, watch } = await startRuns();

test("what is left in a submodule is told, and keeps no other work from being pushed", async () => {
  const project = await cloneProject();
  await client.git(project.name, "init", "-q", "lib");
  // Git can't add a nested repository that has no commit, so lib gets an empty one.
  await client.git(`${project.name}/lib`, "commit", "-q", "--allow-empty", "-m", "Begin");
  await client.git("", "clone", "-q", `${project.name}/lib`, `${project.name}/docs`);
  const submodules =
    '[submodule "lib"]\npath = lib\nurl = ../lib\n[submodule "docs"]\npath = docs\nurl = ../docs';
  await client.push(project.name, "main", { ".gitmodules": submodules });
  const setup_commands = ["git init -q lib; git -C lib commit -q --allow-empty -m Begin"];
  const spec = { repos: [{ url: project.url }], setup_commands };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Lib", spec });
  // The file c is committed inside lib, while d is merely left lying there. Both have to be named,
  // so neither committing nor forgetting hides work in a submodule.
  const commits = "touch b.txt lib/c; git -C lib add c; git -C lib commit -qm c; git add .; git commit -qm b";
  const id = await launch(project.url, `run \`${commits}; touch lib/d docs/e\``, { environment_id });
  const told = (await watch(id)).filter(({ step }) => step === "not_pushed").map(({ content }) => content);
  expect(told).toEqual(["lib: c, d"]);
  // `git add .` stages lib's new commit beside b.txt. One changed file means that b.txt is
  // proposed and the moved submodule isn't.
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/1`)).toMatchObject({ changed_files: 1 });
});

test("a submodule that others have moved on isn't moved back", async () => {
  const project = await cloneProject();
  const begin = "commit -q --allow-empty -m Begin";
  // Each call gives lib another commit and pushes main with it. The text of .gitmodules is the
  // same both times, so the second call moves nothing but lib.
  const move = async () => {
    await client.git(`${project.name}/lib`, "commit", "-q", "--allow-empty", "-m", "Begin");
    await client.push(project.name, "main", { ".gitmodules": '[submodule "lib"]\npath = lib\nurl = ../lib' });
  };
  await client.git(project.name, "init", "-q", "lib");
  await move();
  const setup_commands = [`git init -q ../up; git -C ../up ${begin}; git clone -q ../up lib`];
  const spec = { repos: [{ url: project.url }], setup_commands };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Lib", spec });
  const id = await launch(project.url, "create b.txt with one", { environment_id });
  await watch(id);
  await endPull(project, 1, "merge");
  await client.git(project.name, "pull", "-q", "--no-recurse-submodules", "origin", "main");
  await move();
  // The same run goes on after its first pull request was merged and main has moved lib. Its
  // second one may hold c.txt alone; a second changed file would be lib, set back to what the run
  // has.
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
  await watch(id);
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/2`)).toMatchObject({ changed_files: 1 });
});

test("a run on any repository of its environment has the others there, and pushes nothing of them", async () => {
  const [site, theme] = [await makeProject(), await makeProject()];
  await commitFiles(site.folder, "develop", { "b.txt": "one\n" }, "main");
  // The run's own repository is named second, and the other lies inside its folder under a name
  // with glob characters. Neither the order nor the brackets may confuse the two.
  const repos = [
    { url: theme.url, path: "site/[theme]" },
    { url: site.url, path: "site", branch: "develop" },
  ];
  const spec = { repos, setup_commands: ["touch made.txt"] };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Site", spec });
  // b.txt is on develop alone, so c.txt gets made only if that branch is there. The fresh copy
  // holds nothing new and isn't told. In the theme, made.txt comes from the setup and counts once
  // it is called d.txt, while the stashed e isn't in this list.
  const command = `git reset -q --hard origin/develop; cat b.txt > c.txt; git clone -q . ../copy;
    git init -q ../tool; touch ../tool/t; cd '[theme]'; mv made.txt d.txt; touch e; git stash push -qu e`;
  const prompt = `run \`${command.replace(/\n */, " ")}\``;
  const steps = await watch(await launch(site.url, prompt, { environment_id }));
  const told = (kind: string) => steps.filter(({ step }) => step === kind).map(({ content }) => content);
  expect(told("not_pushed")).toEqual(["[theme]: d.txt", "tool: t"]);
  const pull = await ada.json(`/v1/core/repos/${site.id}/pulls/1`);
  expect(pull).toMatchObject({ state: "open", target_branch: "develop", changed_files: 1 });
});
