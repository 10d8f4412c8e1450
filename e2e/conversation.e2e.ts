/** One conversation with all that a user does in it, which goes on past the end of every process. */
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { openProject, pressElement, pressNamed, sayTo, signIn } from "./userSteps.ts";

const GREETING = 'say "hello"';
const SUM_TEST = `import assert from "node:assert";
import { sum } from "./sum.js";
assert.equal(sum(1, 2), 3);
`;

let home: string;
let project: string;
let app: Tarnwick;
const start = async () => {
  app = await startTarnwick({ home, env: { TARNWICK_MODELS_URL: "practice" } });
};

beforeAll(async () => {
  home = await mkdtemp(path.join(tmpdir(), "tarnwick-conversation-"));
  project = path.join(home, "project");
  await mkdir(project);
  await writeFile(path.join(home, ".gitconfig"), "[user]\nname = Ada\nemail = ada@example.org\n");
  await writeFile(path.join(project, "a.txt"), "one\n");
  await writeFile(path.join(project, "sum.js"), "export const sum = (a, b) => a - b;\n");
  await writeFile(path.join(project, "test.js"), SUM_TEST);
  await writeFile(path.join(project, "package.json"), '{ "type": "module" }\n');
  for (const args of [
    ["init", "-q"],
    ["add", "-A"],
    ["commit", "-qm", "first"],
  ])
    execFileSync("git", args, { cwd: project, env: { ...process.env, HOME: home } });
  await start();
  await signIn(app);
  await openProject(app.page, project);
});
afterAll(async () => {
  await app?.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

const press = (name: string) => pressNamed(app.page, name);
const say = (text: string) => sayTo(app.page, text);
const threadText = () => app.page.$eval(".thread", (thread) => thread.textContent ?? "").catch(() => "");
const shows = (text: string | RegExp) => expect.poll(threadText).toMatch(text);
async function openThread(title: string): Promise<void> {
  await app.page.waitForSelector(".sl-open");
  const rows = await app.page.$$(".sl-open");
  const titles = await Promise.all(rows.map((row) => row.evaluate((button) => button.textContent ?? "")));
  const row = rows[titles.findIndex((text) => text.includes(title) && !text.includes("(fork)"))];
  await row?.evaluate((button) => (button as HTMLElement).click());
}
async function pressLast(name: string): Promise<void> {
  const buttons = await app.page.$$(`aria/${name}`);
  await buttons.at(-1)?.evaluate((button) => (button as HTMLElement).click());
}
const changedFiles = () =>
  app.page.$$eval(".changed-file-name", (names) => names.map((name) => name.textContent));
const git = (...args: string[]) => execFileSync("git", args, { cwd: project, encoding: "utf8" });
const isStopped = () => app.page.$('[aria-label="Stop the agent"]').then((button) => button === null);
const finished = () => expect.poll(isStopped).toBe(true);

it("leads from a goal to a commit", async () => {
  const { page } = app;
  const goal = 'replace `a - b` with `a + b` in sum.js then append "two" to a.txt then run `node test.js`';
  await say(`${goal} then ask "Keep both?" with yes or no`);
  await press("Yes, trust folder");
  await pressElement(page, "aria/Allow");
  await pressElement(page, ".question-option");
  await shows("You answered: yes");
  await finished();
  expect(await threadText()).toMatch(/exit 0|ran without an error/);

  await pressElement(page, ".step-group-head");
  await pressElement(page, ".file-change-toggle");
  await expect.poll(() => page.$eval(".udiff", (diff) => diff.textContent)).toContain("a + b");
  await pressElement(page, ".changed-files-title");
  expect(await changedFiles()).toEqual(["sum.js", "a.txt"]);
  await press("Undo changes of a.txt");
  await pressElement(page, "[role=alertdialog] .btn.is-danger");
  await expect.poll(changedFiles).toEqual(["sum.js"]);
  expect(git("status", "--short")).toBe(" M sum.js\n");
  await press("More commit actions");
  await pressElement(page, "::-p-text(Commit locally only)");
  await expect.poll(() => git("status", "--short")).toBe("");
  expect(git("show", "--name-only", "--format=")).toBe("sum.js\n");
  await pressElement(page, ".aw-nav .aw-entry");
});

it("waits for the user's approval and answer, and is saved when it is done", async () => {
  await say('run `touch made` then ask "Which colour?" with red or blue');
  await app.page.waitForSelector("aria/Allow");
  await app.page.locator(".thread textarea").click();
  // The key counts from a second after the question on.
  const allow = async () => {
    await app.page.keyboard.down("Control");
    await app.page.keyboard.press("Enter");
    await app.page.keyboard.up("Control");
    return app.page.$("aria/Allow");
  };
  await expect.poll(allow).toBeNull();
  await pressElement(app.page, ".question-option");
  await shows("You answered: red");
  await finished();
  expect(existsSync(path.join(project, "made"))).toBe(true);
  const folder = path.join(app.userData, "sessions");
  const saved = async () => {
    const [name = ""] = await readdir(folder);
    return JSON.parse(await readFile(path.join(folder, name), "utf8"));
  };
  await expect.poll(saved).toMatchObject({ status: "completed", workspaceRoot: project });
});

it("takes further messages while it works: at once, afterwards, or none any more", async () => {
  const { page } = app;
  /** Begins with a command that lasts until the test has made the file. */
  const sayWaiting = async (name: string, rest: string) => {
    await say(`run \`until test -e ${name}; do sleep 0.2; done\` then ${rest}`);
    await press("Allow");
    await page.waitForSelector("aria/Allow", { hidden: true });
    return () => writeFile(path.join(project, name), "");
  };
  const endFirst = await sayWaiting("first", 'read a.txt then say "first done"');
  await say('say "with tabs"');
  await page.waitForSelector(".queue");
  // The agent takes it as soon as it has begun.
  const sendNow = async () => {
    await (await page.$("aria/Send now"))?.click();
    return page.$(".queue");
  };
  await expect.poll(sendNow, { interval: 500 }).toBeNull();
  await say('say "second done"');
  await page.waitForSelector(".queue");
  await endFirst();
  await shows(/first done\s*with tabs[\s\S]*second done/);
  await finished();

  const endSlow = await sayWaiting("second", 'create slow.txt with "slow"');
  await pressElement(page, '[aria-label="Retry"]');
  await page.waitForSelector(".queue");
  await endSlow();
  await expect.poll(() => existsSync(path.join(project, "slow.txt"))).toBe(true);
  await page.waitForSelector(".queue", { hidden: true });
  await finished();

  const endLate = await sayWaiting("third", 'create late.txt with "late"');
  await pressElement(page, '[aria-label="Stop the agent"]');
  await finished();
  await endLate();
  await pause(1000);
  expect(existsSync(path.join(project, "late.txt"))).toBe(false);
});

it("sends a message also when its thread is left at once", async () => {
  const { page } = app;
  await pressElement(page, ".aw-nav .aw-entry");
  await say('say "short"');
  await shows(/(short[\s\S]*){3}/);
  await finished();
  await page.locator(".thread .composer textarea").click();
  await page.keyboard.type('say "on its way"');
  await page.evaluate(() => {
    const enter = new KeyboardEvent("keydown", { key: "Enter", bubbles: true, cancelable: true });
    document.activeElement?.dispatchEvent(enter);
    document.querySelector<HTMLElement>(".aw-nav .aw-entry")?.click();
  });
  await page.waitForSelector(".home-start .composer");
  await openThread("short");
  await shows(/on its way[\s\S]*on its way/);
  await finished();
});

it("goes on in a copy from before a message, or back to there with the files", async () => {
  const made = () => existsSync(path.join(project, "b.txt"));
  await pressElement(app.page, ".aw-nav .aw-entry");
  await say(GREETING);
  // In the title, the message and the answer.
  await shows(/(hello[\s\S]*){3}/);
  await finished();
  await say('create b.txt with "B"');
  await expect.poll(made).toBe(true);
  await finished();

  await pressLast("Fork");
  await shows("(fork)");
  expect(await threadText()).not.toContain("create b.txt");
  await say('say "in the copy"');
  await shows(/in the copy[\s\S]*in the copy/);

  await openThread(GREETING);
  await shows("create b.txt");
  await pressLast("Restore Checkpoint");
  await pressElement(app.page, "[role=alertdialog] .btn.is-danger");
  await expect.poll(threadText).not.toContain("create b.txt");
  expect(made()).toBe(false);
  expect(existsSync(path.join(project, "made"))).toBe(true);
});

it("outlives the window and the whole application", async () => {
  await app.page.reload();
  await openThread(GREETING);
  await say('say "after the window"');
  await shows(/after the window[\s\S]*after the window/);
  await finished();
  await openThread("sum.js");
  await shows("You answered: yes");
  const before = await threadText();
  await app.stop();
  await start();
  await app.page.waitForSelector(".thread textarea");
  await shows("You answered: yes");
  expect((await threadText()).replace(/\s/g, "")).toContain(before.slice(0, 60).replace(/\s/g, ""));
  await pressElement(app.page, ".changed-files-title");
  expect(await changedFiles()).toEqual(["sum.js"]);

  await openThread(GREETING);
  await shows("after the window");
  await say('say "after everything"');
  await shows(/after everything[\s\S]*after everything/);
});

it("hands the keys on to where the user writes next", async () => {
  const { page } = app;
  const field = (tile: string) => page.waitForSelector(`${tile} .composer textarea:focus`);
  await say(GREETING);
  await finished();
  await press("Side");
  await field(".tile[data-beside]");
  await pressLast("Close this tile");
  await field(".tile:not([data-beside])");
  await press("Editor View");
  await page.waitForSelector(".elayout .fx-tree");
  // Where nothing was written yet, nothing is pressed either.
  await page.keyboard.press("Space");
  await page.locator(".fx-tree ::-p-text(a.txt)").click();
  await page.waitForSelector(".fx-tree:focus");
  await press("Agents View");
  await field(".aw .tile");
  await press("Editor View");
  await page.waitForSelector(".fx-tree:focus");
});
