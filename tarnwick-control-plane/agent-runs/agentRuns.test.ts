/*
 * Takes one cloud run through its whole course: a hosted repository is made and cloned, a run is
 * launched on it, and its steps are followed until they end. The result is then compared from
 * several sides, namely the run's record, the pushed branch, the list of changes and the pull
 * request. The control plane, Ada's account and the git client are made once before the tests and
 * shared.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { CloudRunChanges, CloudRunRecord, CloudRunStep } from "../../src/lib/cloudRuns/records.ts";
import { createGitClient, type GitClient, httpAddress } from "../testing/gitClient.ts";
import {
  readEvents,
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";

const SESSIONS = "/v1/agent/sessions";

let cloud: TestControlPlane;
let ada: TestAccount;
let client: GitClient;
beforeAll(async () => {
  cloud = await startTestControlPlane();
  ada = await cloud.signUp("Ada");
  client = createGitClient();
});
afterAll(async () => {
  await cloud.close();
  client.remove();
});

/** A hosted repository with one file, and a clone of it. */
async function makeProject(name: string) {
  // The name also becomes the clone's folder, so two projects in this file can't share one.
  const { id, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", { name });
  await client.git("", "clone", "-q", httpAddress(cloud, ada, slug), name);
  await client.push(name, "main", { "a.txt": "one\n" });
  return { id, name, url: `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}` };
}

/**
 * What is in `more` comes last and so overrides the defaults, the mode included.
 */
const launch = async (repo_url: string, prompt: string, more: object = {}) =>
  (await ada.json<{ id: string }>(SESSIONS, { prompt, mode: "remote", repo_url, ...more })).id;
const read = (id: string) => ada.json<CloudRunRecord>(`${SESSIONS}/${id}`);
const kinds = (steps: CloudRunStep[] = []) => steps.map(({ step }) => step);

/** What somebody who watches sees, until the run ends. */
async function watch(id: string): Promise<CloudRunStep[]> {
  // The closing event carries no step, so it is checked first and then dropped from the list.
  const events = await readEvents(await ada.request(`${SESSIONS}/${id}/events`));
  expect(events.at(-1)).toEqual({ done: true });
  return events.flatMap(({ step }) => (step ? [step as CloudRunStep] : []));
}

test("an agent works on a fresh clone, pushes a branch and opens a pull request", async () => {
  const project = await makeProject("first");
  const id = await launch(project.url, "create b.txt with hello, then run `cat b.txt`");
  // The order matters. The prompt has two parts, and the one that writes a file shows a diff
  // between its call and its result.
  expect(kinds(await watch(id))).toEqual([
    "user",
    "cloned",
    "egress_restricted",
    ...["message", "tool_call", "diff", "tool_result"],
    ...["message", "tool_call", "tool_result"],
    "pushed",
    "finish",
  ]);
  const run = await read(id);
  expect(run).toMatchObject({ state: "succeeded", mine: true, repo_url: project.url });
  await client.git(project.name, "fetch", "-q", "origin", run.branch ?? "");
  expect(await client.git(project.name, "show", "FETCH_HEAD:b.txt")).toBe("hello");
  expect(await ada.json<CloudRunChanges>(`${SESSIONS}/${id}/changes`)).toMatchObject({
    files: [{ filename: "b.txt", additions: 1, deletions: 0, truncated: false }],
    additions: 1,
    source: "branch",
    base: "main",
  });
  // The repository is new, so its first pull request has the number 1.
  expect(await ada.json(`/v1/core/repos/${project.id}/pulls/1`)).toMatchObject({
    source_branch: run.branch,
    target_branch: "main",
    state: "open",
  });
});
