/*
 * Runs a control plane that finds only a handful of programs, bubblewrap not among them, and
 * follows one cloud run through refusal, consent, start and stop. The setup has to narrow PATH
 * before the control plane's modules load, since they remember what they find out about the
 * computer. At the end PATH and the modules are put back.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import type { TestAccount, TestControlPlane } from "../testing/testControlPlane.ts";

// A computer without bubblewrap.
const usualPath = process.env.PATH ?? "";
const programs = mkdtempSync(path.join(tmpdir(), "programs-"));
let cloud: TestControlPlane;
let ada: TestAccount;
beforeAll(async () => {
  for (const name of "git bash sh sleep cat rm env mkdir sed sort grep find dirname test".split(" ")) {
    // `which` and `ln` are themselves found through the usual PATH, so it is replaced only after
    // this loop. If a program is missing, `which` fails and the setup with it.
    const [found = ""] = execFileSync("which", [name], { encoding: "utf8" }).split("\n");
    execFileSync("ln", ["-s", found, path.join(programs, name)]);
  }
  process.env.PATH = programs;
  // What this process has found out about the computer holds for its whole life.
  vi.resetModules();
  // The import at the top brings in types only and loads nothing; this one runs after PATH has
  // changed.
  const { startTestControlPlane } = await import("../testing/testControlPlane.ts");
  cloud = await startTestControlPlane();
  ada = await cloud.signUp("Ada");
});
afterAll(async () => {
  await cloud.close();
  process.env.PATH = usualPath;
  vi.resetModules();
  rmSync(programs, { recursive: true, force: true });
});

/**
 * Called by its full path, because `ps` isn't among the linked programs.
 */
const processes = () => execFileSync("/bin/ps", ["-eo", "args"], { encoding: "utf8" });

test("without a way to close them off, programs run only where the computer's owner allows it", async () => {
  const { id, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", { name: "a" });
  await commitFiles(cloud.services.git.folderOf(id), "main", { "a.txt": "one" });
  const repo_url = `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}`;
  // The inner shell ends at once and leaves `sleep 713` in the background, while `sleep 714` keeps
  // the run busy.
  const prompt = "create b.txt with two, then run `sh -c '(sleep 713 &)'; sleep 714`";
  const launch = () => ada.request("/v1/agent/sessions", { prompt, repo_url });
  // An empty value counts as no.
  await ada.page("/dashboard/open-sandboxes", { given: "" });
  const refusal = await launch();
  expect([refusal.status, await refusal.text()]).toEqual([
    409,
    expect.stringContaining(`${cloud.url}/dashboard`),
  ]);

  expect(await (await ada.page("/dashboard")).text()).toContain("Allow it as it is");
  await ada.page("/dashboard/open-sandboxes", { given: "yes" });
  const run = (await (await launch()).json()) as { id: string };
  const read = () => ada.json<CloudRunRecord>(`/v1/agent/sessions/${run.id}`);
  await expect.poll(processes).toContain("sleep 714");
  expect((await read()).steps?.map(({ step }) => step)).toContain("not_closed_off");
  await ada.json(`/v1/sandboxes/${run.id}/stop`, {});
  // The pattern covers both numbers: the program left in the background must end too, not just the
  // one in front.
  await expect.poll(processes).not.toMatch(/sleep 71[34]/);
});
