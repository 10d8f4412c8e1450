import http from "node:http";
import path from "node:path";
import { afterEach, expect, it } from "vitest";
import { openGuardedPort } from "../../system/guardedPort.ts";
import { listen } from "../../system/testing/listen.ts";
import { HostLinks } from "./hostLinks.ts";

const nowhere = { url: "http://127.0.0.1:1", token: "" };
const cleanups: (() => unknown)[] = [];
afterEach(async () => {
  for (const clean of cleanups.splice(0).reverse()) await clean();
});

async function startGateway() {
  const seen: string[] = [];
  const server = http.createServer((request, reply) => {
    request.setEncoding("utf8").on("data", (text) => (body += text));
    let body = "";
    request.on("end", () => {
      seen.push(`${request.url} ${request.headers.authorization}${body}`);
      reply.end("answer");
    });
  });
  const { url, close } = await listen(server);
  cleanups.push(close);
  return { seen, url };
}

it("lets another computer ask the models and fill the code index with this user's tokens, and nothing else", async () => {
  const gateway = await startGateway();
  const links = new HostLinks({ url: gateway.url, token: "secret" }, { url: gateway.url, token: "account" });
  cleanups.push(() => links.closeAll());
  const { folder } = await links.open("ada@devbox");
  const port = await openGuardedPort(0, path.join(folder, "models"));
  cleanups.push(port.close);
  const ask = (address: string, body?: string) =>
    fetch(`http://127.0.0.1:${port.port}${address}`, {
      headers: { authorization: "Bearer theirs" },
      ...(body && { method: "POST", body }),
    });
  const own = "ssh://ada@devbox/w/shop";
  const upload = (id: string) => JSON.stringify({ repo_id: id, chunks: ["ä"] });
  expect(await (await ask("/v1/models?x=1")).text()).toBe("answer");
  expect(await (await ask(`/v1/index/files?repo_id=${own}`)).text()).toBe("answer");
  expect(await (await ask("/v1/index/upload", upload(own))).text()).toBe("answer");
  for (const address of ["/v1/org/members", "/v1/index/query", "/v1/models/../org", "//evil/v1/models", "/"])
    expect((await ask(address)).status).toBe(404);
  for (const id of [
    "github.com/acme/bank",
    "/w/shop",
    "ssh://ada@devbox.example.org/w",
    `ssh://bob@devbox/w`,
  ]) {
    expect((await ask(`/v1/index/files?repo_id=${id}`)).status, id).toBe(404);
    expect((await ask("/v1/index/upload", upload(id))).status, id).toBe(404);
    expect((await ask("/v1/index/cut", upload(own).replace("}", `,"repo_id":"${id}"}`))).status, id).toBe(
      404,
    );
  }
  expect(await (await ask(`/v1/index/files?repo_id=${own}&repo_id=github.com/acme/bank`)).text()).toBe(
    "answer",
  );
  const files = `/v1/index/files?${new URLSearchParams({ repo_id: own })} Bearer account`;
  expect(gateway.seen).toEqual([
    "/v1/models?x=1 Bearer secret",
    files,
    `/v1/index/upload Bearer account${upload(own)}`,
    files,
  ]);
});

it("gives a socket another port when the wanted one is taken, and none to strangers' folders", async () => {
  const links = new HostLinks(nowhere, nowhere);
  cleanups.push(() => links.closeAll());
  const { folder } = await links.open("ada@devbox");
  const first = await links.addPort(folder, "service", 0);
  const second = await links.addPort(folder, "service", first.port);
  expect(second.port).not.toBe(first.port);
  await expect(links.addPort("/tmp", "service", 0)).rejects.toThrow("no such connection");
  await links.close(folder);
  await expect(links.addPort(folder, "service", 0)).rejects.toThrow("no such connection");
});
