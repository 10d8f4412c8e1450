// @vitest-environment jsdom

import { chmodSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { listen } from "../../../system/testing/listen.ts";
import { checkoutBranch, mergeBranch } from "../../services/git/branches.ts";
import { commitAll } from "../../services/git/commit.ts";
import { pushCurrentBranch } from "../../services/git/remotes.ts";
import { stopGitWait } from "../../services/git/run.ts";
import { stageAll } from "../../services/git/staging.ts";
import { createRepository, git, refuseTrust, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { notifyWorkspaceChanged } from "../../services/workspace/changes.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { getRepository } from "./repository.ts";

const workspace = await openTestWorkspace();

it("follows what others do, while somebody looks", async () => {
  const root = createRepository(workspace, "followed", { "a.txt": "a\n" });
  const repository = getRepository(root);
  // Both calls share one set of timers and listeners, which ends only with the last stop.
  const stops = [repository.watch(), repository.watch()];
  const seen = () => repository.get().status?.changes.map(({ status, path: name }) => `${status} ${name}`);
  // Before the first read `seen()` is undefined, so an empty list proves that the status has
  // arrived.
  await vi.waitFor(() => expect(seen()).toEqual([]));
  writeFiles(root, { "a.txt": "b\n" });
  await vi.waitFor(() => expect(seen()).toEqual([" M a.txt"]));
  const { revision } = repository.get();
  // The status stays " M a.txt" here, so a look alone finds nothing new. The notice makes the
  // revision grow all the same, which is how an open difference learns of the new text.
  writeFiles(root, { "a.txt": "c\n" });
  notifyWorkspaceChanged();
  await vi.waitFor(() => expect(repository.get().revision).toBeGreaterThan(revision));
  // One of two watchers leaves; the switch to "other" must still be seen by itself.
  stops[0]?.();
  git(root, "checkout", "-qb", "other");
  await vi.waitFor(() => expect(repository.get().status?.branch).toBe("other"));
  stops[1]?.();
  git(root, "checkout", "-q", "main");
  notifyWorkspaceChanged();
  // Two looks are at least 1500 ms apart, so a timer left running would normally have shown "main"
  // by now. The notice before it checks the listener in the same way.
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(repository.get().status?.branch).toBe("other");
});

it("runs one action at a time and tells failures in git's words, with advice", async () => {
  const root = createRepository(workspace, "actions", { "a.txt": "a\n" });
  const origin = path.join(workspace.folder, "actions.git");
  git(workspace.folder, "clone", "-q", "--bare", root, origin);
  git(root, "remote", "add", "origin", origin);
  const colleague = path.join(workspace.folder, "colleague");
  git(workspace.folder, "clone", "-q", origin, colleague);
  // Each side gets a commit that the other lacks, so the push isn't a fast-forward and the remote
  // rejects it.
  git(colleague, "commit", "-q", "--allow-empty", "-m", "theirs");
  git(colleague, "push", "-q");
  git(root, "commit", "-q", "--allow-empty", "-m", "ours");

  const repository = getRepository(root);
  const pushing = repository.run(() => pushCurrentBranch(root), { working: "Pushing…" });
  // `run` sets these before its first await, so they can be read without waiting.
  expect(repository.get()).toMatchObject({ busy: true, note: { text: "Pushing…" } });
  // A second action isn't queued: while `busy` is set, `run` answers with a failure at once and
  // never calls `stageAll`. The note of the running push stays.
  expect(await repository.run(() => stageAll(root))).toMatchObject({ ok: false });
  expect((await pushing).ok).toBe(false);
  expect(repository.get()).toMatchObject({
    busy: false,
    note: {
      kind: "error",
      text: expect.stringContaining("[rejected]"),
      advice: expect.stringContaining("Sync Changes"),
    },
  });
  // An action that rejects doesn't make `run` reject: the error becomes a failed result, and its
  // message becomes the note.
  await repository.run(() => Promise.reject(new Error("exec failed: 500")));
  expect(repository.get().note?.text).toBe("exec failed: 500");
});

it("names commits that no branch holds after a switch", async () => {
  const root = createRepository(workspace, "loose", { "a.txt": "a\n" });
  git(root, "checkout", "-q", "--detach");
  // With a detached HEAD these commits belong to no branch, so nothing but HEAD leads to them
  // until the switch.
  for (const message of ["First", "Second"]) git(root, "commit", "-q", "--allow-empty", "-m", message);
  // The newest one is enough for the advice, since a branch at "Second" also holds its parent
  // "First".
  const newest = git(root, "rev-parse", "--short", "HEAD").trim();
  const repository = getRepository(root);
  await repository.run(() => checkoutBranch("main", root));
  const { note } = repository.get();
  // The newest commit comes first, and the list ends the text.
  expect(note?.text).toMatch(/Second\n.*First$/);
  expect(note?.advice).toContain(`git branch NAME ${newest}`);
});

it("tells that the files of a repository inside aren't part of a commit", async () => {
  const root = createRepository(workspace, "outer", { "a.txt": "a\n" });
  // To the outer repository this is one untracked folder, whose files git doesn't list. The space
  // in its name makes git put it in quotes, which the messages must not show.
  createRepository(workspace, "outer/new app", { "index.js": "1\n" });
  const repository = getRepository(root);
  const refused = await repository.run(() => commitAll("All", root));
  expect(refused).toMatchObject({ ok: false, refused: true, output: expect.stringContaining("\nnew app\n") });
  // The refusal leaves the index as it was: the folder is still untracked, not staged as a link to
  // a commit.
  expect(git(root, "status", "--porcelain")).toBe('?? "new app/"\n');
  // Staging goes through where the commit was refused, and only the note tells what is left out.
  await repository.run(() => stageAll(root));
  expect(repository.get().note?.text).toContain("without the files: new app");
});

it("forgets why a merge stopped when somebody has ended it in a terminal", async () => {
  const root = createRepository(workspace, "ended", { "a.txt": "a\n" });
  // "other" branches off first and writes "other", then "main" writes "main" into the same line.
  // Both start from "a", so the merge must stop with a conflict in `a.txt`.
  for (const branch of ["other", "main"]) {
    git(root, "checkout", "-q", ...(branch === "main" ? [branch] : ["-b", branch]));
    writeFiles(root, { "a.txt": `${branch}\n` });
    git(root, "commit", "-qam", branch);
  }
  const repository = getRepository(root);
  const stop = repository.watch();
  await repository.run(() => mergeBranch("other", root));
  // A new file changes the status while the merge is still open. The two changes are the conflict
  // in `a.txt` and `new.txt`, and the error has to outlast such news.
  writeFiles(root, { "new.txt": "new\n" });
  await vi.waitFor(() => expect(repository.get().status?.changes).toHaveLength(2));
  expect(repository.get().note?.kind).toBe("error");
  // The operation goes from a merge to null behind the back of `run`. That counts as the end of
  // what had failed, so the next look drops the error.
  git(root, "merge", "--abort");
  await vi.waitFor(() => expect(repository.get()).toMatchObject({ status: { operation: null }, note: null }));
  stop();
});

it("forgets a failure of a branch that isn't checked out any more", async () => {
  const root = createRepository(workspace, "left", { "a.txt": "a\n" });
  const repository = getRepository(root);
  // A branch counts as left only when an earlier status is there to compare with, so one is read
  // first.
  await repository.refresh();
  // Nothing has changed, so the commit fails and leaves an error as the note.
  await repository.run(() => commitAll("Nothing", root));
  writeFiles(root, { "a.txt": "b\n" });
  // A changed file on the same branch is news, but doesn't make the failure old.
  await repository.refresh();
  expect(repository.get().note?.kind).toBe("error");
  git(root, "checkout", "-qb", "other");
  await repository.refresh();
  expect(repository.get()).toMatchObject({ status: { branch: "other" }, note: null });
});

it("stops waiting for a remote that never answers", async () => {
  // Accepts connections and never responds, so the push hangs without an error of its own.
  const silent = await listen(createServer(() => {}));
  const root = createRepository(workspace, "silent", { "a.txt": "a\n" });
  git(root, "remote", "add", "origin", `${silent.url}/x.git`);
  const repository = getRepository(root);
  const pushing = repository.run(() => pushCurrentBranch(root), { files: [] });
  // `run` asks what git waits for every 5000 ms, so this can't turn up sooner than five seconds
  // after the action began.
  await vi.waitFor(() => expect(repository.get().waitsFor).toBe("remote"));
  stopGitWait(root);
  expect(await pushing).toMatchObject({ ok: false, output: expect.stringContaining("Stopped") });
  // The action has ended and the final refresh is through as well, so neither flag may be left
  // behind.
  expect(repository.get()).toMatchObject({ busy: false, waitsFor: null });
  expect(await repository.run(() => stageAll(root))).toMatchObject({ ok: true });
  await silent.close();
});

it("stops a commit whose hook never ends, and leaves all as it was", async () => {
  const root = createRepository(workspace, "endless", { "a.txt": "a\n" });
  // The hook writes its own process id to `.git/hook` and then sleeps for 1000 seconds, so the
  // commit can't end and the test can find the process later.
  writeFiles(root, {
    ".git/hooks/pre-commit": "#!/bin/sh\necho $$ >.git/hook\nsleep 1000\n",
    "a.txt": "b\n",
  });
  // Git skips a hook that isn't executable, and the commit would then simply succeed.
  chmodSync(path.join(root, ".git/hooks/pre-commit"), 0o755);
  const repository = getRepository(root);
  trustRoot(root);
  const committing = repository.run(() => commitAll("Never", root), { files: [] });
  await vi.waitFor(() => expect(repository.get().waitsFor).toBe("commit"));
  stopGitWait(root);
  expect(await committing).toMatchObject({ ok: false, output: expect.stringContaining("Stopped") });
  // The blank first column says that nothing is staged: what `commitAll` had put into the index is
  // taken back, while the edit itself stays.
  await vi.waitFor(() => expect(git(root, "status", "--porcelain")).toBe(" M a.txt\n"));
  const hook = Number(readFileSync(path.join(root, ".git/hook"), "utf8"));
  // Signal 0 reaches nobody; it only throws once there is no such process. So the hook must have
  // ended too, not just the git that started it.
  await vi.waitFor(() => expect(() => process.kill(hook, 0)).toThrow());
  rmSync(path.join(root, ".git/hooks/pre-commit"));
  expect(await repository.run(() => commitAll("Now", root))).toMatchObject({ ok: true });
});

it("starts a repository in a plain folder that the user trusts, but not around others or where git itself has a problem", async () => {
  // This folder is no repository but holds "one", so `refresh` reports `surrounds` and starts
  // nothing around it.
  const projects = path.join(workspace.folder, "projects");
  createRepository(workspace, "projects/one", {});
  await getRepository(projects).refresh();
  expect(getRepository(projects).get()).toMatchObject({ status: { isRepo: false }, surrounds: true });

  const plain = path.join(workspace.folder, "plain");
  mkdirSync(plain);
  // The list must stay empty: a refresh may neither start a repository in a folder without trust
  // nor ask for that trust.
  const asked = refuseTrust();
  await getRepository(plain).refresh();
  expect([getRepository(plain).get().status?.isRepo, asked]).toEqual([false, []]);
  // The refresh before this didn't use up the single attempt, since the trust is checked before
  // the attempt is marked as made. That is why the same `Repository` can still start one now.
  trustRoot(plain);
  await getRepository(plain).refresh();
  expect(getRepository(plain).get()).toMatchObject({
    status: { isRepo: true },
    note: { text: "Initialized a git repository to track changes." },
  });

  // The section header is never closed, so git fails to read the config. `pkg` is trusted, yet no
  // repository may be started inside one that is merely broken; the reason goes into `problem`
  // instead.
  const broken = createRepository(workspace, "broken", {});
  writeFiles(broken, { ".git/config": "[core\n", "pkg/a.txt": "a" });
  const pkg = path.join(broken, "pkg");
  trustRoot(pkg);
  await getRepository(pkg).refresh();
  expect(getRepository(pkg).get()).toMatchObject({
    status: { isRepo: false },
    problem: expect.stringContaining("bad config"),
  });

  const home = path.join(workspace.folder, "home");
  await getRepository(home).refresh();
  expect(getRepository(home).get()).toMatchObject({ status: { isRepo: false }, problem: "" });
});
