/*
 * Starts the whole shell on a fake platform and drives it from outside: tests fire window and
 * application events, invoke bridge channels as a page would, and read what the fake recorded,
 * such as loads, sent messages, questions, menus and shortcuts. The start helper gives each test a
 * folder with a minimal UI and returns the host with its first window. A window counts as loaded
 * only when a test fires "loaded", and much of the behaviour depends on that moment: commands wait
 * for it, zoom is restored at it and the overlay appears with it. Environment variables must be
 * stubbed before start is called.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { bridgeTable } from "../src/lib/bridge.ts";
import { listen } from "../system/testing/listen.ts";
import { tempFolder } from "../system/testing/tempFolder.ts";
import type { MenuItem } from "./platform/types.ts";
import { startShell } from "./shell.ts";
import {
  createFakeHost,
  type FakeHost,
  type FakeHostOptions,
  type FakeWindow,
} from "./testing/fakePlatform.ts";

/**
 * The shell's key shortcuts use Command on macOS and Control elsewhere, so the tests press what
 * fits the machine they run on.
 */
const command = process.platform === "darwin" ? "meta" : "control";

beforeEach(() => {
  vi.stubEnv("TARNWICK_NO_ORCH_SPAWN", "1");
  vi.spyOn(console, "error").mockImplementation(() => {});
});
// Also undoes the faked Date of the crash tests, which don't restore it themselves.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * One folder serves as application root and user data. A test that passes `userData` can put files
 * there first, such as a stored zoom level, which is why the folder may exist already.
 */
async function start(options: Partial<FakeHostOptions> = {}): Promise<{ host: FakeHost; main: FakeWindow }> {
  const root = options.userData ?? tempFolder();
  mkdirSync(path.join(root, "dist"), { recursive: true });
  writeFileSync(path.join(root, "dist", "index.html"), "<html><head></head></html>");
  const host = createFakeHost({ userData: root, ...options });
  await startShell(host.platform, root);
  return { host, main: host.windows[0] as FakeWindow };
}

/**
 * Keeps what was sent to the page as menu commands, in order, and drops the channel name.
 */
const commands = (window: FakeWindow) =>
  window.sent.filter(([channel]) => channel === "menu:command").map(([, sent]) => sent);
const module = (arg: string) => ({ command: "open-module", arg });

describe("links and workspace files", () => {
  // The link comes first among the arguments but the file is sent first. The unknown option is
  // skipped and the file's ending is recognised in capitals. A second load must not repeat the
  // commands.
  test("from the command line wait for the page, the file first", async () => {
    const { main } = await start({ args: ["tarnwick://module?id=varo", "--x", "/p/Team.CODE-WORKSPACE"] });
    expect(commands(main)).toEqual([]);
    await main.fire("loaded");
    const expected = [{ command: "open-workspace-file", arg: "/p/Team.CODE-WORKSPACE" }, module("varo")];
    expect(commands(main)).toEqual(expected);
    await main.fire("loaded");
    expect(commands(main)).toEqual(expected);
  });

  // There is one place for a waiting link: mail replaces chat, which is never sent. After the load
  // nothing waits any more, so varo goes out directly.
  test("the newest link before the first load wins; later ones go at once", async () => {
    const { host, main } = await start();
    await host.fire("open-url", "tarnwick://module?id=chat");
    host.secondInstance(["tarnwick://module?id=mail"]);
    await main.fire("loaded");
    await host.fire("open-url", "tarnwick://module?id=varo");
    expect(commands(main)).toEqual([module("mail"), module("varo")]);
  });

  // The fake keeps closed windows in its list, so the new one is at index 1. It must load before
  // it gets the link.
  test("with the window closed, a new one is opened and takes them", async () => {
    const { host, main } = await start();
    await main.fire("loaded");
    main.close();
    host.secondInstance(["tarnwick://module?id=varo"]);
    const next = host.windows[1] as FakeWindow;
    await next.fire("loaded");
    expect(commands(next)).toEqual([module("varo")]);
  });
});

test("the UI is served with its build settings and may not leave its own address", async () => {
  const { host, main } = await start();
  expect(main.loads).toEqual(["app://bundle/index.html"]);
  expect((await host.request("app://bundle/"))?.body).toContain('name="tarnwick-build"');
  // navigate answers whether the window may go there. A change within the UI's own page is
  // allowed.
  expect(main.navigate("app://bundle/index.html#/x")).toBe(true);
  expect(main.navigate("https://x.test/")).toBe(false);
  expect(main.navigate("file:///etc/passwd")).toBe(false);
  main.openWindow("mailto:a@b.c");
  main.openWindow("http://y.test/");
  // The refused web page and the one for a new window go to the browser. The file and the mail
  // link are dropped without being opened anywhere.
  expect(host.openedUrls).toEqual(["https://x.test/", "http://y.test/"]);
});

// The development server counts only in a source checkout. An installed application ignores the
// variable and loads its own files.
test.each([
  ["a source checkout", false, "http://localhost:5180"],
  ["an installed application", true, "app://bundle/index.html"],
])("with a development server, %s loads the UI from its place", async (_name, isPackaged, address) => {
  vi.stubEnv("TARNWICK_UI_DEV", "1");
  const { main } = await start({ isPackaged });
  expect(main.loads).toEqual([address]);
});

// closeByHand answers whether the window went. Each setWork replaces the whole earlier report: the
// last one names neither texts nor page commands, and still the window may close in the end.
test("the window stays while work would be lost that the user wants to keep", async () => {
  const left: string[] = [];
  // Stands in for the orchestrator and answers each request with `left` as it is at that moment,
  // so push and pop change what the shell finds still running.
  const service = await listen(createServer((_request, response) => response.end(JSON.stringify(left))));
  onTestFinished(service.close);
  vi.stubEnv("TARNWICK_ORCHESTRATOR_URL", service.url);
  const { host, main } = await start();
  await host.invoke(main, "window:setWork", { agents: 2, commands: 1 });
  expect(await main.closeByHand()).toBe(false);
  expect(host.messages[0]?.detail).toContain("2 agents and one command");
  await host.invoke(main, "window:setWork", { agents: 0, commands: 0 });
  left.push("npm run dev &");
  expect(await main.closeByHand()).toBe(false);
  expect(host.messages[1]?.detail).toContain("it stops “npm run dev &”");
  left.pop();
  await host.invoke(main, "window:setWork", { pageCommands: ["make install"] });
  expect(await main.closeByHand(["Comment"])).toBe(false);
  // pop takes this question and the next off the list. Two remain, so the one about the full disk
  // is at index 2 and the final count is 3.
  expect(host.messages.pop()?.detail).toMatch(/it stops “make install”.*\nChanges you made in “Comment” may/);
  await host.invoke(main, "window:setWork", { texts: 1 });
  expect(await main.closeByHand()).toBe(false);
  expect(host.messages.pop()?.detail).toContain("too large to be kept");
  await host.invoke(main, "window:setWork", { agents: 0, commands: 0 });
  // No work is reported any more; failing to write is reason enough to ask.
  host.hasFullDisk = true;
  expect(await main.closeByHand()).toBe(false);
  expect(host.messages[2]?.message).toBe("What you wrote may be lost");
  host.hasFullDisk = false;
  // With nothing to lose the window closes without another question, so the count stays at 3.
  expect(await main.closeByHand()).toBe(true);
  expect(host.messages).toHaveLength(3);
});

test("a window has its texts saved before it closes, and goes without an answer, too", async () => {
  const { host, main } = await start();
  await main.fire("loaded");
  await host.invoke(main, "window:setWork", {});
  const closing = main.closeByHand();
  // Checked before the close is awaited, since the request must go out first. The fake page
  // doesn't reply, and the window has to close all the same.
  expect(main.sent).toContainEqual(["window:saveTexts"]);
  expect(await closing).toBe(true);
});

// close() skips the question that closeByHand would bring. When the last window has gone, the
// shell opens another and asks then: two windows and one question after the first round, three and
// two after the second.
test("a window that went without a question comes back for it while something runs", async () => {
  const { host, main } = await start();
  await host.invoke(main, "window:setWork", { agents: 1 });
  for (const count of [2, 3]) {
    host.windows.at(-1)?.close();
    await host.fire("all-windows-closed", false);
    expect([host.windows.length, host.messages.length]).toEqual([count, count - 1]);
  }
  // Once the newest window reports no work, closing it opens nothing and the shell quits.
  await host.invoke(host.windows.at(-1) as FakeWindow, "window:setWork", {});
  host.windows.at(-1)?.close();
  await host.fire("all-windows-closed", false);
  expect([host.windows.length, host.hasQuit]).toEqual([3, true]);
});

// Ids count up from a0, so 257 pages end at a256. The last one pushes out a0, which then gets an
// empty page instead of an error, while a1 is just kept.
test("past 256 artifact pages the oldest makes room", async () => {
  const { host, main } = await start();
  for (let n = 0; n < 257; n++) await host.invoke(main, "artifact:register", `page ${n}`);
  const page = async (id: string) => (await host.request(`artifact://localhost/${id}`))?.body;
  expect(await page("a0")).toBe("<!doctype html><title>artifact</title>");
  expect(await page("a1")).toBe("page 1");
  expect(await page("a256")).toBe("page 256");
});

describe("crash reload", () => {
  const crash = { reason: "crashed", exitCode: 5 } as const;

  // The limit includes the full minute: gaps of 60 000 ms still lead to a question at the fourth
  // crash, gaps of 61 000 ms don't.
  test.each([
    ["10 s apart: three times by itself, then as the user wishes", 10_000, 1],
    ["exactly a minute apart: the same", 60_000, 1],
    ["61 s apart: every time by itself", 61_000, 0],
  ])("four crashes %s", async (_name, gap, questions) => {
    // Only Date is faked. Real timers keep running, which waitFor below needs.
    vi.useFakeTimers({ toFake: ["Date"] });
    const { host, main } = await start();
    for (let n = 0; n < 4; n++) {
      // Before crash n there have been the first load and n reloads, all without a question. The
      // fourth crash brings the fifth load in either case, by itself or after the question.
      expect(main.loads).toHaveLength(1 + n);
      expect(host.messages).toHaveLength(0);
      vi.advanceTimersByTime(gap);
      await main.fire("page-gone", crash);
    }
    await vi.waitFor(() => expect(main.loads).toHaveLength(5));
    expect(host.messages).toHaveLength(questions);
  });

  test("also after a kill, but not after an ordinary end, and not while quitting", async () => {
    const { host, main } = await start();
    await main.fire("page-gone", { reason: "killed", exitCode: 9 });
    await main.fire("page-gone", { reason: "clean-exit", exitCode: 0 });
    await host.fire("before-quit");
    await main.fire("page-gone", crash);
    // The first load and the reload after the kill. The clean exit and the crash after before-quit
    // add none.
    expect(main.loads).toHaveLength(2);
  });

  // Taking the addresses empties the store, so a second take finds nothing. A crash empties it
  // too, as one of those pages may have caused it.
  test("pages come back in a window that was loaded anew, once, and not after a crash", async () => {
    const { host, main } = await start();
    const pages = [{ pane: "dock-tab-1", url: "http://localhost:1/?token=1" }];
    await host.invoke(main, "window:keepAddresses", pages);
    expect(await host.invoke(main, "window:takeAddresses")).toEqual(pages);
    expect(await host.invoke(main, "window:takeAddresses")).toEqual([]);
    await host.invoke(main, "window:keepAddresses", pages);
    await main.fire("page-gone", crash);
    expect(await host.invoke(main, "window:takeAddresses")).toEqual([]);
  });

  // The first window and three replacements make four. At the fourth loss the shell quits instead
  // of opening a fifth. Each round closes the window first, as it would be gone with the browser.
  test("a browser that dies takes no more than its windows along, until it dies for the fourth time", async () => {
    const { host, main } = await start();
    for (let crashes = 1; crashes <= 4; crashes++) {
      host.windows.at(-1)?.close();
      await host.fire("windows-lost", "SIGKILL");
    }
    expect(main.isDestroyed).toBe(true);
    expect(host.windows).toHaveLength(4);
    expect(host.hasQuit).toBe(true);
  });
});

describe("zoom", () => {
  test("keys change, limit and store the level, also over a reload", async () => {
    const { host, main } = await start();
    const file = path.join(host.platform.app.folder("userData"), "zoom.json");
    // Just below the limit: the first key reaches 5 and the second must not go beyond it.
    main.setZoomLevel(4.5);
    expect(main.press({ key: "=", [command]: true })).toBe(true);
    expect(main.press({ key: "+", [command]: true, shift: true })).toBe(true);
    expect(main.getZoomLevel()).toBe(5);
    // press answers whether the shell took the key. Without the command key, or with a key it
    // doesn't know, the page must get it.
    expect(main.press({ key: "=" })).toBe(false);
    for (const key of ["a", "_"]) expect(main.press({ key, [command]: true })).toBe(false);
    // The level is written in the background, so the file may lag behind the key.
    await vi.waitFor(() => expect(readFileSync(file, "utf8")).toBe('{"level":5}'));
    // Imitates a reload that resets the zoom; the load event must bring the stored level back.
    main.setZoomLevel(0);
    await main.fire("loaded");
    expect(main.getZoomLevel()).toBe(5);
    main.press({ key: "0", [command]: true });
    expect(main.getZoomLevel()).toBe(0);
  });

  // A number stored as text is still used. Text that is no number, or a file cut short, gives 0
  // instead of stopping the start.
  test.each([
    ['{"level":"2"}', 2],
    ['{"level":"big"}', 0],
    ["{", 0],
  ])("a stored %s starts at %d", async (stored, level) => {
    const userData = tempFolder();
    writeFileSync(path.join(userData, "zoom.json"), stored);
    const { main } = await start({ userData });
    await main.fire("loaded");
    expect(main.getZoomLevel()).toBe(level);
  });
});

describe("assistant overlay", () => {
  const accelerator = "CommandOrControl+Shift+Space";

  test("only the main window switches it; the shortcut shows, hides and hands over", async () => {
    const { host, main } = await start();
    await main.fire("loaded");
    expect(await host.invoke(main, "varo-overlay:set-enabled", true)).toEqual({ active: true, accelerator });
    host.shortcuts.get(accelerator)?.();
    const overlay = host.windows[1] as FakeWindow;
    // The shortcut creates the window, which stays hidden until its page has loaded.
    expect(overlay.isVisible()).toBe(false);
    await overlay.fire("loaded");
    expect(overlay.isVisible()).toBe(true);
    expect(overlay.getBounds()).toMatchObject({ x: 640, y: 227 });
    expect(overlay.sent).toEqual([["varo-overlay:shown"]]);
    // The overlay's own request is turned down and changes nothing: the shortcut still works in
    // the next steps.
    expect(await host.invoke(overlay, "varo-overlay:set-enabled", false)).toEqual({
      active: false,
      accelerator: "",
    });

    host.shortcuts.get(accelerator)?.();
    expect(overlay.isVisible()).toBe(false);
    host.shortcuts.get(accelerator)?.();
    // Hands over to the main window and hides the overlay. Without a link the main window opens
    // the module varo, with one it gets the whole link to show.
    await host.invoke(overlay, "varo-overlay:open-full");
    expect(overlay.isVisible()).toBe(false);
    const link = "tarnwick://show?module=manage&kind=issue&id=1";
    await host.invoke(overlay, "varo-overlay:open-full", link);
    expect(commands(main)).toEqual([module("varo"), { command: "show-target", arg: link }]);

    await host.invoke(main, "varo-overlay:set-enabled", false);
    expect(overlay.isDestroyed).toBe(true);
    expect(host.shortcuts.size).toBe(0);
  });

  // The accelerator is named although it isn't active, so the page can tell which shortcut was
  // refused. A window that may not switch it gets an empty one.
  test("a refused shortcut is reported", async () => {
    const { host, main } = await start({ refuseShortcuts: true });
    expect(await host.invoke(main, "varo-overlay:set-enabled", true)).toEqual({ active: false, accelerator });
  });

  // The main window takes the overlay's shortcut along, which would otherwise stay registered with
  // nothing behind it.
  test.skipIf(process.platform === "darwin")("goes with the main window", async () => {
    const { host, main } = await start();
    await host.invoke(main, "varo-overlay:set-enabled", true);
    main.close();
    expect(host.shortcuts.size).toBe(0);
  });
});

describe("bridge", () => {
  test("every method that the page has is answered", async () => {
    const { host } = await start();
    // An entry is either a method, known by its `kind`, or a group of methods one level deep.
    // Events are left out, since they go from the shell to the page and need no handler.
    const channels = Object.values(bridgeTable)
      .flatMap((entry) => ("kind" in entry ? [entry] : Object.values(entry)))
      .filter((entry) => entry.kind !== "event")
      .map((entry) => entry.channel);
    // Keeps the check below from passing on an empty list if the shape of the table changes.
    expect(channels.length).toBeGreaterThan(60);
    expect(channels.filter((channel) => !host.handles(channel))).toEqual([]);
  });

  // What a page passes in is checked strictly: a scheme in capitals, a script or a mail link with
  // an attachment is refused, and 1 doesn't count as true. File names get the usual ending, and a
  // relative path is answered with an error instead of a throw.
  test.each([
    ["app:openExternal", ["HTTPS://x.test"], false],
    ["app:openExternal", ["javascript:1"], false],
    ["app:openExternal", ["https://x.test"], true],
    ["app:openExternal", ["mailto:a@b.test"], true],
    ["app:openExternal", ["mailto:a@b.test?attach=/etc/passwd"], false],
    ["dialog:saveWorkspaceFile", ["Team.CODE-WORKSPACE"], "Team.code-workspace"],
    ["dialog:saveWorkspaceFile", [], "workspace.code-workspace"],
    ["dialog:pickFolder", [], null],
    ["dialog:pickFolders", [], []],
    ["remote:keepAwake", [1], false],
    ["remote:keepAwake", [true], true],
    ["workspace:readWorkspaceFile", ["relative.code-workspace"], { error: expect.any(String) }],
  ])("%s %j", async (channel, args, answer) => {
    const { host, main } = await start();
    expect(await host.invoke(main, channel, ...args)).toEqual(answer);
  });

  test("the window's title", async () => {
    const { host, main } = await start();
    await host.invoke(main, "window:setTitle", "x — Tarnwick");
    // A title that isn't text is ignored. An empty one, further down, brings back the
    // application's name.
    await host.invoke(main, "window:setTitle", 5);
    expect(main.title).toBe("x — Tarnwick");
    await host.invoke(main, "window:setTitle", "");
    expect(main.title).toBe("Tarnwick");
  });
});

// Entries without an id and null are skipped before five are taken, so f is the one left out. Of
// the 41 letters 39 stay, which makes 40 characters with the ellipsis; the name of exactly 40 is
// kept whole.
test("the tray lists the five newest usable agents, long names cut", async () => {
  const { host, main } = await start();
  const agents = ["n".repeat(41), "n".repeat(40), "c", "d", "e", "f"].map((name, id) => ({
    id: `${id}`,
    name,
  }));
  await host.invoke(main, "tray:recent-agents", [{ name: "no id" }, null, ...agents]);
  // Something that isn't a list leaves the earlier agents in place.
  await host.invoke(main, "tray:recent-agents", "nonsense");
  const labels = host.trayMenu.map((item) => item.label).slice(0, 7);
  expect(labels).toEqual(["Recent Agents", `${"n".repeat(39)}…`, "n".repeat(40), "c", "d", "e", undefined]);
  await host.invoke(main, "tray:shown", false);
  expect(host.trayMenu).toEqual([]);
  // The tray is filled again from the remembered agents. Index 0 is the heading, so index 1 is the
  // agent with id 0.
  await host.invoke(main, "tray:shown", true);
  host.trayMenu[1]?.click?.();
  await main.fire("loaded");
  expect(commands(main)).toEqual([{ command: "open-agent", arg: "0" }]);
});

test("the release track of the menu is stored and stays marked", async () => {
  const { host, main } = await start();
  // Looked up anew for each check, because the click may replace the menu and an item kept from
  // before would show the old mark.
  const tracks = () => findItem(host.menu, "Release Track")?.submenu ?? [];
  expect(tracks().map((item) => item.checked)).toEqual([true, false]);
  tracks()[1]?.click?.();
  expect(tracks().map((item) => item.checked)).toEqual([false, true]);
  expect(await host.invoke(main, "update:getChannel")).toBe("early");
});

/**
 * Looks at the given level first and goes into the submenus only when nothing matches there. An
 * item without a submenu counts as an empty list, which ends the search on that branch.
 */
function findItem(menu: MenuItem[], label: string): MenuItem | undefined {
  const inner = () => menu.map((item) => findItem(item.submenu ?? [], label)).find(Boolean);
  return menu.find((item) => item.label === label) ?? inner();
}

describe("prompt", () => {
  // Returns while the question is still open. The promise is wrapped in an object because
  // returning it alone would make the caller wait for an answer that it has yet to give.
  async function ask(message: unknown, value?: unknown) {
    const { host, main } = await start();
    const answer = host.invoke(main, "dialog:promptSync", message, value);
    await vi.waitFor(() => expect(host.windows[1]?.loads).toHaveLength(1));
    const prompt = host.windows[1] as FakeWindow;
    // The prompt's page is carried in its address, so decoding the address gives the HTML.
    return { answer, prompt, html: decodeURIComponent(prompt.loads[0] ?? "") };
  }

  // The message stands inside a script in the page. With each "<" written as an escape, a closing
  // tag in the message stays text.
  test("the message is cut and cannot end the page's script", async () => {
    const { answer, prompt, html } = await ask(`</script><b>${"m".repeat(5000)}`);
    expect(html).toContain("\\u003c/script>\\u003cb>");
    expect(html).not.toContain("m".repeat(2000));
    prompt.close();
    // Closing the window without an answer counts as a cancelled prompt.
    expect(await answer).toBeNull();
  });

  // The page answers through its title: a fixed prefix, then the value as JSON. Other titles leave
  // the prompt open, while unreadable JSON closes it and gives null.
  test.each([
    ['tw-prompt-result:"a"', "a"],
    ["tw-prompt-result:{", null],
  ])("a title of %s answers", async (title, expected) => {
    const { answer, prompt } = await ask("m");
    await prompt.fire("page-title", "other");
    expect(prompt.isDestroyed).toBe(false);
    await prompt.fire("page-title", title);
    expect(await answer).toBe(expected);
    expect(prompt.isDestroyed).toBe(true);
  });
});
