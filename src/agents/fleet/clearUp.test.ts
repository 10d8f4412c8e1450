/*
 * Runs the clearing up against real git repositories in a temporary workspace and checks what is
 * left on disk, on branches and among running commands. The function from createClearUp compares
 * each list of sessions with the one before, so the order of calls in a test is its scenario: a
 * list without a session deletes it, an archived one puts it away, and the earlier list brings it
 * back. The returned promise covers the queued steps, which is why the tests await it before they
 * look. Other tests call bringBackWorktree or removeAgentWorktree directly, as these reach the
 * same folders by another way.
 */
import { chmodSync, existsSync, readFileSync, rmSync, utimesSync } from "node:fs";
import path from "node:path";
import { expect, it, vi } from "vitest";
import { checkoutAgentBranch } from "../../services/git/agentBranch.ts";
import { createCheckpoint } from "../../services/git/checkpoints.ts";
import { removeAgentWorktree } from "../../services/git/worktreeLimits.ts";
import { createAgentWorktree } from "../../services/git/worktrees.ts";
import { DEFAULT_SETTINGS, saveSettings } from "../../services/settings/appSettings.ts";
import { createRepository, git, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { getCommandRuns, runUserCommand, stopUserCommand } from "../../services/userCommands.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { setWorkspaceRoot } from "../../services/workspace/index.ts";
import { addSavedTask, deleteSavedTask, listSavedTasks } from "../savedTasks.ts";
import type { AgentSession } from "../types.ts";
import { bringBackWorktree, createClearUp } from "./clearUp.ts";

const workspace = await openTestWorkspace();

it("takes worktrees away with their sessions, and brings back what an agent had not committed", async () => {
  const root = createRepository(workspace, "shop", { "a.txt": "a\n" });
  const session = async (name: string, more: Partial<AgentSession> = {}) => {
    const { path: place = "" } = await createAgentWorktree(name, "HEAD", root);
    const fields = { id: name, worktree: path.join(root, place), workspaceRoot: root, status: "completed" };
    return { ...fields, events: [], ...more } as unknown as AgentSession;
  };
  const [one, two] = [await session("one"), await session("two")];
  const worktree = one.worktree ?? "";
  writeFiles(worktree, { "a.txt": "agent\n", "new.txt": "agent\n" });
  // The task below creates a file named "installed" in the worktree. Excluding it keeps it out of
  // the git status that is compared further down.
  writeFiles(root, { ".git/info/exclude": "installed\n" });
  await addSavedTask({ name: "Install", command: "touch installed", runOnCreate: true, scope: "user" });
  const clearUp = createClearUp([one, two]);

  // Archived but still running counts as in use, so the folder has to stay.
  await clearUp([{ ...one, archived: true, status: "running" }, two]);
  expect(existsSync(worktree)).toBe(true);
  // One session is archived and the other is gone from the list, so both worktrees go and the
  // repository's own checkout is the single entry left.
  await clearUp([{ ...one, archived: true }]);
  expect(git(root, "worktree", "list").trim().split("\n")).toHaveLength(1);
  // The branch agent/one stays because it holds the work that was not committed; agent/two had
  // none and is gone.
  expect(git(root, "branch", "--format=%(refname:short)")).toBe("agent/one\nmain\n");

  await clearUp([one]);
  expect(readFileSync(path.join(worktree, "new.txt"), "utf8")).toBe("agent\n");
  // The work comes back as it was, a change that isn't staged and an untracked file, not as a
  // commit.
  expect(git(worktree, "status", "--short")).toBe(" M a.txt\n?? new.txt\n");
  // bringBackWorktree starts the tasks without waiting for them, so the file may appear after
  // clearUp has resolved.
  await vi.waitFor(() => expect(existsSync(path.join(worktree, "installed"))).toBe(true));
  for (const task of await listSavedTasks(root)) await deleteSavedTask(task, root);

  // As it is once the user has taken the agent's branch over.
  git(worktree, "add", ".");
  git(worktree, "commit", "-qm", "done");
  // Git refuses to check out a branch that another worktree has checked out, so the worktree must
  // let go of agent/one before the root can take it.
  git(worktree, "checkout", "-q", "--detach");
  git(root, "checkout", "-q", "agent/one");
  await clearUp([{ ...one, archived: true }]);
  expect(existsSync(worktree)).toBe(false);
  await clearUp([one]);
  // This commit is on a detached HEAD, so no branch would keep it once the worktree is gone. The
  // log at the end shows that it survives the next round.
  git(worktree, "commit", "-q", "--allow-empty", "-m", "on no branch");
  await clearUp([{ ...one, archived: true }]);
  expect(git(worktree, "log", "-2", "--format=%s")).toBe("on no branch\ndone\n");
});

it("brings keys and local databases back, which git ignores, but nothing that was installed", async () => {
  const ignored = { ".gitignore": ".env\n*.db\ninstalled/\n" };
  const root = createRepository(workspace, "keys", ignored);
  const { path: place = "" } = await createAgentWorktree("keys", "HEAD", root);
  const worktree = path.join(root, place);
  // The space and the leading dash check that such a path gets through as a file name and isn't
  // split or read as an option.
  const kept = { ".env": "KEY=1\n", "my data/-1.db": "rows\n" };
  writeFiles(worktree, { ...kept, "installed/a.txt": "a\n" });
  const session = { id: "s", worktree, workspaceRoot: root, status: "completed", events: [] };
  const clearUp = createClearUp([session] as unknown as AgentSession[]);
  const expectBack = () => {
    for (const [name, text] of Object.entries(kept))
      expect(readFileSync(path.join(worktree, name), "utf8")).toBe(text);
    expect(existsSync(path.join(worktree, "installed"))).toBe(false);
    // No folder with the ignored files may be left beside the worktree once they are back in it.
    expect(existsSync(`${worktree}.ignored`)).toBe(false);
  };

  await clearUp([]);
  expect(existsSync(worktree)).toBe(false);
  await bringBackWorktree(session);
  expectBack();
  // The same files must also survive a removal that doesn't come from the clearing up.
  expect((await removeAgentWorktree(worktree, root)).ok).toBe(true);
  await bringBackWorktree(session);
  expectBack();
});

it("ends what the user has started in a worktree with it", async () => {
  const root = createRepository(workspace, "served", { "a.txt": "a\n" });
  const { path: place = "" } = await createAgentWorktree("served", "HEAD", root);
  const worktree = path.join(root, place);
  const run = (folder: string) => runUserCommand({ cmd: "sleep 600", root: folder, cwd: "", source: "task" });
  // The worktree lies inside the root, so the second command checks that ending programs in a
  // folder doesn't reach those in the folder above it.
  const [there, elsewhere] = [await run(worktree), await run(root)];
  const session = { id: "s", worktree, workspaceRoot: root, status: "completed", events: [] };
  const clearUp = createClearUp([session] as unknown as AgentSession[]);
  await clearUp([]);
  // The command would sleep for ten minutes, so this resolves in time only if the clearing up has
  // ended it.
  await there.finished;
  expect(existsSync(worktree)).toBe(false);
  expect(getCommandRuns().find(({ id }) => id === elsewhere.id)?.done).toBe(false);
  await stopUserCommand(elsewhere.id);
});

it("loses no new file where git is told to pass over them", async () => {
  const root = createRepository(workspace, "blind", { "a.txt": "a\n" });
  // With this setting a plain git status doesn't list new.txt, and the worktree looks as if it
  // held no work.
  git(root, "config", "status.showUntrackedFiles", "no");
  const { path: place = "" } = await createAgentWorktree("maker", "HEAD", root);
  const worktree = path.join(root, place);
  writeFiles(worktree, { "new.txt": "agent\n" });
  // A plain removal has to refuse, while the clearing up below may take the folder because it puts
  // the file on the agent's branch first.
  expect((await removeAgentWorktree(worktree, root)).ok).toBe(false);
  const session = { id: "s", worktree, workspaceRoot: root, status: "completed", events: [] };
  await createClearUp([session] as unknown as AgentSession[])([]);
  expect(existsSync(worktree)).toBe(false);
  expect(git(root, "show", "agent/maker:new.txt")).toBe("agent\n");
});

it("keeps a merge and the like that isn't finished, conflicts and all", async () => {
  const root = createRepository(workspace, "merging", { "a.txt": "base\n" });
  const commit = (folder: string, text: string) => {
    writeFiles(folder, { "a.txt": text });
    git(folder, "commit", "-qam", text);
  };
  for (const command of ["merge", "cherry-pick", "rebase"]) {
    const { path: place = "" } = await createAgentWorktree(command, "HEAD", root);
    const worktree = path.join(root, place);
    commit(worktree, "agent");
    // The worktree was created before this commit, so both sides change the same line of a.txt
    // from a common base and the command below stops at a conflict. The next round's worktree
    // starts from this commit and diverges again.
    commit(root, `user's ${command}`);
    // Git exits with an error at a conflict, which the helper throws; here that is the state the
    // test needs.
    expect(() => git(worktree, command, "main")).toThrow();
    const before = git(worktree, "status");
    const session = { id: command, worktree, workspaceRoot: root, status: "completed", events: [] };
    const active = [session] as unknown as AgentSession[];
    const clearUp = createClearUp(active);
    await clearUp([{ ...session, archived: true }] as unknown as AgentSession[]);
    await clearUp(active);
    expect(git(worktree, "status")).toBe(before);
    // Only what was there before the merge: git finds nothing to commit.
    git(worktree, "checkout", "--ours", "a.txt");
    git(worktree, "add", "a.txt");
    // Nothing is left to commit, but the operation is still under way, and that alone must keep
    // the folder from being removed.
    expect((await removeAgentWorktree(worktree, root)).ok).toBe(false);
  }
});

it("never takes the user's checkout for an agent's folder that a program has made anew", async () => {
  const root = createRepository(workspace, "served", { "a.txt": "a\n", "b.txt": "b\n" });
  const { path: place = "" } = await createAgentWorktree("server", "HEAD", root);
  const worktree = path.join(root, place);
  const session = { id: "s", worktree, workspaceRoot: root, status: "completed", events: [] };
  const active = [session] as unknown as AgentSession[];
  const archived = [{ ...session, archived: true }] as unknown as AgentSession[];
  writeFiles(worktree, { "a.txt": "agent\n" });
  const clearUp = createClearUp(active);
  await clearUp(archived);
  expect(existsSync(worktree)).toBe(false);

  // This makes the folder again without its .git file. Git commands run in it now find the
  // repository around it, which is the user's checkout.
  writeFiles(worktree, { "cache/page.txt": "page\n", "b.txt": "served\n" });
  // With the root on the agent's branch, a commit meant for the worktree would take in the user's
  // change to a.txt.
  git(root, "checkout", "-q", "agent/server");
  writeFiles(root, { "a.txt": "user\n" });
  // A fresh createClearUp starts from the active list, so the folder counts as lost once more and
  // is put away a second time.
  await createClearUp(active)(archived);
  expect(git(root, "status", "--short")).toBe(" M a.txt\n");

  writeFiles(`${worktree}.new`, { "in-the-way.txt": "" });
  // A folder that is already at the .new path makes bringing back fail with an error; once it is
  // removed, the same call succeeds.
  await expect(bringBackWorktree(session)).rejects.toThrow("already exists");
  rmSync(`${worktree}.new`, { recursive: true });
  await bringBackWorktree(session);
  // The top level shows that the folder is a worktree again and not just a directory inside the
  // root.
  expect(git(worktree, "rev-parse", "--show-toplevel").trim()).toBe(worktree);
  // The agent's a.txt is back, and what the program wrote meanwhile, b.txt and cache/, is still
  // there beside it.
  expect(git(worktree, "status", "--short")).toBe(" M a.txt\n M b.txt\n?? cache/\n");
  expect(readFileSync(path.join(worktree, "a.txt"), "utf8")).toBe("agent\n");
  expect(git(root, "status", "--short")).toBe(" M a.txt\n");
});

it("brings a worktree back on the branch that its work is on, whoever asks for it at once", async () => {
  const root = createRepository(workspace, "pushed", { "a.txt": "a\n" });
  const session = async (name: string) => {
    const { path: place = "" } = await createAgentWorktree(name, "HEAD", root);
    const fields = { id: name, worktree: path.join(root, place), workspaceRoot: root, status: "completed" };
    return { ...fields, events: [] } as unknown as AgentSession;
  };
  const login = await session("login");
  const place = login.worktree ?? "";
  git(place, "checkout", "-qb", "feature/login");
  writeFiles(place, { "login.txt": "done\n" });
  git(place, "add", ".");
  git(place, "commit", "-qm", "login");
  const clearUp = createClearUp([login]);
  // Joins the branch line with the number of worktrees, so "## feature/login\n2" means the right
  // branch and exactly two entries, the root and this one.
  const state = () => git(place, "status", "-sb") + git(root, "worktree", "list").trim().split("\n").length;
  for (let round = 0; round < 3; round++) {
    await clearUp([{ ...login, archived: true }]);
    expect(existsSync(place)).toBe(false);
    // Three requests for one folder overlap here. They must end in a single worktree on its
    // branch, with none of them failing because another was faster.
    await Promise.all([clearUp([login]), bringBackWorktree(login), bringBackWorktree(login)]);
    expect(state()).toBe("## feature/login\n2");
  }
  expect((await removeAgentWorktree(place, root)).ok).toBe(true);
  await bringBackWorktree(login);
  expect(state()).toBe("## feature/login\n2");

  // The agent goes on after its branch has come to the user.
  expect(await checkoutAgentBranch(place, root, "Login")).toMatchObject({
    ok: true,
    branch: "feature/login",
  });
  // This change isn't committed, so the second checkout has to carry over newer work as well and
  // not just find the branch in place.
  writeFiles(place, { "login.txt": "more\n" });
  expect(await checkoutAgentBranch(place, root, "Login")).toMatchObject({ ok: true });
  expect(readFileSync(path.join(root, "login.txt"), "utf8")).toBe("more\n");
});

it("never takes a folder away that somebody else works in", async () => {
  const root = createRepository(workspace, "shared", { "a.txt": "a\n" });
  const place = async (name: string, from: string) =>
    path.join(root, (await createAgentWorktree(name, "HEAD", from)).path ?? "");
  const first = await place("first", root);
  const session = (id: string, more: Partial<AgentSession>) =>
    ({ id, workspaceRoot: root, status: "completed", events: [], ...more }) as unknown as AgentSession;
  const one = session("one", { worktree: first });
  const archived = { ...one, archived: true };
  // The user has opened the first agent's folder, and others begin there.
  const guest = session("guest", { workspaceRoot: first });
  const second = await place("second", first);
  // A worktree begun from inside another is laid next to it, not in it, so removing the first
  // can't take the second along.
  expect(path.dirname(second)).toBe(path.dirname(first));
  const clearUp = createClearUp([one, guest]);
  await clearUp([archived, guest]);
  expect(existsSync(first)).toBe(true);
  // No session in the list uses the folder now, but it is the open workspace, which must hold it
  // as well.
  setWorkspaceRoot(first);
  await clearUp([archived]);
  expect(existsSync(first)).toBe(true);
  setWorkspaceRoot(root);
  // As earlier versions laid it.
  git(first, "worktree", "add", "-q", "-b", "agent/inner", ".tarnwick/worktrees/inner");
  writeFiles(first, { ".tarnwick/worktrees/inner/new.txt": "work\n" });
  // Listing the session as active again makes the next call see the folder as lost once more, this
  // time with another worktree inside it.
  await clearUp([one]);
  await clearUp([archived]);
  expect(existsSync(path.join(first, ".tarnwick/worktrees/inner/new.txt"))).toBe(true);
  git(first, "worktree", "remove", "--force", ".tarnwick/worktrees/inner");
  // The guest is now the last to use the folder, so it goes when the list becomes empty.
  await clearUp([guest]);
  await clearUp([]);
  expect(existsSync(first)).toBe(false);
  await bringBackWorktree(guest);
  expect(git(first, "status", "-sb")).toBe("## agent/first\n");
});

it.each(["before git forgot it", "after"])(
  "brings all of a worktree back whose removal was cut off %s",
  async (moment) => {
    const root = createRepository(workspace, `cut off ${moment}`, { "a.txt": "a\n", "b.txt": "b\n" });
    trustRoot(root);
    const { path: place = "" } = await createAgentWorktree("half", "HEAD", root);
    const worktree = path.join(root, place);
    writeFiles(worktree, { "a.txt": "agent\n", "new.txt": "agent\n" });
    const session = { id: "s", worktree, workspaceRoot: root, status: "completed", events: [] };
    // A hook's failure says nothing about the checkout.
    writeFiles(root, { ".git/hooks/post-checkout": "#!/bin/sh\nexit 2\n" });
    chmodSync(path.join(root, ".git/hooks/post-checkout"), 0o755);
    // Asked for now, because in one case the test deletes this directory, and git could no longer
    // name it from the worktree.
    const state = git(worktree, "rev-parse", "--absolute-git-dir").trim();
    git(worktree, "add", "-A");
    // Builds by hand the state of a removal that stopped halfway: the work is committed, and some
    // of the files are already deleted.
    git(worktree, "commit", "-qm", "Uncommitted work of an agent, kept by Tarnwick");
    rmSync(path.join(worktree, "b.txt"));
    rmSync(path.join(worktree, "new.txt"));
    if (moment === "after") rmSync(state, { recursive: true });
    else writeFiles(state, { "tarnwick-leaving": "" });
    await bringBackWorktree(session);
    // b.txt is missing from the status, so it is restored and not taken for a deletion by the
    // agent, and the kept commit is undone into open changes.
    expect(git(worktree, "status", "--short")).toBe(" M a.txt\n?? new.txt\n");
    expect((await createAgentWorktree("other", "HEAD", root)).ok).toBe(true);
  },
);

it("leaves a worktree as it is that git won't take away", async () => {
  const root = createRepository(workspace, "outer", { "a.txt": "a\n" });
  const { path: place = "" } = await createAgentWorktree("nested", "HEAD", root);
  const worktree = path.join(root, place);
  // A repository of its own inside the worktree is what stops the removal; its files and the
  // untracked state must come through unchanged.
  createRepository({ ...workspace, folder: worktree }, "app", { "b.txt": "b\n" });
  const session = { id: "s", worktree, workspaceRoot: root, status: "completed", events: [] };
  await createClearUp([session] as unknown as AgentSession[])([]);
  expect(git(worktree, "status", "--short")).toBe("?? app/\n");
  expect(readFileSync(path.join(worktree, "app/b.txt"), "utf8")).toBe("b\n");
});

it("keeps to the number of worktrees, but never takes work or a busy agent's folder", async () => {
  const root = createRepository(workspace, "crowded", { "a.txt": "a\n" });
  const names = ["changed", "detached", "busy", "done", "newer", "newest"];
  for (const [age, name] of names.entries()) {
    await createAgentWorktree(name, "HEAD", root);
    // Gives each worktree's .git file an age in hours, six for "changed" (6 - 0) down to one for
    // "newest" (6 - 5), so that the order doesn't depend on how fast they were created.
    const date = new Date(Date.now() - (names.length - age) * 3_600_000);
    utimesSync(path.join(root, ".tarnwick/worktrees", name, ".git"), date, date);
  }
  const placeOf = (name: string) => path.join(root, ".tarnwick/worktrees", name);
  writeFiles(placeOf("changed"), { "new.txt": "work\n" });
  for (const name of ["detached", "done"]) {
    if (name === "detached") git(placeOf(name), "checkout", "-q", "--detach");
    // The messages have to differ. Two commits with the same tree, parent, author, second and
    // message get the same hash, and agent/done would then hold the detached commit too.
    git(placeOf(name), "commit", "-q", "--allow-empty", "-m", name === "done" ? "work" : "other work");
  }
  const sessions = names.map((name) => ({
    id: name,
    worktree: placeOf(name),
    workspaceRoot: root,
    status: name === "busy" ? "running" : "completed",
    events: [],
  })) as unknown as AgentSession[];
  saveSettings({ ...DEFAULT_SETTINGS, maxWorktrees: 1 });
  const clearUp = createClearUp(sessions);
  // The list is the same as at the start, so no folder is lost to a session; what goes here goes
  // because of the limit.
  await clearUp(sessions);
  // The limit is 1, but three folders can't go: one has open changes, one a commit on no branch,
  // one a running agent. They exceed the limit by themselves, so even the newest of the others
  // goes.
  expect(names.filter((name) => existsSync(placeOf(name)))).toEqual(["changed", "detached", "busy"]);
  expect(git(root, "log", "-1", "--format=%s", "agent/done")).toBe("work\n");

  // Its thread goes on where it was.
  const done = sessions.find(({ id }) => id === "done") as AgentSession;
  await bringBackWorktree(done);
  expect(git(placeOf("done"), "log", "-1", "--format=%s")).toBe("work\n");
});

it("deletes a session's snapshots with it, and old ones of all", async () => {
  const root = createRepository(workspace, "snapshots", { "a.txt": "a\n" });
  writeFiles(root, { "a.txt": "b\n" });
  const session = { id: "agent-1-1", workspaceRoot: root, status: "completed", events: [] };
  const sessions = [session] as unknown as AgentSession[];
  // The ids test the prefix: "agent-1-1-t" must match the first but not "agent-1-10-t0-1". The
  // last one begins with neither of the prefixes that are cleared by age.
  for (const id of ["agent-1-1-t0-1", "agent-1-10-t0-1", "agent-9-9-t0-1", "cp-own"])
    await createCheckpoint(id, root);
  const old = "refs/tarnwick/checkpoints/agent-9-9-t0-1";
  // Writes a raw commit with the current tree and a date one second after the start of 1970, far
  // beyond the 30 days that snapshots are kept.
  const commit = git(
    root,
    "log",
    "-1",
    "--format=tree %T%nauthor A <a> 1 +0000%ncommitter A <a> 1 +0000%n%nold",
  );
  writeFiles(root, { "../commit": commit });
  git(root, "update-ref", old, git(root, "hash-object", "-t", "commit", "-w", "../commit").trim());
  const clearUp = createClearUp(sessions);
  // One call sets off both deletions: the old session is missing, which removes its snapshots, and
  // the new one is starting, which clears old snapshots in its folder.
  await clearUp([{ ...sessions[0], id: "agent-2-2", status: "starting" } as AgentSession]);
  expect(git(root, "for-each-ref", "--format=%(refname:lstrip=3)", "refs/tarnwick")).toBe(
    "agent-1-10-t0-1\ncp-own\n",
  );
});

it("ends what a session has left running once it is put away and at rest", async () => {
  // The spy records calls and still passes them on. A request that fails does no harm, as the
  // queue catches errors and only warns.
  const asked = vi.spyOn(globalThis, "fetch");
  const stops = () =>
    asked.mock.calls.filter(([url]) => String(url).includes("/served/cancel?changes=1&reach=all"));
  const session = { id: "one", sessionId: "served", workspaceRoot: "/w", status: "running", events: [] };
  const after = (more: object) => clearUp([{ ...session, ...more } as unknown as AgentSession]);
  const clearUp = createClearUp([session as unknown as AgentSession]);
  await after({ status: "completed" });
  // Each call builds on the base session, whose status is "running", so this one is archived but
  // still busy and isn't stopped yet.
  await after({ archived: true });
  expect(stops()).toHaveLength(0);
  await after({ archived: true, status: "completed" });
  // The session was already at rest in the list before, so a later change such as a new name must
  // not send a second stop.
  await after({ archived: true, status: "completed", name: "Old" });
  expect(stops()).toHaveLength(1);
  asked.mockRestore();
});
