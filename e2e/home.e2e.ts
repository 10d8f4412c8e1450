/** Several agents at work in the real application: side by side, in lanes, stopped, repeated, split off. */
import { execFileSync } from "node:child_process";
import { mkdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import type { TarnwickBridge } from "../src/lib/bridge.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, openProject, pressElement, pressNamed, signIn } from "./userSteps.ts";

/**
 * This is a type for functions handed to `page.evaluate`, which run in the window; the test's own
 * process has no such value.
 */
declare const tarnwick: TarnwickBridge;

/**
 * The third task needs the file of the first, while the second depends on neither, so two lanes
 * can start at once and one task has to wait.
 */
const PLAN = `# Greeting

- [ ] create greeting.txt with "Hello"
- [ ] create other.txt with "Other"
- [ ] append "World" to greeting.txt
`;

let app: Tarnwick;
let project: string;
beforeAll(async () => {
  app = await startTarnwick({
    env: { TARNWICK_MODELS_URL: "practice" },
    // The repository has to exist before the shell starts, and its path depends on the home folder
    // that the harness has just made.
    async prepare(home) {
      project = path.join(home, "project");
      await mkdir(path.join(project, ".tarnwick/plans"), { recursive: true });
      await writeFile(path.join(project, ".tarnwick/plans/greeting.md"), PLAN);
      await writeFile(path.join(home, ".gitconfig"), "[user]\nname = Ada\nemail = ada@example.org\n");
      // With HOME set to the test's folder, the commit takes its author from the .gitconfig
      // written above, not from whoever runs the tests.
      const git = (...args: string[]) =>
        execFileSync("git", args, { cwd: project, env: { ...process.env, HOME: home } });
      git("init", "-q");
      git("add", "-A");
      git("commit", "-qm", "start");
    },
  });
  await signIn(app);
  await openProject(app.page, project);
});
afterAll(() => app?.stop());

const press = (name: string, role?: string) => pressNamed(app.page, name, role);
const newAgent = () => app.page.click(".aw-nav .aw-entry");

async function launch(prompt: string): Promise<void> {
  await newAgent();
  const field = await app.page.waitForSelector(".composer textarea");
  await field?.click();
  // The text goes in as a whole, without a keydown for each letter, so Enter is the one key that
  // the composer can react to.
  await app.page.keyboard.sendCharacter(prompt);
  await app.page.keyboard.press("Enter");
}
/** The composer is busy until the new thread is shown. */
async function launchAndSee(prompt: string): Promise<void> {
  await launch(prompt);
  await waitForText(".tile.is-focused .thread, .tile:only-child .thread", prompt);
}
async function followUp(text: string): Promise<void> {
  await app.page.click(".thread textarea");
  await app.page.keyboard.sendCharacter(text);
  await app.page.keyboard.press("Enter");
}
const textOf = (selector: string) =>
  app.page.$$eval(selector, (all) => all.map((e) => e.textContent).join("\n"));
/**
 * A string has to occur somewhere in the joined text, a pattern has to match it; the text is read
 * anew until it does.
 */
const waitForText = (selector: string, text: string | RegExp) =>
  expect.poll(() => textOf(selector)).toMatch(text);
const projectFile = (name: string) => readFile(path.join(project, name), "utf8");

async function openToSide(title: string): Promise<void> {
  const rows = await app.page.$$(".sl-row");
  const titles = await Promise.all(rows.map((row) => row.evaluate((e) => e.textContent ?? "")));
  // Rows and titles share their index. For a title that no row has, `findIndex` gives -1, and
  // nothing is clicked.
  await rows[titles.findIndex((text) => text.includes(title))]?.click({ button: "right" });
  await press("Open to Side", "menuitem");
}

it("a ready-made prompt begins with its words for the goal selected; Undo takes it back, and an earlier prompt too", async () => {
  const { page } = app;
  const field = await page.waitForSelector(".composer textarea");
  // Answers the field's whole value and the part of it that is selected; an empty second string
  // means a bare caret.
  const shown = () =>
    field?.evaluate((area) => [area.value, area.value.slice(area.selectionStart, area.selectionEnd)]);
  await field?.type("my own words");
  await press("Plan New Idea");
  await expect.poll(shown).toEqual([expect.stringMatching(/^Plan a new feature/), "describe the goal"]);
  const undo = async () => {
    await page.keyboard.down("Control");
    await page.keyboard.press("z");
    await page.keyboard.up("Control");
  };
  await undo();
  expect((await shown())?.[0]).toBe("my own words");
  // All that was typed in one go.
  await undo();
  expect((await shown())?.[0]).toBe("");

  // The unsent draft has to survive a look into the history: ArrowUp puts the earlier prompt in
  // its place, the first undo takes back just the "!", the second brings "half" again.
  await field?.type("half");
  await page.keyboard.press("ArrowUp");
  await expect.poll(shown).toEqual(["my own words", ""]);
  await page.keyboard.type("!");
  await undo();
  expect((await shown())?.[0]).toBe("my own words");
  await undo();
  await expect.poll(shown).toEqual(["half", ""]);
  // The next tests begin with an empty composer.
  await fillIn(page, ".composer textarea", "");
});

it("asks once whether the folder is trusted; a refusal starts nothing", async () => {
  const { page } = app;
  await launch('say "one"');
  await page.waitForSelector("aria/Yes, trust folder");
  // While the question is open, the keys for a new agent and for the settings are pressed; neither
  // may get past it.
  await page.keyboard.down("Control");
  for (const key of ["n", ","] as const) await page.keyboard.press(key);
  await page.keyboard.up("Control");
  // The menu's keys go by way of the shell, and so does this.
  await page.evaluate(() => tarnwick.about());
  // These letters must not land in the composer behind the question, whose value is compared
  // below.
  await page.keyboard.type("unseen");
  await press("Cancel");
  // No thread has been listed and no settings window opened.
  expect(await page.$$(".sl-row, .settings-window")).toHaveLength(0);
  expect(await page.$eval(".composer textarea", (field) => field.value)).toBe('say "one"');
  // The pause keeps this agent at work after its first answer, so that the next test still finds
  // it among the live threads.
  await launch('say "first answer" then wait 4 seconds then say "first end"');
  await press("Yes, trust folder");
  await waitForText(".thread", "first answer");
});

it("shows three live threads, whose drafts outlive what is opened and closed around them", async () => {
  await launchAndSee('say "second answer" then wait 4 seconds then say "second end"');
  await launchAndSee('say "third answer" then wait 4 seconds then say "third end"');
  await app.page.type(".thread textarea", "my draft");
  // The handle is taken before the layout changes, so that it can tell at the end whether this
  // element is still the one in the document.
  const field = await app.page.$(".thread textarea");
  // The third thread is open already, so two more to its side make three tiles.
  await openToSide("second answer");
  await openToSide("first answer");
  // An expanded tile hides the others but leaves them in the document, so counting elements would
  // give 3 where 1 is visible.
  const tiles = () => app.page.$$eval(".tile", (all) => all.filter((e) => e.checkVisibility()).length);
  await expect.poll(tiles).toBe(3);
  await app.page.click('.tile.is-focused [aria-label^="Expand this tile"]');
  await expect.poll(tiles).toBe(1);
  await app.page.keyboard.down("Control");
  await app.page.keyboard.down("Shift");
  await app.page.keyboard.press("Enter");
  await app.page.keyboard.up("Shift");
  await app.page.keyboard.up("Control");
  // The texts of the tiles are joined, so the pattern asks for three occurrences of "Completed",
  // one for each agent.
  await waitForText(".tile", /(Completed[\s\S]*){3}/);
  // The very same element: nothing was mounted anew.
  expect(await field?.evaluate((e) => [e.isConnected, (e as HTMLTextAreaElement).value])).toEqual([
    true,
    "my draft",
  ]);
  await press("Back");
});

it("builds a plan in lanes that wait for what they need", async () => {
  await newAgent();
  await press("Saved Plans");
  await pressElement(app.page, ".plans-item");
  await press("Build in parallel");
  // The file doesn't exist at first; the empty string stands for that, so the poll goes on instead
  // of failing.
  await expect.poll(() => projectFile("greeting.txt").catch(() => "")).toContain("World");
  // "Hello" before "World" shows that the third task waited for the first; the other way round,
  // creating the file would have come second.
  expect(await projectFile("greeting.txt")).toMatch(/^Hello\n+World/);
  expect(await projectFile("other.txt")).toContain("Other");
});

it("leaves an agent with an open goal alone once the user has stopped it", async () => {
  await mkdir(path.join(project, ".tarnwick"), { recursive: true });
  // The agent is told merely to wait, so this box stays unticked and the goal is still open when
  // the agent is stopped.
  await writeFile(path.join(project, ".tarnwick/goal.md"), "- [ ] never done\n");
  await launch("/goal wait 30 seconds");
  await press("Stop the agent");
  await waitForText(".thread", "Stopped");
  // Something that must not appear can't be polled for, as the first look would pass. Two seconds
  // give a wrong continuation time to show itself.
  await new Promise((resolve) => setTimeout(resolve, 2000));
  expect(await textOf(".thread")).not.toContain("The goal is not met yet");
});

it("gives each queued message an agent with a worktree of its own", async () => {
  // The agent is kept busy so that the two messages that follow are queued and not answered at
  // once.
  await launchAndSee("wait 20 seconds");
  await followUp('create split.txt with "A"');
  await followUp('create split.txt with "B"');
  await press("Run all in parallel");
  // Git's list has a line such as "worktree /path/mt-x" for each tree, and the pattern keeps those
  // with "/mt-" in their path, which leaves out the project itself. A file not yet written counts
  // as an empty text, so the result may pass through ["", "A"]. Sorting makes the order of the
  // worktrees irrelevant.
  const contents = async () => {
    const trees = execFileSync("git", ["worktree", "list", "--porcelain"], {
      cwd: project,
      encoding: "utf8",
    });
    const folders = [...trees.matchAll(/^worktree (.*\/mt-.*)$/gm)].map(([, folder]) => folder as string);
    const texts = folders.map((folder) => readFile(path.join(folder, "split.txt"), "utf8").catch(() => ""));
    return (await Promise.all(texts)).map((text) => text.trim()).sort();
  };
  await expect.poll(contents).toEqual(["A", "B"]);
});

it("repeats a message also after a restart of the window", async () => {
  await launchAndSee('say "looping"');
  // The first message has to be finished, or the next one would be queued behind it.
  await waitForText(".thread", "Completed");
  await followUp('/loop 1m say "again and again"');
  await waitForText(".thread", /every 1m/);
  // The reload discards what the window held in memory, so the repetition must come back from what
  // was stored.
  await app.page.reload();
  await waitForText(".thread", /every 1m/);
  await waitForText(".thread", /again and again[\s\S]*again and again/);
});
