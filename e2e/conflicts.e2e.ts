/** A merge of three files in the real application, while others write in the same folder. */
import { execFileSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { HTTPRequest, KeyInput } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { openProject, runCommand, signIn, trustFolders } from "./userSteps.ts";

/**
 * Typed in two parts: the first 20 letters, up to the space after "fox", while answers are held
 * back, and the rest once they are let through.
 */
const SENTENCE = "the quick brown fox jumps over the lazy dog";
/** With a letter that the editor would ask to remove. */
const longText = (first: string) =>
  [first, "a\u2028b", ...Array.from({ length: 6000 }, (_, index) => `line ${index}`), ""].join("\n");

let app: Tarnwick;
let project: string;
/**
 * Throws when git fails, which the tests use to see that a merge or rebase stops. The pipe keeps
 * git's messages out of the output of the tests, and the home beside the project holds the name
 * for the commits.
 */
const git = (...args: string[]) =>
  execFileSync("git", args, {
    cwd: project,
    env: { ...process.env, HOME: path.dirname(project) },
    encoding: "utf8",
    stdio: "pipe",
  }).trim();
const write = (name: string, text: string) => writeFileSync(path.join(project, name), text);
const read = (name: string) => readFileSync(path.join(project, name), "utf8");
/**
 * The word is the first line of each of the three files, so two branches that commit different
 * words conflict in all three. In the long file the other lines stay the same, which leaves one
 * conflict at its top.
 */
const commitAll = (word: string) => {
  write("long.txt", longText(word));
  write("hand.txt", `${word}\n`);
  write("side.txt", `${word}\n`);
  git("add", "-A");
  git("commit", "-qm", word);
};

beforeAll(async () => {
  app = await startTarnwick({
    async prepare(home) {
      project = path.join(home, "lighthouse");
      await mkdir(project);
      writeFileSync(
        path.join(home, ".gitconfig"),
        "[user]\nname = Ada\nemail = ada@example.org\n[init]\ndefaultBranch = main\n",
      );
      git("init", "-q");
      commitAll("base");
      git("checkout", "-qb", "feat");
      commitAll("feat");
      // Exists on one side only, so it merges without a conflict. It is the file that is staged
      // while the others still wait, which the test of ending the merge needs.
      write("theirs.txt", "only there\n");
      git("add", "-A");
      git("commit", "-qm", "More");
      git("checkout", "-q", "main");
      commitAll("main");
      // A merge with conflicts ends with an error, and the folder is left in the middle of it.
      // That is the state in which the application first opens it.
      expect(() => git("merge", "feat")).toThrow();
    },
  });
  await signIn(app);
  await openProject(app.page, project);
  await trustFolders(app.page, project);
  await runCommand(app.page, "source control");
});
afterAll(() => app?.stop());

/**
 * Waits until the button is there and can be used, so a caller needn't know how long the page is
 * busy.
 */
const enabled = (name: string) =>
  app.page
    .locator(`aria/${name}[role="button"]`)
    .filter((element) => !(element as HTMLButtonElement).disabled)
    .waitHandle();
async function press(name: string): Promise<void> {
  const button = await enabled(name);
  await button.evaluate((element) => (element as HTMLElement).click());
}
/** Answers to requests with this word come late, as from another computer, until the result is called. */
async function delayRequests(word: string): Promise<() => Promise<void>> {
  // Once interception is on, each request waits until it is continued, those without the word
  // included. The flag is set before interception ends because a late request must not be
  // continued after that.
  const { page } = app;
  let isOver = false;
  const pass = async (request: HTTPRequest) => {
    if (request.postData()?.includes(word)) await pause(3000);
    // The end of the interception lets through what still waits.
    if (!isOver) await request.continue();
  };
  await page.setRequestInterception(true);
  page.on("request", pass);
  return async () => {
    isOver = true;
    await page.setRequestInterception(false);
    page.off("request", pass);
  };
}
const panel = () => app.page.$eval(".scm", (element) => element.textContent);
/**
 * Gives false when the row or the button is missing or disabled, so it can be polled. It gives
 * true right after the click, and as a poll ends there, the button is clicked once.
 */
const inRow = (file: string, button: string) =>
  app.page.evaluate(
    (name, label) => {
      const row = [...document.querySelectorAll(".conflicts li")].find((one) =>
        one.textContent?.includes(name),
      );
      const found = [...(row?.querySelectorAll("button") ?? [])].find((one) => one.textContent === label);
      if (!found || found.disabled) return false;
      found.click();
      return true;
    },
    file,
    button,
  );
const isClosed = () => app.page.waitForSelector(".modal", { hidden: true });

it("takes every letter that is typed into a long file in conflict", async () => {
  await expect.poll(panel).toContain("merge in progress · 3 conflicted");
  const stopDelay = await delayRequests("conflict-marker-size");
  await press("long.txt");
  await app.page.waitForSelector(".merge-editor .monaco-editor.focused");
  // Find is opened and closed again before typing, so the letters also prove that the focus goes
  // back to the text.
  await withControl("f");
  await app.page.waitForSelector(".merge-editor .find-widget.visible");
  await app.page.keyboard.press("Escape");
  await app.page.waitForSelector(".merge-editor .find-widget:not(.visible)");
  await app.page.keyboard.type(SENTENCE.slice(0, 20));
  await enabled("Compare sides");
  // From here the late answers arrive in a text that has already been changed. If one of them
  // replaced the text, the first 20 letters would be missing below.
  await stopDelay();
  await app.page.keyboard.type(`${SENTENCE.slice(20)}\n`);
  await press("Accept Both");
  await press("Save & Resolve");
  await isClosed();
  // The sentence was typed at the very top, above the conflict. Accepting both leaves "main" and
  // "feat" on lines of their own, followed by the lines that both sides share.
  expect(read("long.txt")).toBe(`${SENTENCE}\n${longText("main\nfeat")}`);
  // The filter U lists what git still holds as unmerged, so long.txt has to be gone from it.
  expect(git("diff", "--name-only", "--diff-filter=U")).toBe("hand.txt\nside.txt");
});

it("doesn't write over what came into the file meanwhile", async () => {
  await press("hand.txt");
  await app.page.waitForSelector(".merge-editor .monaco-editor.focused");
  await app.page.keyboard.down("Control");
  await app.page.keyboard.press("End");
  await app.page.keyboard.up("Control");
  await app.page.keyboard.type("mine");
  // Changes the file on the disk while the editor holds "mine" unsaved. Saving must then stop with
  // the notice and leave the disk alone.
  write("hand.txt", "an agent has resolved it\n");
  await press("Accept Current");
  await press("Save & Resolve");
  await app.page.locator("::-p-text(Somebody else has changed this file)").wait();
  expect(read("hand.txt")).toBe("an agent has resolved it\n");
  await press("Take Theirs");
  await app.page.waitForSelector(".file-notice", { hidden: true });
  await press("Cancel");
  await isClosed();
});

it("asks before a side replaces what was resolved by hand, and marks it as resolved", async () => {
  // The text has no markers any more, but git still counts the file as unmerged. That makes it one
  // resolved by hand, which a whole side would wipe out, so the click leads to a question first.
  await expect.poll(() => inRow("hand.txt", "Ours")).toBe(true);
  await app.page.locator("::-p-text(Replace what was resolved by hand)").wait();
  await press("Cancel");
  await isClosed();
  await expect.poll(() => inRow("hand.txt", "Mark Resolved")).toBe(true);
  await expect.poll(() => git("diff", "--name-only", "--diff-filter=U")).toBe("side.txt");
  expect(read("hand.txt")).toBe("an agent has resolved it\n");
});

it("ends the merge only when told so", async () => {
  await press("Unstage all");
  // The small u leaves out unmerged files, so this is empty once nothing else is staged. The one
  // still in conflict must stay so, as the next line checks.
  await expect.poll(() => git("diff", "--cached", "--name-only", "--diff-filter=u")).toBe("");
  await expect.poll(panel).toContain("merge in progress · 1 conflicted");
  await press("Stage all");
  // Without staging it again, theirs.txt would be missing from the merge commit, which is looked
  // at in the last line.
  await expect.poll(() => git("diff", "--cached", "--name-only")).toContain("theirs.txt");
  await expect.poll(() => inRow("side.txt", "Theirs")).toBe(true);
  await press("Continue");
  await expect.poll(panel).toContain("No changes.");
  // Prints the parents of the commit. Two of them show that it became a real merge and not a plain
  // commit.
  expect(git("log", "-1", "--format=%p").split(" ")).toHaveLength(2);
  expect(git("show", "HEAD:theirs.txt")).toBe("only there");
});

// In a rebase git calls the branch that is built upon "ours" and the user's own commits "theirs",
// the reverse of what one expects. The names of the branches avoid that.
it("offers the sides of a rebase by their names only", async () => {
  git("checkout", "-qb", "topic");
  commitAll("topic");
  git("checkout", "-q", "main");
  commitAll("later");
  git("checkout", "-q", "topic");
  // Holds back the answer that brings the names, so the panel can be seen without them: even then
  // it must not fall back to "Ours".
  const stopDelay = await delayRequests("points-at");
  expect(() => git("rebase", "main")).toThrow();
  await expect.poll(panel).toContain("rebase in progress · 3 conflicted");
  expect(await panel()).not.toContain("Ours");
  await stopDelay();
  // The text of the row without spaces between its parts: the file, then the sides main and topic.
  await expect.poll(panel).toContain("side.txtmaintopic");
  // Puts the folder back on main with nothing in progress, as the next test starts a merge of its
  // own.
  git("rebase", "--abort");
  git("checkout", "-q", "main");
});

/**
 * The key has to be let go again, or whatever is typed next would count as a shortcut.
 */
async function withControl(key: KeyInput): Promise<void> {
  await app.page.keyboard.down("Control");
  await app.page.keyboard.press(key);
  await app.page.keyboard.up("Control");
}

it("formats a file when it is saved, and leaves one in conflict as it is", async () => {
  const { page } = app;
  const commitColor = (color: string) => {
    write("page.css", `a {\n  color: ${color};\n}\n`);
    git("add", "-A");
    git("commit", "-qm", color);
  };
  // Written before the first commit of a color, which adds all files and so takes this one along.
  // It isn't part of the conflict.
  write("plain.css", "a {\n    top: 0;\n    left:0\n}\n");
  commitColor("red");
  git("checkout", "-qb", "colors");
  commitColor("blue");
  git("checkout", "-q", "main");
  commitColor("green");
  expect(() => git("merge", "colors")).toThrow();
  // Kept with the markers in it, to be compared with the file after it was saved.
  const marked = read("page.css");
  await press("Editor View");
  await app.page.waitForSelector(".epane-empty");
  // The file in conflict is saved first. By the time the other is seen to be formatted, a change
  // to this one would have been asked for earlier.
  for (const name of ["page.css", "plain.css"]) {
    await withControl("p");
    await page.waitForSelector(".palette-row");
    await page.keyboard.type(name);
    await page.locator(`.palette-row ::-p-text(${name})`).wait();
    await page.keyboard.press("Enter");
    await page.waitForSelector(`.etabs [aria-selected="true"] ::-p-text(${name})`);
    await page.waitForSelector(".epane .monaco-editor.focused");
    await withControl("s");
  }
  // The missing space and semicolon are added, while the indent of four spaces stays.
  await expect.poll(() => read("plain.css")).toBe("a {\n    top: 0;\n    left: 0;\n}\n");
  expect(read("page.css")).toBe(marked);
});
