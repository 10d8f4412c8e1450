import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { openSandbox, type Sandbox } from "../sandbox/sandbox.ts";
import { beginAt } from "../workplace/ground.ts";
import { gitAt, gitInside, takeInNested } from "../workplace/workspace.ts";
import { readChanges } from "./changes.ts";
import { commitWork } from "./commitWork.ts";

let folder: string;
let sandbox: Sandbox;
const git = (...args: string[]) => gitInside(sandbox, sandbox.work, args);
const shell = (script: string) => sandbox.run("bash", ["-c", script]);
beforeEach(async () => {
  folder = mkdtempSync(path.join(tmpdir(), "changes-"));
  const egress = { hosts: [], mayReach: () => false };
  const [name, email] = ["Ada", "ada@example.com"];
  const environment = {
    GIT_AUTHOR_NAME: name,
    GIT_COMMITTER_NAME: name,
    GIT_AUTHOR_EMAIL: email,
    GIT_COMMITTER_EMAIL: email,
  };
  sandbox = await openSandbox({ folder, egress, environment });
  await git("init", "--quiet");
  await git("commit", "--quiet", "--allow-empty", "-m", "Start");
});
afterEach(async () => {
  await sandbox.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

test("each file shows its own change, also beside one that is too large to show", async () => {
  const commit = await git("rev-parse", "HEAD");
  await shell("echo one > a; yes | head -c 9M > b; echo three > c; echo four > d");
  const { files } = await readChanges(
    gitAt(sandbox, sandbox.work),
    { known: commit, start: commit },
    { commit, branch: "main" },
  );
  const shown = files.map(({ filename, patch, truncated }) => [
    filename,
    patch.trim().split("\n").at(-1),
    truncated,
  ]);
  expect(shown).toEqual([
    ["a", "", true],
    ["b", "", true],
    ["c", "+three", false],
    ["d", "+four", false],
  ]);
});

test("a hook of the project doesn't keep its changes from being committed", async () => {
  await shell(
    "echo 'exit 1' | tee .git/hooks/{pre-commit,prepare-commit-msg}; chmod +x .git/hooks/*; echo one > a",
  );
  const { signal } = new AbortController();
  await commitWork({ sandbox, place: sandbox.work, folder, secrets: [], signal }, "Add a");
  expect(await git("log", "-1", "--format=%s")).toBe("Add a");
});

test("a project that a tool has begun with a repository of its own comes in with its files", async () => {
  const { signal } = new AbortController();
  await shell(
    "git init -q vendor; cd vendor; touch v; git add .; git commit -qm Clone; cd ..; git init -q empty; touch empty/e",
  );
  const clones = [path.posix.join(sandbox.work, "vendor")];
  for (const _ of ["first", "again"])
    expect(await takeInNested(sandbox, sandbox.work, "new", signal)).toEqual(clones);
  await beginAt(gitAt(sandbox, sandbox.work), await git("rev-parse", "HEAD"));
  await shell(
    "git init -q 'my app'; cd 'my app'; touch a; git add .; git commit -qm Begin; cd ..; git init -q 'my app/in'; touch 'my app/in/b'",
  );
  // Of these, git has noted the name alone.
  await shell(
    "git clone -q vendor lib; touch lib/l; git worktree add -q tree; git add lib tree; git commit -qm Add",
  );
  await commitWork({ sandbox, place: sandbox.work, folder, secrets: [], signal }, "Begin");
  expect((await git("ls-tree", "-r", "--name-only", "HEAD")).split("\n")).toEqual([
    "empty/e",
    "lib/l",
    "lib/v",
    "my app/a",
    "my app/in/b",
  ]);
});
