/*
 * Sends handwritten requests through the egress proxy to a small server on the same computer and
 * compares the first line of each reply. The server sends back whatever `answer` holds at that
 * moment, so the test sets it before each request that needs another one.
 */
import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Server } from "node:net";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createEgressProxy } from "./egress.ts";

const OK = "HTTP/1.1 200 OK\r\ncontent-length: 2\r\n\r\nok";

let answer = OK;
/**
 * A bare socket server, since an HTTP server wouldn't send the broken answers needed here.
 */
const upstream = createServer((socket) => {
  socket.on("error", () => {});
  socket.once("data", () => socket.end(answer));
});
/**
 * An entry without a port allows every port, which is needed because the system picks them.
 */
const proxy = createEgressProxy({ hosts: ["127.0.0.1"], mayReach: () => true });
const portOf = (server: Server) => (server.address() as AddressInfo).port;
beforeAll(async () => {
  for (const server of [upstream, proxy]) await once(server.listen(0, "127.0.0.1"), "listening");
});
afterAll(() => {
  upstream.close();
  proxy.close();
  proxy.closeAllConnections();
});

async function send(request: string): Promise<string> {
  const socket = connect(portOf(proxy), "127.0.0.1");
  socket.write(request);
  const [reply] = await once(socket, "data");
  socket.destroy();
  return String(reply).split("\r\n")[0] ?? "";
}
const get = (headers = "", credentials = "") =>
  send(`GET http://${credentials}127.0.0.1:${portOf(upstream)}/ HTTP/1.1\r\nhost: a\r\n${headers}\r\n`);

/** Any of these would end the process if it weren't caught. */
test("nonsense from a program or a host is answered", async () => {
  expect(await get("trailer: x\r\n")).toBe("HTTP/1.1 200 OK");
  // `%zz` can't be decoded, so `http.request` throws before anything is sent.
  expect(await get("", "a:%zz@")).toBe("HTTP/1.1 400 Bad Request");
  // Status 0 makes `writeHead` throw; the proxy then destroys the upstream request, whose error
  // becomes the 502.
  answer = "HTTP/1.1 000 Nothing\r\n\r\n";
  expect(await get()).toBe("HTTP/1.1 502 Bad Gateway");
  answer = OK.replace("\r\n", "\r\ntrailer: x\r\n");
  expect(await get()).toBe("HTTP/1.1 200 OK");
  // The port "0" is a string that isn't empty, so it isn't replaced by 80, and connecting fails.
  expect(await send("CONNECT 127.0.0.1:0 HTTP/1.1\r\nhost: a\r\n\r\n")).toBe("HTTP/1.1 502 Bad Gateway");
});
