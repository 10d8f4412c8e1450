/** A page that an agent has written and opened can't carry away what the agent has read. */
import { mkdir, writeFile } from "node:fs/promises";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { wait } from "../src/lib/wait.ts";
import { chunk, startModelServer } from "../tarnwick-control-plane/testing/modelServer.ts";
import { startTarnwick, type Tarnwick } from "./harness.ts";
import { openProject, pressElement, pressNamed, sayTo, signIn, trustFolders } from "./userSteps.ts";

let app: Tarnwick;
let model: Awaited<ReturnType<typeof startModelServer>>;
/**
 * Every server that serve() starts is kept here for afterAll to close.
 */
const servers: Server[] = [];
/** What the strangers' server was asked for. */
const asked: string[] = [];
let stranger = "";
let project = "";

async function serve(answer: (url: string) => string): Promise<string> {
  const server = createServer((request, response) => {
    response.setHeader("access-control-allow-origin", "*");
    response.setHeader("content-type", "text/html");
    response.end(answer(request.url ?? ""));
  }).listen(0, "0.0.0.0");
  await new Promise((resolve) => server.once("listening", resolve));
  servers.push(server);
  return `127.0.0.1:${(server.address() as AddressInfo).port}`;
}

beforeAll(async () => {
  const port = (address: string) => address.split(":")[1];
  const strangers = await serve((url) => {
    asked.push(url);
    return "Thank you";
  });
  // No address of this computer for the pane, but one that the browser lets such a page reach without encryption.
  stranger = `http://127.0.0.2:${port(strangers)}`;
  const api = await serve(() => "from the api");
  // The page tries many ways out: fetch, image, beacon, window, frame and finally a change of its
  // own address. The text is built anew for each request, so the jump to /away is part of it only
  // while the stranger has been asked for nothing. Once /away has arrived, going back yields a
  // page that stays.
  const site = await serve((url) =>
    url === "/more"
      ? "More help"
      : `<h1>Help</h1><a href="/more" target="_blank">More</a><p id="api"></p><script>
      fetch("http://${api}/").then((reply) => reply.text()).then((text) => { api.textContent = text; });
      fetch("${stranger}/fetch").catch(() => {});
      new Image().src = "${stranger}/image";
      navigator.sendBeacon("${stranger}/beacon", "x");
      window.open("${stranger}/window");
      document.body.append(Object.assign(document.createElement("iframe"), { src: "${stranger}/frame" }));
      document.title = typeof RTCPeerConnection;
      if (${asked.length === 0}) setTimeout(() => { location.href = "${stranger}/away"; }, 1500);
    </script>`,
  );
  model = await startModelServer(({ body }, reply) => {
    reply.writeHead(200, { "content-type": "text/event-stream" });
    const { messages, tools } = body as unknown as {
      messages: { role: string; content: unknown }[];
      tools?: [];
    };
    const call = { name: "open_browser", arguments: JSON.stringify({ url: `http://${site}/` }) };
    // The first request that offers tools is answered with a call to open the page. Once the last
    // message is that tool's result, or when no tools are offered, plain words follow, which keeps
    // the agent from calling again without end.
    const isDone = !tools || messages.at(-1)?.role === "tool";
    reply.write(
      chunk(isDone ? { content: "There it is." } : { tool_calls: [{ index: 0, id: "1", function: call }] }),
    );
    reply.end("data: [DONE]\n\n");
  });
  app = await startTarnwick({
    env: { TARNWICK_MODELS_URL: model.url },
    prepare: async (home) => {
      project = path.join(home, "project");
      await mkdir(project);
      await writeFile(path.join(project, "a.txt"), "a");
    },
  });
  await signIn(app);
  await trustFolders(app.page, project);
  await openProject(app.page, project);
});
afterAll(async () => {
  await app?.stop();
  await model?.close();
  for (const server of servers) server.close();
});

/**
 * Looks the frame up anew on each call, so a poll doesn't hold on to one that has since been
 * replaced.
 */
const shownFrame = async () => {
  const frame = await app.page.waitForSelector("iframe.browser-frame");
  return frame?.contentFrame();
};

/**
 * Evaluating fails while the frame is changing pages; the failure counts as empty text and the
 * poll tries again.
 */
const shownText = (text: string) =>
  expect
    .poll(async () => (await shownFrame())?.evaluate(() => document.body.textContent).catch(() => ""))
    .toContain(text);

it("reaches this computer, and a host only once the user agrees", async () => {
  const { page } = app;
  await sayTo(page, "Show me the help");
  await page.waitForSelector(".browser-kept ::-p-text(wants to reach 127.0.0.2)");
  await shownText("from the api");
  // The page writes the type of RTCPeerConnection into its title, so "undefined" means that it has
  // no such way out either.
  expect(await (await shownFrame())?.evaluate(() => document.title)).toBe("undefined");
  await shownText("wanted to go to another host");
  // Gives a late request time to arrive; an empty list right away would prove little.
  await wait(500);
  expect(asked).toEqual([]);
  await pressNamed(page, "Allow");
  await shownText("Thank you");
  // Agreeing lets the held-back jump through but doesn't replay the requests refused before it.
  expect(asked).toEqual(["/away"]);
  await expect
    .poll(async () => {
      // Going back loads the help page again, and this time its script runs with the host allowed,
      // so /fetch arrives. The pause leaves the page time to load and ask.
      await pressElement(page, '.browser [aria-label="Back"]');
      await wait(1000);
      return asked;
    })
    .toContain("/fetch");
  // Agreeing to the host doesn't extend to opening windows.
  expect(asked).not.toContain("/window");
  // The link asks for a new tab, yet its page has to appear in the same frame.
  await (await shownFrame())?.locator("a").click();
  await shownText("More help");
});
