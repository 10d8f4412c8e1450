/** A cloud agent from the question for a limit to its work going on in the open folder, and across a restart. */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { openProject, pressElement, pressNamed, signIn } from "./userSteps.ts";

let app: Tarnwick;
let home: string;
let project: string;
/**
 * With HOME in the test's folder, git takes the name and address from the .gitconfig written there
 * and not from the user's own. A command that fails throws.
 */
const git = (cwd: string, ...args: string[]) =>
  execFileSync("git", args, { cwd, env: { ...process.env, HOME: home }, encoding: "utf8" });
/**
 * Used again after everything was quit. The same home is what lets the second application find the
 * runs of the first.
 */
const start = () => startTarnwick({ home, env: { TARNWICK_MODELS_URL: "practice" } });

beforeAll(async () => {
  home = await mkdtemp(path.join(os.tmpdir(), "tarnwick-e2e-"));
  project = path.join(home, "site");
  await mkdir(project);
  await writeFile(path.join(home, ".gitconfig"), "[user]\nname = Ada\nemail = ada@example.org\n");
  await writeFile(path.join(project, "notes.txt"), "one\n");
  git(project, "init", "-q", "-b", "main");
  git(project, "add", "-A");
  git(project, "commit", "-qm", "start");
  // The bare copy stands in for a remote server. It is made after the commit, so that it already
  // has main to clone from.
  git(home, "clone", "-q", "--bare", project, "remote/site.git");
  git(project, "remote", "add", "origin", path.join(home, "remote/site.git"));
  app = await start();
  await signIn(app);
  await openProject(app.page, project);
});
afterAll(async () => {
  await app?.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

const press = (name: string, role?: string) => pressNamed(app.page, name, role);
const textOf = (selector: string) =>
  app.page.$$eval(selector, (all) => all.map((element) => element.textContent).join("\n"));
/**
 * A run clones, works and pushes, which takes far longer than a usual step, hence the minute. No
 * element yet means an empty text, and the poll goes on.
 */
const waitForText = (selector: string, text: string | RegExp) =>
  expect.poll(() => textOf(selector), { timeout: 60_000 }).toMatch(text);
async function write(selector: string, text: string): Promise<void> {
  await app.page.locator(selector).click();
  await app.page.keyboard.sendCharacter(text);
  await app.page.keyboard.press("Enter");
}
const openRun = (title: string) => pressElement(app.page, `.sl-open ::-p-text(${title})`);

it("asks for a monthly limit, works in the cloud, and shows each step", async () => {
  await pressElement(app.page, '.dd-trigger[aria-label="Run: Local"]');
  await pressElement(app.page, ".dd-item ::-p-text(Cloud)");
  await write(".composer textarea", "create hello.txt with hello");
  await press("Set $50 limit and run");
  await waitForText(".composer-notice", "Running in the cloud");
  await openRun("create hello.txt");
  // The s lets the dots cross line breaks, so the steps must appear in this order with anything
  // between them.
  await waitForText(".thread", /Created 1 file, cloned.* and pushed.*Created hello\.txt.*Completed/s);
  await press("1 file changed vs main +1");
  await press("hello.txt +1");
  await waitForText(".cloud-patch", "hello");
});

it("goes on with what the user adds, and on this computer, where local edits stay", async () => {
  // An edit that isn't committed, made before the work is brought over. The end of the test checks
  // that more.txt arrives and this line is still there.
  await writeFile(path.join(project, "notes.txt"), "mine\n");
  await write(".thread textarea", "create more.txt with more");
  // The second task goes to the same run: hello.txt and more.txt make two files, and half.txt
  // makes three in the next test.
  await waitForText(".changed-files", "2 files changed");
  await waitForText(".thread", /more\.txt.*Completed/s);
  await press("Continue this work on this machine");
  await press("Yes, trust folder");
  await waitForText(".toast", "site");
  await pressElement(app.page, ".toast button");
  expect(await readFile(path.join(project, "more.txt"), "utf8")).toMatch(/^more/);
  expect(await readFile(path.join(project, "notes.txt"), "utf8")).toBe("mine\n");
});

it("stops a run whose work goes on here, and finds one at work again after everything was quit", async () => {
  // The long sleep keeps the run at work, so there is something to stop. Waiting for the third
  // file makes sure that half.txt exists before that.
  await write(".thread textarea", "create half.txt with half, then run `sleep 300`");
  await waitForText(".changed-files", "3 files changed");
  await press("Stop the agent");
  await waitForText(".thread-end", "Stopped");
  // No question about trust is expected this time, as the folder was trusted in the test before.
  await press("Continue this work on this machine");
  await waitForText(".toast", "site");
  expect(await readFile(path.join(project, "half.txt"), "utf8")).toMatch(/^half/);

  await pressElement(app.page, ".aw-nav .aw-entry");
  await write(".composer textarea", `/in-cloud wait 8 seconds then say "slept well"`);
  await openRun("wait 8 seconds");
  await waitForText(".thread", "Cloned");
  // Quit once the clone is done, while the eight seconds should still be running. The words can
  // then reach the new application only if the run went on or was taken up without the old one.
  await app.stop();
  app = await start();
  await openRun("wait 8 seconds");
  await waitForText(".thread", /slept well.*Completed/s);
});
