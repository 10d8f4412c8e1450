/** Work that goes to one server and comes from another, in the real application, by someone who saves by hand. */
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import {
  openProject,
  pressElement,
  pressNamed,
  runCommand,
  saveByHand,
  signIn,
  trustFolders,
} from "./userSteps.ts";

/**
 * Puts a project between two bare repositories, pulling from `company` and pushing to `origin`,
 * and works on it through the source control panel. The tests change the repository with git or in
 * the window, then poll the panel, the files and git's log until both sides agree. They share one
 * project and run in order: the second builds on the commits that the first has made.
 */
let app: Tarnwick;
let home: string;
let project: string;
/**
 * With HOME set to the test's own, git reads the configuration written there. A command that fails
 * makes this throw.
 */
const gitIn = (folder: string, ...args: string[]) =>
  execFileSync("git", args, {
    cwd: folder,
    env: { ...process.env, HOME: home },
    encoding: "utf8",
    stdio: "pipe",
  }).trim();
const git = (...args: string[]) => gitIn(project, ...args);
const write = (name: string, text: string) => writeFileSync(path.join(project, name), text);
const read = (name: string) => readFileSync(path.join(project, name), "utf8");
/**
 * Takes in everything changed in the folder, not just this file. The message is the text itself,
 * so "ours\n" becomes the commit "ours".
 */
const commit = (name: string, text: string) => {
  write(name, text);
  git("add", "-A");
  git("commit", "-qm", text.trim());
};

beforeAll(async () => {
  app = await startTarnwick({
    async prepare(place) {
      home = place;
      project = path.join(home, "lighthouse");
      await mkdir(project);
      writeFileSync(
        path.join(home, ".gitconfig"),
        "[user]\nname = Ada\nemail = ada@example.org\n[init]\ndefaultBranch = main\n",
      );
      git("init", "-q");
      write("lamp.txt", "start\n");
      commit("b.txt", "start\n");
      // Both are copies of the same first commit, so any later difference comes from the tests.
      for (const name of ["origin", "company"]) {
        gitIn(home, "clone", "-q", "--bare", project, `${name}.git`);
        git("remote", "add", name, path.join(home, `${name}.git`));
      }
      git("fetch", "-q", "--all");
      // The upstream decides where a pull comes from, and `pushDefault` on the next line sends a
      // push elsewhere.
      git("branch", "-q", "-u", "company/main");
      git("config", "remote.pushDefault", "origin");
      // The colleague's commit reaches `company` after the project's last fetch. The project is
      // one commit behind without knowing it, until "Fetch" shows ↓1.
      gitIn(home, "clone", "-q", "company.git", "colleague");
      writeFileSync(path.join(home, "colleague/b.txt"), "theirs\n");
      gitIn(path.join(home, "colleague"), "commit", "-qam", "theirs");
      gitIn(path.join(home, "colleague"), "push", "-q");
      // Stays uncommitted, so that the panel has a file to open.
      write("lamp.txt", "changed\n");
    },
  });
  await signIn(app);
  // Otherwise the typed text might be saved before the question about it comes up.
  await saveByHand(app.page);
  await openProject(app.page, project);
  await trustFolders(app.page, project);
  await runCommand(app.page, "source control");
});
afterAll(() => app?.stop());

const press = (name: string, role?: string) => pressNamed(app.page, name, role);
const panel = () => app.page.$eval(".scm", (element) => element.textContent);
/**
 * Resolves when no dialog is visible.
 */
const isClosed = () => app.page.waitForSelector(".modal", { hidden: true });

it("saves what is typed before Pull, and pushes without forgetting where it pulls from", async () => {
  await press("Open file");
  await app.page.waitForSelector(".monaco-editor.focused");
  await app.page.keyboard.type("typed ");
  await app.page.waitForSelector(".fview-dirty");
  await pressElement(app.page, ".dock-tab ::-p-text(Source Control)");
  await press("Fetch");
  await expect.poll(panel).toContain("↓1");
  // In both rounds the file on disk is still as before when the question appears. In the second
  // this also shows that "Cancel" has saved nothing.
  for (const answer of ["Cancel", "Save"]) {
    await press("More actions");
    await press("Pull", "menuitem");
    await app.page.locator("::-p-text(Save your open files first?)").wait();
    expect(read("lamp.txt")).toBe("changed\n");
    await press(answer);
    await isClosed();
  }
  // The colleague's text arrives, so the pull went on after saving.
  await expect.poll(() => read("b.txt")).toBe("theirs\n");
  expect(read("lamp.txt")).toContain("typed");

  git("commit", "-qam", "ours");
  await press("More actions");
  await press("Push", "menuitem");
  // The folder after `-C` is relative to the home.
  await expect.poll(() => gitIn(home, "-C", "origin.git", "log", "-1", "--format=%s", "main")).toBe("ours");
  // A push that set the upstream would have turned this into `origin/main`.
  expect(git("rev-parse", "--abbrev-ref", "@{u}")).toBe("company/main");
  await expect.poll(panel).toContain("Up to date");
});

it("takes a stash in conflict back, and goes on without a commit in conflict", async () => {
  // The stash and the commit after it change the same line of `b.txt`, so bringing the stash back
  // must conflict. `new.txt` is untracked and comes back with it.
  write("b.txt", "stashed\n");
  write("new.txt", "stashed\n");
  git("stash", "-q", "--include-untracked");
  commit("b.txt", "ours\n");
  await pressElement(app.page, ".stored ::-p-text(Stashes)");
  await press("Pop (apply + drop)");
  await expect.poll(panel).toContain("Merge conflicts · 1 conflicted");
  await press("Abort");
  await app.page.locator("::-p-text(Take the stash back?)").wait();
  await pressElement(app.page, ".modal ::-p-aria(Abort)");
  // An empty status means that `new.txt` has gone again as well, while the stash is still in the
  // list.
  await expect.poll(() => git("status", "--short")).toBe("");
  expect(read("b.txt")).toBe("ours\n");
  expect(git("stash", "list")).not.toBe("");

  // Branches off before the last commit to `b.txt`. The commit "task" therefore conflicts with
  // `main`, and "later" touches a file of its own and doesn't.
  git("checkout", "-q", "-b", "task", "HEAD~1");
  commit("b.txt", "task\n");
  commit("later.txt", "later\n");
  // Git stops at the conflict with a failing exit code, which is what throws.
  expect(() => git("rebase", "main")).toThrow();
  await expect.poll(panel).toContain("rebase in progress · 1 conflicted");
  // Settles the conflict outside the application. The rebase itself still waits, now with nothing
  // in conflict.
  write("b.txt", "both\n");
  git("add", "b.txt");
  await expect.poll(panel).not.toContain("conflicted");
  await press("Skip");
  await app.page.locator("::-p-text(Leave this commit out?)").wait();
  await pressElement(app.page, ".modal ::-p-aria(Skip)");
  // "task" is left out, and "later" sits directly on the last commit of `main`.
  await expect.poll(() => git("log", "-2", "--format=%s")).toBe("later\nours");
  await expect.poll(panel).not.toContain("in progress");
});
