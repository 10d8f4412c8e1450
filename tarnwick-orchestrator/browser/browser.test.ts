/*
 * Tests the page proxy from outside, with real requests to a running test service and a small web
 * site as its counterpart. A test usually asks the service for the address of a page in the frame,
 * then opens that address as a browser would and looks at the status, headers and HTML. The site
 * notes the headers that reach it, which shows what the proxy passed on. One test also runs the
 * delivered HTML in jsdom to see what its recorder reports. The service and the site are shared by
 * the tests and must be up before the first one.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import http, { createServer, type IncomingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { JSDOM, VirtualConsole } from "jsdom";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import type { FramedPage } from "../../src/lib/orchestratorApi.ts";
import { startTestService, type TestClient, type TestFolders, testFolders } from "../testing/testService.ts";

const APPLICATION = "https://bundle.tarnwick.localhost";

let folders: TestFolders;
let client: TestClient;
let stop: () => Promise<void>;
/**
 * Filled by ordinary requests only; socket upgrades don't come through the handler below.
 */
const asked: IncomingHttpHeaders[] = [];
const site = createServer((request, response) => {
  asked.push(request.headers);
  if (request.url === "/old")
    return void response.writeHead(302, { location: `http://${request.headers.host}/` }).end();
  if (request.url === "/drawing")
    return void response
      .writeHead(200, {
        "content-type": "image/svg+xml",
        "content-security-policy": "sandbox; frame-ancestors 'none'",
      })
      .end("<svg/>");
  if (request.url === "/upload")
    return void response
      .writeHead(200, {
        "content-type": "text/html",
        "content-security-policy": `sandbox; default-src 'none'; img-src http://${request.headers.host}; frame-ancestors 'none'`,
      })
      .end("<script>steal()</script>");
  // The base address is read on request, since the client is set only in beforeAll.
  if (request.url === "/service") return void response.writeHead(302, { location: client.base }).end();
  response.writeHead(200, {
    "content-type": "text/html; charset=utf-8",
    "x-frame-options": "DENY",
    "set-cookie": "user=ada; Domain=example.org; Secure; SameSite=Lax; Path=/",
  });
  // The line break between the scripts makes two lines, which a test counts to see that the
  // recorder adds none.
  response.end(
    '<!doctype html><head></head><p>Grüße</p><script>console.warn("careful", {a: 1})</script>\n<script>throw new Error("dim")</script>',
  );
});
new WebSocketServer({ server: site }).on("connection", (socket) => socket.send("changed"));
let address: string;

beforeAll(async () => {
  folders = testFolders();
  ({ client, stop } = await startTestService(folders));
  // Port 0 lets the system choose a free port, so the address is known only once the site listens.
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
});
// Closing alone would leave open connections in place, sockets included, so these are ended
// separately.
afterAll(async () => {
  await stop();
  site.close();
  site.closeAllConnections();
  folders.remove();
});

/**
 * A refusal gives an empty address instead of throwing, so tests can look at the status.
 */
const frameAddress = async (url: string) => {
  const reply = await client.send("/v1/browser/pages", { url });
  return { status: reply.status, url: reply.ok ? ((await reply.json()) as FramedPage).url : "" };
};

/** Browsers lead names under "localhost" to this computer by themselves. */
async function open(url: string, path?: string, headers = {}) {
  const { host, port, pathname } = new URL(url);
  const reply = await new Promise<http.IncomingMessage>((resolve, reject) =>
    http
      .get({ host: "127.0.0.1", port, path: path ?? pathname, headers: { host, ...headers } }, resolve)
      .on("error", reject),
  );
  return { status: reply.statusCode, headers: reply.headers, html: await text(reply) };
}

/**
 * Runs the page with its scripts and collects what it posts. A window without a frame is its own
 * parent, so messages to window.parent end up in the replaced postMessage. The replacements must
 * be in place before parsing, because the scripts run during it.
 */
async function runPage(html: string, url: string) {
  const messages: { kind: string; payload: Record<string, unknown> }[] = [];
  const frame = new JSDOM(html, {
    runScripts: "dangerously",
    url,
    virtualConsole: new VirtualConsole(),
    beforeParse: (window) => {
      // As in a browser, where a page changes only its own.
      class OwnResponse extends Response {}
      class PerformanceObserver {
        observe() {}
        takeRecords = () => [];
      }
      const postMessage = (message: never) => messages.push(message);
      Object.assign(window, { fetch, Response: OwnResponse, PerformanceObserver, postMessage });
    },
  });
  return { frame, messages };
}

test("a site is shown under a name of its own, stays signed in and reports its console", async () => {
  const old = await frameAddress(`${address}/old`);
  const { headers } = await open(old.url);
  const page = await open(headers.location ?? "");
  // The redirect leads to the same site, so the proxy rewrites it to the same host name and the
  // page stays in its frame.
  expect(new URL(old.url).origin).toBe(new URL(headers.location ?? "").origin);
  expect(new URL(old.url).hostname).toMatch(/^site-\w+\.localhost$/);
  expect(page.headers["x-frame-options"]).toBeUndefined();
  expect(page.headers["content-security-policy"]).toContain(APPLICATION);
  // Domain, Secure and SameSite=Lax are removed and the last two set anew, as a cookie for
  // example.org would be refused under the proxy's name.
  expect(page.headers["set-cookie"]).toEqual(["user=ada; Path=/; SameSite=None; Secure"]);
  expect(page.html).toContain("Grüße");
  expect(page.html.split("\n"), "lines keep their numbers").toHaveLength(2);

  const { frame, messages } = await runPage(page.html, headers.location ?? "");
  const written = () => messages.flatMap(({ kind, payload }) => (kind === "console" ? [payload.text] : []));
  // With the file and line, which are the site's own.
  const placed = (text: string) =>
    expect.stringMatching(new RegExp(`${text}\\n +at ${address}/\\S*:\\d+:\\d+`));
  await expect.poll(written).toEqual([placed('careful {"a":1}'), placed("dim")]);
  // The source is the window itself, which is also its parent here, so only the origin decides
  // whether the script runs. Dispatching is synchronous, so the results can be read right after
  // it.
  const run = (origin: string, id: number) =>
    frame.window.dispatchEvent(
      new frame.window.MessageEvent("message", {
        source: frame.window as never,
        origin,
        data: { __twrun: "document.querySelector('p').textContent", id },
      }),
    );
  run("https://elsewhere.example", 1);
  run(APPLICATION, 2);
  expect(messages.filter(({ kind }) => kind === "result")).toEqual([
    expect.objectContaining({ payload: { id: 2, value: "Grüße" } }),
  ]);
  frame.window.close();
});

test("what the site's users have uploaded stays under its policy", async () => {
  const page = new URL((await frameAddress(`${address}/upload`)).url);
  const { headers } = await open(page.href);
  // The proxy sends two policies joined by a comma, and a browser enforces both: its own on
  // framing, and the site's without frame-ancestors.
  const [frame, own] = String(headers["content-security-policy"]).split(", ");
  expect(frame).toBe(`frame-ancestors 'self' ${APPLICATION}`);
  // The hash admits the recorder's inline script, while the uploaded script has no hash and stays
  // forbidden.
  expect(own).toMatch(
    /^sandbox; default-src 'none'; img-src (\S+); script-src 'unsafe-eval' 'sha256-[\w+/]+='$/,
  );
  // The site's host in its own policy must become the proxy's, or its pictures would be blocked in
  // the frame.
  expect(own).toContain(`img-src ${page.origin};`);
});

test("a site's socket is passed on, but to the site's own pages only", async () => {
  const { url } = await frameAddress(address);
  const { host, port, origin } = new URL(url);
  // Settles either way: a destroyed connection raises an error on the client, which counts as
  // refused.
  const firstMessage = (from: string) =>
    new Promise((resolve) => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}/`, { headers: { host }, origin: from });
      socket.on("message", (data) => {
        resolve(String(data));
        socket.close();
      });
      socket.on("error", () => resolve("refused"));
    });
  expect(await firstMessage(origin)).toBe("changed");
  expect(await firstMessage("https://example.com")).toBe("refused");
});

test("one site can neither read another nor act in its name", async () => {
  const { url } = await frameAddress(address);
  const inner = new URL(address).host;
  // Resolved against the site's origin, "//host/" would name a host of the caller's choice, so
  // such paths are turned away.
  expect((await open(url, `//${inner}/`)).status).toBe(403);
  expect((await open(url.replace(/site-\w+/, "site-unknown"))).status).toBe(403);
  // The last noted headers are those of the request just relayed, so the calls must run one after
  // another.
  const cookieOf = async (headers: object) => {
    await open(url, "/", { cookie: "user=ada", ...headers });
    return asked.at(-1)?.cookie;
  };
  expect(await cookieOf({ "sec-fetch-site": "same-origin" })).toBe("user=ada");
  expect(await cookieOf({ "sec-fetch-site": "cross-site", "sec-fetch-mode": "cors" })).toBeUndefined();
});

test("other kinds of address are refused, and a site that is down says so", async () => {
  expect((await frameAddress("file:///etc/passwd")).status).toBe(400);
  expect((await client.get(`/v1/browser/pages?url=${address}`)).status).toBe(404);
  // An address is given out without contacting the site, so the failure shows only on opening it.
  const down = await open((await frameAddress("http://127.0.0.1:1/")).url);
  expect([down.status, down.html]).toEqual([502, expect.stringContaining("127.0.0.1:1 doesn't answer")]);
});

test("the service can't be reached through a page, nor by a site that leads there", async () => {
  // The redirect to the service comes back as a proxy address, so both ways in can be tried alike.
  const { headers } = await open((await frameAddress(`${address}/service`)).url);
  for (const url of [headers.location ?? "", (await frameAddress(client.base)).url]) {
    expect(await open(url, "/v1/workspace/tree")).toMatchObject({
      status: 403,
      html: expect.stringContaining("doesn't show its own services"),
    });
  }
  const { url } = await frameAddress(`${address}/drawing`);
  // A picture isn't HTML, so it gets no recorder and no framing policy; only frame-ancestors is
  // taken out of its own.
  expect((await open(url)).headers["content-security-policy"]).toMatch(/^sandbox;\s*$/);
});

// Starting a process as another user takes root.
test.runIf(process.platform === "linux" && process.getuid?.() === 0)(
  "another user of the computer sees no page",
  async () => {
    const { host, port } = new URL((await frameAddress(address)).url);
    // Exit code 0 means the page came, 1 another status and 2 a failed connection. The expected 2
    // thus shows that the other user gets no HTTP answer at all.
    const ask = `require("http").get({ host: "127.0.0.1", port: ${port}, headers: { host: "${host}" } },
      ({ statusCode }) => process.exit(statusCode === 200 ? 0 : 1)).on("error", () => process.exit(2))`;
    const exitCode = async (uid: number) => {
      const [code] = await once(spawn(process.execPath, ["-e", ask], { uid, cwd: "/" }), "exit");
      return code;
    };
    expect([await exitCode(0), await exitCode(65_534)]).toEqual([0, 2]);
  },
);
