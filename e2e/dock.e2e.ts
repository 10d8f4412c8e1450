/** The tools beside the conversations: a terminal, the file editor, a page of a development server. */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Browser, CDPSession, ElementHandle, Frame, Target } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { answerWithin, wait } from "../src/lib/wait.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import {
  fillIn,
  openProject,
  pressElement,
  pressNamed,
  runCommand,
  saveByHand,
  signIn,
  trustFolders,
} from "./userSteps.ts";

const LAMP = "export const lamp = 1;\n";
const at = new Date().toISOString();
const session = (root: string) => ({
  id: "agent-1",
  title: "Light the lamp",
  goal: "Light the lamp",
  sessionId: null,
  status: "completed",
  workspaceRoot: root,
  events: [
    { id: "1", session_id: "s", agent_id: null, at, type: "session_started", goal: "Light the lamp" },
    {
      id: "2",
      session_id: "s",
      agent_id: "main",
      at,
      type: "diff",
      path: "src/lamp.ts",
      unified:
        "--- a/src/lamp.ts\n+++ b/src/lamp.ts\n@@ -1 +1 @@\n-export const lamp = 0;\n+export const lamp = 1;\n",
    },
    {
      id: "3",
      session_id: "s",
      agent_id: "main",
      at,
      type: "agent_completed",
      name: "Composer",
      summary: "Lit.",
    },
  ],
  lanes: {},
  createdAt: Date.now() - 60_000,
  finishedAt: Date.now() - 50_000,
});

/** Without a desktop the browser draws what the user is told. Answers the titles from now on. */
async function noticesOf(browser: Browser): Promise<() => Promise<string[]>> {
  const isWorker = (target: Target) =>
    target.type() === "service_worker" && target.url().startsWith("chrome-extension:");
  const worker = await (await browser.waitForTarget(isWorker)).worker();
  if (!worker) throw new Error("The browser's companion isn't there.");
  const titles = await worker.evaluateHandle(() => {
    const { notifications } = (globalThis as unknown as { chrome: { notifications: Notices } }).chrome;
    const titles: string[] = [];
    notifications.create = async (id, { title }) => {
      titles.push(title);
      return id;
    };
    return titles;
  });
  return () => titles.jsonValue();
}
interface Notices {
  create(id: string, details: { title: string }): Promise<string>;
}

let hasWorked = false;
let hasBrokenOff = false;
let orders = 0;
let endDownload: (() => void) | undefined;
let isAwaited = false;
const site = createServer(({ url, method }, response) => {
  if (method === "POST" && url === "/order") orders++;
  if (url === "/worked") hasWorked = true;
  if (url === "/prices.csv") {
    response.setHeader("content-disposition", "attachment");
    return void response.end("lamp,5");
  }
  if (url === "/broken.csv") {
    response.writeHead(200, { "content-disposition": "attachment", "content-length": 6 });
    return void response.write("lamp", () => {
      response.destroy();
      hasBrokenOff = true;
    });
  }
  if (url === "/long.csv") {
    response.writeHead(200, { "content-disposition": "attachment", "content-type": "text/csv" });
    response.write("lamp,");
    endDownload = () => void response.end("5");
    return;
  }
  if (url === "/built.js") {
    const map = Buffer.from('{"sources":["stock.ts"],"mappings":"AAMA"}').toString("base64");
    const code = 'fetch("http://127.0.0.1:1").catch((error) => console.log("No stock:", error));';
    return void response.end(`${code}//# sourceMappingURL=data:application/json;base64,${map}`);
  }
  response.setHeader("content-type", "text/html");
  if (url?.startsWith("/comment"))
    return void response.end(`<textarea></textarea><h1><a href="#new" target="_blank">Another one</a></h1><script>
      onbeforeunload = (event) => void (document.querySelector("textarea").value && event.preventDefault())</script>`);
  if (url === "/framed") return void response.end('<h1>Comment</h1><iframe src="/comment"></iframe>');
  if (url === "/form") return void response.end('<h1>Order</h1><input><a href="/more">more</a>');
  if (url === "/prices")
    return void response.end(`<h1>Prices</h1><button onclick="navigator.clipboard.writeText('lamp,5').then(() => this.append('Copied'))">
      </button><script>const load = async () => (await fetch("/more")).json(); load()</script><script src="/built.js"></script>`);
  if (url === "/offer")
    return void response.end(`<h1>Lamps</h1><dialog><button>Buy</button></dialog>
      <script>setTimeout(() => document.querySelector("dialog").showModal(), 6000)</script>`);
  if (url === "/search") return void response.end('<input placeholder="Lamps" autofocus>');
  if (url === "/never") {
    isAwaited = true;
    return;
  }
  if (url === "/sign-up")
    return void response.end(
      method === "POST" ? "<h1>Taken</h1>" : '<h1>Sign up</h1><form method="post"><input name="name"></form>',
    );
  response.end(`<title>Lamp shop</title><h1>Lamps</h1><script>console.warn("out of bulbs")</script>`);
});
/** An application with a sign-in, and an API of its own beside it that opens itself to it alone. */
const shop = createServer(({ url, headers }, response) => {
  if (url === "/sign-in")
    return void response.writeHead(302, { location: "/", "set-cookie": "user=ada; HttpOnly; Path=/" }).end();
  if (url === "/sign-out")
    return void response.writeHead(302, { location: "/", "set-cookie": "user=; Max-Age=0; Path=/" }).end();
  if (url === "/ask-elsewhere") {
    const asked = [
      "asked=1; Path=/",
      "open=1; SameSite=None; Secure; Path=/",
      "own=1; SameSite=Strict; Path=/",
    ];
    const location = `http://127.0.0.1:${portOf(trap)}/identity`;
    return void response.writeHead(302, { location, "set-cookie": asked }).end();
  }
  if (url === "/arrive")
    return void response
      .writeHead(200, { "content-type": "text/html", "set-cookie": "user=grace; Path=/" })
      .end(`<p>arrived with ${headers.cookie}</p><a href="/">go on</a>`);
  const type = url === "/stock" ? "application/json" : url === "/bill.pdf" ? "application/pdf" : "text/html";
  response.writeHead(200, { "content-type": type, "x-frame-options": "DENY" });
  if (type !== "text/html") return void response.end('{"lamps":5}');
  response.end(`<p>${headers.cookie ?? "nobody"}</p><a href="/more" target="_blank">more</a>
    <iframe src="http://127.0.0.1:${portOf(shop)}"></iframe><script>
    fetch("http://localhost:${portOf(api)}", { credentials: "include" }).then((reply) => reply.text())
      .then((text) => document.body.append(text))</script>`);
});
/** Holds the shop's page in frames without an address. Under "/upload" lies what somebody else has put there. */
const trap = createServer(({ url }, response) => {
  const isUpload = url === "/upload";
  response.writeHead(200, {
    "content-type": "text/html",
    ...(isUpload && { "content-security-policy": "sandbox; default-src 'none'; frame-ancestors 'none'" }),
  });
  if (url === "/identity")
    return void response.end(`<form method="post" action="http://localhost:${portOf(shop)}/arrive"></form>
      <script>document.forms[0].submit()</script>`);
  const shopFrame = `<iframe src="http://127.0.0.1:${portOf(shop)}"></iframe>`;
  response.end(
    isUpload
      ? `<p>uploaded</p><script>document.querySelector("p").append(" and has run")</script>`
      : `<p>trap</p><iframe srcdoc='${shopFrame}'></iframe><iframe id="blank"></iframe>
         <script>blank.contentDocument.body.innerHTML = '${shopFrame}'</script>`,
  );
});
const api = createServer(({ headers }, response) => {
  response.setHeader("access-control-allow-origin", `http://localhost:${portOf(shop)}`);
  response.setHeader("access-control-allow-credentials", "true");
  response.end(`api knows ${headers.cookie}`);
});
/** As frameworks guard their pages unasked. */
const guarded = createServer(({ url }, response) => {
  response.setHeader("cross-origin-opener-policy", "same-origin");
  response.setHeader("x-frame-options", "DENY");
  if (url === "/choose") return void response.writeHead(302, { location: "/colours" }).end();
  response.setHeader("content-type", url === "/worker.js" ? "text/javascript" : "text/html");
  if (url === "/worker.js")
    return void response.end(`onactivate = (event) => event.waitUntil(clients.claim());
      onfetch = (event) => event.respondWith(fetch(event.request))`);
  if (url === "/colours") return void response.end("<script>opener.choose('red'); close()</script>");
  response.end(`<h1>Colour</h1><button onclick="window.open('/choose')">Choose</button><p></p><script>
    const say = (text) => document.querySelector("p").append(text);
    window.choose = say;
    if (navigator.serviceWorker.controller) say("by the worker")</script>`);
});
const portOf = (server: Server) => (server.address() as AddressInfo).port;
let app: Tarnwick;
let project: string;

beforeAll(async () => {
  for (const server of [site, shop, trap, guarded, api])
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  app = await startTarnwick({
    prepare: async (home) => {
      project = path.join(home, "lighthouse");
      await mkdir(path.join(project, "src"), { recursive: true });
      await writeFile(path.join(project, "src", "lamp.ts"), LAMP);
      const sessions = path.join(home, "data", "sessions");
      await mkdir(sessions, { recursive: true });
      await writeFile(path.join(sessions, "agent-1.json"), JSON.stringify(session(project)));
    },
  });
  await signIn(app);
  // On a slow computer a text would be saved before the test has done what comes in between.
  await saveByHand(app.page);
  await openProject(app.page, project);
  await trustFolders(app.page, project);
});
afterAll(async () => {
  await app?.stop();
  for (const server of [site, shop, trap, guarded, api]) {
    server.close();
    server.closeAllConnections();
  }
});

const textOf = (selector: string) => app.page.$eval(selector, (element) => element.textContent ?? "");
const shown = ".dock-tool:not([hidden])";

it("leaves the goal alone from the first letter on that is typed for a new tool", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/`;
  await page.focus(".composer textarea");
  await runCommand(page, "open browser tab");
  await page.keyboard.type(address);
  await page.keyboard.press("Enter");
  await expect.poll(() => page.frames().some((frame) => frame.url() === address)).toBe(true);
  await page.focus(".composer textarea");
  await runCommand(page, "new terminal");
  await page.keyboard.type("ls");
  await page.waitForSelector(`${shown} .xterm-helper-textarea:focus`);
  expect(await page.$eval(".composer textarea", (field) => field.value)).toBe("");
  for (const tab of await page.$$(".dock-tab")) await closeTab(tab);
});

it("runs a command in a terminal in the open folder", async () => {
  const { page } = app;
  await page.locator('aria/File[role="menuitem"]').click();
  await page.locator('aria/New Terminal[role="menuitem"]').click();
  await page.waitForSelector(`${shown} .xterm-helper-textarea:focus`);
  await page.keyboard.type("ls src > listed.txt; echo fin''ished\r");
  await expect.poll(() => textOf(`${shown} .xterm-rows`)).toContain("finished");
  expect(await readFile(path.join(project, "listed.txt"), "utf8")).toBe("lamp.ts\n");
  // The line is cut and taken back.
  await page.keyboard.type("touch undone");
  for (const key of ["u", "/"] as const) {
    await page.keyboard.down("Control");
    await page.keyboard.press(key);
    await page.keyboard.up("Control");
  }
  // As tmux copies. The browser of a test has no clipboard.
  await page.evaluate(() => {
    navigator.clipboard.writeText = async (text) => {
      document.body.dataset.copied = text;
    };
  });
  await page.keyboard.type("; printf '\\033]52;c;Z3LDvG4=\\a'\r");
  await expect.poll(() => page.evaluate(() => document.body.dataset.copied)).toBe("grün");
  expect(await readdir(project)).toContain("undone");
  // What is typed after the terminal's key is for the terminal, also where that is shown already.
  await page.focus(".composer textarea");
  await page.keyboard.down("Control");
  await page.keyboard.press("`");
  await page.keyboard.up("Control");
  await page.waitForSelector(`${shown} .xterm-helper-textarea:focus`);
  // A click ends nobody's program, also one that works behind the prompt.
  await page.keyboard.type("sleep 60 & echo be''gun\r");
  await expect.poll(() => textOf(`${shown} .xterm-rows`)).toContain("begun");
  await page.locator('.dock-tab.is-active [aria-label="Close tab"]').click();
  await page.waitForSelector("::-p-text(Closing the terminal stops “sleep 60” in the middle of the work.)");
  await page.keyboard.press("Escape");
  await page.waitForSelector("::-p-text(Something is still running)", { hidden: true });
  expect(await page.$(`${shown} .xterm-rows`)).not.toBeNull();
  await page.locator('.dock-tab.is-active [aria-label="Close tab"]').click({ count: 2 });
  await page.locator('aria/Stop and Close[role="button"]').click();
  await page.waitForSelector(`${shown} .xterm-rows`, { hidden: true });
  expect(await page.$("::-p-text(Something is still running)")).toBeNull();
});

it("opens a file of a conversation in the editor, and saves what is typed", async () => {
  const { page } = app;
  const file = path.join(project, "src", "lamp.ts");
  await page.locator("::-p-text(Light the lamp)").click();
  await page.locator('[data-tip="Open src/lamp.ts"]').click();
  await page.waitForSelector(".epane .monaco-editor.focused");
  await page.keyboard.down("Control");
  await page.keyboard.press("Home");
  await page.keyboard.up("Control");
  await page.keyboard.type("// Bright.\n");
  await page.waitForSelector(".fview-dirty");
  await page.keyboard.down("Control");
  await page.keyboard.press("s");
  await page.keyboard.up("Control");
  await page.waitForSelector(".fview-dirty", { hidden: true });
  expect(await readFile(file, "utf8")).toBe(`// Bright.\n${LAMP}`);
});

it("never writes over what somebody else wrote, nor loses what the user typed", async () => {
  const { page } = app;
  const file = path.join(project, "src", "lamp.ts");
  await page.keyboard.type("// Mine.\n");
  await writeFile(file, "// Theirs.\n");
  await page.locator('aria/Keep Mine[role="button"]').wait();
  expect(await readFile(file, "utf8")).toBe("// Theirs.\n");
  await page.reload();
  await page.locator('aria/Agents View[role="button"]').click();
  await runCommand(page, "new editor tab");
  await page.locator(".fside-unsaved button").click();
  await page.locator(`${shown} .view-lines`).click();
  await page.waitForSelector(`${shown} .monaco-editor.focused`);
  await page.locator('aria/Keep Mine[role="button"]').click();
  await expect.poll(() => readFile(file, "utf8")).toBe(`// Bright.\n// Mine.\n${LAMP}`);
  // Whoever has chosen types on.
  await page.keyboard.down("Control");
  await page.keyboard.press("Home");
  await page.keyboard.up("Control");
  await page.keyboard.type("// Still.\n");
  await page.keyboard.down("Control");
  await page.keyboard.press("s");
  await page.keyboard.up("Control");
  await expect.poll(() => readFile(file, "utf8")).toBe(`// Still.\n// Bright.\n// Mine.\n${LAMP}`);
  // Coming back to the tab gives the editor the focus, too.
  await page.locator('.dock-tab.is-active [role="tab"]').click();
  await page.waitForSelector(`${shown} .monaco-editor.focused`);
});

it("shows a page of a development server with its console, and hands picked elements to the composer", async () => {
  const { page } = app;
  const url = `http://localhost:${(site.address() as AddressInfo).port}/`;
  // From the menu, too, the next key is the address's.
  await page.locator('.dock [aria-label="New tab"]').click();
  await page.locator('aria/Browser[role="menuitem"]').click();
  await page.waitForSelector(".browser-address input:focus");
  await page.locator('.dock-tab.is-active [aria-label="Close tab"]').click();
  await page.focus(".composer textarea");
  await runCommand(page, "open browser tab");
  await page.waitForSelector(".browser-address input:focus");
  await page.keyboard.type(url);
  await page.keyboard.press("Enter");
  await page.locator('aria/DevTools[role="button"]').click();
  await expect.poll(() => textOf(".devtools-list")).toContain("out of bulbs");

  const frame = await (await page.$(".browser-frame"))?.contentFrame();
  await frame?.evaluate(() => {
    const payload = { url: "https://accounts.example.com/sign-in" };
    parent.postMessage({ __twdevtools: true, kind: "page", t: 1, payload }, "*");
    console.log("has lied");
  });
  await expect.poll(() => textOf(".devtools-list")).toContain("has lied");
  expect(await page.$eval(".browser-address input", (input) => input.value)).toBe(url);

  await fillIn(page, 'aria/Address[role="textbox"]', `${url}prices.csv`);
  await page.keyboard.press("Enter");
  await expect.poll(() => readFile(path.join(app.home, "Downloads", "prices.csv"), "utf8")).toBe("lamp,5");
  await page.waitForSelector('.browser-address [aria-label="Loading"]', { hidden: true });
  const told = await noticesOf(app.browser);
  await fillIn(page, 'aria/Address[role="textbox"]', `${url}broken.csv`);
  await page.keyboard.press("Enter");
  await expect.poll(() => hasBrokenOff).toBe(true);
  await page.waitForSelector('.browser-address [aria-label="Loading"]', { hidden: true });
  await expect.poll(told).toContain("broken.csv isn't downloaded");
  await fillIn(page, 'aria/Address[role="textbox"]', `${url}long.csv`);
  await page.keyboard.press("Enter");
  await expect.poll(() => endDownload).toBeDefined();
  await page.waitForSelector('.browser-address [aria-label="Loading"]', { hidden: true });
  const answered = frame?.evaluate(() => [confirm("Dim the lamp?"), prompt("Which one?", "Desk")]);
  await page.locator('aria/Cancel[role="button"]').wait();
  await page.close({ runBeforeUnload: true });
  await pressNamed(page, "Keep Running");
  await pressNamed(page, "OK");
  await page.locator('aria/Stop Its Questions[role="button"]').wait();
  await page.keyboard.type("Floor");
  await page.keyboard.press("Enter");
  expect(await answered).toEqual([true, "Floor"]);
  // Its own rules keep the page from asking the window, and the browser's dialog would let that close unasked.
  const ruled = frame?.evaluate(() => {
    const policy = Object.assign(document.createElement("meta"), { httpEquiv: "Content-Security-Policy" });
    policy.content = "connect-src 'none'";
    document.head.append(policy);
    return confirm("Sell the lamp?");
  });
  expect(await ruled).toBe(false);
  await pressNamed(page, "Stop Its Questions");
  const unheard = frame?.evaluate(() => [confirm("Buy it back?"), prompt("For how much?")]);
  expect(await unheard).toEqual([false, null]);
  endDownload?.();
  await expect.poll(() => readFile(path.join(app.home, "Downloads", "long.csv"), "utf8")).toBe("lamp,5");
  await fillIn(page, 'aria/Address[role="textbox"]', url);
  await page.keyboard.press("Enter");

  await page.locator('aria/Pick elements[role="button"]').click();
  await page.waitForSelector(".browser-design-row");
  if (!frame) throw new Error("There is no page.");
  await pressElement(frame, "h1");
  await fillIn(page, 'aria/What should change[role="textbox"]', "Make it larger");
  await page.locator('aria/Send to agent[role="button"]').click();
  await expect
    .poll(() => page.$$eval("textarea", (fields) => fields.map(({ value }) => value).join("\n")))
    .toContain(`Make it larger (picked in the browser at ${url}):`);
});

it("lets an application under development work in the pane: sign-in, a second server, a new window", async () => {
  const { page, browser } = app;
  await fillIn(page, 'aria/Address[role="textbox"]', `http://localhost:${portOf(shop)}/sign-in`);
  await page.keyboard.press("Enter");
  const frame = await (await page.$(".browser-frame"))?.contentFrame();
  const shown = () => frame?.evaluate(() => document.body.textContent).catch(() => "");
  await expect.poll(shown).toMatch(/user=ada.*api knows user=ada/s);
  // To the page in the frame, that is another site, which still decides who may hold it.
  await expect.poll(() => frame?.childFrames()[0]?.url()).toMatch(/^chrome-error:/);
  if (!frame) throw new Error("There is no page.");
  await frame.evaluate(() => localStorage.setItem("basket", "lamp"));
  const kept = frame.evaluate(async () => {
    await cookieStore.set("light", "dim");
    const written = document.cookie;
    await cookieStore.delete("light");
    return [written, document.cookie];
  });
  expect(await kept).toEqual([expect.stringContaining("light=dim"), expect.not.stringContaining("light")]);
  await pressElement(frame, "a");
  const opened = await browser.waitForTarget((target) => target.url().endsWith("/more"));
  const window = await opened.page();
  expect(await window?.$eval("p", (text) => text.textContent)).toBe("user=ada");
  expect(await window?.evaluate(() => localStorage.getItem("basket"))).toBe("lamp");
  await window?.close();
  const visit = async (place: string) => {
    await fillIn(page, 'aria/Address[role="textbox"]', `http://localhost:${portOf(shop)}${place}`);
    await page.keyboard.press("Enter");
  };
  await visit("/sign-out");
  await expect.poll(shown).toMatch(/^nobody/);
  await visit("/stock");
  await expect.poll(shown).toContain('{"lamps":5}');
  // The sign-in of another site comes back with a form, as those of companies do.
  await visit("/ask-elsewhere");
  await expect.poll(shown).toMatch(/^arrived with (asked=1; open=1|open=1; asked=1)go on$/);
  await visit("/");
  await expect.poll(shown).toMatch(/user=grace.*own=1|own=1.*user=grace/s);
  // No frame shows one.
  await visit("/bill.pdf");
  await expect.poll(() => readFile(path.join(app.home, "Downloads", "bill.pdf"), "utf8")).toContain("lamps");
});

it("keeps in the pane what sites forbid: to run what somebody has uploaded, to be held by others", async () => {
  const { page } = app;
  if (!(await page.$(".browser-address"))) await runCommand(page, "open browser tab");
  const visit = async (path: string) => {
    await fillIn(page, 'aria/Address[role="textbox"]', `http://localhost:${portOf(trap)}${path}`);
    await page.keyboard.press("Enter");
  };
  const frame = async () => (await page.$(".browser-frame"))?.contentFrame();
  const shown = async () => (await frame())?.$eval("p", (text) => text.textContent).catch(() => "");
  await visit("/upload");
  await expect.poll(shown).toBe("uploaded");

  await visit("/");
  await expect.poll(shown).toBe("trap");
  const notices = await (await frame())?.evaluate(() => Notification.permission);
  expect(notices, "only the application announces things in its name").toBe("denied");
  const held = async () =>
    (await frame())?.childFrames().map((one) => one.childFrames()[0]?.url().replace(/:.*/, ""));
  await expect.poll(held).toEqual(["chrome-error", "chrome-error"]);
});

it("draws on a blank canvas, which keeps its picture behind other tabs, and maps the project's code", async () => {
  const { page } = app;
  await page.locator('.dock [aria-label="New tab"]').click();
  await page.locator('aria/Canvas[role="menuitem"]').click();
  await page.locator('aria/Blank[role="button"]').click();
  const sheet = await page.waitForSelector(".cv-sheet canvas");
  const box = await sheet?.boundingBox();
  if (!box) throw new Error("There is no sheet.");
  await page.mouse.move(box.x + 50, box.y + 50);
  await page.mouse.down();
  await page.mouse.move(box.x + 150, box.y + 50, { steps: 5 });
  await page.mouse.up();
  const isInked = () =>
    page.$eval(".cv-sheet canvas", (canvas) => {
      const { width, height } = canvas;
      return canvas.getContext("2d")?.getImageData(0, 0, width, height).data.some(Boolean);
    });
  expect(await isInked()).toBe(true);
  await page.locator('.dock-tab [data-tip="Browser"]').click();
  await page.waitForSelector(".cv-sheet", { hidden: true });
  await page.locator('.dock-tab [data-tip="Canvas"]').click();
  expect(await isInked()).toBe(true);
  await page.locator('.dock ::-p-aria(Undo[role="button"])').click();
  expect(await isInked()).toBe(false);

  await page.locator('aria/Back to Canvas skills[role="button"]').click();
  await page.locator("::-p-text(Architecture Map)").click();
  await expect.poll(() => textOf(".cv-map")).toContain("(root)1 files · TS");
});

async function openInTab(address: string, shownAt: unknown = address) {
  const { page } = app;
  await page.focus(".composer textarea");
  await runCommand(page, "open browser tab");
  await fillIn(page, `${shown} .browser-address input`, address);
  await page.keyboard.press("Enter");
  const found = async () => (await page.$(`${shown} .browser-frame`))?.contentFrame();
  await expect.poll(async () => (await found())?.url()).toEqual(shownAt);
  // While the page comes, its frame may move to another process, where nobody answers what was asked before.
  const heading = async () => (await found())?.$("h1").catch(() => null);
  await expect.poll(() => answerWithin(2000, heading(), null)).toBeTruthy();
  return found();
}

/** The browser sends it the keys a moment after the click. */
async function enterPage() {
  const shownPage = await app.page.$(`${shown} .browser-frame`);
  await shownPage?.click({ offset: { x: 50, y: 20 } });
  await hasKeys(await shownPage?.contentFrame());
}
const hasKeys = (frame?: Frame | null) =>
  expect.poll(() => frame?.evaluate(() => document.hasFocus())).toBe(true);

async function closeTab(tab: ElementHandle | null, answer = ""): Promise<void> {
  await tab?.click();
  await app.page.locator('.dock-tab.is-active [aria-label="Close tab"]').click();
  if (answer) await pressNamed(app.page, answer);
  await expect.poll(() => tab?.evaluate((element) => element.isConnected)).toBe(false);
}

it("goes back in the page that is meant, which runs on, and in no other", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/`;
  const stepBack = async () => {
    await (await page.$(`${shown} .browser-frame`))?.click({ offset: { x: 50, y: 150 } });
    await page.keyboard.down("Alt");
    await page.keyboard.press("ArrowLeft");
    await page.keyboard.up("Alt");
  };
  /** A page that has gone on by itself, with a text that only it knows. */
  const open = async (text: string) => {
    const frame = await openInTab(address);
    await frame?.evaluate((text) => {
      for (const step of ["#1", "#2"]) history.pushState(null, "", step);
      document.body.textContent = text;
    }, text);
    return () => frame?.evaluate(() => location.hash + document.body.textContent);
  };
  const told = () => page.$eval(`${shown} .browser-address input`, (field) => field.value);
  const first = await open("Dim");
  await expect.poll(told).toBe(`${address}#2`);
  await stepBack();
  await expect.poll(first).toBe("#1Dim");
  await pressElement(page, `${shown} .browser [aria-label="Forward"]`);
  await expect.poll(first).toBe("#2Dim");
  await expect.poll(told).toBe(`${address}#2`);

  const firstTab = await page.$(".dock-tab.is-active button");
  const second = await open("Bright");
  const secondTab = await page.$(".dock-tab.is-active button");
  await firstTab?.click();
  await stepBack();
  await expect.poll(told).toBe(`${address}#1`);
  await expect.poll(first).toBe("#1Dim");
  await page.mouse.move(5, 300);
  await page.mouse.down({ button: "back" });
  await page.mouse.up({ button: "back" });
  await secondTab?.click();
  await expect.poll(told).toBe(`${address}#2`);
  expect(await second()).toBe("#2Bright");
  await stepBack();
  await expect.poll(second).toBe("#1Bright");
  for (const tab of [firstTab, secondTab]) await closeTab(tab);
});

it("goes back and forward in a page after another one has been closed", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/form`;
  const openLink = async () => {
    const frame = await openInTab(address);
    await frame?.$eval("input", (field) => {
      field.value = "Half a lamp";
    });
    await frame?.locator("a").click();
    await expect.poll(() => frame?.url()).toMatch(/more$/);
    return { frame, tab: await page.$(".dock-tab.is-active button") };
  };
  const first = await openLink();
  const second = await openLink();
  await first.tab?.click();
  const step = async (name: string, path: RegExp) => {
    await pressElement(page, `${shown} .browser [aria-label="${name}"]`);
    await expect.poll(() => first.frame?.url()).toMatch(path);
  };
  await step("Back", /form$/);
  await expect.poll(() => first.frame?.$eval("input", (field) => field.value)).toBe("Half a lamp");
  await closeTab(second.tab);
  for (let times = 0; times < 2; times++) {
    await step("Forward", /more$/);
    await step("Back", /form$/);
  }
  await closeTab(first.tab);
});

it("takes two quick steps back, and the same way forward again", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/`;
  const frame = await openInTab(address);
  const paths = ["form", "sign-up", "prices"];
  for (const path of paths) {
    await fillIn(page, `${shown} .browser-address input`, address + path);
    await page.keyboard.press("Enter");
    await expect.poll(() => frame?.url()).toBe(address + path);
    await page.waitForSelector(`${shown} [aria-label="Loading"]`, { hidden: true });
  }
  for (const pause of [0, 60, 130]) {
    for (const [name, path] of [
      ["Back", "form"],
      ["Forward", "prices"],
    ] as const) {
      const button = `${shown} .browser [aria-label="${name}"]`;
      await pressElement(page, button);
      await wait(pause);
      await pressElement(page, button);
      await expect.poll(() => frame?.url()).toBe(address + path);
      await page.waitForSelector(`${shown} [aria-label="Loading"]`, { hidden: true });
    }
  }
  await closeTab(await page.$(".dock-tab.is-active button"));
});

it("goes back to what was typed into a form, from its answer and from an address that was entered", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/`;
  const frame = await openInTab(`${address}sign-up`);
  await frame?.locator("input").click();
  await hasKeys(frame);
  await page.keyboard.type("Ada");
  await page.keyboard.press("Enter");
  const heading = () => frame?.$eval("h1", (text) => text.textContent).catch(() => "");
  await expect.poll(heading).toBe("Taken");
  await pressElement(page, `${shown} .browser [aria-label="Back"]`);
  await expect.poll(heading).toBe("Sign up");
  const typed = () => frame?.$eval("input", (field) => field.value);
  await expect.poll(typed).toBe("Ada");
  await fillIn(page, `${shown} .browser-address input`, address);
  await page.keyboard.press("Enter");
  await expect.poll(heading).toBe("Lamps");
  await pressElement(page, `${shown} .browser [aria-label="Back"]`);
  await expect.poll(heading).toBe("Sign up");
  await expect.poll(typed).toBe("Ada");
  await closeTab(await page.$(".dock-tab.is-active button"));
});

it("goes forward to a text that one has left only at the second question", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/`;
  const frame = await openInTab(address);
  await fillIn(page, `${shown} .browser-address input`, `${address}comment`);
  await page.keyboard.press("Enter");
  const written = () => frame?.$eval("textarea", (field) => field.value).catch(() => "");
  for (const text of ["Bright", "Brighter"]) {
    await frame?.locator("textarea").click();
    await hasKeys(frame);
    await page.keyboard.type(text.slice((await written())?.length));
    for (const answer of ["Stay", "Leave"]) {
      await pressElement(page, `${shown} .browser [aria-label="Back"]`);
      await pressNamed(page, answer);
      await page.waitForSelector(`${shown} [aria-label="Loading"]`, { hidden: true });
    }
    await expect.poll(() => frame?.url()).toBe(address);
    await pressElement(page, `${shown} .browser [aria-label="Forward"]`);
    await expect.poll(written).toBe(text);
  }
  await closeTab(await page.$(".dock-tab.is-active button"), "Leave");
});

it("goes elsewhere at once while a page is slow to come", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/`;
  const frame = await openInTab(address);
  const enter = async (path: string) => {
    await fillIn(page, `${shown} .browser-address input`, address + path);
    await page.keyboard.press("Enter");
  };
  await enter("never");
  await expect.poll(() => isAwaited).toBe(true);
  const before = Date.now();
  await enter("form");
  await expect.poll(() => frame?.$eval("h1", (text) => text.textContent).catch(() => "")).toBe("Order");
  expect(Date.now() - before).toBeLessThan(5000);
  await closeTab(await page.$(".dock-tab.is-active button"));
});

it("keeps a guarded page together with the window that it opens and with its service worker", async () => {
  const { page } = app;
  const frame = await openInTab(`http://localhost:${portOf(guarded)}/`);
  if (!frame) throw new Error("There is no page.");
  const told = () => frame.$eval("p", (text) => text.textContent).catch(() => "");
  await pressElement(frame, "button");
  await expect.poll(told).toBe("red");
  await frame.evaluate(async () => {
    await navigator.serviceWorker.register("/worker.js");
    await navigator.serviceWorker.ready;
  });
  await pressElement(page, `${shown} .browser [aria-label="Reload"]`);
  await expect.poll(told).toBe("by the worker");
  await closeTab(await page.$(".dock-tab.is-active button"));
});

it("keeps a page of another host together with a window that leads to a third one and back", async () => {
  const host = "127.0.0.2";
  const office = createServer(({ url }, response) => {
    const steps: Record<string, string> = { "/sign-in": `http://localhost:${portOf(office)}/ask` };
    if (url && steps[url]) return void response.writeHead(302, { location: steps[url] }).end();
    response.setHeader("content-type", "text/html");
    if (url === "/ask")
      return void response.end(`<script>location = "http://${host}:${portOf(office)}/signed-in"</script>`);
    if (url === "/signed-in") return void response.end("<script>opener.greet('ada'); close()</script>");
    response.end(`<h1>Office</h1><button onclick="window.open('/sign-in')">Sign in</button><p></p>
      <script>window.greet = (name) => document.querySelector("p").append(name)</script>`);
  });
  await new Promise<void>((resolve) => office.listen(0, "0.0.0.0", resolve));
  const frame = await openInTab(
    `http://${host}:${portOf(office)}/`,
    expect.stringMatching(/^http:\/\/site-\w+\.localhost:/),
  );
  if (!frame) throw new Error("There is no page.");
  await pressElement(frame, "button");
  await expect.poll(() => frame.$eval("p", (text) => text.textContent)).toBe("ada");
  await closeTab(await app.page.$(".dock-tab.is-active button"));
  office.close();
  office.closeAllConnections();
});

it("lets the application's keys work from within a page, but for those that the page uses", async () => {
  const { page } = app;
  const frame = await openInTab(`http://localhost:${portOf(site)}/`);
  await frame?.evaluate(() =>
    window.addEventListener("keydown", (event) => event.key === "j" && event.preventDefault()),
  );
  const tabs = () => page.$$eval(".dock-tab", (found) => found.length);
  const before = await tabs();
  const pressInPage = async (key: "l" | "j" | "k") => {
    await (await page.$(`${shown} .browser-frame`))?.click({ offset: { x: 50, y: 150 } });
    await page.keyboard.down("Control");
    await page.keyboard.press(key);
    await page.keyboard.up("Control");
  };
  await pressInPage("l");
  await page.waitForSelector(`${shown} .browser-address input:focus`);
  // Elsewhere it opens a terminal.
  await pressInPage("j");
  await pressInPage("k");
  await page.waitForSelector(".palette input:focus");
  await page.keyboard.press("Escape");
  expect(await tabs()).toBe(before);
  await closeTab(await page.$(".dock-tab.is-active button"));
});

it("gives the keys back to a page's field after the palette and the page's own question", async () => {
  const { page } = app;
  const frame = await openInTab(`http://localhost:${portOf(site)}/`);
  await frame?.evaluate(() => {
    document.body.innerHTML = "<input><p>Lamps</p>";
    document
      .querySelector("input")
      ?.addEventListener("keydown", ({ key }) => key === "Enter" && alert("Sold out"));
  });
  const focused = () => frame?.evaluate(() => document.activeElement?.localName);
  await frame?.locator("input").click();
  await page.keyboard.type("De");
  await page.keyboard.down("Control");
  await page.keyboard.press("k");
  await page.keyboard.up("Control");
  await page.waitForSelector(".palette input:focus");
  await page.keyboard.press("Escape");
  await expect.poll(focused).toBe("input");
  await page.keyboard.type("sk");
  const pressed = page.keyboard.press("Enter");
  await pressNamed(page, "OK");
  await pressed;
  await expect.poll(focused).toBe("input");
  await page.keyboard.type(" lamp");
  expect(await frame?.$eval("input", (field) => field.value)).toBe("Desk lamp");
  // Not to one that the user has left.
  await frame?.locator("p").click();
  await page.focus(`${shown} .browser-address input`);
  await page.focus(`${shown} .browser-frame`);
  await hasKeys(frame);
  expect(await focused()).toBe("body");
  await closeTab(await page.$(".dock-tab.is-active button"));
});

it("gives the keys to a page whose question was answered, as it may ask the next one", async () => {
  const { page } = app;
  const frame = await openInTab(`http://localhost:${portOf(site)}/`);
  await fillIn(page, ".composer textarea", "half a goal");
  await frame?.evaluate(() => {
    setTimeout(() => {
      confirm("Delete it?");
      alert("Deleted");
    });
  });
  await page.waitForSelector('aria/Cancel[role="button"]');
  await pressNamed(page, "OK");
  await page.waitForSelector('aria/Stop Its Questions[role="button"]');
  await pressNamed(page, "OK");
  await page.waitForSelector('aria/Stop Its Questions[role="button"]', { hidden: true });
  expect(await page.evaluate(() => document.activeElement?.className)).toBe("browser-frame");
  expect(await page.$eval(".composer textarea", (field) => field.value)).toBe("half a goal");
  await fillIn(page, ".composer textarea", "");
  await closeTab(await page.$(".dock-tab.is-active button"));
});

it("lets nobody answer another page's question by typing on in their own", async () => {
  const { page } = app;
  const asking = await openInTab(`http://localhost:${portOf(site)}/`);
  const askingTab = await page.$(".dock-tab.is-active button");
  await asking?.evaluate(() => {
    setTimeout(() => {
      document.title = String(confirm("Delete all orders?"));
    }, 2000);
  });
  const own = await openInTab(`http://localhost:${portOf(guarded)}/`);
  await own?.evaluate(() => document.body.append(document.createElement("textarea")));
  await own?.locator("textarea").click();
  await hasKeys(own);
  const question = 'aria/Cancel[role="button"]';
  await page.waitForSelector(question);
  await page.keyboard.type("on and on");
  await page.keyboard.press("Enter");
  expect(await own?.$eval("textarea", (field) => field.value)).toBe("on and on\n");
  await pressNamed(page, "Cancel");
  await page.waitForSelector(question, { hidden: true });
  await expect.poll(() => asking?.title()).toBe("false");
  await page.keyboard.type("!");
  expect(await own?.$eval("textarea", (field) => field.value)).toBe("on and on\n!");
  await closeTab(await page.$(".dock-tab.is-active button"));
  await closeTab(askingTab);
});

it("gives the keys back to a page's field when its tab is chosen again", async () => {
  const { page } = app;
  const frame = await openInTab(`http://localhost:${portOf(site)}/sign-up`);
  const tab = await page.$(".dock-tab.is-active button");
  await frame?.locator("input").click();
  await hasKeys(frame);
  const inField = () => frame?.evaluate(() => document.activeElement?.localName);
  await expect.poll(inField).toBe("input");
  await page.keyboard.type("A");
  // Nobody leaves a field in the very moment of a key.
  const written = () => frame?.$eval("input", (field) => field.value);
  await expect.poll(written).toBe("A");
  const other = await openInTab(`http://localhost:${portOf(site)}/form`);
  const otherTab = await page.$(".dock-tab.is-active button");
  await page.waitForSelector(`${shown} [aria-label="Loading"]`, { hidden: true });
  await hasKeys(other);
  await tab?.click();
  await expect.poll(inField).toBe("input");
  await hasKeys(frame);
  await page.keyboard.type("da");
  await expect.poll(written).toBe("Ada");
  for (const one of [otherTab, tab]) await closeTab(one);
});

it("gives the keys to a page of another host, and there to the field that asks for them", async () => {
  const { page } = app;
  await openInTab(`http://localhost:${portOf(site)}/`);
  for (const host of ["127.0.0.1", "localhost"]) {
    const address = `http://${host}:${portOf(site)}/search`;
    await fillIn(page, `${shown} .browser-address input`, address);
    await page.keyboard.press("Enter");
    const frame = await page.waitForFrame((frame) => frame.url() === address);
    await frame.waitForSelector("input:focus");
    await page.keyboard.type("lamp");
    expect(await frame.$eval("input", (field) => field.value)).toBe("lamp");
    await page.click(`${shown} [aria-label="Reload"]`);
    await frame.waitForSelector("input:focus:placeholder-shown");
    await page.keyboard.type("bulb");
    expect(await frame.$eval("input", (field) => field.value)).toBe("bulb");
  }
  await closeTab(await page.$(".dock-tab.is-active button"));
});

it("asks before a form is sent again, and nothing for a page that was told to stop", async () => {
  const { page } = app;
  const frame = await openInTab(`http://localhost:${portOf(site)}/`);
  await frame?.evaluate(() => {
    document.body.innerHTML = '<form method="post" action="/order"><button>Order</button></form>';
  });
  await frame?.locator("button").click();
  await expect.poll(() => frame?.url()).toMatch(/order$/);
  await frame?.waitForSelector("h1");
  await pressElement(page, `${shown} .browser [aria-label="Reload"]`);
  await pressNamed(page, "Cancel");
  await page.waitForSelector(`${shown} [aria-label="Loading"]`, { hidden: true });
  expect(orders).toBe(1);
  await enterPage();
  await page.keyboard.press("F5");
  await pressNamed(page, "OK");
  await expect.poll(() => orders).toBe(2);
  await page.waitForSelector(`${shown} [aria-label="Loading"]`, { hidden: true });

  await frame?.evaluate(() => {
    setTimeout(() => {
      // All pages of its site stand still meanwhile, also those of the next test.
      for (const end = Date.now() + 20_000; Date.now() < end; ) alert("Buy more!");
    });
  });
  await pressNamed(page, "OK");
  await pressNamed(page, "Stop Its Questions");
  await closeTab(await page.$(".dock-tab.is-active button"));
  const asked = page.waitForSelector('aria/OK[role="button"]', { timeout: 3000 });
  await expect(asked).rejects.toThrow();
});

it("asks before a text in a window that a page has opened goes with its own window", async () => {
  const { page, browser } = app;
  const address = `http://localhost:${portOf(site)}/comment`;
  const frame = await openInTab(address);
  const tab = await page.$(".dock-tab.is-active button");
  await frame?.locator("textarea").click();
  await hasKeys(frame);
  await page.keyboard.type("Brighter");
  await frame?.locator("a").click();
  const opened = await (await browser.waitForTarget((target) => target.url().endsWith("#new"))).page();
  await opened?.focus("textarea");
  await opened?.keyboard.type("Dimmer");
  const written = () =>
    Promise.all([opened, frame].map((one) => one?.$eval("textarea", (field) => field.value)));

  await page.close({ runBeforeUnload: true });
  await pressNamed(page, "Stay");
  expect(await written()).toEqual(["Dimmer", "Brighter"]);
  await opened?.close();
  await closeTab(tab, "Leave");
});

it("asks each time before a text in a frame within a page goes", async () => {
  const { page } = app;
  const outer = await openInTab(`http://localhost:${portOf(site)}/framed`);
  const inner = await (await outer?.waitForSelector("iframe"))?.contentFrame();
  await inner?.locator("textarea").click();
  await hasKeys(inner ?? undefined);
  await page.keyboard.type("Brighter");
  for (const answer of ["Stay", "Stay", "Leave"]) {
    await page.locator('.dock-tab.is-active [aria-label="Close tab"]').click();
    await pressNamed(page, answer);
  }
  await expect.poll(() => outer?.detached).toBe(true);
});

it("asks once about all texts in pages, however one leaves the window and how often", async () => {
  const { page } = app;
  const addresses = ["?1", "?2"].map((query) => `http://localhost:${portOf(site)}/comment${query}`);
  for (const address of addresses) {
    const frame = await openInTab(address);
    await frame?.locator("textarea").click();
    await hasKeys(frame);
    await page.keyboard.type("Brighter");
  }
  const written = () => {
    const frames = addresses.map((address) => page.frames().find((frame) => frame.url() === address));
    return Promise.all(frames.map((frame) => frame?.$eval("textarea", (field) => field.value)));
  };
  const close = () => page.close({ runBeforeUnload: true });
  const quit = async () => {
    await page.focus(".composer textarea");
    await page.keyboard.down("Control");
    await page.keyboard.press("q");
    await page.keyboard.up("Control");
  };
  const reload = () => runCommand(page, "reload window");
  const question = 'aria/Leave[role="button"]';
  for (const leave of [reload, close, quit]) {
    await page.focus(".composer textarea");
    await leave();
    await page.waitForSelector(question);
    await close();
    // Whoever doesn't answer stays, too.
    await wait(leave === close ? 6000 : 500);
    await pressNamed(page, "Stay");
    await page.waitForSelector(question, { hidden: true });
    expect(await written()).toEqual(["Brighter", "Brighter"]);
  }
  await page.focus(".composer textarea");
  const loaded = page.waitForNavigation();
  await reload();
  await pressNamed(page, "Leave");
  await loaded;
  await page.waitForSelector(`${shown} .browser-frame`);
  for (const _ of addresses) await closeTab(await page.$(".dock-tab.is-active button"));
});

it("leaves a busy page whole that the user waits for, and all pages when nobody signs out after all", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/form`;
  const frame = await openInTab(address);
  await frame?.locator("input").click();
  await hasKeys(frame);
  await page.keyboard.type("Lamp");
  await frame?.evaluate(() => addEventListener("beforeunload", (event) => event.preventDefault()));
  const closeWhileBusy = async () => {
    await frame?.evaluate(() => {
      setTimeout(() => {
        for (const end = Date.now() + 8000; Date.now() < end; );
        history.pushState(null, "", "?done");
      });
    });
    await wait(300);
    await pressElement(page, `${shown} [aria-label="Close browser"]`);
    await page.waitForSelector('aria/Wait[role="button"]');
  };
  await closeWhileBusy();
  await pressNamed(page, "Wait");
  const written = () => frame?.$eval("input", (field) => field.value);
  expect(await written()).toBe("Lamp");
  await wait(1000);
  expect(await written()).toBe("Lamp");

  const guardedPage = await openInTab(`http://localhost:${portOf(site)}/comment`);
  await guardedPage?.locator("textarea").click();
  await hasKeys(guardedPage);
  await page.keyboard.type("Brighter");
  await page.click(".pm-avatar");
  await page.locator('aria/Sign out[role="menuitem"]').click();
  await page.waitForSelector('aria/Leave[role="button"]');
  await pressNamed(page, "Stay");
  expect(await written()).toBe("Lamp");
  expect(await guardedPage?.$eval("textarea", (field) => field.value)).toBe("Brighter");
  await closeTab(await page.$(".dock-tab.is-active button"), "Leave");
  const tab = await page.$(".dock-tab.is-active");
  await closeWhileBusy();
  await pressNamed(page, "Leave Anyway");
  await expect.poll(() => tab?.evaluate((element) => element.isConnected)).toBe(false);
});

it("asks before a text that was typed into a page in the pane is lost, and stays open itself", async () => {
  const { page } = app;
  const tab = await page.$('.dock-tab [data-tip="Browser"]');
  await (tab ? tab.click() : runCommand(page, "open browser tab"));
  const address = `http://localhost:${portOf(site)}/comment`;
  await fillIn(page, 'aria/Address[role="textbox"]', address);
  await page.keyboard.press("Enter");
  const written = () =>
    page
      .frames()
      .find((frame) => frame.url() === address)
      ?.$eval("textarea", (field) => field.value);
  await expect.poll(written).toBe("");
  await enterPage();
  await page.keyboard.type("Brighter");
  await expect.poll(written).toBe("Brighter");
  const press = (button: string) =>
    pressElement(page, `${shown} [aria-label="${button}"], .dock-tab.is-active [aria-label="${button}"]`);
  for (const button of ["Close browser", "Close tab"]) {
    await page.focus(`${shown} [aria-label="Close browser"]`);
    await press(button);
    await pressNamed(page, "Stay");
    await expect.poll(() => page.evaluate(() => document.activeElement?.className)).toBe("browser-frame");
  }
  await press("Reload");
  await pressNamed(page, "Stay");
  await page.waitForSelector('.browser-address [aria-label="Loading"]', { hidden: true });
  expect(await written()).toBe("Brighter");
  // Whoever stays is told where, and can leave for the same page later.
  await fillIn(page, 'aria/Address[role="textbox"]', new URL("/", address).href);
  await page.keyboard.press("Enter");
  await pressNamed(page, "Stay");
  const told = () => page.$eval(`${shown} .browser-address input`, (field) => field.value);
  await expect.poll(told).toBe(address);
  // The key means the page that has the focus, not the window around it.
  await enterPage();
  const reloading = page.keyboard.press("F5");
  await pressNamed(page, "Stay");
  await reloading;
  // Whoever stays goes on writing where the question came up.
  await page.keyboard.type("!");
  await expect.poll(written).toContain("!");
  await page.keyboard.down("Control");
  // The page hears of keys that are let go only when the question has been answered.
  const pressed = page.keyboard.press("r").then(() => page.keyboard.up("Control"));
  await pressNamed(page, "Leave");
  await pressed;
  await expect.poll(written).toBe("");
  await enterPage();
  await page.keyboard.type("Brighter");
  await expect.poll(written).toBe("Brighter");

  // It is asked about running work, however late the window's own page is.
  await page.focus(".browser-address input");
  await runCommand(page, "new terminal");
  await page.waitForSelector(`${shown} .xterm textarea:focus`);
  await page.keyboard.type("sleep 600 & echo be''gun\n");
  await expect.poll(() => textOf(`${shown} .xterm-rows`)).toContain("begun");
  // A step within the web page is no way out of it.
  const commented = page.frames().find((frame) => frame.url() === address);
  await commented?.evaluate(async () => {
    history.pushState(null, "", "#more");
    const hasStepped = new Promise((resolve) => window.addEventListener("popstate", resolve));
    history.back();
    await hasStepped;
  });
  const busy = page.evaluate(() => {
    for (const end = Date.now() + 500; Date.now() < end; );
  });
  await page.close({ runBeforeUnload: true });
  await busy;
  await pressNamed(page, "Keep Running");
  // One question tells of both.
  await page.close({ runBeforeUnload: true });
  await pressNamed(page, "Keep Running");
  await page.waitForSelector('aria/Keep Running[role="button"]', { hidden: true });
  expect(await page.$('aria/Stay[role="button"]')).toBeNull();
  expect(await written()).toBe("Brighter");
  await page.locator('.dock-tab [data-tip="Browser"]').click();
  await press("Reload");
  await pressNamed(page, "Leave");
  await expect.poll(written).toBe("");
  await closeTab(await page.$(".dock-tab.is-active button"));
});

/** Its timer may run late. Pressed before, a button would still get an answer from the page. */
async function computeForever(frame: Frame | null | undefined) {
  await frame?.evaluate(() => {
    setTimeout(() => {
      document.title = "stuck";
      for (;;);
    });
  });
  const isAnswering = async () => {
    const answer = frame?.evaluate(() => true).catch(() => false);
    return answerWithin(200, Promise.resolve(answer), false);
  };
  await expect.poll(isAnswering).toBe(false);
}

it("closes a page that guards its text and is stuck", async () => {
  const { page } = app;
  await page.focus(".composer textarea");
  await runCommand(page, "open browser tab");
  const address = `http://localhost:${portOf(site)}/comment?stuck`;
  await fillIn(page, 'aria/Address[role="textbox"]', address);
  await page.keyboard.press("Enter");
  const found = () => page.frames().find((frame) => frame.url() === address);
  await expect.poll(() => found()?.$eval("textarea", (field) => field.value)).toBe("");
  await enterPage();
  await page.keyboard.type("Brighter");
  await computeForever(found());
  await pressElement(page, `${shown} [aria-label="Close browser"]`);
  await pressNamed(page, "Leave Anyway");
  await page.waitForSelector(`${shown} .browser-frame`, { hidden: true });
});

it("loads the window anew, though a page in it is stuck", async () => {
  const { page } = app;
  const frame = await openInTab(`http://localhost:${portOf(site)}/comment?stuck`);
  await frame?.locator("textarea").click();
  await hasKeys(frame);
  await page.keyboard.type("Brighter");
  await computeForever(frame);
  await page.focus(".composer textarea");
  const loaded = page.waitForNavigation();
  await runCommand(page, "reload window");
  await pressNamed(page, "Leave");
  await loaded;
  await page.waitForSelector(`${shown} .browser-frame`);
  await closeTab(await page.$(".dock-tab.is-active button"));
});

it("loads pages again after one that computes without end", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/`;
  const other = await openInTab(address);
  const frame = await openInTab(address);
  await computeForever(frame);
  await pressElement(page, `${shown} .browser [aria-label="Reload"]`);
  await expect.poll(() => frame?.title()).not.toBe("stuck");
  await frame?.waitForSelector("h1");
  expect(await other?.evaluate(() => 1)).toBe(1);
  // It goes on without its page.
  await computeForever(frame);
  await closeTab(await page.$(".dock-tab.is-active button"));
  expect(await other?.evaluate(() => 1)).toBe(1);
});

it("lets an application go on while one on another port computes without end", async () => {
  const { page } = app;
  const neighbour = createServer((_, response) => {
    response.setHeader("content-type", "text/html");
    response.end("<h1>Chairs</h1>");
  });
  await new Promise<void>((resolve) => neighbour.listen(0, "127.0.0.1", resolve));
  const other = await openInTab(`http://localhost:${portOf(neighbour)}/`);
  const frame = await openInTab(`http://localhost:${portOf(site)}/`);
  await computeForever(frame);
  const answer = other?.evaluate(() => "I go on") ?? Promise.resolve("");
  expect(await answerWithin(5000, answer, "")).toBe("I go on");
  // Whoever goes there before the reload has given up on the page stays there.
  await pressElement(page, `${shown} .browser [aria-label="Reload"]`);
  await fillIn(page, `${shown} .browser-address input`, `http://localhost:${portOf(neighbour)}/`);
  await page.keyboard.press("Enter");
  const heading = async () => {
    const now = await (await page.$(`${shown} .browser-frame`))?.contentFrame();
    const text = now?.$eval("h1", (text) => text.textContent).catch(() => "");
    return answerWithin(1000, Promise.resolve(text), "");
  };
  await expect.poll(heading).toBe("Chairs");
  await wait(5000);
  expect(await heading()).toBe("Chairs");
  await closeTab(await page.$(".dock-tab.is-active button"));
  neighbour.close();
  neighbour.closeAllConnections();
});

it("loads pages again after one that has crashed", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/`;
  const frame = await openInTab(address);
  if (!frame) throw new Error("There is no page.");
  await fillIn(page, `${shown} .browser-address input`, `${address}more`);
  await page.keyboard.press("Enter");
  await expect.poll(() => frame.url()).toMatch(/more$/);
  // Never answered: the process is gone by then.
  void (Reflect.get(frame, "client") as CDPSession).send("Page.crash").catch(() => {});
  await pressElement(page, `${shown} .browser [aria-label="Reload"]`);
  await page.waitForSelector(`${shown} [aria-label="Loading"]`, { hidden: true });
  await pressElement(page, `${shown} .browser [aria-label="Back"]`);
  await expect.poll(() => page.$eval(`${shown} .browser-address input`, ({ value }) => value)).toBe(address);
  await openInTab(address);
});

it("loads a page anew when its address is entered again", async () => {
  const { page } = app;
  for (const address of [`http://localhost:${portOf(site)}/`, `http://localhost:${portOf(site)}/#lamps`]) {
    const frame = await openInTab(address);
    await frame?.evaluate(() => {
      document.title = "old";
    });
    await page.focus(`${shown} .browser-address input`);
    await page.keyboard.press("Enter");
    await expect.poll(() => frame?.title().catch(() => "old")).not.toBe("old");
    expect(frame?.url()).toBe(address);
  }
});

it("leads from an address or named link in a terminal to its page, however often it is pressed", async () => {
  const { page } = app;
  const start = `http://localhost:${portOf(site)}/`;
  await page.focus(".composer textarea");
  await runCommand(page, "new terminal");
  await page.waitForSelector(`${shown} .xterm textarea:focus`);
  const address = `${start}?pack=(2)`;
  const named = `${start}?named`;
  await page.keyboard.type(`clear; printf '%b\\n' '${address}' '\\e]8;;${named}\\aLampshop\\e]8;;\\a'\r`);
  const terminal = await page.$(".dock-tab.is-active button");
  const told = () => page.$eval(`${shown} .browser-address input`, (field) => field.value).catch(() => "");
  const press = async (text: string, target: string) => {
    const line = await page.waitForSelector(
      `${shown} .xterm-rows ::-p-xpath(div[starts-with(., "${text}")])`,
    );
    const box = await line?.boundingBox();
    if (!box) throw new Error("The link isn't there.");
    const [x, y] = [box.x + 40, box.y + box.height / 2];
    // The terminal was hidden under the mouse, and takes it to be on the address still.
    await page.mouse.move(x, y + 5 * box.height);
    await page.waitForSelector(`${shown} .xterm-cursor-pointer`, { hidden: true });
    await page.mouse.move(x, y, { steps: 3 });
    await page.waitForSelector(`${shown} .xterm-cursor-pointer`);
    await page.mouse.click(x, y);
    await expect.poll(told).toBe(target);
  };
  await press("http", address);
  await fillIn(page, `${shown} .browser-address input`, `${start}elsewhere`);
  await page.keyboard.press("Enter");
  await expect.poll(told).toBe(`${start}elsewhere`);
  await terminal?.click();
  await press("http", address);
  await terminal?.click();
  await press("Lampshop", named);
});

it("tells where an answer wasn't JSON and where none came, and lets a page copy", async () => {
  const { page } = app;
  const frame = await openInTab(`http://localhost:${portOf(site)}/prices`);
  await page.locator(`${shown} [aria-label="DevTools"]`).click();
  await expect.poll(() => textOf(`${shown} .devtools-list`)).toMatch(/is not valid JSON.*\/prices:2:/s);
  for (const told of [/No stock: [^—]*\/stock\.ts:7:1/, /— TypeError: Failed to fetch.*\/stock\.ts:7:1/s])
    await expect.poll(() => textOf(`${shown} .devtools-list`)).toMatch(told);
  await frame?.locator("button").click();
  await frame?.waitForSelector("::-p-text(Copied)");
});

it("leaves the keys where the user types, whatever a page asks for", async () => {
  const { page } = app;
  const frame = await openInTab(`http://localhost:${portOf(site)}/form`);
  await fillIn(page, ".composer textarea", "Light");
  await frame?.$eval("input", (field) => field.focus());
  await page.keyboard.type(" it");
  expect(await page.$eval(".composer textarea", ({ value }) => value)).toBe("Light it");
  // Once the user turns to the page, its wish counts.
  await page.focus(`${shown} .browser-frame`);
  await expect.poll(() => frame?.evaluate(() => document.activeElement?.localName)).toBe("input");
  await page.keyboard.type("lamp");
  expect(await frame?.$eval("input", ({ value }) => value)).toBe("lamp");
  await fillIn(page, ".composer textarea", "Light");
  const answered = frame?.evaluate(() => confirm("Sell the lamp?"));
  await page.locator('aria/OK[role="button"]').wait();
  await page.keyboard.type(" it ");
  expect(await page.$eval(".composer textarea", ({ value }) => value)).toBe("Light it ");
  await pressNamed(page, "OK");
  expect(await answered).toBe(true);
  // There are many ways to ask for them, and this one is the browser's own. Looking into the page counts as a press for 5 s.
  await openInTab(`http://localhost:${portOf(site)}/offer`);
  await fillIn(page, ".composer textarea", "Light");
  const rest = ", and keep it lit".repeat(2);
  await page.keyboard.type(rest, { delay: 250 });
  expect(await page.$eval(".composer textarea", ({ value }) => value)).toBe(`Light${rest}`);
  await fillIn(page, ".composer textarea", "");
});

it("shows pages again after the window was loaded anew, each when it is looked at", async () => {
  const { page } = app;
  const address = `http://localhost:${portOf(site)}/`;
  await openInTab(`${address}form?id=5`);
  const tab = await page.$eval('.dock-tab.is-active [role="tab"]', ({ id }) => id);
  await openInTab(`${address}prices`);
  await page.reload();
  const loaded = () => page.frames().flatMap((frame) => frame.url().split(address)[1] ?? []);
  await expect.poll(loaded).toEqual(["prices"]);
  await page.click(`#${tab}`);
  await expect.poll(loaded).toEqual(expect.arrayContaining(["form?id=5", "prices"]));
});

it("runs a page's workers, though nobody debugs them", async () => {
  const frame = await openInTab(`http://localhost:${portOf(site)}/more`);
  await frame?.evaluate(() => {
    const script = (text: string) => URL.createObjectURL(new Blob([text]));
    setTimeout(() => {
      const inner = script("postMessage(1)");
      const outer = script(`new Worker("${inner}").onmessage = () => postMessage(2)`);
      new Worker(outer).onmessage = () => fetch("/worked");
    }, 2000);
  });
  // Whoever drives the browser lets them go on.
  await app.browser.disconnect();
  await expect.poll(() => hasWorked).toBe(true);
  await app.reconnect();
});
