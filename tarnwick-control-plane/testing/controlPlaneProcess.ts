/** The control plane as a process of its own, which a test can kill. */
import { type ChildProcess, spawn } from "node:child_process";
import path from "node:path";
import { createInterface } from "node:readline";
import { onTestFinished } from "vitest";

const PROGRAM = path.join(import.meta.dirname, "quickControlPlane.ts");

/**
 * Call it while a test runs, because the clean-up is tied to that test. Port 0 lets the system
 * choose a free one, so the address is read from what the process prints.
 */
export async function spawnControlPlane(
  dataFolder: string,
  modelsUrl = "practice",
): Promise<{ child: ChildProcess; url: string }> {
  const env = {
    ...process.env,
    TARNWICK_CLOUD_PORT: "0",
    TARNWICK_CLOUD_DATA: dataFolder,
    TARNWICK_MODELS_URL: modelsUrl,
  };
  const child = spawn(process.execPath, [PROGRAM], {
    env,
    stdio: ["ignore", "pipe", "inherit"],
  });
  // Registered before the wait, so the process is killed even if it never starts listening.
  onTestFinished(() => void child.kill("SIGKILL"));
  for await (const line of createInterface({ input: child.stdout })) {
    const url = /listening on (\S+)/.exec(line)?.[1];
    if (url) return { child, url };
  }
  throw new Error("The control plane ended by itself.");
}
