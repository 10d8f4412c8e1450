/*
 * Kills the service while git waits in a hook, and checks that the work it had begun still comes
 * to its end. Each test starts a service process of its own, points the client at it and adds a
 * hook that blocks. Test and hook talk through two files in .git: "hook-runs" says that the hook
 * has begun, "go-on" lets it end. So the order counts: add the hook, start the action, wait for
 * the hook, kill, then let it go on.
 */
import { chmodSync, existsSync, readdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, afterEach, expect, it } from "vitest";
import {
  killProcess,
  killServiceProcesses,
  startServiceProcess,
} from "../../../tarnwick-orchestrator/testing/serviceProcess.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { getOrchestratorBaseUrl, setOrchestratorOverride } from "../orchestrator/baseUrl.ts";
import { createTrustedRepository, git, writeFiles } from "../testing/localService.ts";
import { openTestWorkspace } from "../testing/workspace.ts";
import { commitAll, commitFiles } from "./commit.ts";
import { continueRebase, markResolved } from "./conflicts.ts";

const workspace = await openTestWorkspace();
/**
 * Read before a test sets its own address, as this is what gets restored after each one.
 */
const present = getOrchestratorBaseUrl();
afterEach(() => setOrchestratorOverride(present));
afterAll(killServiceProcesses);

/** Has words to say when nobody listens any more. */
const HOOK = `#!/bin/sh
touch .git/hook-runs
until [ -e .git/go-on ]; do sleep 0.05; done
for line in 1 2 3; do echo "line $line"; echo "line $line" >&2; done
rm .git/hook-runs .git/go-on
`;

async function openWithService(name: string, files: Record<string, string>) {
  const root = createTrustedRepository(workspace, name, files);
  const data = path.join(workspace.folder, `data-${name}`);
  const { child, client } = await startServiceProcess({ base: "", root, data, remove: () => {} });
  setOrchestratorOverride(client.base);
  return { root, child };
}

/**
 * Git passes over a hook that isn't executable, and the wait for its mark would then fail.
 */
function addHook(root: string, hook: string): void {
  writeFiles(root, { [`.git/hooks/${hook}`]: HOOK });
  chmodSync(path.join(root, ".git/hooks", hook), 0o755);
}
const runsHook = (root: string) =>
  expect.poll(() => existsSync(path.join(root, ".git/hook-runs"))).toBe(true);
const goOn = (root: string) => writeFileSync(path.join(root, ".git/go-on"), "");

// Two signals, two ways to commit and two hooks make eight cases, each with its own repository and
// data folder.
it.each(
  (["SIGKILL", "SIGTERM"] as const).flatMap((signal) =>
    ["chosen files", "all"].flatMap((which) =>
      ["pre-commit", "post-commit"].map((hook) => ({ signal, which, hook })),
    ),
  ),
)("commits $which when the service gets a $signal in a $hook hook", async ({ signal, which, hook }) => {
  const name = `${signal}-${which.replace(" ", "-")}-${hook}`;
  const { root, child } = await openWithService(name, { "dates.ts": "1\n", "README.md": "mine\n" });
  writeFiles(root, { "dates.ts": "2\n", "dates2.ts": "new\n" });
  addHook(root, hook);
  const files = which === "all" ? null : ["dates.ts", "dates2.ts"];
  const commit = files ? commitFiles("Dates", files, root) : commitAll("Dates", root);
  // The handler is attached at once: the commit fails while the test awaits other things, and
  // would otherwise be an unhandled rejection.
  const answer = commit.catch(messageOf);
  await runsHook(root);
  await killProcess(child, signal);
  expect(await answer).toContain("goes on by itself");

  // The user's next commit takes nothing back, nor does one that comes while the hook still runs.
  const commitOwn = () => git(root, "-c", "core.hooksPath=", "commit", "-q", "--allow-empty", "-m", "Mine");
  // In post-commit the commit is already made, so another can follow it. In pre-commit it is still
  // to come.
  if (hook === "post-commit") commitOwn();
  goOn(root);
  const left = () =>
    readdirSync(path.join(root, ".git")).filter((file) => /tarnwick|lock|hook-|go-on/.test(file));
  // An empty status and no left-over file names give [""]. It has to be polled, as nobody is left
  // to report the end.
  await expect.poll(() => [git(root, "status", "--short"), ...left()], { timeout: 10_000 }).toEqual([""]);
  // An index that still held the old files would make this commit take the changes back.
  commitOwn();
  expect(git(root, "show", "HEAD:dates.ts", "HEAD:dates2.ts")).toBe("2\nnew\n");
});

it("brings the user's lines back though the service dies while a rebase goes on", async () => {
  const { root, child } = await openWithService("rebase", { "a.txt": "1\n", "own.txt": "1\n" });
  git(root, "checkout", "-qb", "feat");
  writeFiles(root, { "a.txt": "feat\n" });
  git(root, "commit", "-qam", "Feature");
  git(root, "checkout", "-q", "main");
  writeFiles(root, { "a.txt": "main\n" });
  git(root, "commit", "-qam", "Main");
  // Both branches changed the only line of a.txt, so git stops with a conflict and a failing exit
  // code.
  expect(() => git(root, "rebase", "feat")).toThrow();
  writeFiles(root, { "a.txt": "both\n", "own.txt": "own\n" });
  await markResolved("a.txt", root);
  addHook(root, "prepare-commit-msg");
  const answer = continueRebase(root).catch(messageOf);
  await runsHook(root);
  // The edit to own.txt exists only in the stash at this moment, so the kill comes when most could
  // be lost.
  expect(git(root, "stash", "list")).toContain("Your changes beside a rebase");
  await killProcess(child, "SIGKILL");
  await answer;
  goOn(root);
  const state = () => [git(root, "status", "--short", "--branch"), git(root, "stash", "list")];
  // The branch is main again, not a detached HEAD, and own.txt is changed but unstaged, with
  // nothing left in the stash.
  await expect.poll(state, { timeout: 10_000 }).toEqual(["## main\n M own.txt\n", ""]);
});
