/*
 * Checks which address claimServiceAddress settles on, depending on who answers at the usual port.
 * Small HTTP servers on real loopback ports play the possible occupants, and a child process under
 * another user id plays a foreign service. Each case compares the claimed base with the usual one:
 * the same port, or one 10 higher.
 */
import { spawn } from "node:child_process";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { claimServiceAddress } from "./serviceAddress.ts";
import { probeIdentity } from "./serviceIdentity.ts";

const NOBODY = 65_534;
const service = path.join(import.meta.dirname, "testing", "fakeService.ts");

/** A port on which a server of this test answers; closed again when nothing is to answer. */
function serve(answer: string | null): Promise<number> {
  // Port 0 lets the system pick a free one. For null the promise resolves only after the server
  // has closed, so nobody answers there any more.
  return new Promise((resolve) => {
    const server = createServer((_request, response) => response.end(answer));
    server.listen(0, "127.0.0.1", () => {
      const { port } = server.address() as AddressInfo;
      if (answer === null) server.close(() => resolve(port));
      else resolve(port);
    });
    onTestFinished(() => void server.close());
  });
}

async function find(usual: string): Promise<string> {
  const { base, port } = await claimServiceAddress(usual, { instance: "mine", named: false });
  // Gives up a port that came with the claim, so that it doesn't stay taken after the test.
  port?.release();
  return base;
}

// The last column is the distance from the usual port. A reply without an instance is accepted as
// ours, while "theirs" differs from "mine" and moves the claim on.
test.each([
  ["nobody", null, 0],
  ["a service of ours", JSON.stringify({ pid: process.pid }), 0],
  ["one of another data folder", JSON.stringify({ pid: process.pid, instance: "theirs" }), 10],
  ["some other program", "<h1>It works!</h1>", 10],
])("with %s at the usual port", async (_name, answer, further) => {
  vi.spyOn(console, "log").mockImplementation(() => {});
  const port = await serve(answer);
  expect(await find(`http://127.0.0.1:${port}`)).toBe(`http://127.0.0.1:${port + further}`);
});

// Starting a child under another user id takes root.
test.runIf(process.platform === "linux" && process.getuid?.() === 0)(
  "another user's service is left to that user",
  async () => {
    const port = await serve(null);
    const base = `http://127.0.0.1:${port}`;
    const other = spawn(process.execPath, [service, String(port), "/dev/null"], { uid: NOBODY, cwd: "/" });
    onTestFinished(() => void other.kill("SIGKILL"));
    // Retries until the child answers; before that the port would look unused.
    await vi.waitFor(() => fetch(base));
    expect(await probeIdentity(base)).toEqual({ ok: false });
    expect(await find(base)).toBe(`http://127.0.0.1:${port + 10}`);
  },
);
