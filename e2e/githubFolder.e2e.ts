/** Two people change one file on GitHub, and the one in the window has no clone of it. */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type FakeGitHub, startFakeGitHub } from "../src/services/testing/fakeGitHub.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, pressElement, pressNamed, runCommand, signIn } from "./userSteps.ts";

let app: Tarnwick;
let github: FakeGitHub;
/**
 * The fake server gets this very object as the content of the branch, so assigning an entry here
 * acts as a colleague's push, and what the application commits can be read back from it.
 */
const files: Record<string, string | Buffer> = { "README.md": "# Web\n\ntwo\n\nthree\n" };

beforeAll(async () => {
  github = await startFakeGitHub();
  github.tokens = { good: "ada" };
  github.repos = { "acme/web": { branches: { main: {}, "feature/login": files } } };
  app = await startTarnwick();
  await signIn(app);
});
afterAll(async () => {
  // If `beforeAll` fails half-way, one of the two may be unset, and the other still has to be
  // closed.
  await app?.stop();
  await github?.close();
});

const press = (name: string, role?: string) => pressNamed(app.page, name, role);
const fill = (name: string, text: string) => fillIn(app.page, `aria/${name}[role="textbox"]`, text);

async function pressWithControl(key: "End" | "s") {
  await app.page.keyboard.down("Control");
  await app.page.keyboard.press(key);
  await app.page.keyboard.up("Control");
}

it("commits the user's line and keeps the one that a colleague has pushed meanwhile", async () => {
  const { page } = app;
  await runCommand(page, "clone from github");
  await fill("Host", github.host);
  await fillIn(page, '[role="dialog"] input[type="password"]', "good");
  await press("Sign in");
  await page.waitForSelector("::-p-text(Connected to GitHub as ada)");
  await page.keyboard.press("Escape");
  // The link goes to a second launch, which hands it to the running window and exits; the wait
  // here is for that exit.
  await app.launchAgain("tarnwick://open?owner=acme&repo=web&ref=feature/login");
  await press("Open");
  await page.waitForSelector(".aw-folder");
  await press("Editor View");
  await pressElement(page, "::-p-text(README.md)");
  await page.locator(".monaco-editor .view-line").click();
  // The caret goes behind the last line break, so the typed text becomes a new last line.
  await pressWithControl("End");
  await page.keyboard.type("my line\n");
  await pressWithControl("s");
  // The edit must be stored while the branch still has the old text; otherwise the change below
  // would not be a conflict.
  await page.waitForFunction(() => localStorage.getItem("tarnwick.virtualScm.pending")?.includes("my line"));

  files["README.md"] = "# Web of a colleague\n\ntwo\n\nthree\n";
  await press("Source Control");
  await fill("Commit message", "Mine");
  await press("Commit (1)");
  await page.waitForSelector("::-p-text(so nothing was committed)");
  expect(String(files["README.md"])).not.toContain("my line");
  await press("Reload");
  await page.waitForSelector("::-p-text(Up to date with the branch.)");
  await press("Commit (1)");
  // The first line is the colleague's and the last one the user's, so both changes have survived.
  await expect.poll(() => String(files["README.md"])).toBe("# Web of a colleague\n\ntwo\n\nthree\nmy line\n");

  // The override is not taken back, so this has to remain the last step.
  github.override = (_request, response) => response.writeHead(503).end();
  await press("Explorer");
  await page.reload();
  await page.waitForSelector("::-p-text(GitHub has trouble at the moment.)");
});
