import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, vi } from "vitest";
import type { CloudRunRecord, CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { createGitClient, httpAddress } from "./gitClient.ts";
import { readEvents, startTestControlPlane } from "./testControlPlane.ts";

export const SESSIONS = "/v1/agent/sessions";
const SOON = { timeout: 60_000 };

export const kinds = (steps: CloudRunStep[] = []) => steps.map(({ step }) => step);

/** For a whole test file: Ada, whose agents work in the cloud, and her own computer. Ends with the file. */
export async function startRuns() {
  vi.setConfig({ testTimeout: 180_000 });
  const dataFolder = mkdtempSync(path.join(tmpdir(), "runs-"));
  const cloud = await startTestControlPlane({}, { dataFolder });
  const ada = await cloud.signUp("Ada");
  const client = createGitClient();
  afterAll(async () => {
    await cloud.close();
    client.remove();
    rmSync(dataFolder, { recursive: true, force: true, maxRetries: 5 });
  });
  const read = (id: string) => ada.json<CloudRunRecord>(`${SESSIONS}/${id}`);

  return {
    cloud,
    ada,
    client,
    read,
    /** A hosted repository with one file, and a clone of it. */
    async makeProject() {
      const name = randomUUID();
      const { id, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", { name });
      await client.git("", "clone", "-q", httpAddress(cloud, ada, slug), name);
      await client.push(name, "main", { "a.txt": "one\n" });
      return { id, name, url: `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}` };
    },
    launch: async (repo_url: string, prompt: string, more: object = {}) =>
      (await ada.json<{ id: string }>(SESSIONS, { prompt, mode: "remote", repo_url, ...more })).id,
    /** What somebody who watches sees, until the run ends. */
    async watch(id: string): Promise<CloudRunStep[]> {
      const events = await readEvents(await ada.request(`${SESSIONS}/${id}/events`));
      expect(events.at(-1)).toEqual({ done: true });
      return events.flatMap(({ step }) => (step ? [step as CloudRunStep] : []));
    },
    /** Until the agent has begun to do the thing. */
    async reached(id: string, thing: string): Promise<void> {
      const calls = async () => (await read(id)).steps?.filter(({ step }) => step === "tool_call");
      await expect.poll(async () => JSON.stringify(await calls()), SOON).toContain(thing);
    },
    /** Part of a prompt: the agent does nothing more until `goOn`. */
    holdOn: "run `until rm ~/go 2>/dev/null; do sleep 0.1; done`",
    goOn: (id: string) => writeFileSync(path.join(dataFolder, "agent-runs", id, "home/go"), ""),
    async fileOf(project: string, { branch = "" }: CloudRunRecord, file: string) {
      await client.git(project, "fetch", "-q", "origin", branch);
      return client.git(project, "show", `FETCH_HEAD:${file}`);
    },
  };
}
