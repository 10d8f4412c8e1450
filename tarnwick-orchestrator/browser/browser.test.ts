import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { JSDOM, VirtualConsole } from "jsdom";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { startTestService, type TestClient, type TestFolders, testFolders } from "../testing/testService.ts";

let folders: TestFolders;
let client: TestClient;
let stop: () => Promise<void>;
const site = createServer((request, response) => {
  if (request.url === "/old")
    return void response.writeHead(302, { location: `http://${request.headers.host}/` }).end();
  response.writeHead(200, { "content-type": "text/html; charset=utf-8", "x-frame-options": "DENY" });
  response.end('<!doctype html><head></head><p>Grüße</p><script>console.warn("careful", {a: 1})</script>');
});
new WebSocketServer({ server: site }).on("connection", (socket) => socket.send("changed"));
let address: string;

beforeAll(async () => {
  folders = testFolders();
  ({ client, stop } = await startTestService(folders));
  await new Promise<void>((resolve) => site.listen(0, "127.0.0.1", resolve));
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
});
afterAll(async () => {
  await stop();
  site.close();
  site.closeAllConnections();
  folders.remove();
});

const open = (url: string) => client.get(`/v1/browser/proxy?url=${encodeURIComponent(url)}`);

test("a site is shown under an address of its own and reports its console", async () => {
  const page = await open(`${address}/old`);
  expect(page.headers.get("x-frame-options")).toBeNull();
  expect(new URL(page.url).origin).not.toBe(client.base);
  expect(new URL(page.url).origin).not.toBe(address);
  const html = await page.text();
  expect(html).toContain("Grüße");
  const messages: unknown[] = [];
  const frame = new JSDOM(html, {
    runScripts: "dangerously",
    url: page.url,
    virtualConsole: new VirtualConsole(),
    beforeParse: (window) => {
      Object.assign(window, { fetch, postMessage: (message: unknown) => messages.push(message) });
    },
  });
  expect(messages).toMatchObject([
    { __twdevtools: true, kind: "console", payload: { level: "warn", text: 'careful {"a":1}' } },
  ]);
  frame.window.close();
  const socket = new WebSocket(page.url.replace("http", "ws"));
  expect(await new Promise((resolve) => socket.on("message", (data) => resolve(String(data))))).toBe(
    "changed",
  );
  socket.close();
});

test("other kinds of address are refused", async () => {
  expect((await open("file:///etc/passwd")).status).toBe(400);
  expect((await open("http://127.0.0.1:1/")).status).toBe(502);
});
