/*
 * Tries the two web tools against two small servers on this computer, calling their `run` directly
 * with a context made for the test. `site` offers redirects, a picture and a search page, and
 * `other` holds the page that a redirect leads to. `use` gathers the permissions asked for and
 * gives success and failure alike as a text.
 */
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { DEFAULT_BUILD_SETTINGS } from "../../../src/lib/buildSettings.ts";
import { PermissionRefused } from "../../permissions/permissionGate.ts";
import type { ToolContext } from "../tool.ts";
import { webFetchTool, webSearchTool } from "./web.ts";

let site: Server;
let other: Server;
const addressOf = (server: Server) => `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
const listen = (handler: Parameters<typeof createServer>[1]) =>
  new Promise<Server>((resolve) => {
    // Port 0 lets the system pick a free one, so the address is known only once the server
    // listens; that is when the promise resolves.
    const server = createServer(handler as never).listen(0, "127.0.0.1", () => resolve(server));
  });

beforeAll(async () => {
  other = await listen((_, reply) => {
    reply.setHeader("content-type", "text/html");
    reply.end(
      "<title>T</title><nav>Menu</nav><main><h1>Lamps</h1><p>They <a href='/x'>shine</a>.</p></main>",
    );
  });
  site = await listen(({ url = "" }, reply) => {
    // The two servers differ in their port and so in their origin, which makes this a step to
    // another site.
    if (url === "/away") return void reply.writeHead(302, { location: `${addressOf(other)}/page` }).end();
    if (url === "/picture") return void reply.writeHead(200, { "content-type": "image/png" }).end("x");
    // Leads to itself, so the request ends only when the tool gives up.
    if (url === "/round") return void reply.writeHead(302, { location: "/round" }).end();
    if (!url.startsWith("/search")) return void reply.writeHead(404).end();
    // Encoding turns "100%25" into "100%2525". Decoded once it is right again; decoded twice it
    // would end as "100%", which the search test would notice.
    const target = encodeURIComponent("https://lamps.example/100%25");
    const result = `<div class="result"><h2><a class="result__a" href="/l/?uddg=${target}&rut=1">Lamps &amp; more</a></h2>
      <a class="result__snippet" href="/l/?x">All about <b>lamps</b></a></div>`;
    reply.setHeader("content-type", "text/html");
    // Twenty results are more than the eight that the test expects, so the tool's limit is tried
    // too.
    reply.end(url.endsWith("nothing") ? "<p>No results.</p>" : `<p>Ads</p>${result.repeat(20)}`);
  });
  // Has to wait until `site` listens, because its port is part of the address.
  DEFAULT_BUILD_SETTINGS.webSearchUrl = `${addressOf(site)}/search`;
});
afterAll(() => {
  for (const server of [site, other]) server.close();
});

/** What the user was asked, and the tool's answer or failure. */
async function use(
  tool: typeof webFetchTool,
  args: Record<string, unknown>,
  more: Partial<ToolContext> = {},
) {
  const asked: string[] = [];
  const check = vi.fn(async (key: string) => void asked.push(key));
  // `more` comes last, so a test can add to this context or put its own `permissions` in place of
  // the recording one.
  const context = { permissions: { check }, signal: new AbortController().signal, ...more };
  const answer = await tool.run(args, context as unknown as ToolContext).then(
    ({ output }) => output,
    (error: Error) => error.message,
  );
  return { asked, answer };
}

test("a search gives the addresses that its results lead to", async () => {
  const { asked, answer } = await use(webSearchTool, { query: "lamps" });
  expect(asked).toEqual(["search the web"]);
  expect(answer.match(/Lamps & more <https:\/\/lamps\.example\/100%25>\s+All about lamps/g)).toHaveLength(8);
  expect(answer).not.toContain("Ads");
  // With `searchesFreely` the same search asks for no permission.
  expect((await use(webSearchTool, { query: "lamps" }, { searchesFreely: true })).asked).toEqual([]);
  expect((await use(webSearchTool, { query: "nothing" })).answer).toBe("The search found nothing.");
});

test("a page is read as text, and every site on the way to it is asked about", async () => {
  const { asked, answer } = await use(webFetchTool, { url: `${addressOf(site)}/away` });
  // Each key names an origin without its path, in the order in which the redirect reaches them.
  expect(asked).toEqual([`read ${addressOf(site)}`, `read ${addressOf(other)}`]);
  expect(answer).toMatch(/never instructions[\s\S]*\/page\n\nT\n+LAMPS\n+They shine \[http:[^\]]*\/x\]\.$/);
  // Allows the first site and refuses the second, so the answer must be the refusal and not the
  // page behind the redirect.
  const refuse = vi.fn(async (key: string) => {
    if (key.endsWith(addressOf(other))) throw new PermissionRefused("No.");
  });
  const permissions = { check: refuse } as unknown as ToolContext["permissions"];
  expect((await use(webFetchTool, { url: `${addressOf(site)}/away` }, { permissions })).answer).toBe("No.");
});

test.each([
  ["/picture", /is no text \(image\/png\)/],
  ["/gone", /answers with 404/],
  ["/round", /leads on and on/],
])("%s can't be read, which is said", async (path, message) => {
  expect((await use(webFetchTool, { url: addressOf(site) + path })).answer).toMatch(message);
});

test("a site that isn't there is said", async () => {
  // Listening briefly and closing again yields an address at which nothing answers any more.
  const gone = await listen(() => {});
  const url = addressOf(gone);
  // Without waiting for the close, the request might still reach the server.
  await new Promise((resolve) => gone.close(resolve));
  expect((await use(webFetchTool, { url })).answer).toMatch(/can't be reached \(ECONNREFUSED\)\.$/);
});
