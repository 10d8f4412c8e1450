/*
 * Runs wayOut.ts in child processes of Node.js, so that each program has an environment of its own
 * and can move its clock without touching the test runner. Servers on this computer play the proxy
 * and the model server. The programs print one line per answer, and the tests compare the whole
 * output. What needs no network, proxySettings and isInside, is called directly.
 */
import { execFile } from "node:child_process";
import { createServer } from "node:http";
import path from "node:path";
import { promisify } from "node:util";
import { expect, it, onTestFinished } from "vitest";
import { listen } from "./testing/listen.ts";
import { isInside, proxySettings } from "./wayOut.ts";

const run = promisify(execFile);

it.each([
  ["patientFetch", ""],
  ["fetch", "goThroughProxy();"],
])("%s reaches other computers through the user's proxy, and this one without it", async (ask, first) => {
  const asked: string[] = [];
  const proxy = await listen(
    createServer((request, reply) => {
      // A plain request to a proxy carries the full URL in its first line, so the host can be
      // checked in `asked` later.
      asked.push(request.url ?? "");
      reply.end("by proxy");
    }).on("connect", (request, socket) => {
      asked.push(request.url ?? "");
      socket.write("HTTP/1.1 200 OK\r\n\r\n");
      // After the 200 the socket is a bare tunnel: the first data is the client's own request, and
      // the reply has to be written by hand. "by proxy" has 8 bytes, as content-length says.
      socket.once("data", () => socket.end("HTTP/1.1 200 OK\r\ncontent-length: 8\r\n\r\nby proxy"));
    }),
  );
  onTestFinished(proxy.close);
  const here = await listen(createServer((_request, reply) => reply.end("here")));
  onTestFinished(here.close);
  const program = `
    import { patientFetch, goThroughProxy } from ${JSON.stringify(path.join(import.meta.dirname, "wayOut.ts"))};
    ${first}
    for (const url of ["http://models.example/v1", ${JSON.stringify(here.url)}])
      console.log(await (await ${ask}(url, {})).text());
    process.exit();`;
  const env = { PATH: process.env.PATH, http_proxy: proxy.url.replace("http://", "") };
  const { stdout } = await run(process.execPath, ["--input-type=module", "-e", program], { env });
  expect(stdout).toBe("by proxy\nhere\n");
  // Two addresses were asked for, but the one on this computer must not show up at the proxy.
  expect(asked).toHaveLength(1);
  expect(asked[0]).toContain("models.example");
});

it("asks for no answer that a sleep has cut off, but waits for those of this computer", async () => {
  // Sends the headers and a first piece but never ends, so `text()` stays pending until the
  // connection breaks.
  const silent = await listen(createServer((_request, reply) => void reply.write("so far")));
  onTestFinished(silent.close);
  const { port } = new URL(silent.url);
  const program = `
    import { patientFetch } from ${JSON.stringify(path.join(import.meta.dirname, "wayOut.ts"))};
    const ask = async (host) => (await patientFetch("http://" + host + ":${port}", {})).text();
    const answers = ["0.0.0.0", "127.0.0.1"].map((host) => ask(host).catch(() => "cut off"));
    await new Promise((resolve) => setTimeout(resolve, 500));
    const { now } = Date;
    Date.now = () => now() + 3600_000;
    const patience = new Promise((resolve) => setTimeout(resolve, 3000, "waits"));
    for (const answer of answers) console.log(await Promise.race([answer, patience]));
    process.exit();`;
  const { stdout } = await run(process.execPath, ["--input-type=module", "-e", program], { env: {} });
  expect(stdout).toBe("cut off\nwaits\n");
});

it("leaves out proxies of other kinds", () => {
  const env = {
    HTTPS_PROXY: "socks5://proxy.example:1080",
    http_proxy: "https://proxy.example",
    NO_PROXY: "*",
  };
  expect(proxySettings(env)).toEqual({ https_proxy: "", http_proxy: "https://proxy.example", no_proxy: "*" });
});

// 172.20 lies within the private range 172.16 to 172.31, 172.40 doesn't. "10.example.com" starts
// like a private address but has no numbers after it. An IPv6 address has no dot, so it passes as
// a bare name does.
it.each([
  ["http://gpu-box:8000/v1", true],
  ["http://[fd00::1]:8000", true],
  ["http://172.20.0.3", true],
  ["http://llm.internal", true],
  ["http://172.40.0.3", false],
  ["https://10.example.com", false],
  ["https://api.example.com", false],
])("%s stands in the house: %s", (address, expected) => {
  expect(isInside(address)).toBe(expected);
});
