import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect } from "vitest";
import type { CloudRunRecord, CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { gitLine } from "../hosted-git/git.ts";
import { commitFiles } from "./commitFiles.ts";
import { createGitClient, httpAddress } from "./gitClient.ts";
import { readEvents, startTestControlPlane } from "./testControlPlane.ts";

export const SESSIONS = "/v1/agent/sessions";
/** How long a test waits for a run: beside others its programs come last. */
export const RUN = { timeout: 240_000 };

export const kinds = (steps: CloudRunStep[] = []) => steps.map(({ step }) => step);

/** For a whole test file: Ada, whose agents work in the cloud, and her own computer. Ends with the file. */
export async function startRuns() {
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

  /** A hosted repository with one file. */
  const makeProject = async () => {
    const name = randomUUID();
    const { id, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", { name });
    const folder = cloud.services.git.folderOf(id);
    await commitFiles(folder, "main", { "a.txt": "one\n" });
    return { id, name, slug, folder, url: `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}` };
  };

  return {
    cloud,
    ada,
    client,
    read,
    makeProject,
    /** Makes a project with a clone on Ada's computer, in a folder of its name. */
    async cloneProject() {
      const project = await makeProject();
      await client.git("", "clone", "-q", httpAddress(cloud, ada, project.slug), project.name);
      return project;
    },
    async endPull(project: { id: string }, number: number, how: "merge" | "close", delete_source = true) {
      const pull = `/v1/core/repos/${project.id}/pulls/${number}`;
      if (how === "close") return ada.json(`${pull}/close`, {});
      const { source_commit } = await ada.json<{ source_commit: string }>(pull);
      return ada.json(`${pull}/merge`, { delete_source, source_commit });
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
      await expect.poll(async () => JSON.stringify(await calls()), RUN).toContain(thing);
    },
    /** Part of a prompt: the agent does nothing more until `goOn`. */
    holdOn: "run `until rm ~/go 2>/dev/null; do sleep 0.1; done`",
    goOn: (id: string) => writeFileSync(path.join(dataFolder, "agent-runs", id, "home/go"), ""),
    /** As it was pushed to the repository in `folder`. */
    fileOf: (folder: string, { branch = "" }: Pick<CloudRunRecord, "branch">, file: string) =>
      gitLine(folder, ["show", `refs/heads/${branch}:${file}`]),
  };
}
