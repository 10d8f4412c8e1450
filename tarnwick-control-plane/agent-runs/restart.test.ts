/** Runs that are under way when the control plane dies. */
import { type ChildProcess, execFileSync, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { createInterface } from "node:readline";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import { canClose } from "../sandbox/walls.ts";
import { createGitClient, type GitClient } from "../testing/gitClient.ts";
import { startTestControlPlane } from "../testing/testControlPlane.ts";

// A single poll below may take 40 seconds, far beyond the usual limit for a test.
vi.setConfig({ testTimeout: 90_000 });

/**
 * The folder outlives the killed process. Both starts use it, which is how the second one finds
 * the run.
 */
let data: string;
let client: GitClient;
const children: ChildProcess[] = [];
beforeEach(() => {
  data = mkdtempSync(path.join(tmpdir(), "runs-"));
  client = createGitClient();
});
afterEach(() => {
  // `splice(0)` empties the list as well, so the next test doesn't kill these again.
  for (const child of children.splice(0)) child.kill("SIGKILL");
  rmSync(data, { recursive: true, force: true, maxRetries: 5 });
  client.remove();
});

async function start() {
  // With port 0 the system picks a free one; the program's own output then tells which.
  const env = {
    ...process.env,
    TARNWICK_CLOUD_PORT: "0",
    TARNWICK_CLOUD_DATA: data,
    TARNWICK_MODELS_URL: "practice",
  };
  const program = path.join(import.meta.dirname, "../main.ts");
  const child = spawn(process.execPath, [program], { env, stdio: ["ignore", "pipe", "inherit"] });
  children.push(child);
  // The loop ends without a URL only when the output does, which means that the program is gone.
  for await (const line of createInterface({ input: child.stdout })) {
    const url = /listening on (\S+)/.exec(line)?.[1];
    if (url) return { child, url };
  }
  throw new Error("The control plane ended by itself.");
}

test("a run goes on where it was when the control plane was killed", async () => {
  const origin = path.join(client.folder, "origin.git");
  await client.git("", "init", "-q", "--bare", "-b", "main", origin);
  await client.git("", "clone", "-q", origin, "work");
  await client.push("work", "main", { "a.txt": "one\n" });
  // Serves just to create the account in the data folder. It is closed before the real program
  // opens the same folder, where Ada's token still counts.
  const first = await startTestControlPlane({}, { dataFolder: data });
  const ada = await first.signUp("Ada");
  await first.close();
  const call = async <T>(url: string, route: string, body?: object): Promise<T> => {
    const headers = { authorization: `Bearer ${ada.apiToken}`, "content-type": "application/json" };
    // Without a body there are no further options, and `fetch` sends a GET.
    const init = body && { method: "POST", body: JSON.stringify(body) };
    return (await fetch(url + route, { headers, ...init })).json();
  };

  const before = await start();
  // The sleep lies between the two files, so the kill comes after b.txt and before c.txt. Its odd
  // length makes it easy to find among all processes of the machine.
  const prompt = "create b.txt with two, then run `sleep 3.25`, then create c.txt with three";
  const { id } = await call<{ id: string }>(before.url, "/v1/agent/sessions", { prompt, repo_url: origin });
  const read = (url: string) => call<CloudRunRecord>(url, `/v1/agent/sessions/${id}`);
  const isSleeping = () => execFileSync("ps", ["-eo", "args"], { encoding: "utf8" }).includes("sleep 3.25");
  await expect.poll(isSleeping, { timeout: 30_000 }).toBe(true);
  before.child.kill("SIGKILL");
  // The sleep would last 3.25 seconds. If it is gone within 2, it was ended with the control plane
  // and didn't just run out.
  await expect.poll(isSleeping, { timeout: 2000 }).toBe(false);

  const { url } = await start();
  await expect.poll(async () => (await read(url)).state, { timeout: 40_000 }).toBe("succeeded");
  const run = await read(url);
  // A second "cloned" would mean that the run had begun anew instead of going on.
  expect(run.steps?.filter(({ step }) => step === "cloned")).toHaveLength(1);
  await client.git("work", "fetch", "-q", "origin", run.branch ?? "");
  expect(await client.git("work", "show", "FETCH_HEAD:b.txt")).toBe("two");
  expect(await client.git("work", "show", "FETCH_HEAD:c.txt")).toBe("three");

  // The rest needs a sandbox that can be closed off, which not every machine offers.
  if (!canClose()) return;
  // From inside, the control plane's own files can't be seen, nor those of other runs.
  mkdirSync(path.join(data, "agent-runs/run_other"));
  const content = `run \`ls ${data} ${data}/agent-runs\``;
  await call(url, `/v1/agent/sessions/${id}/messages`, { content });
  await expect.poll(async () => (await read(url)).state, { timeout: 40_000 }).toBe("succeeded");
  const { steps } = await read(url);
  // The other run's folder exists on disk, yet the listing has to show this run's folder alone.
  expect(steps?.at(-1)?.payload?.summary).toContain(
    `${data}:\nagent-runs\n\n${data}/agent-runs:\n${id}\nExit code 0`,
  );
});
