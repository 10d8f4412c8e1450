/** A day's work with git in the real application: stage a part, commit, branch, merge, resolve a conflict. */
import { execFileSync } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import {
  answerPrompt,
  fillIn,
  openProject,
  pressElement,
  pressNamed,
  runCommand,
  signIn,
} from "./userSteps.ts";

/** With the line ends of Windows, which must outlast everything. */
const lines = (changes: Record<number, string> = {}) =>
  Array.from({ length: 30 }, (_, i) => `${changes[i + 1] ?? `line ${i + 1}`}\r\n`).join("");

let app: Tarnwick;
/**
 * Set in prepare before git or write is first called, because both look it up at each call.
 */
let project: string;
/**
 * Trims the output, which also takes off the last line end of a file; texts compared with it are
 * trimmed too. A failing command throws.
 */
const git = (...args: string[]) =>
  execFileSync("git", args, {
    cwd: project,
    env: { ...process.env, HOME: path.dirname(project) },
    encoding: "utf8",
  }).trim();
const write = (text: string) => writeFile(path.join(project, "lamp.txt"), text);

// The tests ask for the branch main by name, so defaultBranch is set here and not left to the git
// on the machine. They build on one another's commits, in this order.
beforeAll(async () => {
  app = await startTarnwick({
    async prepare(home) {
      project = path.join(home, "lighthouse");
      await mkdir(project);
      await writeFile(
        path.join(home, ".gitconfig"),
        "[user]\nname = Ada\nemail = ada@example.org\n[init]\ndefaultBranch = main\n",
      );
      await write(lines());
      git("init", "-q");
      git("add", "-A");
      git("commit", "-qm", "start");
    },
  });
  await signIn(app);
  await openProject(app.page, project);
  await runCommand(app.page, "source control");
});
afterAll(() => app?.stop());

/** Wherever it stands: news of git moves the panel, and a click at a place would miss. */
const press = (name: string, role?: string) => pressNamed(app.page, name, role);
const panel = () => app.page.$eval(".scm", (element) => element.textContent);

/**
 * Waits until git itself shows the message as the newest. A message equal to that of the last
 * commit would end the wait at once, so each call needs a new one.
 */
async function commit(message: string): Promise<void> {
  await fillIn(app.page, 'aria/Commit message[role="textbox"]', message);
  await press("More commit actions");
  await press("Commit Commit locally only", "menuitem");
  await expect.poll(() => git("log", "-1", "--format=%s")).toBe(message);
}

it("stages one of two parts and commits only that", async () => {
  await write(lines({ 3: "three", 25: "twenty-five" }));
  await pressElement(app.page, ".change-name");
  await app.page.waitForSelector(".dtable-hunk:nth-child(1)");
  // As many lines as before, of which one is another.
  await write(lines({ 3: "tree", 25: "twenty-five" }));
  // "three" doesn't contain "tree", nor the other way round, so neither wait can be met by the
  // text shown before.
  await expect.poll(panel).toContain("tree");
  await write(lines({ 3: "three", 25: "twenty-five" }));
  await expect.poll(panel).toContain("three");
  await pressElement(app.page, ".dtable tr.udiff-hunk:not(:first-child) button");
  // Once, at the first change.
  await press("Yes, trust folder");
  await expect.poll(() => git("show", ":lamp.txt")).toBe(lines({ 25: "twenty-five" }).trim());
  await commit("Twenty-five");
  // It was off while git was at work.
  await app.page.waitForFunction(() => document.activeElement?.ariaLabel === "More commit actions");
  expect(git("show", "HEAD:lamp.txt")).toBe(lines({ 25: "twenty-five" }).trim());
  expect(git("diff", "--shortstat")).toContain("1 insertion");
});

it("brings back the message that a generated one has replaced", async () => {
  const field = 'aria/Commit message[role="textbox"]';
  const text = () => app.page.$eval(field, (area) => (area as unknown as HTMLTextAreaElement).value);
  await fillIn(app.page, field, "My own words");
  await press("Generate commit message from staged changes (AI)");
  await expect.poll(text).not.toBe("My own words");
  // The generated text comes from the program and not from keys, yet Ctrl+Z must undo it like
  // typing.
  await app.page.keyboard.down("Control");
  await app.page.keyboard.press("z");
  await app.page.keyboard.up("Control");
  await expect.poll(text).toBe("My own words");
});

it("keeps a half written message when the window is loaded anew", async () => {
  const field = 'aria/Commit message[role="textbox"]';
  await fillIn(app.page, field, "Half a mes");
  await app.page.reload();
  await app.page.waitForSelector(".aw-folder, .scm");
  // The panel may or may not be back after the load, so it is opened only if it is missing.
  if (!(await app.page.$(".scm"))) await runCommand(app.page, "source control");
  const shown = await app.page.waitForSelector(field);
  expect(await shown?.evaluate((text) => (text as unknown as HTMLTextAreaElement).value)).toBe("Half a mes");
});

it("makes a branch, and brings a conflicting one back to main", async () => {
  await press("Create branch");
  await answerPrompt(app, "brighter");
  await expect.poll(() => git("branch", "--show-current")).toBe("brighter");
  await commit("Three");
  await press("Branch brighter");
  await pressElement(app.page, "::-p-text(main)");
  await expect.poll(() => git("branch", "--show-current")).toBe("main");
  await write(lines({ 3: "drei", 25: "twenty-five" }));
  await expect.poll(panel).toContain("1 Uncommitted Change");
  await commit("Drei");

  await press("Branch main");
  await press("Actions for brighter");
  await press("Merge into main", "menuitem");
  await expect.poll(panel).toContain("merge in progress · 1 conflicted");
  await press("lamp.txt");
  await press("Accept Both");
  await press("Save & Resolve");
  await app.page.waitForSelector(".modal", { hidden: true });
  await press("Continue");
  await expect.poll(panel).toContain("No changes.");
  // %p lists the parents, parted by spaces; two of them mark a merge commit.
  expect(git("log", "-1", "--format=%p").split(" ")).toHaveLength(2);
  expect(await readFile(path.join(project, "lamp.txt"), "utf8")).toBe(
    lines({ 3: "drei\r\nthree", 25: "twenty-five" }),
  );
});

it("opens a new folder, of which one file is staged", async () => {
  await mkdir(path.join(project, "notes"));
  for (const name of ["a.md", "b.md"]) await writeFile(path.join(project, "notes", name), "new\n");
  await pressElement(app.page, ".change-name ::-p-text(notes)");
  await pressElement(app.page, ".change-folder .change-name ::-p-text(b.md)");
  await pressElement(app.page, ".udiff-hunk button");
  // With -uall git names each new file. Staged entries come before untracked ones, so b.md stands
  // first.
  await expect.poll(() => git("status", "--short", "-uall")).toBe("A  notes/b.md\n?? notes/a.md");
});
