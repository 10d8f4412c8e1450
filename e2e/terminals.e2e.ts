/** Terminals over the end of the application. */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import os from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { chooseFolder, openProject, pressNamed, runCommand, signIn } from "./userSteps.ts";

/**
 * Opens terminals in the folders of a small project, restarts the application and checks which of
 * them return and in what state. The tests share one application and one home and run in order:
 * the later ones build on the trust given and the terminals left by the first. The helpers read
 * `app` at each call, so they go on working after the restart has replaced it.
 */
let app: Tarnwick;
let home: string;
let project: string;

beforeAll(async () => {
  // The home is made here and handed over, because two starts of the application have to share it.
  home = await mkdtemp(path.join(os.tmpdir(), "tarnwick-e2e-"));
  project = path.join(home, "shop");
  for (const folder of ["api", "old", "web"]) {
    await mkdir(path.join(project, folder), { recursive: true });
    await writeFile(path.join(project, folder, "notes.txt"), "Notes\n");
  }
  execFileSync("git", ["init", "-q", project]);
  app = await startTarnwick({ home });
  await signIn(app);
  await openProject(app.page, project);
});
afterAll(async () => {
  await app?.stop();
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

const press = (name: string, role?: string) => pressNamed(app.page, name, role);
/**
 * Rows of the terminal in view; the hidden ones would match too.
 */
const SHELL = ".eterms-view:not([hidden]) .xterm-rows";
/**
 * Titles in the order of the tabs, with a star behind the selected one, as in `["Terminal 1",
 * "old", "api*"]`.
 */
const terminals = () =>
  app.page.$$eval(".eterms-tab [role=tab]", (tabs) =>
    tabs.map((tab) => `${tab.textContent}${tab.ariaSelected === "true" ? "*" : ""}`),
  );

/**
 * Returns when the new terminal has the focus, so that what a test types next goes there.
 */
async function openIn(folder: string): Promise<void> {
  await app.page.locator(`.eside [role="treeitem"] ::-p-text(${folder})`).click({ button: "right" });
  await press("Open in Terminal", "menuitem");
  await app.page.waitForSelector(".eterms-view:not([hidden]) .xterm textarea:focus");
}

it("brings back the terminals that were open, each in its folder with a new shell", async () => {
  await runCommand(app.page, "new terminal");
  // The first shell in a folder waits.
  await press("Trust Folder…");
  await press("Yes, trust folder");
  await app.page.waitForSelector(".dock .xterm textarea:focus");
  await press("Editor View");
  await app.page.waitForSelector(SHELL);
  for (const folder of ["old", "api", "api"]) await openIn(folder);
  // Takes this shell out of its folder and gives it a background job. After the restart, a shell
  // that stands in `api` with no jobs must therefore be a new one.
  await app.page.keyboard.type("cd /; sleep 600 & echo be''gun\r");
  await app.page.waitForSelector(`${SHELL} ::-p-text(begun)`);
  // The third tab is the first of the two for `api`; the selected fourth one stays.
  await app.page.locator('.eterms-tab:nth-child(3) [aria-label="Close terminal"]').click();
  await expect.poll(terminals).toEqual(["Terminal 1", "old", "api*"]);

  await press("Agents View");

  await app.stop();
  // The folder disappears while the application is down, so its terminal has nowhere to return to
  // and is missing from the list below.
  await rm(path.join(project, "old"), { recursive: true });
  app = await startTarnwick({ home });
  // Which prompt the shell shows depends on the machine.
  await app.page.waitForFunction(() => document.querySelector(".dock .xterm-rows")?.textContent?.trim());
  // A shell that nobody has asked for takes no keys.
  await app.page.waitForSelector(".composer textarea:focus");
  await press("Editor View");
  await app.page.waitForSelector(SHELL);
  expect(await terminals()).toEqual(["Terminal 1", "api*"]);
  await app.page.focus(".eterms-view:not([hidden]) .xterm textarea");
  await app.page.keyboard.type('echo "in $PWD with $(jobs | wc -l)"\r');
  await app.page.waitForSelector(`${SHELL} ::-p-text(in ${path.join(project, "api")} with 0)`);
});

/**
 * Sends the drag through the browser's debugging protocol, which can carry real file paths; a
 * script in the page couldn't. The three events come in the order of a real drag, all at the same
 * point.
 */
async function dropOn(selector: string, files: readonly string[]): Promise<void> {
  const target = await app.page.waitForSelector(selector);
  if (!target) throw new Error(`There is no ${selector}.`);
  const { x, y } = await target.clickablePoint();
  const session = await app.page.createCDPSession();
  const data = { items: [], files: [...files], dragOperationsMask: 1 };
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await session.send("Input.dispatchDragEvent", { type, x, y, data });
}

it("puts the paths of dropped files behind what is typed", async () => {
  const { page } = app;
  // The first name has a space and an apostrophe, to test the quoting. No such file exists: only
  // its path matters.
  const files = ["it's new.txt", "notes.txt"].map((name) => path.join(project, "api", name));
  // Typed into the terminal that the test before has left focused. `printf` puts brackets around
  // each argument, so a badly quoted path would fall into several pairs.
  await page.keyboard.type("printf '[%s]' ");
  await dropOn(".eterms-view:not([hidden]) .term", files);
  // The rows hold no-break spaces, which would never equal the plain ones expected. Joining their
  // text also undoes the wrapping of long lines.
  const shown = () => page.$eval(SHELL, (rows) => rows.textContent?.replaceAll("\u00a0", " "));
  await expect.poll(shown).toContain("notes.txt'");
  // Slashes become plus signs, so the expected text can't be found in the command itself:
  // `/a/b.txt` must show as `[+a+b.txt]`.
  await page.keyboard.type("| tr / +\r");
  await expect.poll(shown).toContain(files.map((file) => `[${file.replaceAll("/", "+")}]`).join(""));
});

it("marks a composer only while files are held over it", async () => {
  await dropOn(".composer", [path.join(project, "api", "notes.txt")]);
  await app.page.waitForSelector(".composer ::-p-text(notes.txt)");
  // The file's name has appeared by now, so the drop has been handled and no sign of hovering may
  // be left.
  expect(await app.page.$(".composer:is([data-drop-hover], .is-drop-hover)")).toBeNull();
});

it("starts the shell of a trusted project's folder that is opened by itself", async () => {
  await press("Open Folder");
  // `web` lies within the project trusted in the first test. No question is answered here, so the
  // shell has to start without one.
  await chooseFolder(app.page, path.join(project, "web"));
  await expect.poll(terminals).toEqual(["api", "Terminal 2*"]);
  await app.page.locator(SHELL).click();
  await app.page.keyboard.type('echo "in $PWD"\r');
  await app.page.waitForSelector(`${SHELL} ::-p-text(in ${path.join(project, "web")})`);
});
