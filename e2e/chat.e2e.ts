/** Chats with several models in the real application: answers, branches, knowledge, files out and in, a restart. */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { json } from "node:stream/consumers";
import type { ElementHandle } from "puppeteer-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { fillIn, pressElement, pressNamed, signIn } from "./userSteps.ts";

/** A model on this computer that quotes the first source it is given. */
function startLocalModel(): Promise<Server> {
  // The page calls from another origin, so the headers are set before any answer, the one to the
  // browser's preflight included. What is neither that nor the list of models is taken for a chat
  // with a JSON body.
  const server = createServer(async (request, reply) => {
    reply.setHeader("access-control-allow-origin", "*");
    reply.setHeader("access-control-allow-headers", "content-type");
    if (request.method === "OPTIONS") return void reply.end();
    if (request.url === "/v1/models") return void reply.end('{"data":[{"id":"quoter"}]}');
    const { messages } = (await json(request)) as { messages: { content: string }[] };
    // Only the first message is searched, and the source must be a single line, since the dot
    // stops at a line break. Without a match the word is "nothing", so a missing document shows up
    // in the answer instead of breaking the server.
    const [, source = "nothing"] = /<source[^>]*>\n(.*)\n<\/source>/.exec(messages[0]?.content ?? "") ?? [];
    for (const content of ["I read: ", source, " [1]"]) {
      reply.write(`data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`);
    }
    reply.end("data: [DONE]\n\n");
  });
  // Port 0 lets the system choose a free one. It can be read only once the server listens, which
  // is why start comes after this in the setup.
  return new Promise((resolve) => server.listen(0, "127.0.0.1", () => resolve(server)));
}

let home: string;
let local: Server;
let app: Tarnwick;
beforeAll(async () => {
  home = await mkdtemp(path.join(os.tmpdir(), "tarnwick-chat-"));
  await mkdir(path.join(home, "downloads"));
  local = await startLocalModel();
  await start();
  await signIn(app);
  // The page reads this when it loads, hence the reload before the chat is opened.
  await app.page.evaluate(() => localStorage.setItem("tarnwick.tools.shown", '["chat"]'));
  await app.page.reload();
  await openChat();
});
afterAll(async () => {
  await app?.stop();
  local?.close();
  // The retries help where files are still held for a moment after the application has stopped.
  await rm(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

/**
 * Runs once in the setup and again for the restart. The folder is the same both times, so what was
 * saved is found again, while the redirection below has to be made anew for the new page.
 */
async function start(): Promise<void> {
  app = await startTarnwick({ home, env: { TARNWICK_MODELS_URL: "practice" } });
  // The computer that runs the tests may have a server of its own at the usual address.
  const { port } = local.address() as AddressInfo;
  // Takes effect from the next document on, so the page is reloaded afterwards. The port is handed
  // over as an argument because the function runs in the page, where the variables of the test
  // don't exist.
  await app.page.evaluateOnNewDocument((port) => {
    const original = window.fetch;
    // Only addresses given as text are changed; a Request or URL object goes through as it is.
    window.fetch = (input, init) =>
      original(
        typeof input === "string" ? input.replace("127.0.0.1:11434", `127.0.0.1:${port}`) : input,
        init,
      );
  }, port);
  await app.page.reload();
}
async function openChat(): Promise<void> {
  await pressElement(app.page, ".aw-nav ::-p-text(Chat)");
  await app.page.waitForSelector(".chat-composer");
}

const press = (name: string, role?: string) => pressNamed(app.page, name, role);
const fill = (name: string, text: string) => fillIn(app.page, `aria/${name}[role="textbox"]`, text);
/** What each pane shows, message after message. */
const panes = () =>
  app.page.$$eval(".chat-pane", (all) =>
    all.map((pane) =>
      [...pane.querySelectorAll(".chat-message-text, .ap-md")].map((message) => message.textContent ?? ""),
    ),
  );
/**
 * Takes one list for each pane, from left to right, and asks until all of it fits, as answers come
 * in bit by bit.
 */
const shows = (...expected: unknown[]) => expect.poll(panes).toEqual(expected);
/**
 * The text is put in at once, without a key press for each letter. It returns when a button named
 * Send is there, which needn't mean that the answer is whole; shows waits for that.
 */
async function send(text: string): Promise<void> {
  await app.page.click(".chat-input");
  await app.page.keyboard.sendCharacter(text);
  await app.page.keyboard.press("Enter");
  await app.page.waitForSelector('aria/Send[role="button"]');
}
async function choose(selector: string, option: string): Promise<void> {
  await app.page.locator(selector).click();
  await pressElement(app.page, `.popup ::-p-text(${option})`);
}

it("answers from a document in the knowledge, in the cloud and on this computer at once", async () => {
  const notes = path.join(home, "opening-hours.txt");
  await writeFile(notes, "The office opens at nine.");
  await press("Library");
  await press("Knowledge", "tab");
  await press("New knowledge stack");
  await fill("Name", "Handbook");
  await press("Create");
  await pressElement(app.page, ".chat-item-name");
  const input = (await app.page.waitForSelector(
    'input[type="file"][accept*=".pdf"]',
  )) as ElementHandle<HTMLInputElement>;
  await input.uploadFile(notes);
  await app.page.waitForSelector(".chat-doc");
  await press("Close library");

  await press("New chat");
  await choose('.chat-tools [aria-label="Knowledge"]', "Handbook");
  await app.page.keyboard.press("Escape");
  // The split comes before the message, so one sending asks both models. The right pane's exact
  // answer proves that the sentence of the document reached the model on this computer.
  await press("Split");
  await choose('.chat-pane:last-child [aria-label^="Model on this computer"]', "quoter");
  await send('say "Hello." When does the office open?');
  await shows(
    ['say "Hello." When does the office open?', expect.stringContaining("Hello.")],
    ['say "Hello." When does the office open?', "I read: The office opens at nine. [1]"],
  );
  const sources = await app.page.$$eval(".chat-sources", (lists) => lists.map((list) => list.textContent));
  // The name of the file and that of the stack are separate elements, whose texts run together
  // without a space. Both panes have to name the same source.
  expect(sources).toEqual(Array(2).fill("1. opening-hours.txtHandbook"));
});

it("keeps the old branch of an edited message, and a persona answers under its name", async () => {
  // With one pane left, the lists given to shows from here on hold a single entry.
  await app.page.click('.chat-pane:last-child [aria-label="Close pane"]');
  await press("Library");
  await press("New persona");
  await fill("Name", "Greeter");
  await fill("Instructions", "You greet.");
  await press("Create");
  await press("Use");
  await app.page.hover(".chat-message.is-user");
  await press("Edit");
  const editor = await app.page.waitForSelector(".chat-edit textarea");
  // Selects the old text, so that typing replaces it instead of adding to it.
  await editor?.evaluate((field) => field.select());
  await app.page.keyboard.type("say Goodbye");
  await press("Send as a new branch");
  await app.page.waitForSelector(".chat-message-head ::-p-text(Greeter)");
  await shows(["say Goodbye", expect.stringContaining("Goodbye")]);
  // Goes back to the first branch. This is the one left open for the export and the restart.
  await press("Previous version");
  await shows([expect.stringContaining("Hello."), expect.any(String)]);
});

it("exports a chat whole, refuses what is none, and imports it as a second one", async () => {
  const { page } = app;
  const session = await page.createCDPSession();
  const downloads = path.join(home, "downloads");
  // Lets the browser save into a known folder without asking where.
  await session.send("Browser.setDownloadBehavior", { behavior: "allow", downloadPath: downloads });
  await fill("Chat title", "Opening hours");
  await choose('.chat-tools [aria-label="Export"]', "Export as JSON");
  const exported = path.join(downloads, "Opening hours.json");
  // Until the file exists, reading it gives an empty text, so the poll goes on instead of failing.
  await expect.poll(() => readFile(exported, "utf8").catch(() => "")).toContain('"format": "tarnwick.chat"');

  const input = (await page.$('input[accept=".json,application/json"]')) as ElementHandle<HTMLInputElement>;
  // The notes of the first test serve as the file that is no chat. The count of two rows below
  // also shows that this attempt added none.
  await input.uploadFile(path.join(home, "opening-hours.txt"));
  await page.waitForSelector(".chat-notice ::-p-text(That file isn't JSON)");
  await input.uploadFile(exported);
  await expect.poll(() => page.$$eval(".chat-list-row", (rows) => rows.length)).toBe(2);
  await shows([expect.stringContaining("Hello."), expect.any(String)]);
});

it("has everything after a restart", async () => {
  const before = await panes();
  await new Promise((resolve) => setTimeout(resolve, 500));
  await app.stop();
  await start();
  await app.page.waitForSelector(".aw");
  await openChat();
  await shows(...before);
  // What was shown before the restart is one branch only; this looks for the other, which wasn't
  // on the screen when the application stopped.
  await press("Next version");
  await shows(["say Goodbye", expect.stringContaining("Goodbye")]);
});
