/*
 * Checks that a program started through ProgramTransport doesn't outlive the service that started
 * it, even when that service has no chance to clean up. A second Node process plays the service,
 * and the program's background `sleep` reports its process id through it to the test.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { expect, test, vi } from "vitest";
import { isAlive } from "../testing/serviceProcess.ts";

/**
 * The id travels from the shell's stderr through `onComplaint` to the service's stdout. `sleep`
 * never reads its input, so closing that wouldn't end it.
 */
const SERVICE = `
import { ProgramTransport } from ${JSON.stringify(path.join(import.meta.dirname, "programTransport.ts"))};
await new ProgramTransport({
  command: "sh",
  args: ["-c", "sleep 600 & echo $! >&2; wait"],
  env: process.env,
  cwd: ".",
  onComplaint: (pid) => process.stdout.write(pid),
}).start();`;

test("a server that doesn't heed the end of its input ends with a service that was killed", async () => {
  const service = spawn(process.execPath, ["--input-type=module", "-e", SERVICE], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const [text] = await once(service.stdout, "data");
  const pid = Number(text);
  expect(isAlive(pid)).toBe(true);
  // SIGKILL can't be caught, so neither `close()` nor the transport's "close" handler gets to run
  // in the service.
  service.kill("SIGKILL");
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false), { timeout: 20_000, interval: 100 });
});
