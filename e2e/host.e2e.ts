import { once } from "node:events";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import http from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { WebSocketServer } from "ws";
import type { TarnwickBridge } from "../src/lib/bridge.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn } from "./userSteps.ts";

/**
 * The bridge exists in the page, not in this process. Functions given to `evaluate` are sent there
 * as text and can't see variables of this file, which is why addresses are passed as arguments.
 */
declare const tarnwick: TarnwickBridge;

let app: Tarnwick;
let page: Page;
let site: http.Server;
let base: string;
let schemeReader: http.Server;
let schemeReaderUrl: string;

/** What the probe reported, as [event, ...details]. */
const events = () =>
  app
    .output()
    .split("\n")
    .filter((line) => line.startsWith("["))
    .map((line) => JSON.parse(line) as unknown[]);
/**
 * The whole output since the start is searched, so an event from an earlier test would satisfy
 * this too. Use details that no earlier step has produced.
 */
const heard = (...event: unknown[]) => vi.waitFor(() => expect(events()).toContainEqual(event));
/** Reaches into the host's closed shadow tree the way a screen reader does. */
const named = (name: string, role: string) => `::-p-aria([name="${name}"][role="${role}"])`;

beforeAll(async () => {
  site = http.createServer((request, response) => {
    // A preflight request fails here, so a page gets through with special methods or headers only
    // if the host deals with the preflight itself.
    if (request.method === "OPTIONS") {
      response.writeHead(404).end();
    } else if (request.url?.startsWith("/stream")) {
      // The stream permits another origin than the page's. Unless the host rewrites this header,
      // the browser keeps the answer from the page.
      response.writeHead(200, {
        "content-type": "text/event-stream",
        "access-control-allow-origin": "https://other",
      });
      let sent = 0;
      // Four pieces go out at about 200, 400, 600 and 800 ms, so the first and the last are some
      // 600 ms apart.
      const timer = setInterval(() => {
        response.write(`data: ${sent}\n\n`);
        if (++sent === 4) {
          clearInterval(timer);
          response.end();
        }
      }, 200);
    } else {
      response.writeHead(200, { "content-type": "text/html" });
      response.end(
        '<!doctype html><title>Foreign</title><input><a href="mailto:ada@example.org">Write</a><a href="/lamp">Lamp</a>',
      );
    }
  });
  // Messages arrive as buffers; the template makes text of them, so the page gets back a string as
  // it sent one.
  new WebSocketServer({ server: site }).on("connection", (socket) =>
    socket.on("message", (text) => socket.send(`${text}`)),
  );
  // Port 0 lets the system choose a free port, which can be read once the server is listening.
  site.listen(0, "127.0.0.1");
  await once(site, "listening");
  base = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
  schemeReader = http.createServer(({ headers: { origin = "" }, method }, response) => {
    // A missing Origin header becomes an empty string and is refused like a web address.
    if (!origin.startsWith("app://")) return void response.writeHead(403).end();
    response.setHeader("access-control-allow-origin", origin);
    response.setHeader("access-control-allow-headers", "content-type");
    // The method is the answer's body, so the test can see which request got through. A preflight
    // passes here too, as the headers above permit the origin and the content type.
    response.end(method);
  });
  schemeReader.listen(0, "127.0.0.1");
  await once(schemeReader, "listening");
  schemeReaderUrl = `http://127.0.0.1:${(schemeReader.address() as AddressInfo).port}`;
  app = await startTarnwick({
    env: { PROBE_SCHEME_READER: schemeReaderUrl },
    entry: path.join(import.meta.dirname, "fixtures", "probeHost.ts"),
    async prepare(home) {
      // The space and the umlaut have to survive the folder dialog and the drop, whose tests use
      // this folder. The file beside it is there to be replaced.
      await mkdir(path.join(home, "Project Übung"));
      await writeFile(path.join(home, "taken.code-workspace"), "{}");
    },
  });
  page = app.page;
});
afterAll(async () => {
  await app?.stop();
  site?.close();
  // `close` merely stops new connections; those kept alive would hold the server open.
  site?.closeAllConnections();
  schemeReader?.close();
  schemeReader?.closeAllConnections();
});

test("the bridge answers, fails in the handler's words, and blocks when asked to", async () => {
  expect(await page.evaluate(() => tarnwick.appVersion())).toBe("1.2.3");
  expect(await page.evaluate(() => tarnwick.openExternal("x"))).toBe("app://bundle/index.html");
  expect(
    await page.evaluate(() => tarnwick.openExternal("fail").catch((error: Error) => error.message)),
  ).toBe("Error invoking remote method 'app:openExternal': Error: That is no address.");
  expect(
    await page.evaluate(() => tarnwick.notify.supported().catch((error: Error) => error.message)),
  ).toContain("'notify:supported'");
  // Spaces, curly quotes, an umlaut and a character that takes two UTF-16 units must come back
  // unchanged from a call that blocks the page.
  expect(await page.evaluate(() => tarnwick.dialog.promptSync("a  b “ü”", "\u{1f600}"))).toBe(
    "a  b “ü”|\u{1f600}",
  );
});

test("an answer may be of any size", async () => {
  // The texts are measured inside the page, and just lengths and samples return; otherwise the
  // largest would have to cross the debugging connection as well.
  const seen = await page.evaluate(async () => {
    const texts = await tarnwick.secrets.list();
    return texts.map((text) => [text.length, text.slice(0, 6), text.at(-1)]);
  });
  expect(seen).toEqual([
    [6, "\uFEFFgröße", "e"],
    [1, "\0", "\0"],
    [2000, "yyyyyy", "y"],
    [60_000_000, "üüüüüü", "ü"],
  ]);
  // The file that carried it is gone.
  await vi.waitFor(async () =>
    expect(await readdir(path.join(app.userData, "browser", "messages"))).toEqual([]),
  );
});

test("a flood of events arrives whole, in order, and lets the page breathe", async () => {
  const result = await page.evaluate(async () => {
    const COUNT = 10_000;
    let next = 0;
    let longest = 0;
    const begun = performance.now();
    let last = begun;
    const timer = setInterval(() => {
      // The timer should tick every 5 ms. The longest gap between two ticks tells for how long
      // events kept the page from doing anything else.
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    }, 5);
    const doubled: string[] = [];
    // Two listeners hear the same events, and this one is removed while event 1 is being
    // delivered. It has then noted events 0 and 1, hence the 2 expected below, and its removal
    // must not disturb the other.
    const off = tarnwick.pty.onData((_id, data) => doubled.push(data));
    const offAgain = tarnwick.pty.onData((_id, data) => {
      // The counter moves on just when the expected number comes. After a lost event, or two in
      // the wrong order, it stays stuck below 10,000.
      if (Number(data.split(":")[0]) === next) next++;
      if (next === 2) off();
    });
    // Listening for the end comes before the write that sets off the flood, so the end can't be
    // missed.
    const ended = new Promise<void>((resolve) => tarnwick.pty.onExit(() => resolve()));
    tarnwick.pty.write("t", String(COUNT));
    await ended;
    offAgain();
    clearInterval(timer);
    return { next, longest, tookMs: performance.now() - begun, doubled: doubled.length };
  });
  expect(result.next).toBe(10_000);
  expect(result.doubled).toBe(2);
  // A gap may last half a second or a quarter of the whole run, whichever is more: after 4000 ms
  // the limit is 1000 ms. Slow machines thus get more room.
  expect(result.longest).toBeLessThan(Math.max(500, result.tookMs / 4));
});

test("frames have no bridge, whoever they belong to", async () => {
  const addFrame = async (attributes: Record<string, string>) => {
    // The promise waits for the frame's load event, so that its document is there before anything
    // is evaluated in it.
    const handle = await page.evaluateHandle((given) => {
      const frame = document.createElement("iframe");
      for (const [name, value] of Object.entries(given)) frame.setAttribute(name, value);
      document.body.append(frame);
      return new Promise<HTMLIFrameElement>((resolve) => {
        frame.onload = () => resolve(frame);
      });
    }, attributes);
    const frame = await handle.asElement()?.contentFrame();
    if (!frame) throw new Error("no frame");
    return frame;
  };
  // Runs inside a frame and looks for the bridge in two places: among the names of its own window,
  // and on the parent. Reading a property of a parent from another origin throws, which gives
  // "refused"; any type name would mean that the parent was readable. The title proves that the
  // intended document was asked.
  const reachable = () => {
    const names = [...Object.getOwnPropertyNames(window)].filter((name) => /tarnwick/i.test(name));
    let outside = "";
    try {
      outside = typeof (parent as unknown as { tarnwick: unknown }).tarnwick;
    } catch {
      outside = "refused";
    }
    return { names, outside, title: document.title };
  };
  const nothing = { names: [], outside: "refused" };
  const artifact = await addFrame({ src: "https://artifact.tarnwick.localhost/a0" });
  expect(await artifact.evaluate(reachable)).toEqual({ ...nothing, title: "Artifact" });
  const foreign = await addFrame({ src: `${base}/` });
  expect(await foreign.evaluate(reachable)).toEqual({ ...nothing, title: "Foreign" });
  // Inline content would normally share the page's origin. The sandbox without `allow-same-origin`
  // gives it an opaque one, so the parent is out of its reach too.
  const sandboxed = await addFrame({ srcdoc: "<title>Inline</title>", sandbox: "allow-scripts" });
  expect(await sandboxed.evaluate(reachable)).toEqual({ ...nothing, title: "Inline" });

  // The address of blocking calls doesn't serve artifacts either.
  const asked = await artifact.evaluate(async () => {
    const body = JSON.stringify({ channel: "dialog:promptSync", args: [] });
    const url = "https://bundle.tarnwick.localhost/.tarnwick-blocking";
    // With "no-cors" an answer that the frame may not read still resolves, as type "opaque".
    // "failed" therefore means that the request itself was turned down, not just that its answer
    // was hidden.
    const answer = await fetch(url, { method: "POST", mode: "no-cors", body }).catch(() => null);
    return answer?.type ?? "failed";
  });
  expect(asked).toBe("failed");
  await page.reload();
});

test("streams arrive piece by piece through rewritten headers, sockets too", async () => {
  const arrivals = await page.evaluate(async (url) => {
    // PUT and the authorization header both call for a preflight, to which the site answers 404.
    // That this request succeeds is the host's doing.
    const response = await fetch(url, { method: "PUT", headers: { authorization: "Bearer x" } });
    const times: number[] = [];
    for await (const _piece of response.body as unknown as AsyncIterable<unknown>)
      times.push(performance.now());
    return times;
  }, `${base}/stream?opened=1`);
  expect(arrivals.length).toBe(4);
  // About 600 ms are expected. An answer held back and delivered in one go would give almost 0,
  // and 400 leaves room for jitter.
  expect((arrivals[3] as number) - (arrivals[0] as number)).toBeGreaterThan(400);
  // Without the query the same stream is left as the site sent it, so the foreign origin in its
  // header blocks it.
  expect(await page.evaluate((url) => fetch(url).catch(() => "blocked"), `${base}/stream`)).toBe("blocked");

  const echoed = page.evaluate(
    (url) =>
      new Promise((resolve) => {
        const socket = new WebSocket(url);
        socket.onopen = () => socket.send("hello");
        socket.onmessage = ({ data }) => resolve(data);
      }),
    base.replace("http", "ws"),
  );
  expect(await echoed).toBe("hello");
});

test("servers that know applications by their scheme answer the page", async () => {
  // The JSON content type makes the browser ask with a preflight first; the plain GET goes without
  // one.
  const post = { method: "POST", headers: { "content-type": "application/json" }, body: "{}" };
  const ask = (init: RequestInit) =>
    page.evaluate(async (url, options) => (await fetch(url, options)).text(), `${schemeReaderUrl}/v1`, init);
  expect([await ask({}), await ask(post)]).toEqual(["GET", "POST"]);
});

test("the page stays where it is and opens no windows", async () => {
  const before = (await app.browser.pages()).length;
  // Three ways to leave are tried in one go: a new window, a link with a target of its own, and a
  // navigation of the page itself. Their different paths let each refusal be recognised.
  await page.evaluate((url) => {
    window.open(`${url}/opened`);
    const link = document.createElement("a");
    Object.assign(link, { href: `${url}/linked`, target: "_blank" });
    document.body.append(link);
    link.click();
    location.href = `${url}/left`;
  }, base);
  await heard("refused", `${base}/opened`);
  await heard("refused", `${base}/linked`);
  await heard("refused", `${base}/left`);
  // A blob's address carries the page's own origin, so a check of the origin alone would let it
  // through.
  await page.evaluate(() => {
    location.href = URL.createObjectURL(new Blob(["x"], { type: "text/html" }));
  });
  // No report is awaited for this attempt, so a pause gives a wrong navigation time to happen.
  await delay(200);
  expect(await page.evaluate(() => location.href)).toBe("https://bundle.tarnwick.localhost/index.html");
  expect((await app.browser.pages()).length).toBe(before);
});

test("keys: the filter first, then the page, then the menu", async () => {
  const press = async (key: "=" | "n") => {
    await page.keyboard.down("Control");
    await page.keyboard.press(key);
    await page.keyboard.up("Control");
  };
  // `seen` records the keys that reach the page. With `take` set, the page claims them, which the
  // last part of the test needs.
  await page.evaluate(() => {
    const seen: string[] = [];
    Object.assign(window, { seen, take: false });
    document.addEventListener("keydown", (event) => {
      seen.push(`${event.key}${event.defaultPrevented ? " handled" : ""}`);
      if ((window as unknown as { take: boolean }).take) event.preventDefault();
    });
  });
  const menus = () => events().filter(([event]) => event === "menu").length;
  await press("=");
  await heard("filtered", "=");
  await press("n");
  await heard("menu", "new");
  // Control was pressed twice, but "=" is missing, as the filter took it before the page. The "n"
  // reached the page first and the menu afterwards.
  expect(await page.evaluate(() => (window as unknown as { seen: string[] }).seen)).toEqual([
    "Control",
    "Control",
    "n",
  ]);
  // The menu has reported once by now, so the check is that the number doesn't grow when the page
  // has claimed the key.
  const before = menus();
  await page.evaluate(() => Object.assign(window, { take: true }));
  await press("n");
  await delay(200);
  expect(menus()).toBe(before);
});

test("the menu bar works by keyboard and gives the focus back", async () => {
  await page.reload();
  await page.type("textarea", "some text");
  await page.keyboard.press("F10");
  for (const key of ["ArrowRight", "ArrowRight", "ArrowDown"] as const) await page.keyboard.press(key);
  await page.keyboard.press("Enter");
  // The menu's choice is reported by the probe, while the focus, checked next, must be back in the
  // field where it was before F10.
  await heard("menu", "docs");
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe("TEXTAREA");

  // Edit commands find the text and its selection as they were.
  await page.click(named("Edit", "menuitem"));
  await page.click(named("Select All", "menuitem"));
  await page.click(named("Edit", "menuitem"));
  await page.click(named("Cut", "menuitem"));
  // The cut has to be finished before the paste: the empty field shows that the text has left it,
  // and its return shows that the clipboard held it.
  await vi.waitFor(async () => expect(await page.$eval("textarea", (area) => area.value)).toBe(""));
  await page.click(named("Edit", "menuitem"));
  await page.click(named("Paste", "menuitem"));
  await vi.waitFor(async () => expect(await page.$eval("textarea", (area) => area.value)).toBe("some text"));
});

test("a right click has a menu of the application's own, in frames as well", async () => {
  const choose = async (name: string) => {
    await page.locator(named(name, "menuitem")).click();
    // Until it has closed, letters are its own.
    await page.waitForSelector(named(name, "menuitem"), { hidden: true });
  };
  await page.reload();
  await page.type("textarea", "some text");
  await page.keyboard.press("F10");
  await page.keyboard.press("Escape");
  // One Escape is enough: the keys are the page's again.
  await page.keyboard.press("!");
  await page.click(named("Edit", "menuitem"));
  await choose("Select All");
  await page.click("textarea", { button: "right" });
  await choose("Paste");
  await page.click("textarea", { button: "right" });
  await choose("Select All");
  // Typing replaces the selection. Had the menu selected less than everything, remains of the
  // earlier text would stand beside "mine".
  await page.keyboard.type("mine");
  await expect.poll(() => page.$eval("textarea", (area) => area.value)).toBe("mine");

  // This promise is left pending while the menu is used below; it resolves with the command that
  // the frame's element is told of.
  const chosen = page.evaluate((src) => {
    const frame = Object.assign(document.createElement("iframe"), { src });
    frame.style.cssText = "position: fixed; left: 200px; top: 200px";
    // The attribute names an additional entry for the menu of this frame, which is chosen below.
    frame.setAttribute("data-commands", "Reload");
    document.body.append(frame);
    return new Promise((resolve) => {
      frame.addEventListener("frame-command", (event) => resolve((event as CustomEvent).detail));
    });
  }, base);
  const frame = await (await page.waitForSelector("iframe"))?.contentFrame();
  const field = await frame?.waitForSelector("input");
  await field?.type("framed");
  await field?.click({ button: "right" });
  await choose("Select All");
  await field?.click({ button: "right" });
  await choose("Reload");
  expect(await chosen).toBe("Reload");
  // The selection spans the 6 letters of "framed". It is still there after "Reload" was chosen, so
  // that command was handed to the page and the frame itself was not loaded again.
  await expect
    .poll(() => field?.evaluate((input) => (input.selectionEnd ?? 0) - (input.selectionStart ?? 0)))
    .toBe("framed".length);
});

test("a page in a frame opens windows in the size that it asks for, with the same menu", async () => {
  await page.reload();
  const handle = await page.evaluateHandle((src) => {
    const frame = Object.assign(document.createElement("iframe"), { src });
    document.body.append(frame);
    return frame;
  }, base);
  const frame = await handle.contentFrame();
  await frame.waitForSelector("input");
  // `void` drops the window object that `open` returns, as it could not be sent back as a result.
  await frame.evaluate(() => void window.open("/sign-in", "_blank", "width=420,height=560"));
  const target = await app.browser.waitForTarget((one) => one.url().endsWith("/sign-in"));
  const opened = await target.page();
  if (!opened) throw new Error("There is no window.");
  // The size asked for is that of the content, without the window's own borders and bars.
  expect(await opened.evaluate(() => [innerWidth, innerHeight])).toEqual([420, 560]);
  await opened.click("[href='/lamp']", { button: "right" });
  await opened.locator(named("Copy Link Address", "menuitem")).click();
  await opened.click("input", { button: "right" });
  await opened.locator(named("Paste", "menuitem")).click();
  // The link's attribute is just "/lamp"; the copied text is the complete address. Pasting it
  // tests both menu entries at once.
  await expect.poll(() => opened.$eval("input", ({ value }) => value)).toBe(`${base}/lamp`);
  await opened.close();
});

test("a page in a frame stays when a link is for another program", async () => {
  await page.reload();
  const handle = await page.evaluateHandle((src) => {
    const frame = Object.assign(document.createElement("iframe"), { src });
    document.body.append(frame);
    return frame;
  }, base);
  const frame = await handle.contentFrame();
  // The first link in the site's document is the mailto one.
  const link = await frame.waitForSelector("a");
  await link?.click();
  // A later navigation comes after whatever the click has begun.
  await frame.evaluate(() => {
    location.hash = "after";
  });
  await expect.poll(() => frame.evaluate(() => location.href)).toBe(`${base}/#after`);
  // The hash alone could have been set on another document, so the link's text confirms that the
  // site's page is still shown.
  expect(await frame.$eval("a", ({ textContent }) => textContent)).toBe("Write");
});

test("keys of the browser's own windows do nothing, and the page still has them", async () => {
  await page.reload();
  await page.focus("textarea");
  await page.evaluate(() => {
    // The getter of the prototype tells the event's real state, whatever a property on the event
    // itself says. The expected pair [true, false] means that the browser's own action is
    // prevented while the page's code sees an untouched event.
    const prevented = Object.getOwnPropertyDescriptor(Event.prototype, "defaultPrevented")?.get;
    document.addEventListener("keydown", (event) => {
      if (event.key === "Escape") {
        document.title = JSON.stringify([prevented?.call(event), event.defaultPrevented]);
      }
    });
  });
  // Shift and Escape open the task manager in Chromium.
  await page.keyboard.down("Shift");
  await page.keyboard.press("Escape");
  await page.keyboard.up("Shift");
  await expect.poll(() => page.title()).toBe("[true,false]");
});

test("an empty window of the browser, which its tools' keys open, is closed", async () => {
  const session = await app.browser.target().createCDPSession();
  const closed = new Set<string>();
  // The listener is in place before the window is created, as the window may be closed again at
  // once.
  session.on("Target.targetDestroyed", ({ targetId }) => closed.add(targetId));
  // Without discovery the browser would send no events about targets to this session.
  await session.send("Target.setDiscoverTargets", { discover: true });
  // A browser context of its own stands for a private window; spreading the answer passes its id
  // on to the new target.
  const privately = await session.send("Target.createBrowserContext");
  const { targetId } = await session.send("Target.createTarget", { url: "chrome://newtab/", ...privately });
  await vi.waitFor(() => expect(closed).toContain(targetId));
  await session.detach();
});

test("a folder is chosen by keyboard, a file is replaced only when said twice", async () => {
  // The call stays pending until the dialog is answered, so it must not be awaited before the
  // steps that use the dialog. The other dialogs below work alike.
  const folder = page.evaluate(() => tarnwick.dialog.pickFolder());
  await page.waitForSelector(named("Project Übung", "option"));
  // A letter selects the entry that begins with it, here "Project Übung".
  await page.keyboard.press("p");
  await page.click(named("Open", "button"));
  expect(await folder).toBe(path.join(app.home, "Project Übung"));

  const file = page.evaluate(() => tarnwick.dialog.saveWorkspaceFile("taken"));
  await page.waitForSelector(named("taken.code-workspace", "option"));
  await page.click(named("Save", "button"));
  // The first button leads to a question because the file exists; the path is answered after this
  // second consent.
  await page.click(named("Replace", "button"));
  expect(await file).toBe(path.join(app.home, "taken.code-workspace"));
  // The dialog answers with a path and leaves the file's content alone.
  expect(await readFile((await file) as string, "utf8")).toBe("{}");

  const typed = page.evaluate(() => tarnwick.dialog.pickFolder());
  await fillIn(page, named("Folder", "textbox"), "nowhere");
  await page.click(named("Open", "button"));
  // The dialog is drawn in a closed shadow tree, which selectors for text don't enter, so its
  // message is looked for in the accessibility tree. `interestingOnly: false` keeps nodes that
  // Puppeteer would otherwise leave out.
  const drawn = async () => JSON.stringify(await page.accessibility.snapshot({ interestingOnly: false }));
  await expect.poll(drawn).toContain("There is no such folder.");
  // The refused folder has left the dialog open, and the same call is answered by this second
  // attempt. The tilde stands for the home folder that the harness gave the application.
  await fillIn(page, named("Folder", "textbox"), "~/Project Übung");
  await page.click(named("Open", "button"));
  expect(await typed).toBe(path.join(app.home, "Project Übung"));

  const cancelled = page.evaluate(() => tarnwick.dialog.pickFolder());
  await page.waitForSelector(named("Cancel", "button"));
  await page.keyboard.press("Escape");
  // A cancelled dialog resolves to null and doesn't reject.
  expect(await cancelled).toBeNull();
});

test("a dropped file tells its path during the drop", async () => {
  const dropped = path.join(app.home, "Project Übung");
  await page.evaluate(() => {
    // A page that doesn't prevent the default of `dragover` is no target, and `drop` would not be
    // fired.
    document.addEventListener("dragover", (event) => event.preventDefault());
    document.addEventListener("drop", (event) => {
      // The lists are read inside the handler because the browser empties the transfer once the
      // event is over.
      const { files = [], items = [] } = event.dataTransfer ?? {};
      const paths = [...files].map((file) => tarnwick.pathForFile(file));
      const folders = [...items].map((item) => item.webkitGetAsEntry()?.isDirectory);
      Object.assign(window, { dropped: { paths, folders } });
    });
  });
  const session = await page.createCDPSession();
  const data = { items: [], files: [dropped], dragOperationsMask: 1 };
  // The three steps come in the order of a real drag; the path in `data` is one on the disk, which
  // a drag made by script in the page could not carry.
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    await session.send("Input.dispatchDragEvent", { type, x: 400, y: 400, data });
  }
  await page.waitForFunction("window.dropped");
  expect(await page.evaluate("window.dropped")).toEqual({ paths: [dropped], folders: [true] });
  // A file made by script has no place on the disk, and the answer is an empty string, not an
  // error.
  expect(await page.evaluate(() => tarnwick.pathForFile(new File([], "x")))).toBe("");
});

test("a dead page comes back with everything", async () => {
  const session = await page.createCDPSession();
  // A crashed page may leave this command without a proper answer, so it isn't awaited, and its
  // rejection is swallowed.
  session.send("Page.crash").catch(() => {});
  await heard("gone", "crashed");
  // Calls fail while the page is dead; they are repeated until the bridge answers again. The menu
  // bar, looked for next, has to be back as well.
  await vi.waitFor(async () => expect(await page.evaluate(() => tarnwick.appVersion())).toBe("1.2.3"));
  await page.waitForSelector(named("File", "menuitem"));
});
