/** What the card below a conversation commits of an agent's work, while the user and other agents are at work in the folder. */
import { execFileSync } from "node:child_process";
import { appendFileSync, existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { openProject, pressElement, pressNamed, sayTo, signIn } from "./userSteps.ts";

let app: Tarnwick;
/**
 * Made while the module loads, not in beforeAll, because the paths below are derived from it at
 * once.
 */
const home = mkdtempSync(path.join(tmpdir(), "tarnwick-commits-"));
const project = path.join(home, "project");
const file = (name: string) => path.join(project, name);
/**
 * HOME points git at the .gitconfig that beforeAll writes, so the commits don't depend on the
 * settings of whoever runs the tests. A failing command throws.
 */
const git = (...args: string[]) =>
  execFileSync("git", args, { cwd: project, encoding: "utf8", env: { ...process.env, HOME: home } });

beforeAll(async () => {
  writeFileSync(path.join(home, ".gitconfig"), "[user]\nname = Ada\nemail = ada@example.org\n");
  // Not through git(), which runs inside the project folder: that folder exists only after this
  // command has created it.
  execFileSync("git", ["init", "-qb", "main", project]);
  writeFileSync(file("a.txt"), "1\n2\n3\n4\n5\n");
  writeFileSync(file("readme.md"), "Lamps\n");
  git("add", "-A");
  git("commit", "-qm", "first");
  app = await startTarnwick({ home, env: { TARNWICK_MODELS_URL: "practice" } });
  await signIn(app);
  await openProject(app.page, project);
});
afterAll(async () => {
  await app?.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

const press = (name: string) => pressNamed(app.page, name);
/**
 * A missing element reads as an empty string, so "no card" and "an empty card" look alike to the
 * tests.
 */
const textOf = (selector: string) =>
  app.page.$eval(selector, (found) => found.textContent ?? "").catch(() => "");
const cardShows = (text: string | RegExp) => expect.poll(() => textOf(".changed-files")).toMatch(text);
/**
 * The button is also missing before a run has begun. The tests therefore wait for another sign of
 * the run first, such as the card's text.
 */
const isStopped = () => app.page.$('[aria-label="Stop the agent"]').then((button) => button === null);
async function commit(): Promise<void> {
  await press("More commit actions");
  await pressElement(app.page, "::-p-text(Commit locally only)");
}
async function newAgent(task: string): Promise<void> {
  await pressElement(app.page, "::-p-text(New Agent)");
  await app.page.waitForSelector(".composer textarea");
  await sayTo(app.page, task);
}

it("has no card for a write that waited for the user when it was stopped", async () => {
  // This unfinished line of the user's, without a line break, stays uncommitted through the next
  // two tests, which build on it. The tests depend on their order.
  appendFileSync(file("readme.md"), "half-writ");
  await sayTo(app.page, `create ${home}/outside.txt with "x"`);
  await press("Yes, trust folder");
  await app.page.waitForSelector("text/Change a file outside the workspace?");
  // The run is stopped while the question is still open, so neither the file nor a card may come
  // of it.
  await press("Stop the agent");
  await expect.poll(isStopped).toBe(true);
  await app.page.waitForSelector("text/Not answered");
  expect(await textOf(".thread")).not.toContain("Ready at");
  expect(await textOf(".changed-files")).toBe("");
  expect(existsSync(path.join(home, "outside.txt"))).toBe(false);
});

it("concludes no merge of the user's", async () => {
  // Puts the half-written readme.md aside until the pop further down.
  git("stash", "-q");
  git("checkout", "-qb", "other");
  // The empty commit gives the branch something that main lacks; otherwise there would be nothing
  // to merge.
  git("commit", "-qm", "theirs", "--allow-empty");
  git("checkout", "-q", "main");
  // Leaves the merge open. Without --no-ff git would simply move main forward, and no merge would
  // be under way when the card tries to commit.
  git("merge", "-q", "--no-ff", "--no-commit", "other");
  await sayTo(app.page, 'create new.txt with "new"');
  await cardShows("1 file changed");
  await commit();
  await cardShows("A merge is under way. Finish or abort it first.");
  git("commit", "-qm", "merged");
  git("stash", "pop", "-q");
  await commit();
  await cardShows("Committed.");
  // The empty format drops the commit's header, so only file names remain. The commit must hold
  // new.txt alone, and the status " M" says that readme.md is still changed but not staged.
  expect(git("show", "--name-only", "--format=")).toBe("new.txt\n");
  expect(git("status", "--porcelain")).toBe(" M readme.md\n");
});

it("asks once before it takes a file in which the user had begun", async () => {
  await sayTo(app.page, 'append "agent" to readme.md then replace `2` with `two` in a.txt');
  // The task names two files; the third is new.txt, which the same conversation created in the
  // test before.
  await cardShows("3 files changed");
  await expect.poll(isStopped).toBe(true);
  await commit();
  await app.page.waitForSelector("text/readme.md also holds changes from before the agent: commit it whole?");
  // Declining keeps readme.md out and lets the rest go through, so the commit holds a.txt alone.
  await press("Leave out");
  await cardShows(/Committed\..* left out: readme\.md\./);
  expect(git("show", "--name-only", "--format=")).toBe("a.txt\n");
});

it("offers what changed beside another agent's command", async () => {
  // The loop runs until a file named go exists in the project, which keeps this agent's command
  // busy while the second agent writes package.json.
  await newAgent("run `until [ -e go ]; do sleep 0.1; done`");
  await press("Allow");
  await app.page.waitForSelector("text/Running terminal command");
  await newAgent("run `echo {} > package.json`");
  await press("Allow");
  await cardShows("Also changed meanwhile: package.json");
  await expect.poll(isStopped).toBe(true);
  // Lets the first agent's loop end. The file go must not slip into the commit, which is expected
  // to hold package.json alone.
  writeFileSync(file("go"), "");
  await commit();
  await app.page.waitForSelector("text/Also changed meanwhile, it can't be told by whom: package.json");
  await press("Commit whole");
  await cardShows("Committed.");
  expect(git("show", "--name-only", "--format=")).toBe("package.json\n");
});

it("keeps its note readable beside the side panel of a narrow window", async () => {
  const { page } = app;
  await press("Toggle side panel");
  const screen = await page.createCDPSession();
  const size = { width: 900, height: 800, deviceScaleFactor: 1, mobile: false };
  await screen.send("Emulation.setDeviceMetricsOverride", size);
  // Height tells whether the text was squeezed: in too narrow a column it would wrap into many
  // lines and grow past the limits of 40 and 200 pixels.
  const heightOf = (selector: string) =>
    page.$eval(selector, (found) => found.getBoundingClientRect().height);
  await expect.poll(() => heightOf(".commit-chip-note")).toBeLessThan(40);
  expect(await heightOf(".changed-files")).toBeLessThan(200);
  // The override and the side panel are both put back, so that the page is left as it was found.
  await screen.send("Emulation.clearDeviceMetricsOverride");
  await press("Toggle side panel");
});
