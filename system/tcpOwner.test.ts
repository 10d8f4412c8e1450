/*
 * Starts servers and clients under two accounts to check that connections and listeners are told
 * apart by their user. `say` runs each script in a child process and takes its first output as the
 * answer, so a script must print something or the test waits until it times out.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { isOwnListener, refuseOtherUsers } from "./tcpOwner.ts";

const NOBODY = 65_534;
/**
 * Only root may start a child under another user's id.
 */
const canBeOthers = process.platform === "linux" && process.getuid?.() === 0;

/** Runs a script with the given arguments; answers what it writes first. */
async function say(script: string, uid: number | undefined, ...args: unknown[]): Promise<string> {
  // The other account may have no access to the current folder, but it can enter "/".
  const child = spawn(process.execPath, ["-e", script, ...args.map(String)], { uid, cwd: "/" });
  onTestFinished(() => void child.kill("SIGKILL"));
  const [text] = await once(child.stdout, "data");
  return String(text);
}

test.runIf(canBeOthers)("a server without a login answers its own user only", async () => {
  // Records what gets as far as the request handler, since a refused client alone doesn't prove
  // that its request went unread.
  const reached: (string | undefined)[] = [];
  const server = createServer((request, response) => {
    reached.push(request.url);
    response.end("answer");
  }).on("connection", refuseOtherUsers);
  await once(server.listen(0, "localhost"), "listening");
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;

  const ask = `fetch("http://localhost:" + process.argv[1] + process.argv[2]).then((r) => r.text()).then(console.log, () => console.log("refused"))`;
  expect(await say(ask, undefined, port, "/own")).toBe("answer\n");
  expect(await say(ask, NOBODY, port, "/other")).toBe("refused\n");
  // Gone before anybody looks who it was.
  for (const end of ["destroy", "resetAndDestroy"]) {
    // Closes right after the request is written, once normally and once by a reset, so the system
    // may no longer name the opener.
    const shout = `const s = require("net").connect(process.argv[1], "localhost", () => {
      s.write("GET /shouted HTTP/1.1\\r\\nhost: localhost\\r\\n\\r\\n", () => { s.${end}(); console.log("done"); });
    })`;
    expect(await say(shout, NOBODY, port)).toBe("done\n");
  }
  // The server still answers its own user afterwards, and neither "/other" nor "/shouted" has
  // reached the handler.
  expect(await say(ask, undefined, port, "/own")).toBe("answer\n");
  expect(reached).toEqual(["/own", "/own"]);
});

test.runIf(canBeOthers)("another user's server is told apart", async () => {
  const listen = `const s = require("net").createServer().listen(0, "127.0.0.1", () => console.log(s.address().port))`;
  expect(isOwnListener(Number(await say(listen, undefined)))).toBe(true);
  expect(isOwnListener(Number(await say(listen, NOBODY)))).toBe(false);
});
