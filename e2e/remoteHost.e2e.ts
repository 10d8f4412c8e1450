/** A day on another computer: its folder, an agent there, a connection that breaks and comes back. */
import { existsSync } from "node:fs";
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import http from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir, userInfo } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { startScriptedModel } from "../tarnwick-orchestrator/testing/scriptedModel.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { type SshHost, servicesOn, startSshHost } from "./sshHost.ts";
import { chooseFolder, fillIn, pressElement, pressNamed, runCommand, signIn } from "./userSteps.ts";

let app: Tarnwick;
/** Of the user on this computer. */
let home: string;
/**
 * `host` is declared further down, which works because this runs from `beforeAll` after the host
 * has been started. The same `home` at each start is what a restart needs.
 */
const start = async () => {
  app = await startTarnwick({ home, env: { PATH: host.path, TARNWICK_MODELS_URL: "practice" } });
};
let host: SshHost;
let project: string;
/** A path that both computers have, with another disk behind it on the host. */
let twin: string;
/** Only root may give the host a disk of its own. */
const hasTwin = userInfo().uid === 0;
/** Packing the service and bringing it to the host. */
const INSTALL_MS = 90_000;

// The order matters: the twin folder must exist before the host can get its disk, and the host
// must run before the application gets its PATH. The limit is twice the installation time because
// opening the folder may use up one of them alone.
beforeAll(async () => {
  twin = await mkdtemp(path.join(tmpdir(), "twin-"));
  host = await startSshHost(hasTwin ? { disk: twin } : {});
  // Both sides start with the same text, so a later difference shows which of the two was written
  // to.
  for (const disk of [twin, host.disk]) await writeFile(path.join(disk, "note.txt"), "as it was\n");
  project = path.join(host.home, "code", "shop");
  await mkdir(path.join(project, ".git"), { recursive: true });
  await writeFile(path.join(project, "prices.txt"), "apples 2\n");
  // As most distributions have it: what follows is for the user's own shell.
  const startUp = "case $- in *i*) ;; *) return;; esac\nexport PATH=$PATH:$HOME/tools SEASON=autumn\n";
  // A shell without "i" in `$-` returns at the first line and gets neither the tools folder nor
  // SEASON. The `season` command thus prints "autumn" just where the environment comes from an
  // interactive shell.
  await writeFile(path.join(host.home, ".bashrc"), startUp);
  await writeFile(path.join(host.home, ".profile"), ". ~/.bashrc\n");
  await mkdir(path.join(host.home, "tools"));
  await writeFile(path.join(host.home, "tools/season"), "#!/bin/sh\necho $SEASON\n", { mode: 0o755 });
  home = await mkdtemp(path.join(tmpdir(), "here-"));
  await start();
  await signIn(app);
  // Nothing below can work without it.
  await openOnHost();
}, 2 * INSTALL_MS);
afterAll(async () => {
  await app?.stop();
  // The services on the host go on when the application stops, so they are ended here by their
  // process id, before the host is removed.
  for (const { pid } of servicesOn(host)) process.kill(pid);
  host.remove();
  for (const folder of [twin, home])
    await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

const press = (name: string) => pressNamed(app.page, name);
/**
 * Looks through the text of the whole page, what the user typed included. A pattern must not be
 * met by the prompt alone.
 */
const shows = (text: string | RegExp) =>
  expect.poll(() => app.page.$eval("body", (body) => body.textContent)).toMatch(text);
/**
 * Gives null for a file that does not exist, which keeps it apart from an empty one. A poll for ""
 * thus waits until the file has been created.
 */
const read = (name: string) => readFile(path.join(project, name), "utf8").catch(() => null);

async function disappear(): Promise<void> {
  // Returning before the window has noticed would let the next step run on a connection that still
  // seems fine.
  host.disappear();
  await app.page.waitForSelector("::-p-text(reconnecting…)");
}

/** The computer tells its windows that it has a network again. */
async function reappear(): Promise<void> {
  // The host is back before the event is sent, so that an attempt set off by the event finds it.
  await host.comeBack();
  await app.page.evaluate(() => window.dispatchEvent(new Event("online")));
}

/**
 * The default is evaluated at each call, so it is the present application even after a restart. A
 * second one can be passed instead.
 */
async function say(text: string, { page } = app): Promise<void> {
  await page.locator(".composer textarea").click();
  // Inserts the text in one go without key events, so that Enter is the one key the composer gets.
  await page.keyboard.sendCharacter(text);
  await page.keyboard.press("Enter");
}

/** Without a folder, the one that the dialog offers. */
async function openOnHost(folder?: string, { page } = app): Promise<void> {
  await runCommand(page, "connect via ssh");
  await fillIn(page, 'aria/Host[role="textbox"]', host.address);
  // This name differs from the one pressed below by its ellipsis: it leads to the choice of a
  // folder, the other opens it.
  await pressNamed(page, "Open Remote Workspace…");
  if (folder) await fillIn(page, 'aria/Remote folder[role="textbox"]', folder);
  else await pressElement(page, ".ssh-places ::-p-text(code/shop)");
  await pressNamed(page, "Open Remote Workspace");
  // While the dialog is open without an error, this gives undefined and the wait goes on. It ends
  // when the dialog closes or an error appears, and the assertion then shows the error's own text
  // instead of a mere timeout.
  const outcome = await page.waitForFunction(
    () => (document.querySelector(".ssh") ? document.querySelector(".ssh-error")?.textContent : "connected"),
    { timeout: INSTALL_MS },
  );
  expect(await outcome.jsonValue()).toBe("connected");
  await page.waitForSelector(".aw-folder");
}

it("lets an agent in a folder of the host go on while the connection is lost", async () => {
  const { page } = app;
  // The command creates `begun`, waits for a file `gone` and then writes `ended.txt`. The test can
  // thus hold it open for as long as the connection is down.
  await say(
    'append "pears 3" to prices.txt then run `touch begun; until test -e gone; do sleep 0.2; done; season > ended.txt`',
  );
  await press("Yes, trust folder");
  await pressElement(page, "aria/Allow");
  // An empty text means that `touch` has run. Before that, `read` gives null.
  await expect.poll(() => read("begun")).toBe("");
  expect(await read("prices.txt")).toBe("apples 2\npears 3\n");
  const served = path.join(app.userData, "cloud/downloads");
  expect(existsSync(served), "what runs there comes from this computer, not from a team's server").toBe(
    false,
  );
  await disappear();
  // Written while the connection is down, so the command can end only now. What it leaves in
  // `ended.txt` proves that it went on without this computer.
  await writeFile(path.join(project, "gone"), "");
  await expect.poll(() => read("ended.txt")).toBe("autumn\n");
  await reappear();
  // The outcome came about while nobody was connected and has to be delivered afterwards.
  await shows(/exit 0|ran without an error/);
  await page.waitForFunction(() => !document.querySelector('[aria-label="Stop the agent"]'), {
    timeout: 60_000,
  });
});

it("works on the host beside another computer of the same user: each has its own agents and models", async () => {
  const { page } = app;
  // Kept to check later that the second computer neither replaced nor restarted this service.
  const [mine] = servicesOn(host);
  await pressElement(page, ".aw-nav .aw-entry");
  // Goes on until `other` exists, so this agent is still busy while the second computer connects
  // and works.
  await say("run `until test -e other; do sleep 0.2; done; echo went on > first.txt`");
  await pressElement(page, "aria/Allow");
  const model = await startScriptedModel(() => ({ text: "I am the other computer's model." }));
  // Started without a `home`, so it does not share the first one's data, and with a model of its
  // own.
  const other = await startTarnwick({ env: { PATH: host.path, TARNWICK_MODELS_URL: model.url } });
  try {
    await signIn(other);
    await openOnHost(undefined, other);
    expect(servicesOn(host)).toHaveLength(2);
    expect(servicesOn(host)).toContainEqual(mine);
    await say("Who are you?", other);
    await pressNamed(other.page, "Yes, trust folder");
    await other.page.waitForSelector("::-p-text(I am the other computer's model.)");
    // Destructured, as a copy of the number: `requests` itself may still grow.
    const { length } = model.requests;
    await writeFile(path.join(project, "other"), "");
    await expect.poll(() => read("first.txt")).toBe("went on\n");
    await shows(/exit 0|ran without an error/);
    // The first computer's agent has finished in the meantime. An unchanged count shows that it
    // did not ask the other computer's model.
    expect(model.requests).toHaveLength(length);
  } finally {
    await other.stop();
    await model.stop();
  }
});

it("is on the host again after a restart, and chooses its folders there", async () => {
  await app.stop();
  await start();
  const { page } = app;
  // Neither a sign-in nor the connection dialog comes before this: the folder must return by
  // itself.
  await page.waitForSelector(`.aw-folder[data-tip*="${project}"]`);
  await pressElement(page, ".aw-nav .aw-entry");
  await pressElement(page, ".composer ::-p-text(+ Folder)");
  // Goes to the folder above, where the project is then picked by its name.
  await pressElement(page, ".host-folders ::-p-text(Up)");
  await pressElement(page, ".host-folder-list ::-p-text(shop)");
  await press("Choose");
  await page.waitForSelector(`[data-tip*="Also works in: ssh://${host.address}${project}"]`);
  await say('say "back again"');
  // The prompt contains the words once, so one match would prove nothing. The second must come
  // from the agent's reply.
  await shows(/back again[\s\S]*back again/);
});

it("shows the host's web pages, files and a shell in its folder, also after a reload", async () => {
  const { page } = app;
  const site = http.createServer((_request, reply) => {
    reply.setHeader("content-type", "text/html").end("<h1>Fruit shop</h1>");
  });
  // Port 0 lets the system pick a free one, which is read from `address()` when the page is
  // opened.
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  try {
    await runCommand(page, "open browser tab");
    const address = await page.waitForSelector(".browser-address input, input.browser-address");
    // Three clicks select what is in the field, so the typed address replaces it.
    await address?.click({ count: 3 });
    await page.keyboard.type(`http://localhost:${(site.address() as AddressInfo).port}/`);
    await page.keyboard.press("Enter");
    const frame = await (await page.waitForSelector(".browser-frame"))?.contentFrame();
    await frame?.waitForSelector("text/Fruit shop");
  } finally {
    site.close();
    // `close` just stops new connections. Those that the browser keeps alive are ended here.
    site.closeAllConnections();
  }

  await press("Editor View");
  await page.locator(".fx-tree ::-p-text(prices.txt)").click();
  const chip = `.estatus-item ::-p-text(${host.address})`;
  await page.waitForSelector(chip);
  await page.reload();
  await page.waitForSelector(chip);
  // The editor may show a space as a non-breaking one, which `\s` matches and a plain space would
  // not.
  await shows(/pears\s3/);
  const shell = () => page.$eval(".eterms-view .xterm-rows", (rows) => rows.textContent?.trim());
  // Waits for the first output of the shell, as keys typed before it is ready could be lost.
  await expect.poll(shell).toBeTruthy();
  await page.locator(".eterms-view .xterm").click();
  await page.keyboard.type("pwd > where.txt\r");
  // The check reads the file on the host's disk, which shows where the shell ran and not just what
  // the terminal displays.
  await expect.poll(() => read("where.txt")).toBe(`${project}\n`);

  await disappear();
  // Unlike the agent's command, the shell does not survive the break: it has to be started again
  // with Enter.
  await expect.poll(shell).toMatch(/Enter starts it again\.$/);
  await reappear();
  await page.waitForSelector("::-p-text(reconnecting…)", { hidden: true });
  await page.locator(".eterms-view .xterm").click();
  // The first Enter starts the shell again, and the rest is typed into the new one. It must open
  // in the same folder as before.
  await page.keyboard.type("\rpwd > again.txt\r");
  await expect.poll(() => read("again.txt")).toBe(`${project}\n`);

  await pressElement(page, chip);
  await pressElement(page, "aria/Close Remote Connection");
  await page.waitForFunction(() => !document.querySelector(".fx-tree")?.textContent.includes("prices.txt"));
});

it.runIf(hasTwin)(
  "keeps a folder apart from the one of the same path here",
  async () => {
    const { page } = app;
    const pressAnywhere = () => pressElement(page, '[data-tip="Run Tarnwick anywhere…"]');
    // The host's own file behind the shared path. The one on this computer is read through `twin`.
    const onHost = () => readFile(path.join(host.disk, "note.txt"), "utf8");
    const openNote = async () => {
      // While the tree is still being read, a row may be renewed between the two clicks.
      await vi.waitFor(async () => {
        await page.locator(".fx-tree ::-p-text(note.txt)").click({ count: 2 });
        // The text typed later goes to whatever has the focus, so the editor must have it before
        // this returns.
        await page.waitForSelector(".epane .monaco-editor.focused", { timeout: 5000 });
      });
    };
    // Does not use `disappear`, which waits for the notice first: here the text must be typed
    // right after the cut, before the window has noticed.
    const typeWhileAway = async (text: string) => {
      host.disappear();
      await page.keyboard.type(text);
      await page.waitForSelector("::-p-text(reconnecting…)");
    };
    await press("Agents View");
    await pressAnywhere();
    await pressElement(page, ".run-on ::-p-text(Open Folder…)");
    // The folder of this computer is opened first, then the one of the same path on the host, so
    // that the two could be mixed up.
    await chooseFolder(page, twin);
    await page.waitForSelector(`.aw-folder[data-tip="${twin}"]`);
    await openOnHost(twin);
    await pressElement(page, ".aw-nav ::-p-text(New Agent)");
    await say('append "pears" to note.txt');
    await press("Yes, trust folder");
    await expect.poll(onHost).toContain("pears");

    await press("Editor View");
    await openNote();
    await typeWhileAway("kept ");
    await page.waitForSelector("::-p-text(Not saved)");
    await reappear();
    // Nothing is pressed to save: the text kept in the editor must reach the host by itself once
    // the connection is back.
    await expect.poll(onHost, { timeout: 60_000 }).toContain("kept");

    // This time the connection stays down, and the test moves to the local folder with the text
    // still unsaved.
    await typeWhileAway("left behind ");
    await press("Agents View");
    await pressAnywhere();
    await pressElement(page, `.run-on [data-tip="${twin}"]`);
    await shows(`This ran on ${host.address}`);
    await press("Editor View");
    // The tree may still be that of the host.
    const opened = async () => {
      await openNote();
      return page.$eval(".epane .view-lines", (lines) => lines.textContent);
    };
    // Matches the whole text, so any of "pears", "kept" or "left behind" in the local file's
    // editor would fail it.
    await expect.poll(opened).toMatch(/^as\sit\swas$/);
    // The disk is checked as well, since an editor could show the right text while the wrong file
    // had been written.
    expect(await readFile(path.join(twin, "note.txt"), "utf8")).toBe("as it was\n");
  },
  240_000,
);
