/** The real window on its main paths: signing in, a folder, the palette, menus, a theme, a phone. */
import { execFileSync } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { strToU8, zipSync } from "fflate";
import type { KeyInput, Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { comeBack, openProject, pressNamed, runCommand, signIn, trustFolders } from "./userSteps.ts";

/**
 * Takes one window through its main paths, mostly by keys, palette commands and accessible names,
 * with a finished agent laid into its data folder. The tests share `app` and run in order, each on
 * what the earlier ones have left: the terminal program started in one outlives reloads and a
 * closed window in the next and is ended only by signing out, and the last test begins signed out.
 * Much of the care goes into timing: listeners are set before the step that sets them off, and
 * changes are polled for.
 */
const SESSION = {
  id: "agent-1",
  title: "Say hello",
  goal: "Say hello",
  sessionId: null,
  status: "completed",
  events: [],
  lanes: {},
  createdAt: Date.now() - 60_000,
  finishedAt: Date.now() - 50_000,
};

let app: Tarnwick;
let cookie: string;
beforeAll(async () => {
  app = await startTarnwick({
    prepare: async (home) => {
      await mkdir(path.join(home, "project"));
      await mkdir(path.join(home, "data", "sessions"), { recursive: true });
      // The file is named after the session's id. Later the palette finds this agent by its title
      // "Say hello", and the phone addresses it as agent-1.
      await writeFile(path.join(home, "data", "sessions", "agent-1.json"), JSON.stringify(SESSION));
    },
  });
  // Kept for the requests of the phone test. Later sign-ins do not renew it, so a test that needs
  // it has to run before the sign-outs further down.
  cookie = await signIn(app);
});
afterAll(() => app?.stop());

const theme = () => app.page.evaluate(() => document.documentElement.dataset.theme);
/**
 * A callback of requestAnimationFrame runs before its frame is painted, so only the second one
 * tells that a whole frame has passed.
 */
const nextFrame = (page: Page) =>
  page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))));
const root = () => app.page.$eval(".aw-folder", (line) => line.getAttribute("data-tip"));

it("opens a folder and names the window after it", async () => {
  const { page, home } = app;
  await openProject(page, path.join(home, "project"));
  expect(await root()).toBe(path.join(home, "project"));
  expect(await page.title()).toBe("project — Tarnwick");
  await trustFolders(page, path.join(home, "project"));
});

it("changes settings from the palette and keeps them over a reload", async () => {
  const { page } = app;
  await runCommand(page, "grey theme");
  await runCommand(page, "zoom in");
  expect(await theme()).toBe("grey");
  await page.reload();
  await page.waitForSelector(".aw");
  expect(await theme()).toBe("grey");
  // Zooming in raises the pixel ratio above 1. It is polled because the zoom may be set only after
  // the page has drawn itself.
  await expect.poll(() => page.evaluate(() => devicePixelRatio)).toBeGreaterThan(1);
  // Puts the scale back for the tests that follow, which use the same window.
  await runCommand(page, "reset zoom");
});

it("has no page to go back to but its own", async () => {
  // The page's own `history` tells only how many entries there are; their addresses come from the
  // DevTools protocol.
  const browser = await app.page.createCDPSession();
  const { entries } = await browser.send("Page.getNavigationHistory");
  // Exactly one entry may be there. A blank page before it would make the list "about:", "https:"
  // and fail.
  expect(entries.map(({ url }) => new URL(url).protocol)).toEqual(["https:"]);
});

it("still asks after the page was loaded anew", async () => {
  const { page } = app;
  await runCommand(page, "open folder");
  await page.waitForSelector('aria/Folder[role="textbox"]');
  // What the shell says is there before the document has its first element.
  const { identifier } = await page.evaluateOnNewDocument(() => {
    // A busy loop and not a timer: it holds the page's thread, so for 300 ms none of the page's
    // own scripts can run and listen.
    for (const end = Date.now() + 300; Date.now() < end; );
  });
  await page.reload();
  // Otherwise each later load in this file would be held up as well.
  await page.removeScriptToEvaluateOnNewDocument(identifier);
  // This can only succeed if the reloaded page has put the shell's question on the screen again.
  await pressNamed(page, "Cancel");
  await page.waitForSelector('aria/Folder[role="textbox"]', { hidden: true });
});

it("loads a page to its end that Escape has broken off", async () => {
  const { page } = app;
  const browser = await page.createCDPSession();
  await browser.send("Page.enable");
  // Marks the old page's element. The new page draws one without the mark, so the wait at the end
  // cannot be met by the page that is about to go.
  await page.evaluate(() => document.querySelector(".aw")?.setAttribute("data-former", ""));
  // Before the page has a script that could keep the key away, it does this.
  const stopLoading = () =>
    browser.send("Page.stopLoading").then(
      () => true,
      () => false,
    );
  // Has to listen before the reload is asked for, as the event comes once. It settles with the
  // poll inside it, so waiting for it means waiting until a stop was accepted, tried every 5 ms.
  const hasStopped = new Promise<void>((resolve) => {
    // In the very moment in which a page takes the place of another, nobody can stop it.
    browser.once("Page.frameNavigated", () => resolve(expect.poll(stopLoading, { interval: 5 }).toBe(true)));
  });
  await runCommand(page, "reload window");
  await hasStopped;
  await page.waitForSelector(".aw:not([data-former])");
});

it("leads by keys from module to module, and to where the user can write", async () => {
  const { page } = app;
  const pressModuleKey = async (place: number) => {
    await page.keyboard.down("Control");
    await page.keyboard.down("Alt");
    await page.keyboard.press(`Digit${place}` as KeyInput);
    await page.keyboard.up("Alt");
    await page.keyboard.up("Control");
  };
  await pressModuleKey(7);
  await page.locator("aria/Connect[role='heading']").wait();
  // The palette opens before the composer, which comes up under it, takes the keys.
  await page.evaluate(() => {
    const press = (init: KeyboardEventInit) =>
      document.body.dispatchEvent(new KeyboardEvent("keydown", { bubbles: true, ctrlKey: true, ...init }));
    // Both keys are sent from within the page, the second in the very next timer. Keys sent one by
    // one from outside would leave the composer time to take the focus first.
    press({ altKey: true, key: "1", code: "Digit1" });
    setTimeout(() => press({ key: "k" }));
  });
  await page.locator(".composer textarea").wait();
  await page.waitForSelector(".palette");
  // Gives the composer time to take the focus wrongly; only then does it mean something that the
  // palette's field has it.
  await nextFrame(page);
  await page.waitForSelector(".palette input:focus");
  await page.keyboard.press("Escape");
  await page.waitForSelector(".palette", { hidden: true });

  await runCommand(page, "plan mode");
  // After each of these commands the focus has to be in a text field, so the user can write on
  // without a click.
  await page.waitForSelector(".composer textarea:focus");
  expect(await page.$eval(".composer-mode", (chip) => chip.textContent)).toBe("Plan");
  await runCommand(page, "say hello");
  await page.waitForSelector(".thread textarea:focus");
  await runCommand(page, "new agent");
  await page.waitForSelector(".composer textarea:focus");
  expect(await page.$(".thread")).toBeNull();
});

/** Elements to try keys on, before everything else. */
const showTrial = (html: string) =>
  app.page.evaluate((elements) => {
    // Each test that uses this removes `#trial` at its end. A second one left standing would share
    // the id, and selectors would find the old one.
    const trial = document.createElement("section");
    trial.id = "trial";
    trial.style.cssText = "position: fixed; inset: 99px 0 0; background: Canvas";
    trial.innerHTML = elements;
    document.body.append(trial);
  }, html);

it("lets go of a caret whose text or field is gone, and of nothing else", async () => {
  const { page } = app;
  await showTrial(`
      <p class="selectable"><b>Going</b></p> <input value="Going"> <textarea>Hidden</textarea>
      <p class="selectable"><i>Staying</i></p>`);
  const selection = () => page.evaluate(() => getSelection()?.type);
  const change = (selector: string, style: string) =>
    page.$eval(`#trial ${selector}`, (element, css) => element.setAttribute("style", css), style);
  for (const going of ["b", "input", "textarea"]) {
    await page.click(`#trial ${going}`);
    await nextFrame(page);
    expect(await selection()).toBe("Caret");
    // Puts the caret before the "H", which decides what the typing further down gives.
    if (going === "textarea") await page.keyboard.press("Home");
    await page.$eval(`#trial ${going}`, (element) => {
      const block = element.closest("p") ?? element;
      // The textarea is only hidden, since it is needed again below; the other two are removed,
      // the bold text together with its paragraph.
      if (element.matches("textarea")) block.setAttribute("style", "display: none");
      else block.remove();
    });
    await expect.poll(selection, { message: going }).toBe("None");
  }

  // An empty style shows the textarea again. The caret returns to its start, so typing "Not "
  // turns "Hidden" into "Not Hidden".
  await change("textarea", "");
  await page.focus("#trial textarea");
  await page.keyboard.type("Not ");
  expect(await page.$eval("#trial textarea", ({ value }) => value)).toBe("Not Hidden");

  // A double click selects the word and takes the focus from the textarea. Hiding that field
  // afterwards must not cost the user this selection.
  await page.click("#trial i", { count: 2 });
  await change("textarea", "display: none");
  await nextFrame(page);
  expect(await page.evaluate(() => String(getSelection()))).toBe("Staying");
  await page.$eval("#trial", (trial) => trial.remove());
});

it("leaves the caret in the next field, however late the browser tells of it", async () => {
  const { page } = app;
  await page.evaluate(() => {
    const [before, next] = [document.createElement("input"), document.createElement("input")];
    next.id = "next";
    document.body.append(before, next);
    before.focus();
  });
  await nextFrame(page);
  await page.evaluate(() => {
    // Swallows the next selectionchange before listeners on the document get it, which stands for
    // a browser that tells of the move too late.
    addEventListener("selectionchange", (event) => event.stopImmediatePropagation(), {
      capture: true,
      once: true,
    });
    const next = document.querySelector<HTMLElement>("#next");
    // The focused field goes and the next one gets the focus within one script, so no event can
    // come in between.
    next?.previousElementSibling?.remove();
    next?.focus();
  });
  // Leaves time for a late clean-up, which could take the caret from the new field.
  await nextFrame(page);
  await nextFrame(page);
  // Without it, what the user types is lost.
  expect(await page.evaluate(() => getSelection()?.type)).toBe("Caret");
  await page.$eval("#next", (field) => field.remove());
});

it("takes back nothing in a field that the user has left", async () => {
  const { page } = app;
  await showTrial("<textarea></textarea> <input> <button>Elsewhere</button>");
  await page.type("#trial textarea", "Staying");
  // The textarea comes last because there the undo really works and empties it; the two rows
  // before need the text still in place.
  for (const [where, left] of [
    ["button", "Staying"],
    ["input", "Staying"],
    ["textarea", ""],
  ]) {
    await page.focus(`#trial ${where}`);
    await page.keyboard.down("Control");
    await page.keyboard.press("z");
    await page.keyboard.up("Control");
    // The place stands on both sides so that a failure names it.
    expect([where, await page.$eval("#trial textarea", ({ value }) => value)]).toEqual([where, left]);
  }
  await page.$eval("#trial", (trial) => trial.remove());
});

it("takes commands of the menu bar", async () => {
  const { page } = app;
  await page.locator('aria/File[role="menuitem"]').click();
  await page.locator('aria/Settings…[role="menuitem"]').click();
  await page.waitForSelector(".settings-window input:focus");
  await page.keyboard.press("Escape");
  await page.waitForSelector(".settings-window", { hidden: true });
});

it("puts on a colour theme from a package", async () => {
  const { page, home } = app;
  const file = path.join(home, "sand.vsix");
  // The theme's path counts from the manifest's own folder, so "./sand.json" is found in the
  // package as extension/sand.json.
  const manifest = { contributes: { themes: [{ label: "Sand", path: "./sand.json" }] } };
  const colors = { "editor.background": "#fdf6e3", "editor.foreground": "#333333" };
  await writeFile(
    file,
    zipSync({
      "extension/package.json": strToU8(JSON.stringify(manifest)),
      "extension/sand.json": strToU8(JSON.stringify({ type: "light", colors })),
    }),
  );
  // The wait for the file chooser has to begin before the command that opens it, or the chooser
  // could come unnoticed.
  const [chooser] = await Promise.all([page.waitForFileChooser(), runCommand(page, "import colour theme")]);
  await chooser.accept([file]);
  await page.waitForSelector("#tw-custom-theme");
  // The browser reports colours in decimal: fd is 253, f6 is 246 and e3 is 227.
  expect(await page.evaluate(() => getComputedStyle(document.body).backgroundColor)).toBe(
    "rgb(253, 246, 227)",
  );
  await runCommand(page, "dark theme");
  expect(await page.$("#tw-custom-theme")).toBeNull();
});

it("lets a paired phone watch and steer an agent", async () => {
  const { page, controlPlaneUrl } = app;
  // Plays the phone with plain requests that carry the user's cookie. A body makes it a POST, even
  // an empty object, as for pairing. The status is not looked at, so a refusal shows only in what
  // the reply lacks.
  const phone = async <T>(where: string, body?: unknown): Promise<T> => {
    const reply = await fetch(`${controlPlaneUrl}/phone/api/devices${where}`, {
      method: body ? "POST" : "GET",
      headers: { cookie, origin: controlPlaneUrl, "content-type": "application/json" },
      body: body ? JSON.stringify(body) : undefined,
    });
    return (await reply.json()) as T;
  };
  // Polls until the read gives something, then reads once more for the value, because the poll
  // itself hands none back. So `read` must be harmless to repeat and must not lose its result in
  // between.
  const until = <T>(read: () => Promise<T | undefined>): Promise<T> =>
    expect.poll(read).toBeTruthy().then(read) as Promise<T>;

  await runCommand(page, "settings: general");
  await page.locator('aria/Remote Control[role="switch"]').click();
  await page.keyboard.press("Escape");
  const device = await until(async () => (await phone<{ id: string }[]>("")).at(0));
  const { code } = await phone<{ code: string }>(`/${device.id}/pair`, {});
  const question = await page.waitForSelector('[role="alertdialog"]');
  // The window's question has to show the same code that the phone was given, so the user can
  // compare the two.
  expect(await question?.evaluate((dialog) => dialog.textContent)).toContain(code);
  await page.locator('aria/Allow[role="button"]').click();

  type Seen = { agents?: { id: string; status: string; lines: { kind: string; text: string }[] }[] };
  const seen = () => phone<Seen>(`/${device.id}`);
  await until(async () => (await seen()).agents?.find(({ id }) => id === "agent-1"));
  await phone(`/${device.id}/commands`, { agent_id: "agent-1", kind: "follow_up", text: "And goodbye" });
  const said = async () =>
    (await seen()).agents?.[0]?.lines.some(({ kind, text }) => kind === "you" && text === "And goodbye");
  await expect.poll(said).toBe(true);
  // Signing out would ask about an agent at work.
  await until(async () => (await seen()).agents?.[0]?.status === "completed");
});

it("goes on with a running program when it is loaded anew, and closes on none without a question", async () => {
  const { page } = app;
  await runCommand(page, "new terminal");
  await page.waitForSelector(".xterm-helper-textarea:focus");
  // The shell joins be''gun to "begun", but the typed line keeps its quotes, so waiting for
  // "begun" finds only the output. The sleep goes on in the background while `read` holds the
  // script for an answer.
  await page.keyboard.type("sleep 600 & echo be''gun; read answer; echo said $answer\r");
  await page.waitForSelector(".xterm-rows ::-p-text(begun)");
  for (const command of ["reload window", "force reload"]) {
    // In a shell the palette's key cuts the line.
    await page.focus(".composer textarea");
    // Begins to wait before the command runs, since a navigation that is already over would not be
    // seen.
    const loaded = page.waitForNavigation();
    await runCommand(page, command);
    await loaded;
    await page.waitForSelector(".xterm-rows ::-p-text(begun)");
  }
  await page.focus(".xterm-helper-textarea");
  // The same `read` from before both reloads takes this line. "said lamps" shows that the program
  // went on and was not started again.
  await page.keyboard.type("lamps\r");
  await page.waitForSelector(".xterm-rows ::-p-text(said lamps)");
  await page.focus(".composer textarea");
  // A step back within the application leads nowhere else.
  await page.evaluate(async () => {
    history.pushState(history.state, "");
    const hasStepped = new Promise((resolve) => window.addEventListener("popstate", resolve, { once: true }));
    history.back();
    await hasStepped;
  });
  // Only with this option does the page get to ask; a plain close skips its handlers.
  await page.close({ runBeforeUnload: true });
  await page.waitForSelector('aria/Keep Running[role="button"]');
  // Only a key that the browser may act on is followed by this event.
  await page.evaluate(() => addEventListener("keypress", ({ key }) => Object.assign(window, { left: key })));
  const left = () => page.evaluate("left");
  // Shows first that the listener works: a plain x arrives and is noted.
  await page.keyboard.press("x", { text: "x" });
  expect(await left()).toBe("x");
  await page.keyboard.down("Control");
  // Were this key left to the browser, a keypress would follow and `left` would become "r". It
  // stays "x", so the page has kept the key for itself.
  await page.keyboard.press("r", { text: "r" });
  await page.keyboard.up("Control");
  expect(await left(), "pressed once more, the key is not the browser's").toBe("x");
  await pressNamed(page, "Keep Running");
  const refused = new Promise((resolve) => page.once("requestfailed", resolve));
  // The attempt to leave comes to nothing, and the next close has to bring up the question as
  // before.
  await page.evaluate(() => location.assign("http://localhost:1"));
  await refused;
  await page.close({ runBeforeUnload: true });
  await pressNamed(page, "Keep Running");
});

it("asks afterwards when the browser has closed the window by itself, and has ended nothing", async () => {
  // Closed without running the page's handlers, so no question could be asked at this moment.
  await app.page.close();
  await app.reconnect();
  // Read again after the reconnect, as the page held before is closed.
  const { page } = app;
  await pressNamed(page, "Keep Running");
  await page.waitForSelector(".xterm-rows ::-p-text(said lamps)");
});

it("asks once for all that signing out ends, and ends nothing in terminals for signing in again", async () => {
  const { page, controlPlaneUrl } = app;
  // The test's process id makes the length its own: with 4321 it is "sleep 64321". That lets the
  // search among all processes at the end find this program and no other.
  const sleep = `sleep 6${process.pid}`;
  await pressNamed(page, "Editor View");
  await page.waitForSelector(".eterms .xterm-rows");
  await page.focus(".eterms .xterm-helper-textarea");
  await page.keyboard.type(`${sleep} & echo be''hind\r`);
  await page.waitForSelector(".eterms .xterm-rows ::-p-text(behind)");

  // Somebody signs this computer out.
  const account = await page.evaluate(() => localStorage.getItem("tarnwick.account") ?? "");
  const headers = { authorization: `Bearer ${JSON.parse(account).apiToken}` };
  // Ends the session over HTTP with the window's own token. The test then comes back to the window
  // to make it ask for the change.
  await fetch(`${controlPlaneUrl}/v1/auth/sign-out`, { method: "POST", headers });
  await comeBack(page);
  await pressNamed(page, "Sign In Again");
  await signIn(app);
  // The output from before has to be there after the new sign-in, so being signed out from
  // elsewhere has not cost the terminal.
  await page.waitForSelector(".eterms .xterm-rows ::-p-text(behind)");
  await pressNamed(page, "Agents View");
  await page.focus(".composer textarea");
  const loaded = page.waitForNavigation();
  await runCommand(page, "reload window");
  await loaded;

  await page.locator(".pm-avatar").click();
  await page.locator('aria/Sign out[role="menuitem"]').click();
  // The first program is the one left running by the earlier terminal test, so this sentence holds
  // only when that test has run before.
  const both = `Signing out stops “sleep 600” and “${sleep}” in the middle of the work.`;
  await page.waitForSelector(`::-p-text(${both})`);
  await pressNamed(page, "Stop and Sign Out");
  await page.waitForSelector(".signin");
  expect(new URL(page.url()).hash).toBe("#/welcome");
  // Polled, because a stopped program may take a moment to leave the process list. Only the one
  // with the unusual length is looked for; a "sleep 600" could belong to anybody.
  await expect
    .poll(() => execFileSync("ps", ["-A", "-o", "args"], { encoding: "utf8" }))
    .not.toContain(sleep);
});

it("opens a file that another program hands over, in its project, and waits for the sign-in with it", async () => {
  const { page, home } = app;
  // The folder's name has a space, which the file URL carries as %20, so the path must be decoded
  // on its way to the editor.
  const file = path.join(home, "my shop/src/main.py");
  // The .git folder marks "my shop" as the project, and so the title names it and not the folder
  // "src" that holds the file.
  for (const folder of ["src", ".git"]) await mkdir(path.join(home, "my shop", folder), { recursive: true });
  await writeFile(file, "print('open')\n");
  // The test before has signed out, so the file is handed over while nobody is signed in and can
  // be shown only after the next step.
  expect(await app.launchAgain(pathToFileURL(file).href)).toBe(0);
  await signIn(app);
  const text = () => page.$$eval(".view-line", (lines) => lines.map((line) => line.textContent).join());
  await expect.poll(text).toContain("open");
  expect(await page.title()).toBe("my shop — Tarnwick");
});
