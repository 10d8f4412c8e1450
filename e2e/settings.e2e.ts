/** Settings in the real application: changed in their window, seen to act, and still there after a restart. */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, openProject, pressElement, pressNamed, runCommand, signIn } from "./userSteps.ts";

/**
 * Paths below the home folder and what stands in them. The settings hold a comment and a trailing
 * comma, which JSON.parse would refuse. Of the four, two count as applied, git.autofetch has no
 * equivalent, and the theme is reported by its name.
 */
const OTHER_EDITOR = {
  ".config/Code/User/settings.json":
    '{ // mine\n "editor.fontSize": 17, "editor.wordWrap": "on", "git.autofetch": true, "workbench.colorTheme": "Sand", }',
  ".vscode/extensions/sand-1.0.0/package.json": JSON.stringify({
    displayName: "Sand Theme",
    contributes: { themes: [{ label: "Sand", path: "./sand.json" }] },
  }),
  ".vscode/extensions/sand-1.0.0/sand.json": JSON.stringify({
    type: "light",
    colors: { "editor.background": "#fed", "editor.foreground": "#333333" },
  }),
};

/**
 * #fed is short for #ffeedd, thus 255, 238, 221; getComputedStyle gives colours in this form.
 */
const SAND = "rgb(255, 238, 221)";

/**
 * Made in this file because it must outlive the first instance: the restart test starts a second
 * one on it.
 */
let home: string;
let app: Tarnwick;
beforeAll(async () => {
  home = await mkdtemp(path.join(os.tmpdir(), "tarnwick-settings-"));
  await mkdir(path.join(home, "project"));
  for (const [name, text] of Object.entries(OTHER_EDITOR)) {
    await mkdir(path.dirname(path.join(home, name)), { recursive: true });
    await writeFile(path.join(home, name), text);
  }
  await writeFile(path.join(home, "project/notes.txt"), "one\n");
  app = await startTarnwick({ home });
  await signIn(app);
  await openProject(app.page, path.join(home, "project"));
});
afterAll(async () => {
  await app?.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

/**
 * Like the helpers below it, looks up app at each call, since the restart test puts a new instance
 * in its place.
 */
const press = (name: string, role?: string) => pressNamed(app.page, name, role);
const background = () => app.page.evaluate(() => getComputedStyle(document.body).backgroundColor);
const shownText = () => app.page.$eval(".settings-content", (content) => content.textContent ?? "");

async function openSettings(): Promise<void> {
  const { page } = app;
  await page.keyboard.down("Control");
  await page.keyboard.press(",");
  await page.keyboard.up("Control");
  // Text typed next goes to the focused search field, so waiting for the window alone is not
  // enough.
  await page.waitForSelector(".settings-window input:focus");
}
async function closeSettings(): Promise<void> {
  await app.page.keyboard.press("Escape");
  await app.page.waitForSelector(".settings-window", { hidden: true });
}

it("opens by key, finds settings by their words, and each change acts at once", async () => {
  const { page } = app;
  const composer = ".composer textarea";
  // Seen once before the change, so that its absence afterwards is the work of the switch.
  await page.waitForSelector(".home-hint");
  await openSettings();
  await page.keyboard.type("submit enter");
  await press("Submit with Ctrl+Enter", "switch");
  await press("Agents");
  await press("Tips", "switch");
  await press("Appearance");
  await pressElement(page, '.set-stepper [aria-label="Increase"]');
  await closeSettings();

  expect(await page.$(".home-hint")).toBeNull();
  expect(await page.evaluate(() => getComputedStyle(document.body).fontSize)).toBe("14px");
  await page.click(composer);
  await page.keyboard.type("one");
  await page.keyboard.press("Enter");
  await page.keyboard.type("two");
  // Enter must now only break the line. Had it sent the text, the field would hold just "two".
  expect(await page.$eval(composer, (field) => (field as HTMLTextAreaElement).value)).toBe("one\ntwo");
});

it("brings settings and the theme across from another editor", async () => {
  await openSettings();
  await press("Import from VS Code");
  await expect.poll(shownText).toContain("Now using Sand.");
  expect(await shownText()).toContain("2 settings applied.");
  expect(await shownText()).toContain("no equivalent here: git.autofetch.");
  expect(await background()).toBe(SAND);
  // The home folder holds files for one editor only, so this import must say that it found
  // nothing.
  await press("Import from Cursor");
  await expect.poll(shownText).toContain("No Cursor configuration was found");
  await closeSettings();
});

it("keeps everything over a restart, and the editor wears it", async () => {
  const address = '.model-server [placeholder="https://api.example.com/v1"]';
  await openSettings();
  await press("Models");
  await fillIn(app.page, address, "http://127.0.0.1:9/half");
  await fillIn(app.page, ".model-server [type=password]", "sk-secret");
  await closeSettings();
  await app.stop();
  // Assigned to the shared variable, so that the helpers and afterAll reach the new instance; page
  // is taken only after this for the same reason.
  app = await startTarnwick({ home });
  const { page } = app;
  await page.waitForSelector(".aw");
  expect(await background()).toBe(SAND);
  expect(await page.$(".home-hint")).toBeNull();
  await openSettings();
  await press("Agents");
  await page.waitForSelector('.switch[aria-checked="true"]');
  // Lists the switches of the first section in order, so adding or moving one there changes this
  // array. The first test switched Tips off under Agents.
  expect(
    await page.$$eval(".settings-section:first-of-type .switch", (switches) =>
      switches.map((element) => element.getAttribute("aria-checked")),
    ),
  ).toEqual(["true", "true", "false"]);
  await press("Models");
  await page.waitForSelector(address);
  expect(await page.$eval(address, (field) => (field as HTMLInputElement).value)).toBe(
    "http://127.0.0.1:9/half",
  );
  // The key that was typed in must stay out of the storage which scripts in the page can read.
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain("sk-secret");
  await closeSettings();

  await runCommand(page, "new editor tab");
  await pressElement(page, "::-p-text(notes.txt)");
  const lines = await page.waitForSelector(".monaco-editor .view-lines");
  const fontSize = () => lines?.evaluate((element) => getComputedStyle(element).fontSize);
  // 17 comes from the imported editor.fontSize and is apart from the 14px that the first test gave
  // the interface.
  await expect.poll(fontSize).toBe("17px");
  expect(await page.$eval(".monaco-editor", (editor) => getComputedStyle(editor).backgroundColor)).toBe(SAND);
});
