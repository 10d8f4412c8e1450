// @vitest-environment jsdom
import { existsSync, mkdirSync, readFileSync, statSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { getGitHubToken, storeGitHubToken } from "../github/connection.ts";
import { setGitHubHost } from "../github/host.ts";
import { openGitHubRemote } from "../github/virtualRoots.ts";
import { type FakeGitHub, startFakeGitHub } from "../testing/fakeGitHub.ts";
import { createRepository, git, startTestWorkspace, type TestWorkspace } from "../testing/localService.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { cloneFromUrl, forkAndClone, openRepository } from "./clone.ts";
import { listRepos } from "./list.ts";
import { labelRepos, repoFolderName, rootDisplayName } from "./names.ts";
import { getRecentRepos, recordRecentRepo } from "./recent.ts";
import { addRepo, dismissRepo, getDismissedRepos, getManualRepos } from "./registry.ts";
import { onRepoOpened, selectRepo } from "./selection.ts";
import { getRepoStatus, refreshRepoStatus } from "./status.ts";

/**
 * The tests share one local service, one fake GitHub and the stored lists of the modules, so each
 * meets what the ones before it left there.
 */
let workspace: TestWorkspace;
let github: FakeGitHub;
beforeAll(async () => {
  workspace = await startTestWorkspace();
  github = await startFakeGitHub();
  setGitHubHost(github.host);
});
afterAll(() => Promise.all([workspace.close(), github.close()]));

/** The folder that the user picks next. */
const pick = (folder: string | null) => {
  // The clone command runs in the picked folder, so that has to exist; null plays a dialog that
  // the user cancelled.
  if (folder) mkdirSync(folder, { recursive: true });
  window.prompt = vi.fn(() => folder);
};

it("names repositories by as little of the path as tells them apart", () => {
  const label = (...paths: string[]) =>
    labelRepos(paths.map((repo) => ({ path: repo, name: path.basename(repo) }))).map(({ label }) => label);
  // Two segments already tell the apps apart, and "lib" clashes with nothing, so it keeps its bare
  // name.
  expect(label("/w/one/app", "/w/two/app", "/w/lib")).toEqual(["one/app", "two/app", "lib"]);
  // At a depth of two both would read "x/app", so the labels go one segment deeper.
  expect(label("/a/x/app", "/b/x/app")).toEqual(["a/x/app", "b/x/app"]);
  expect(rootDisplayName("github://o/repo@feature/x")).toBe("repo");
  // The space in "my repo" is dropped rather than replaced. ".." has nothing but dots and "é"
  // loses its only character, since \w knows ASCII letters alone; both fall back to "repo".
  const folders = {
    "https://h/o/my repo.git/": "myrepo",
    "git@h:tool.git": "tool",
    "https://h/o/..": "repo",
    "/x/é": "repo",
  };
  for (const [url, folder] of Object.entries(folders)) expect(repoFolderName(url), url).toBe(folder);
});

it("remembers the twelve newest repositories and what the user took off the list", () => {
  // Of the thirteen, "/r/0" falls out at the limit of twelve. Recording "/r/5" again then moves it
  // to the front, and "/r/1" stays because the length doesn't grow.
  for (let i = 0; i < 13; i += 1) recordRecentRepo(`/r/${i}`);
  recordRecentRepo("/r/5");
  expect(getRecentRepos().map(({ name }) => name)).toEqual([
    "5",
    "12",
    "11",
    "10",
    "9",
    "8",
    "7",
    "6",
    "4",
    "3",
    "2",
    "1",
  ]);
  // The spaces are trimmed on adding; otherwise dismissing "/r/1", which compares whole strings,
  // would leave the entry in the list.
  addRepo(" /r/1 ");
  selectRepo("/r/1");
  dismissRepo("/r/1");
  // Dismissing also removes the manual entry and, as the folder was the active root, deselects it.
  expect([getManualRepos(), getDismissedRepos(), getWorkspaceRoot()]).toEqual([[], ["/r/1"], ""]);
  addRepo("/r/1");
  expect(getDismissedRepos()).toEqual([]);
  // Adding took the path off the dismissed list and put it among the manual ones. The clone test
  // below expects its own folder to be the only manual one, so this must not stay.
  dismissRepo("/r/1");
});

it("shows a folder at once, before the local service knows of it", () => {
  const opened = vi.fn();
  const stop = onRepoOpened(opened);
  // Nothing is awaited between this call and the checks: listeners and the active root have to be
  // up to date when it returns, while registering and reading the status still run.
  openRepository(workspace.folder);
  expect(opened).toHaveBeenCalledWith(workspace.folder);
  expect(getWorkspaceRoot()).toBe(workspace.folder);
  stop();
  dismissRepo(workspace.folder);
});

it("clones into a folder of the user's choice, with submodules, and opens it", async () => {
  const part = createRepository(workspace, "part", { "p.txt": "p" });
  // The apostrophe and the spaces try the quoting of the address in the shell command; the
  // folder's name loses them and becomes "itsasource".
  const source = createRepository(workspace, "it's a source", { "a.txt": "a" });
  git(source, "submodule", "--quiet", "add", part, "part");
  git(source, "commit", "-qm", "with part");
  const opened = vi.fn();
  onRepoOpened(opened);
  pick(path.join(workspace.folder, "my projects"));
  const clone = await cloneFromUrl(source, { branch: "main" });
  const folder = path.join(workspace.folder, "my projects", "itsasource");
  expect(clone).toEqual({ ok: true, path: folder });
  // A plain clone leaves the folder of a submodule empty, so this file is there only if the
  // submodules were fetched afterwards.
  expect(readFileSync(path.join(folder, "part/p.txt"), "utf8")).toBe("p");
  expect(opened).toHaveBeenCalledWith(folder);
  expect([getWorkspaceRoot(), getManualRepos()]).toEqual([folder, [folder]]);
  expect(await refreshRepoStatus(folder)).toMatchObject({ branch: "main", remoteUrl: source, dirty: false });

  // The prompt still answers the same parent, where "itsasource" exists by now. Git's complaint
  // gets into the error because the command sends stderr to stdout.
  expect(await cloneFromUrl(source)).toMatchObject({
    ok: false,
    error: expect.stringContaining("already exists"),
  });
  const stopping = new AbortController();
  pick(path.join(workspace.folder, "stopped"));
  // onStart runs after the folder is chosen and before the command, so the signal is already
  // aborted when exec receives it. The failure is then answered as "cancelled" instead of being
  // thrown.
  const stopped = await cloneFromUrl(source, { signal: stopping.signal, onStart: () => stopping.abort() });
  expect(stopped).toEqual({ ok: false, error: "cancelled" });
  pick(null);
  expect(await cloneFromUrl(source)).toEqual({ ok: false, error: "cancelled" });
});

it("takes the command that pages of repositories have copied", async () => {
  const source = createRepository(workspace, "copied", { "a.txt": "a" });
  pick(path.join(workspace.folder, "clones"));
  const clone = await cloneFromUrl(`git clone file://${source}`);
  expect(clone).toEqual({ ok: true, path: path.join(workspace.folder, "clones/copied") });
});

it("takes no address for an option of git", async () => {
  pick(path.join(workspace.folder, "trap"));
  // The whole text, space included, reaches git as one quoted argument after "--". Were it read as
  // an option, git would run the touch command and the file "owned" would appear.
  const clone = await cloneFromUrl(`--upload-pack=touch ${workspace.folder}/owned`);
  expect(clone.ok).toBe(false);
  expect(existsSync(path.join(workspace.folder, "owned"))).toBe(false);
});

it("forks a private repository and clones the fork with the connected token", async () => {
  const origin = createRepository(workspace, "engine", { "e.txt": "e" });
  const bare = path.join(workspace.folder, "served.git");
  git(workspace.folder, "clone", "-q", "--bare", origin, bare);
  // Writes the lists of refs and packs that git needs to clone over HTTP from a server that merely
  // hands out files.
  git(bare, "update-server-info");
  github.tokens = { good: "ada" };
  github.repos = { "babbage/engine": { private: true, branches: { main: {} } } };
  github.override = (request, response) => {
    // The query that git appends to "info/refs" is left out, so that the rest names a file in the
    // bare repository.
    const file = /^\/ada\/engine\.git\/([^?]+)/.exec(request.url)?.[1];
    if (!file) return undefined;
    const expected = `Basic ${btoa("x-access-token:good")}`;
    const served = path.join(bare, file);
    // Without the token there is only a 401, so the clone can succeed only if the stored token
    // reaches git. Missing files need a proper 404, as git also asks for objects that may lie in a
    // pack instead.
    if (request.headers.authorization !== expected)
      response.writeHead(401, { "www-authenticate": 'Basic realm="GitHub"' }).end();
    else if (!statSync(served, { throwIfNoEntry: false })?.isFile()) response.writeHead(404).end();
    else response.end(readFileSync(served));
    return undefined;
  };
  await storeGitHubToken("good", "ada");
  expect(await getGitHubToken()).toBe("good");
  pick(path.join(workspace.folder, "forks"));
  // The port is cut off because the prefix "git@host:" ends at the first colon: with a port, its
  // number would be left in front of "babbage/engine".
  const clone = await forkAndClone(`git@${github.host.replace(/:.*/, "")}:babbage/engine.git`);
  const folder = path.join(workspace.folder, "forks", "engine");
  expect(clone).toEqual({ ok: true, path: folder });
  // The remote "upstream" leads to the repository that was forked, not to the fork under "ada".
  expect(git(folder, "remote", "get-url", "upstream").trim()).toBe(`${github.url}/babbage/engine.git`);
  // What gave the clone access counts for that command alone and must not be written into its
  // configuration.
  expect(readFileSync(path.join(folder, ".git/config"), "utf8")).not.toMatch(/SIGN_IN|credential/);
});

it("lists the open checkout, its worktrees and what was added, also while a GitHub root is open", async () => {
  const app = createRepository(workspace, "app", { "a.txt": "a" });
  const tree = path.join(workspace.folder, "app tree");
  git(app, "worktree", "add", "-q", "-b", "tree", tree);
  const remote = openGitHubRemote("ada", "engine", "feature/x");
  expect(getRepoStatus(remote)).toBeUndefined();
  // With a virtual root active no checkouts are read, so this entry can come only from the manual
  // list. Its name keeps the slash of the ref.
  expect((await listRepos()).find((repo) => repo.path === remote)).toMatchObject({
    name: "engine@feature/x",
  });
  selectRepo(app);
  const repos = await listRepos();
  // The active checkout comes first, then its worktrees, then manual entries; the slice leaves out
  // what earlier tests added. Selecting "app" doesn't add it, so neither entry is manual.
  expect(repos.slice(0, 2)).toEqual([
    { path: app, name: "app", label: "app", isMain: true, manual: false },
    { path: tree, name: "app tree", label: "app tree", isMain: false, manual: false },
  ]);
  // Git still reports the worktree; only the dismissed list keeps it out.
  dismissRepo(tree);
  expect((await listRepos()).map((repo) => repo.path)).not.toContain(tree);
});
