/** No credential is pushed with the work, or kept with what its agent has seen. */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { gitLine } from "../hosted-git/git.ts";
import { kinds, SESSIONS, startRuns } from "../testing/cloudRuns.ts";
import { commitFiles } from "../testing/commitFiles.ts";

/**
 * One server and one user serve all tests here, so each test makes its own project and
 * environment, and none relies on what another has left.
 */
const { cloud, ada, makeProject, launch, read, watch, fileOf } = await startRuns();

test("credentials and changes beside the repository are never pushed, and both are told", async () => {
  const [project, second] = [await makeProject(), await makeProject()];
  // The setup writes the secret into a.txt before the agent begins, so the credential is part of
  // what the agent finds and not of what it does.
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
  // The first command touches the very file that holds the key. Delivery takes such a file as it
  // lies there, the setup's line included, so the push has to be held. The second command writes
  // beside the first repository, from where nothing is pushed.
  const id = await launch(
    project.url,
    "run `echo debug=1 >> a.txt`, then run `echo new > ../second/new.txt`",
    { environment_id },
  );
  const steps = await watch(id);
  const run = await read(id);
  expect(kinds(steps)).toContain("credentials_in_files");
  // No branch at all: the check comes before the push, so the host hasn't seen even a part of it.
  expect([run.state, run.branch]).toEqual(["failed", undefined]);
  // The single `>` replaces a.txt as a whole, so the key goes and only `debug=1` is left to
  // deliver.
  await ada.json(`${SESSIONS}/${id}/messages`, {
    content: "run `git checkout -q HEAD~0 -- . ; echo debug=1 > a.txt`",
  });
  // new.txt lies in the second repository, which gets no push. The user has to learn of it from
  // the steps, or the change would be lost unnoticed.
  expect(JSON.stringify(await watch(id))).toContain("new.txt");
  const ended = await read(id);
  expect(await fileOf(project.folder, ended, "a.txt")).toBe("debug=1");
});

test("a credential in what its user writes is shown by neither run nor pull request, and one like a branch's name does no harm", async () => {
  const project = await makeProject();
  await commitFiles(project.folder, "production", { "b.txt": "one\n" }, "main");
  const spec = { repos: [{ url: project.url }] };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Live", spec });
  // KEY must be hidden wherever the prompt is quoted. APP_ENV has the same value as the target
  // branch, so blindly replacing it would spoil the branch's name.
  const secrets = { KEY: "Tok-Secret-99", APP_ENV: "production" };
  for (const [name, value] of Object.entries(secrets))
    await ada.json(`/v1/environments/${environment_id}/secrets`, { name, value }, "PUT");
  const prompt = "The key is Tok-Secret-99.\ncreate c.txt with two";
  const id = await launch(project.url, prompt, { environment_id, branch: "production" });
  await watch(id);
  const pull = await ada.json(`/v1/core/repos/${project.id}/pulls/1`);
  // The target still reads `production`, although that is a secret's value, too.
  expect(pull).toMatchObject({ state: "open", target_branch: "production" });
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "Tok-Secret-99 is the key" });
  await watch(id);
  // Letter case is ignored because a name made from the prompt could be lower-cased:
  // `tok-secret-99` would give away nearly as much.
  expect(JSON.stringify([pull, await read(id)])).not.toMatch(/tok-secret/i);
});

// In the first row .env is new and wholly the agent's. In the second the setup has made it, so the
// agent only changes a file that was there when it began.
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
    const id = await launch(project.url, "run `echo $K > .env`", { environment_id });
    await watch(id);
    // From here on the environment can't say what K was, but .env still holds the value. The run
    // has to recognise it from what it has kept itself.
    await ada.json(`${secrets}/K`, undefined, "DELETE");
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create c.txt with two" });
    await watch(id);
    // c.txt is harmless, yet it waits as well: the work is delivered as a whole, and .env is still
    // part of it.
    expect(await read(id)).toMatchObject({ state: "failed" });
    await ada.json(`${SESSIONS}/${id}/messages`, { content: "create .gitignore with .env" });
    await watch(id);
    const run = await read(id);
    const files = await gitLine(project.folder, ["ls-tree", "--name-only", `refs/heads/${run.branch}`]);
    // The order is git's own, by bytes, so the dot comes first. c.txt from the held message
    // arrives along with .gitignore, and .env stays out.
    expect(files.split("\n")).toEqual([".gitignore", "a.txt", "c.txt"]);
  },
);

test("work that holds a mere setting waits until its user has said what belongs there", async () => {
  const project = await makeProject();
  const spec = { repos: [{ url: project.url }] };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Live", spec });
  const secrets = `/v1/environments/${environment_id}/secrets`;
  // A value like this may well belong in a file, but the run can't tell that from a credential, so
  // it has to ask.
  await ada.json(secrets, { name: "REGION", value: "us-east-1" }, "PUT");
  const id = await launch(project.url, "run `echo $REGION > region.txt`", { environment_id });
  // The message must name the secret, the file and the environment, since those are what the user
  // needs to decide.
  expect((await watch(id)).at(-1)).toMatchObject({
    step: "failed",
    payload: { error: expect.stringMatching(/REGION in region\.txt\..*among the credentials.*“Live”/) },
  });
  // No shell runs here, so the file gets the seven characters `$REGION` and not the value.
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "create region.txt with $REGION" });
  await watch(id);
  expect(await read(id)).toMatchObject({ state: "succeeded", pr_url: expect.stringMatching(/pulls\/1$/) });
  expect(await fileOf(project.folder, await read(id), "region.txt")).toBe("$REGION");
});

/** All that its agent has seen. */
function historyOf(id: string): string {
  const dataFolder = cloud.services.settings.dataFolder ?? "";
  const sessions = path.join(dataFolder, "agent-runs", id, "home/.tarnwick/agent/sessions");
  // Where there is no session the name is empty, and reading the history below fails. A test can't
  // pass on a history that was never written.
  const [session = ""] = readdirSync(sessions);
  return readFileSync(path.join(sessions, session, "history.jsonl"), "utf8");
}

test("an agent sees its project whole, and no credential beyond that", async () => {
  const project = await makeProject();
  await commitFiles(project.folder, "main", { "compose.yml": "image: postgres\n" }, "main");
  const spec = { repos: [{ url: project.url }] };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Seen", spec });
  // USER_NAME's value also stands in the project's compose.yml. Hiding it everywhere would show
  // the agent `image: ••••` and so a file that isn't the real one.
  for (const [name, value] of Object.entries({ KEY: "top-secret-value", USER_NAME: "postgres" }))
    await ada.json(`/v1/environments/${environment_id}/secrets`, { name, value }, "PUT");
  const id = await launch(project.url, "run `echo $KEY; cat compose.yml`", { environment_id });
  await watch(id);
  const history = historyOf(id);
  // The history is JSON, so a line's end within an output is a backslash and an n. Both halves are
  // checked at once: the key is masked, the project's own word isn't.
  expect(history).toContain("••••\\nimage: postgres");
  expect(history).not.toContain("top-secret-value");
});

test("an agent doesn't see a credential for the setup where that has left it", async () => {
  const project = await makeProject();
  // The file lies in the home folder, outside the repository, so no check of pushed files would
  // come across it.
  const setup_commands = ["echo //npm.example.org/:_authToken=$NPM_TOKEN > ~/.npmrc"];
  const spec = { repos: [{ url: project.url }], setup_commands };
  const { id: environment_id } = await ada.json<{ id: string }>("/v1/environments", { name: "Left", spec });
  const secret = { name: "NPM_TOKEN", value: "top-secret-value", build_only: true };
  await ada.json(`/v1/environments/${environment_id}/secrets`, secret, "PUT");
  const id = await launch(project.url, "run `cat ~/.npmrc`", { environment_id });
  await watch(id);
  // Asked again in a second message, since the value has to stay hidden in later turns and not
  // just in the one that follows the setup.
  await ada.json(`${SESSIONS}/${id}/messages`, { content: "run `cat ~/.npmrc`" });
  await watch(id);
  const history = historyOf(id);
  // This shows that the file was there and was read. Without it, the next line would also pass if
  // `cat` had failed.
  expect(history).toContain("_authToken=••••");
  expect(history).not.toContain("top-secret-value");
});
