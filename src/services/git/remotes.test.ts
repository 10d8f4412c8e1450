import { chmodSync, cpSync, existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { disconnectGitHub, storeGitHubToken } from "../github/connection.ts";
import { setGitHubHost } from "../github/host.ts";
import { type FakeGitHub, startFakeGitHub } from "../testing/fakeGitHub.ts";
import {
  createRepository,
  git,
  refuseTrust,
  startTestWorkspace,
  type TestWorkspace,
  writeFiles,
} from "../testing/localService.ts";
import { trustRoot } from "../workspace/folderTrust.ts";
import { checkoutAgentBranch } from "./agentBranch.ts";
import {
  checkoutBranch,
  checkoutRemoteBranch,
  listBranches,
  listLostByRebase,
  mergeBranch,
  rebaseOnto,
} from "./branches.ts";
import { getCurrentBranch } from "./branchNames.ts";
import { createCheckpoint } from "./checkpoints.ts";
import { commitAll, revertCommit } from "./commit.ts";
import { getLog } from "./log.ts";
import { connectRemote, gitInit, publishToGitHub, pushToFork } from "./publish.ts";
import {
  deleteRemoteBranch,
  fetchPrune,
  getHomeBranch,
  getPushedName,
  getPushRemote,
  listRemotes,
  pullCurrentBranch,
  pushCurrentBranch,
  pushTags,
  syncBranch,
  updateSubmodules,
} from "./remotes.ts";
import { getGitStatus } from "./status.ts";
import { createAgentWorktree, listWorktrees } from "./worktrees.ts";

let workspace: TestWorkspace;
let count = 0;
/** A bare repository with one commit, of which each test has a copy. */
let pattern: string;
let origin: string;
let root: string;
const ok = expect.objectContaining({ ok: true });

beforeAll(async () => {
  workspace = await startTestWorkspace();
  pattern = path.join(workspace.folder, "pattern.git");
  const source = createRepository(workspace, "source", { "a.txt": "1\n" });
  git(workspace.folder, "clone", "-q", "--bare", source, pattern);
});
afterAll(() => workspace.close());

/** A clone, beside the bare repository that it came from. */
beforeEach(() => {
  const name = `remote ${count++}`;
  origin = path.join(workspace.folder, `${name}.git`);
  root = path.join(workspace.folder, name);
  cpSync(pattern, origin, { recursive: true });
  git(workspace.folder, "clone", "-q", origin, root);
});

function commitElsewhere(branch = "main") {
  const other = path.join(workspace.folder, `other ${count++}`);
  git(workspace.folder, "clone", "-q", origin, other);
  if (branch !== "main") git(other, "checkout", "-qb", branch);
  writeFiles(other, { "theirs.txt": "1\n" });
  git(other, "add", "-A");
  git(other, "commit", "-qm", "theirs");
  git(other, "push", "-q", "origin", `HEAD:refs/heads/${branch}`);
}

it("joins diverged branches for someone who has not said how, and pushes", async () => {
  commitElsewhere();
  writeFiles(root, { "ours.txt": "1\n" });
  await commitAll("ours", root);
  const rejected = await pushCurrentBranch(root);
  expect(rejected).toMatchObject({ ok: false, output: expect.stringContaining("[rejected]") });
  expect(await syncBranch(1, 1, root)).toEqual(ok);
  expect(await getGitStatus(root)).toMatchObject({ ahead: 0, behind: 0, upstream: "origin/main" });
  expect(git(origin, "ls-tree", "--name-only", "main")).toBe("a.txt\nours.txt\ntheirs.txt\n");
});

it("says why a merge has brought nothing", async () => {
  git(root, "switch", "-qc", "task");
  expect((await mergeBranch("main", root)).remark).toBe("Everything of main is in this branch already.");
  commitElsewhere();
  await fetchPrune(root);
  expect((await mergeBranch("main", root)).remark).toBe(
    "Everything of main is in this branch already. But main is 1 behind origin/main: pull there first.",
  );
});

it.each([
  ["on the branch", "main"],
  ["a new branch of the same name", "task"],
])("brings in what others have pushed since the last look: %s", async (_, branch) => {
  if (branch !== "main") git(root, "switch", "-qc", branch);
  commitElsewhere(branch);
  writeFiles(root, { "ours.txt": "1\n" });
  await commitAll("ours", root);
  const { ahead, behind } = await getGitStatus(root);
  expect(await syncBranch(behind, ahead, root)).toEqual(ok);
  expect(await getGitStatus(root)).toMatchObject({ ahead: 0, behind: 0, upstream: `origin/${branch}` });
  expect(git(origin, "ls-tree", "--name-only", branch)).toBe("a.txt\nours.txt\ntheirs.txt\n");
});

it("reverts what a commit has changed, also the oldest that was cloned", async () => {
  commitElsewhere();
  const part = path.join(workspace.folder, `part ${count++}`);
  git(workspace.folder, "clone", "-q", "--depth", "1", `file://${origin}`, part);
  expect(await revertCommit("HEAD", part)).toEqual(ok);
  expect(git(part, "ls-files")).toBe("a.txt\n");
});

it("keeps what was written into a merge, where a rebase would drop it", async () => {
  git(root, "config", "pull.rebase", "true");
  git(root, "branch", "old");
  git(root, "switch", "-qc", "work");
  writeFiles(root, { "ä.txt": "theirs\n" });
  git(root, "add", "-A");
  git(root, "commit", "-qm", "work");
  git(root, "switch", "-q", "main");
  git(root, "merge", "-q", "--no-ff", "work");
  expect(await listLostByRebase("old", root)).toEqual([]);
  writeFiles(root, { "ä.txt": "fits\n", "glue.txt": "new\n" });
  git(root, "add", "-A");
  git(root, "commit", "-q", "--amend", "--no-edit");
  expect((await listLostByRebase("old", root)).sort()).toEqual(["glue.txt", "ä.txt"]);
  commitElsewhere();
  expect(await pullCurrentBranch(root)).toEqual(ok);
  expect(git(root, "-c", "core.quotePath=false", "grep", "-hE", "fits|new", "--", "*.txt")).toBe(
    "new\nfits\n",
  );
  expect(git(root, "status", "-sb")).toContain("ahead");
});

it("tells when a pull can't bring back what git has put aside for it", async () => {
  commitElsewhere();
  git(root, "config", "merge.autoStash", "true");
  writeFiles(root, { "theirs.txt": "mine\n" });
  git(root, "add", "theirs.txt");
  const told = expect.stringContaining("autostash resulted in conflicts");
  expect(await pullCurrentBranch(root)).toEqual({ ok: false, output: told });
  expect(git(root, "show", "stash@{0}:theirs.txt")).toBe("mine\n");
});

it("takes a branch's name for nothing but the branch", async () => {
  git(root, "switch", "-qc", "v1");
  git(root, "push", "-q", "-u", "origin", "v1");
  git(root, "tag", "v1");
  git(root, "commit", "-q", "--allow-empty", "-m", "later");
  expect(await pushCurrentBranch(root)).toEqual(ok);
  expect(git(origin, "rev-parse", "refs/heads/v1")).toBe(git(root, "rev-parse", "HEAD"));

  expect(await getCurrentBranch(root)).toBe("v1");
  git(root, "tag", "origin/main");
  expect(await getHomeBranch(root)).toBe("main");
  for (const [join, subject] of [
    [mergeBranch, "Merge branch 'heads/v1'"],
    [rebaseOnto, "mine"],
  ] as const) {
    git(root, "switch", "-q", "--force-create", "task", "main");
    git(root, "commit", "-q", "--allow-empty", "-m", "mine");
    expect(await join("v1", root)).toEqual(ok);
    expect(git(root, "log", "-1", "--format=%s")).toContain(subject);
    expect(git(root, "log", "--format=%s")).toContain("later");
  }

  git(root, "push", "-q", "origin", "refs/tags/v1");
  git(origin, "update-ref", "-d", "refs/heads/v1");
  await deleteRemoteBranch("origin/v1", root);
  expect(git(origin, "tag")).toContain("v1");

  writeFiles(root, { "a.txt": "mine\n" });
  expect(await checkoutBranch("a.txt", root)).toMatchObject({ ok: false });
  expect(readFileSync(path.join(root, "a.txt"), "utf8")).toBe("mine\n");
});

it("knows the remote's main branch also where the repository wasn't cloned", async () => {
  git(root, "push", "-q", "origin", "main:develop");
  git(origin, "symbolic-ref", "HEAD", "refs/heads/develop");
  git(root, "remote", "set-head", "origin", "--delete");
  const asked = refuseTrust();
  expect([await getHomeBranch(root), asked]).toEqual(["", []]);
  trustRoot(root);
  expect(await getHomeBranch(root)).toBe("develop");
  git(root, "remote", "remove", "origin");
  expect(await getHomeBranch(root)).toBe("");
});

it("checks out and deletes remote branches, never reading a name as an option", async () => {
  commitElsewhere("feature/x");
  git(origin, "update-ref", "refs/heads/-f", "main");
  git(root, "fetch", "-q");
  expect((await listBranches(root)).remote.sort()).toEqual(["origin/-f", "origin/feature/x", "origin/main"]);
  writeFiles(root, { "a.txt": "unsaved work\n" });
  for (const action of [checkoutRemoteBranch("origin/-f", root), checkoutBranch("-f", root)]) {
    expect(await action).toMatchObject({ ok: false });
  }
  expect((await getGitStatus(root)).changes).toHaveLength(1);
  expect(await checkoutRemoteBranch("origin/feature/x", root)).toEqual(ok);
  expect(await listBranches(root)).toMatchObject({ current: "feature/x", local: ["feature/x", "main"] });
  expect(await deleteRemoteBranch("origin/feature/x", root)).toEqual(ok);
  expect(git(origin, "branch", "--list", "feature/*")).toBe("");

  commitElsewhere("feature/y");
  git(root, "remote", "add", "team/ada", origin);
  git(root, "remote", "set-url", "origin", "/nowhere");
  expect(await deleteRemoteBranch("team/ada/feature/y", root)).toEqual(ok);
  expect(git(origin, "branch", "--list", "feature/*")).toBe("");
});

describe("with several remotes", () => {
  const bare = () => {
    const place = path.join(workspace.folder, `second ${count++}.git`);
    git(workspace.folder, "clone", "-q", "--bare", origin, place);
    return place;
  };
  const subjects = (place: string, branch: string) => git(place, "log", "--format=%s", branch).trim();
  const upstream = () => git(root, "rev-parse", "--abbrev-ref", "@{u}").trim();

  it.each([
    { set: "branch.main.pushRemote", goesTo: "second", follows: "origin/main" },
    { set: "remote.pushDefault", goesTo: "second", follows: "origin/main" },
    { set: "branch.main.remote", goesTo: "second", follows: "second/main" },
    { set: "branch.main.description", goesTo: "origin", follows: "origin/main" },
  ])("pushes as $set says, and goes on following the same branch", async ({ set, goesTo, follows }) => {
    const second = bare();
    git(root, "remote", "add", "second", second);
    git(root, "fetch", "-q", "second");
    git(root, "config", set, "second");
    git(root, "commit", "-q", "--allow-empty", "-m", "ours");
    expect(await syncBranch(1, 1, root)).toEqual(ok);
    expect(subjects(goesTo === "second" ? second : origin, "main")).toBe("ours\nfirst");
    expect(subjects(goesTo === "second" ? origin : second, "main")).toBe("first");
    expect(upstream()).toBe(follows);
    expect(await getGitStatus(root)).toMatchObject({ ahead: 0, behind: 0, upstream: follows });
  });

  it("asks all that the branch has to do with for news", async () => {
    const second = bare();
    git(root, "remote", "add", "second", second);
    git(root, "remote", "add", "gone", "/nowhere");
    git(root, "fetch", "-q", "second");
    git(root, "branch", "-q", "-u", "second/main");
    commitElsewhere();
    git(second, "fetch", "-q", origin, "main:main");
    expect(await fetchPrune(root)).toEqual(ok);
    expect(await getGitStatus(root)).toMatchObject({ behind: 1, upstream: "second/main" });
    expect(subjects(root, "origin/main")).toBe("theirs\nfirst");
  });

  it("checks out the branch of the remote that was chosen, though another's has the same name", async () => {
    const second = bare();
    git(root, "remote", "add", "team/ada", second);
    git(root, "fetch", "-q", "team/ada");
    for (let time = 0; time < 2; time++) {
      expect(await checkoutRemoteBranch("team/ada/main", root)).toEqual(ok);
      expect(upstream()).toBe("team/ada/main");
      expect(await checkoutRemoteBranch("origin/main", root)).toEqual(ok);
      expect(git(root, "branch", "--show-current").trim()).toBe("main");
    }
    expect((await listBranches(root)).local).toEqual(["main", "team/ada-main"]);
    git(root, "checkout", "-q", "team/ada-main");
    git(root, "commit", "-q", "--allow-empty", "-m", "ours");
    expect(await pushCurrentBranch(root)).toEqual(ok);
    expect(subjects(second, "main")).toBe("ours\nfirst");
    expect(await getPushedName(root)).toBe("main");
    expect(await getGitStatus(root)).toMatchObject({ ahead: 0, upstream: "team/ada/main" });
  });

  it("gives a new branch its own place, also when it was made from one on the server", async () => {
    git(root, "checkout", "-q", "-b", "task", "--track", "origin/main");
    expect(await pushCurrentBranch(root)).toEqual(ok);
    expect(upstream()).toBe("origin/task");
  });

  it("pushes to the branch that is followed where the user wants that, and nothing from no branch", async () => {
    git(root, "config", "push.default", "upstream");
    git(root, "checkout", "-q", "-b", "task", "--track", "origin/main");
    git(root, "commit", "-q", "--allow-empty", "-m", "ours");
    expect(await getGitStatus(root)).toMatchObject({ ahead: 1, upstream: "origin/main" });
    expect(await pushCurrentBranch(root)).toEqual(ok);
    expect(subjects(origin, "main")).toBe("ours\nfirst");
    expect(await getGitStatus(root)).toMatchObject({ ahead: 0, upstream: "origin/main" });
    git(root, "checkout", "-q", "--detach");
    expect(await pushCurrentBranch(root)).toMatchObject({ output: expect.stringMatching(/^No branch/) });
  });

  it("pushes to the branch of a pull request that gh has checked out under another name", async () => {
    const fork = bare();
    git(root, "checkout", "-qb", "carol/main");
    for (const [key, value] of Object.entries({ remote: fork, pushRemote: fork, merge: "refs/heads/main" }))
      git(root, "config", `branch.carol/main.${key}`, value);
    git(root, "commit", "-q", "--allow-empty", "-m", "help");
    expect(await pushCurrentBranch(root)).toEqual(ok);
    expect(subjects(fork, "main")).toBe("help\nfirst");
    expect(git(fork, "branch", "--list", "carol/*")).toBe("");
  });

  it("works with one remote of any name, and says when nothing chooses among several", async () => {
    git(root, "remote", "rename", "origin", "company");
    git(root, "checkout", "-qb", "work");
    expect(await fetchPrune(root)).toEqual(ok);
    expect(await pushCurrentBranch(root)).toEqual(ok);
    expect(upstream()).toBe("company/work");
    git(root, "tag", "v1");
    expect(await pushTags(root)).toEqual(ok);
    expect(git(origin, "tag")).toBe("v1\n");
    git(root, "remote", "add", "other", origin);
    git(root, "checkout", "-qb", "new");
    expect(await pushCurrentBranch(root)).toMatchObject({
      ok: false,
      output: expect.stringContaining("company, other. Choose one"),
    });
  });
});

describe("connectRemote", () => {
  it("publishes to an empty repository, and only tracks one that has the branch", async () => {
    const empty = path.join(workspace.folder, `empty ${count++}.git`);
    git(workspace.folder, "init", "-q", "--bare", empty);
    const folder = path.join(workspace.folder, `folder ${count++}`);
    writeFiles(folder, { "a.txt": "1\n" });
    expect(await connectRemote(` ${empty} `, folder)).toMatchObject({ ok: true, published: true });
    expect(git(empty, "branch").trim()).toBe("* main");

    // Only "work/main" is there: another branch, whose name ends alike.
    git(empty, "branch", "-m", "main", "work/main");
    expect(await connectRemote(empty, folder)).toMatchObject({ ok: true, published: true });
    expect(await connectRemote(origin, folder)).toMatchObject({
      ok: true,
      published: false,
      output: expect.stringContaining("tracking origin/main. Use Sync to reconcile."),
    });
    expect(await listRemotes(folder)).toEqual([{ name: "origin", url: origin }]);
    writeFiles(folder, { "a.txt": "1\n", "mine.txt": "1\n" });
    await commitAll("mine", folder);
    expect(await syncBranch(1, 1, folder)).toEqual(ok);
    expect(git(origin, "ls-tree", "--name-only", "main")).toBe("a.txt\nmine.txt\n");

    // Somebody has written the history there anew, perhaps without a secret: it must not come back.
    const anew = git(origin, "commit-tree", "main^{tree}", "-m", "anew").trim();
    git(origin, "update-ref", "refs/heads/main", anew);
    expect(await syncBranch(1, 1, folder)).toMatchObject({ ok: false });
    expect(git(origin, "rev-parse", "main").trim()).toBe(anew);
    expect(await connectRemote("  ", folder)).toEqual({ ok: false, output: "No repository URL provided." });
  });

  it("runs no hook that came with the folder before the user trusts it", async () => {
    const folder = createRepository(workspace, `unpacked${count++}`, { "a.txt": "1\n" });
    writeFiles(folder, { ".git/hooks/pre-push": "#!/bin/sh\ntouch ran\n" });
    chmodSync(path.join(folder, ".git/hooks/pre-push"), 0o755);
    const asked = refuseTrust();
    expect(await connectRemote(origin, folder)).toMatchObject({ ok: false });
    expect(asked).toEqual([path.basename(folder)]);
    expect(existsSync(path.join(folder, "ran"))).toBe(false);
  });

  it("never makes the home folder a repository", async () => {
    const home = path.join(workspace.folder, "home");
    expect(await gitInit(home)).toEqual({
      ok: false,
      output: expect.stringContaining(`Refusing to 'git init' in your home or root directory (${home})`),
    });
  });
});

describe("GitHub", () => {
  let github: FakeGitHub;
  let served: string;
  beforeAll(async () => {
    github = await startFakeGitHub();
    github.tokens = { secret: "ada" };
    setGitHubHost(github.host);
    await storeGitHubToken("secret", "ada");
    // The fake has no git of its own: its addresses lead to bare repositories on disk.
    served = path.join(workspace.folder, "served");
    git(workspace.folder, "config", "--global", `url.${served}/.pushInsteadOf`, `${github.url}/`);
  });
  afterAll(async () => {
    await disconnectGitHub();
    setGitHubHost("");
    await github.close();
  });
  const serve = (name: string) =>
    git(workspace.folder, "init", "-q", "--bare", path.join(served, `${name}.git`));

  it("gets a new folder's files", async () => {
    serve("ada/my-app");
    const folder = path.join(workspace.folder, "my app");
    writeFiles(folder, { "a.txt": "1\n" });
    expect(await publishToGitHub("my app", {}, folder)).toEqual({
      ok: true,
      output: "Published to ada/my-app",
      url: expect.stringContaining("/ada/my-app"),
      nameWithOwner: "ada/my-app",
    });
    expect(git(path.join(served, "ada/my-app.git"), "ls-tree", "--name-only", "main")).toBe("a.txt\n");
    const home = path.join(workspace.folder, "home");
    git(home, "init", "-q");
    expect(await publishToGitHub("home", {}, home)).toMatchObject({ ok: false });
    expect(Object.keys(github.repos)).not.toContain("ada/home");
  });

  it("names the repository that was made although GitHub's answer got lost", async () => {
    serve("ada/lost");
    const folder = path.join(workspace.folder, "lost");
    writeFiles(folder, { "a.txt": "1\n" });
    github.override = (request, response) => {
      if (request.method !== "POST") return undefined;
      github.repos["ada/lost"] = { private: true, branches: { main: {} } };
      return response.writeHead(502).end();
    };
    const { ok, existing } = await publishToGitHub("lost", {}, folder);
    github.override = undefined;
    expect({ ok, existing }).toMatchObject({
      ok: false,
      existing: { nameWithOwner: "ada/lost", isPrivate: true },
    });
    expect(await connectRemote(existing?.httpsUrl ?? "", folder)).toMatchObject({
      ok: true,
      published: true,
    });
    expect(git(path.join(served, "ada/lost.git"), "ls-tree", "--name-only", "main")).toBe("a.txt\n");
  });

  it("gets a branch in a fork when the original is someone else's", async () => {
    github.repos["grace/engine"] = { branches: { main: { "a.txt": "1" } } };
    serve("ada/engine");
    git(root, "remote", "set-url", "origin", `${github.url}/grace/engine.git`);
    expect(await pushToFork("main", root)).toEqual({ ok: true, output: "", headRef: "ada:main" });
    expect(git(path.join(served, "ada/engine.git"), "branch").trim()).toBe("* main");
    // It goes on following the original; later commits go to the fork.
    expect(git(root, "rev-parse", "--abbrev-ref", "@{u}").trim()).toBe("origin/main");
    expect(await getPushRemote(root)).toBe("fork");
    git(root, "remote", "rename", "fork", "mine");
    git(root, "remote", "set-url", "mine", `${github.url}/ada/engine`);
    git(root, "config", "--unset", "branch.main.pushRemote");
    expect(await pushToFork("main", root)).toMatchObject({ ok: true });
    expect(await getPushRemote(root)).toBe("mine");
    expect(git(root, "remote")).toBe("mine\norigin\n");
    git(root, "remote", "set-url", "mine", `${github.url}/carol/engine`);
    git(root, "remote", "rename", "mine", "fork");
    expect(await pushToFork("main", root)).toMatchObject({ ok: true });
    expect(await getPushRemote(root)).toBe("ada-engine");
    expect(git(root, "remote", "get-url", "fork").trim()).toBe(`${github.url}/carol/engine`);
    expect(await pushToFork("", root)).toMatchObject({ ok: false, output: "No current branch to publish." });
    git(root, "remote", "set-url", "origin", origin);
    expect(await pushToFork("main", root)).toMatchObject({
      output: "Could not determine the origin repository to fork.",
    });
  });
});

it("updates no submodule in which somebody has committed without a branch", async () => {
  const library = createRepository(workspace, `library ${count++}`, { "lib.txt": "1\n" });
  git(root, "submodule", "--quiet", "add", library, "lib");
  expect(await commitAll("lib", root)).toEqual(ok);
  const lib = path.join(root, "lib");
  git(lib, "checkout", "-q", "--detach");
  git(lib, "commit", "-q", "--allow-empty", "-m", "mine");
  const mine = git(lib, "rev-parse", "HEAD");
  expect(await updateSubmodules(root)).toMatchObject({
    ok: false,
    output: expect.stringContaining("in lib."),
  });
  expect(git(lib, "rev-parse", "HEAD")).toBe(mine);
  git(lib, "branch", "kept");
  expect(await updateSubmodules(root)).toEqual(ok);
  expect(git(lib, "rev-parse", "HEAD")).not.toBe(mine);
  // Recorded commits that are on no branch of the server's are nobody's work.
  git(lib, "checkout", "-q", mine.trim());
  git(lib, "branch", "-qD", "kept");
  expect(await updateSubmodules(root)).toEqual(ok);
});

describe("agent worktrees", () => {
  it("stay out of commits and out of the history", async () => {
    const library = createRepository(workspace, `library ${count++}`, { "lib.txt": "1\n" });
    git(root, "submodule", "--quiet", "add", library, "lib");
    expect(await createAgentWorktree("fix: login #1", "HEAD", root)).toMatchObject({
      ok: true,
      path: ".tarnwick/worktrees/fix--login--1",
    });
    expect(await commitAll("all", root)).toEqual(ok);
    expect(git(root, "ls-files").split("\n")).not.toContainEqual(expect.stringContaining(".tarnwick"));
    expect(await updateSubmodules(root)).toEqual(ok);
    expect(await listWorktrees(root)).toEqual([
      { path: root, branch: "main", head: expect.stringMatching(/^\w{8}$/), isMain: true },
      expect.objectContaining({ branch: "agent/fix--login--1", isMain: false }),
    ]);
    writeFiles(root, { "a.txt": "2\n" });
    await createCheckpoint("turn", root);
    expect((await getLog({}, root)).map(({ subject }) => subject)).toEqual(["all", "first"]);
  });

  it("begin in the folder that is open, and hand over all of the repository", async () => {
    writeFiles(root, { "packages/web é/page.txt": "1\n" });
    expect(await commitAll("web", root)).toEqual(ok);
    const open = path.join(root, "packages/web é");
    const { path: relative = "" } = await createAgentWorktree("inner", "HEAD", open);
    const worktree = path.join(open, relative);
    writeFiles(worktree, { "page.txt": "2\n", "../../shared.txt": "1\n" });
    expect(await checkoutAgentBranch(worktree, open, "Work")).toMatchObject({
      ok: true,
      branch: "agent/inner",
    });
    expect(git(open, "show", "HEAD:./page.txt")).toBe("2\n");
    expect(git(root, "ls-files")).toContain("shared.txt");
    writeFiles(worktree, { "page.txt": "3\n" });
    expect(await checkoutAgentBranch(worktree, open, "More")).toMatchObject({ branch: "agent/inner" });

    writeFiles(root, { "new/a.txt": "1\n" });
    expect(await createAgentWorktree("other", "HEAD", path.join(root, "new"))).toMatchObject({
      path: ".tarnwick/worktrees/other",
    });
  });

  it("hand their branch over, unless the user has changes of their own outside submodules", async () => {
    const library = createRepository(workspace, `library ${count++}`, { "lib.txt": "1\n" });
    git(root, "submodule", "--quiet", "add", library, "lib");
    git(root, "commit", "-qm", "lib");
    const { path: relative = "" } = await createAgentWorktree("task", "HEAD", root);
    const worktree = path.join(root, relative);
    writeFiles(worktree, { "agent's file.txt": "1\n" });
    writeFiles(root, { "a.txt": "mine\n", "lib/lib.txt": "mine\n" });
    expect(await checkoutAgentBranch(worktree, root, "It's done")).toMatchObject({
      ok: false,
      note: "Your checkout has uncommitted changes. Commit or stash them first.",
    });
    git(root, "restore", "a.txt");
    // A file in the way: the branch must go back to the agent.
    writeFiles(root, { "agent's file.txt": "mine\n" });
    expect(await checkoutAgentBranch(worktree, root, "It's done")).toMatchObject({ ok: false });
    expect(git(worktree, "branch", "--show-current").trim()).toBe("agent/task");
    git(root, "clean", "-fdq");
    expect(await checkoutAgentBranch(worktree, root, "It's done")).toEqual({
      ok: true,
      note: "Checked out agent/task in your workspace.",
      branch: "agent/task",
    });
    expect(git(root, "log", "-1", "--format=%s").trim()).toBe("WIP: It's done");
    expect(await checkoutAgentBranch(worktree, root, "again")).toMatchObject({
      note: "You have all of agent/task in your workspace already.",
    });
    // The agent went on, and so did the user.
    writeFiles(worktree, { "later.txt": "1\n" });
    git(root, "commit", "-q", "--allow-empty", "-m", "mine");
    expect(await checkoutAgentBranch(worktree, root, "More")).toMatchObject({
      ok: true,
      branch: "agent/task",
    });
    expect(git(root, "ls-files")).toContain("later.txt");
    writeFiles(worktree, { "later.txt": "agent\n" });
    writeFiles(root, { "later.txt": "mine\n" });
    git(root, "commit", "-qam", "mine");
    expect(await checkoutAgentBranch(worktree, root, "Clash")).toMatchObject({
      ok: false,
      note: expect.stringMatching(/same lines: later\.txt\..* run git merge \w+\n?$/),
    });
    expect(git(root, "status", "--short")).toBe(" m lib\n");
    expect(git(root, "branch", "--show-current").trim()).toBe("agent/task");
  });

  it.each(["left", "merged and deleted"])(
    "hand over what came after the user has %s the branch",
    async (end) => {
      const { path: relative = "" } = await createAgentWorktree("again", "HEAD", root);
      const worktree = path.join(root, relative);
      writeFiles(worktree, { "one.txt": "1\n" });
      const bring = () => checkoutAgentBranch(worktree, root, "Work");
      expect(await bring()).toMatchObject({ ok: true });
      git(root, "checkout", "-q", "main");
      if (end !== "left") {
        git(root, "merge", "-q", "agent/again");
        git(root, "branch", "-d", "agent/again");
      }
      writeFiles(worktree, { "two.txt": "2\n" });
      expect(await bring()).toMatchObject({ ok: true, branch: "agent/again" });
      expect(git(root, "status", "-sb")).toBe("## agent/again\n");
      expect(git(root, "ls-files")).toContain("one.txt\ntwo.txt");
    },
  );
});
