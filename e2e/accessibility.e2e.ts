/** Whole pages before an independent judge, in every theme's colours: the rules of WCAG A and AA. */
import { mkdir, readFile } from "node:fs/promises";
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { AxeResults } from "axe-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { answerPrompt, openProject, pressElement, pressNamed, runCommand, signIn } from "./userSteps.ts";

/**
 * Declares the global that the axe-core script defines once it has been evaluated in the page.
 */
declare global {
  interface Window {
    axe: { run(context: object, options: object): Promise<AxeResults> };
  }
}

/**
 * One application serves the whole file, so the tests build on each other and must run in this
 * order.
 */
let app: Tarnwick;
let judge: string;
beforeAll(async () => {
  // Read as text because it has to run inside the page, not in the test process.
  judge = await readFile(fileURLToPath(import.meta.resolve("axe-core/axe.min.js")), "utf8");
  app = await startTarnwick({
    // The project folder must exist in the home folder before it is opened below.
    prepare: (home) => mkdir(path.join(home, "project")).then(() => {}),
  });
  await signIn(app);
  await openProject(app.page, path.join(app.home, "project"));
});
// If the start failed, app is still unset and there is nothing to stop.
afterAll(() => app?.stop());

async function faults(): Promise<string[]> {
  const { page } = app;
  // Evaluated before each run, so the judge is there even after the page has been loaded anew.
  await page.evaluate(judge);
  const { violations } = await page.evaluate(() =>
    // Code and terminals change their colours with the user's choice, not with the page's mark.
    window.axe.run(
      { exclude: [".monaco-editor", ".xterm"] },
      { runOnly: ["wcag2a", "wcag2aa", "wcag21a", "wcag21aa", "wcag22aa"] },
    ),
  );
  // One line for each faulty element, made of the rule's id and the element's selector, so a
  // failed comparison with the empty list names what to look at.
  return violations.flatMap(({ id, nodes }) => nodes.map(({ target }) => `${id}: ${target.join(" ")}`));
}

/**
 * The keys become test names and the functions bring up the pages. Their order matters: the first
 * asks for hello.py, which Editor View later opens from the tree.
 */
const open = {
  async "home with a thread"() {
    const { page } = app;
    await page.locator("textarea").click();
    await page.keyboard.type("create hello.py that prints hi");
    await page.keyboard.press("Enter");
    await page.locator('aria/Yes, trust folder[role="button"]').click();
    // Waits for the agent's work to show before the next page is opened, so that the judge sees a
    // filled thread.
    await page.waitForSelector(".commit-chip");
    await runCommand(page, "canvas tab");
    await page.waitForSelector(".cv-home");
  },
  "a suite": () => app.page.locator(".aw-nav ::-p-text(Manage)").click(),
  settings: () => runCommand(app.page, "settings: agents"),
  async "Editor View"() {
    await app.page.keyboard.press("Escape");
    await app.page.locator(".aw-editor-view").click();
    await app.page.locator(".fx-tree ::-p-text(hello.py)").click();
    await app.page.waitForSelector(".epane .monaco-editor");
  },
};

// Shows the page once and then changes only the theme mark on the root element, so the three
// themes are judged on the same content. The theme is the failure message, which tells which
// colours were at fault.
it.each(Object.entries(open))("%s", async (_name, show) => {
  await show();
  for (const theme of ["dark", "light", "grey"]) {
    await app.page.evaluate((name) => document.documentElement.setAttribute("data-theme", name), theme);
    // Colours take a moment to change, and lists to fill.
    await expect.poll(faults, { message: theme }).toEqual([]);
  }
});

it("goes on at the next row when the focused one has been deleted by keys", async () => {
  const { page } = app;
  await pressNamed(page, "Agents View");
  await pressElement(page, ".aw-nav ::-p-text(Spaces)");
  await pressElement(page, ".side-entry ::-p-text(Drive)");
  // Two folders are needed: one is deleted, and the other is the row that must receive the focus.
  for (const name of ["Drafts", "Letters"]) {
    await pressNamed(page, "Folder");
    await answerPrompt(app, name);
    await page.waitForSelector(`.drive-place ::-p-text(${name})`);
  }
  // Focused and pressed by keyboard, because a deleted button takes the focus with it and would
  // leave a keyboard user at the top of the page.
  await page.focus(".drive-place button::-p-text(Delete)");
  await page.keyboard.press("Enter");
  await pressElement(page, ".modal-foot ::-p-text(Delete)");
  // Asks for the row itself, not a button inside it, to be the active element, and waits because
  // the list changes after the dialog closes.
  const isOnRow = () => page.waitForFunction(() => document.activeElement?.matches(".drive-place"));
  await isOnRow();
  // Opening the command palette moves the focus away and closing it must bring it back, which
  // shows that the row can be returned to after the deletion.
  await page.keyboard.down("Control");
  await page.keyboard.press("k");
  await page.keyboard.up("Control");
  await page.waitForSelector(".palette input:focus");
  await page.keyboard.press("Escape");
  await isOnRow();
});
