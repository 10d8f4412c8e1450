/** Automations in the real application: by hand, on a schedule with two windows open, and when a file is saved. */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, openProject, pressNamed, runCommand, signIn } from "./userSteps.ts";

let app: Tarnwick;
let home: string;
let project: string;

beforeAll(async () => {
  home = await mkdtemp(path.join(os.tmpdir(), "tarnwick-automations-"));
  project = path.join(home, "lighthouse");
  await mkdir(path.join(project, ".tarnwick/automations"), { recursive: true });
  await writeFile(path.join(project, "lamp.ts"), "export const lamp = 1;\n");
  // Lies in the project from the start, but the last test has to add it by hand before a save may
  // set it off.
  await writeFile(
    path.join(project, ".tarnwick/automations/tidy.json"),
    JSON.stringify({ name: "Tidy up", prompt: "Say hello after each save.", trigger: "onSave" }),
  );
  app = await startTarnwick({ home, env: { TARNWICK_MODELS_URL: "practice" } });
  await signIn(app);
  await openProject(app.page, project);
});
afterAll(async () => {
  await app?.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

const press = (name: string) => pressNamed(app.page, name);
/** Of each automation the states of its runs, newest first. */
const runs = () =>
  app.page.evaluate(() => {
    // The states are read from the page's own storage. An automation with the entries ok and
    // running gives "ok running", and one that has never run gives an empty string. Comparing the
    // whole string also shows up a run too many.
    const stored = JSON.parse(localStorage.getItem("tarnwick.automations") ?? "[]");
    return Object.fromEntries(
      stored.map((one: { name: string; runs: { status: string }[] }) => [
        one.name,
        one.runs.map(({ status }) => status).join(" "),
      ]),
    );
  });

/** As after a short sleep of the computer, for all windows alike. */
async function beginMinute(...pages: Page[]): Promise<void> {
  // What is left of the running minute: at 45 seconds past, 60,000 - 45,000 = 15,000 ms are
  // skipped. Exactly on the minute it is a full 60,000.
  const skipped = 60_000 - (Date.now() % 60_000);
  // Runs inside the page, so it gets the amount as an argument. The clock keeps going, only
  // shifted; timers aren't touched, so the windows still look at their own pace.
  const skip = (ms: number) => {
    const { now } = Date;
    Date.now = () => now() + ms;
  };
  // One amount, worked out once, goes to all pages, so they agree on which minute has begun.
  for (const page of pages) await page.evaluate(skip, skipped);
}

it("runs by hand, and once at its time however many windows are open", async () => {
  await runCommand(app.page, "open automations");
  await press("Add: Generate docs");
  await press("Run now: Generate docs");
  await press("Yes, trust folder");
  await expect.poll(runs).toEqual({ "Generate docs": "ok running" });

  const second = await app.browser.newPage();
  await second.goto(app.page.url());
  await second.waitForSelector(".aw");

  // The newly opened window is in front now; the clicks and keys that follow are meant for the
  // first one.
  await app.page.bringToFront();
  await press("+ New Automation");
  await fillIn(app.page, 'aria/Automation name[role="textbox"]', "Watch");
  await fillIn(app.page, 'aria/What should the agent do?[role="textbox"]', "Say hello.");
  await press("Trigger: Manual");
  await pressNamed(app.page, "Schedule (local-only)", "option");
  await fillIn(app.page, 'aria/Schedule[role="textbox"]', "every minute");
  await press("Create");
  // The empty string means that the automation is stored and has not run yet, which makes the run
  // after the jump attributable to the schedule.
  await expect.poll(runs).toHaveProperty("Watch", "");
  await beginMinute(app.page, second);
  await expect.poll(async () => (await runs()).Watch).toBe("ok running");
  // Longer than the other window takes to look.
  await new Promise((resolve) => setTimeout(resolve, 12_000));
  // Had the second window started the automation as well, there would be further entries in this
  // string.
  expect((await runs()).Watch).toBe("ok running");
  await second.close();
  // Otherwise it would fall due again every minute during the next test.
  await press("Delete: Watch");
});

it("starts when the user has saved a file, not before the user has added it", async () => {
  await press("Add: Tidy up");
  await press("Editor View");
  const { keyboard } = app.page;
  await keyboard.down("Control");
  await keyboard.press("p");
  await keyboard.up("Control");
  await keyboard.type("lamp");
  await app.page.waitForSelector(".palette-row, [role=option]");
  await keyboard.press("Enter");
  // Typing before the editor has the focus would send the keys elsewhere, and the save would have
  // no change to store.
  await app.page.waitForSelector(".epane .monaco-editor.focused");
  await keyboard.type("// bright\n");
  await keyboard.down("Control");
  await keyboard.press("s");
  await keyboard.up("Control");
  await expect.poll(async () => (await runs())["Tidy up"]).toBe("ok running");
});
