/** Runs that are under way when the control plane dies. */
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import { commandLines } from "../../system/testing/commandLines.ts";
import { canClose } from "../sandbox/walls.ts";
import { RUN } from "../testing/cloudRuns.ts";
import { spawnControlPlane } from "../testing/controlPlaneProcess.ts";
import { createGitClient, type GitClient } from "../testing/gitClient.ts";
import { startTestControlPlane } from "../testing/testControlPlane.ts";

/**
 * The folder outlives each control plane in the test, because three of them open it one after the
 * other: the runs, accounts and tokens that one leaves there are what the next one starts from.
 */
let data: string;
let client: GitClient;
beforeEach(() => {
  data = mkdtempSync(path.join(tmpdir(), "runs-"));
  client = createGitClient();
});
afterEach(() => {
  rmSync(data, { recursive: true, force: true, maxRetries: 5 });
  client.remove();
});

test("a run goes on where it was when the control plane was killed", async () => {
  const origin = path.join(client.folder, "origin.git");
  await client.git("", "init", "-q", "--bare", "-b", "main", origin);
  await client.git("", "clone", "-q", origin, "work");
  await client.push("work", "main", { "a.txt": "one\n" });
  // This control plane only signs Ada up. It is closed before another opens the same folder, and
  // her token goes on working there because the account is kept in the data.
  const first = await startTestControlPlane({}, { dataFolder: data });
  const ada = await first.signUp("Ada");
  await first.close();
  // The address is a parameter because the control plane has another one after its restart.
  // Without a body `init` is undefined, spreading it adds nothing, and the request is a GET.
  const call = async <T>(url: string, route: string, body?: object): Promise<T> => {
    const headers = { authorization: `Bearer ${ada.apiToken}`, "content-type": "application/json" };
    const init = body && { method: "POST", body: JSON.stringify(body) };
    return (await fetch(url + route, { headers, ...init })).json();
  };

  const before = await spawnControlPlane(data);
  // Nobody else on this computer sleeps exactly so long.
  const sleep = `sleep ${(3 + Math.random()).toFixed(9)}`;
  // The order matters: b.txt is written before the kill and c.txt can only come after it, so
  // finding both at the end shows that the run went on. The sleep lasts three to four seconds, say
  // `sleep 3.500000000`.
  const prompt = `create b.txt with two, then run \`${sleep}\`, then create c.txt with three`;
  const { id } = await call<{ id: string }>(before.url, "/v1/agent/sessions", { prompt, repo_url: origin });
  const read = (url: string) => call<CloudRunRecord>(url, `/v1/agent/sessions/${id}`);
  const isSleeping = () => commandLines().some((line) => line.includes(sleep));
  await expect.poll(isSleeping, RUN).toBe(true);
  // SIGKILL can't be caught, so no shutdown code gets to save or tidy anything.
  before.child.kill("SIGKILL");
  // The command has to end with its control plane. Vitest's default wait is one second, less than
  // the sleep takes, so ending by itself would normally come too late.
  await expect.poll(isSleeping).toBe(false);

  const { url } = await spawnControlPlane(data);
  // Said before the agent is back: it comes on top of what was under way.
  await call(url, `/v1/agent/sessions/${id}/messages`, { content: "create d.txt with four" });
  await expect.poll(async () => (await read(url)).state, RUN).toBe("succeeded");
  const run = await read(url);
  // A second "cloned" step would mean that the run had started over instead of going on with the
  // files it had.
  expect(run.steps?.filter(({ step }) => step === "cloned")).toHaveLength(1);
  await client.git("work", "fetch", "-q", "origin", run.branch ?? "");
  expect(await client.git("work", "show", "FETCH_HEAD:b.txt")).toBe("two");
  expect(await client.git("work", "show", "FETCH_HEAD:c.txt")).toBe("three");
  expect(await client.git("work", "show", "FETCH_HEAD:d.txt")).toBe("four");

  if (!canClose()) return;
  // From inside, the control plane's own files can't be seen, nor those of other runs.
  mkdirSync(path.join(data, "agent-runs/run_other"));
  const content = `run \`ls ${data} ${data}/agent-runs\``;
  await call(url, `/v1/agent/sessions/${id}/messages`, { content });
  await expect.poll(async () => (await read(url)).state, RUN).toBe("succeeded");
  const { steps } = await read(url);
  expect(steps?.at(-1)?.payload?.summary).toContain(
    `${data}:\nagent-runs\n\n${data}/agent-runs:\n${id}\nExit code 0`,
  );
});
