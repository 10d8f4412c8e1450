/*
 * Runs the service through its shell script in a process of its own, and ends such processes
 * again. A start is complete when the child has printed its port, which the client is then made
 * with. A set shared by the whole module holds the children, so that one call can end those that a
 * test left running.
 */
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import { TestClient, type TestFolders } from "./testService.ts";

const SCRIPT = path.join(import.meta.dirname, "..", "run-local.sh");

const started = new Set<ChildProcess>();

/** The service as the application starts it. */
export async function startServiceProcess(
  folders: TestFolders,
  env: Record<string, string> = {},
): Promise<{ child: ChildProcess; client: TestClient }> {
  const child = spawn("/bin/bash", [SCRIPT], {
    env: {
      ...process.env,
      PORT: "0",
      BIND_ADDR: "127.0.0.1",
      TARNWICK_WORKSPACE_ROOT: folders.root,
      TARNWICK_ORCH_DATA: folders.data,
      ...env,
    },
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Noted before the wait below, so that a child that never tells its port is killed too.
  started.add(child);
  const port = await new Promise<number>((resolve, reject) => {
    let output = "";
    child.stdout.on("data", (text) => {
      output += text;
      const found = /listening on port (\d+)/.exec(output);
      if (found) resolve(Number(found[1]));
    });
    // Once the port was found this changes nothing, as a promise settles only once.
    child.on("exit", () => reject(new Error(`The service ended: ${output}`)));
  });
  return { child, client: new TestClient(port) };
}

export async function killProcess(child: ChildProcess, signal: NodeJS.Signals): Promise<void> {
  // A child that has ended emits no further "exit", and waiting for one would hang. After a signal
  // exitCode stays null, hence the second test.
  if (child.exitCode !== null || child.signalCode !== null) return;
  const ended = once(child, "exit");
  child.kill(signal);
  await ended;
}

/** For the end of a test, however it ended. */
export async function killServiceProcesses(): Promise<void> {
  await Promise.all([...started].map((child) => killProcess(child, "SIGKILL")));
  started.clear();
}

/** Whether the process lives. One that has ended doesn't, though its parent may not have noticed. */
export function isAlive(pid: number): boolean {
  const { stdout } = spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" });
  // "Ss" counts as alive; "Z+", a zombie, and the empty output for an unknown pid don't.
  return /^[^Z]/.test(stdout.trim());
}
