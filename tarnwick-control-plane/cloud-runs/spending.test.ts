import { afterAll, beforeAll, expect, test } from "vitest";
import type { CloudRunRecord } from "../../src/lib/cloudRuns/records.ts";
import type { ChatRequest } from "../models/modelServer.ts";
import { RUN } from "../testing/cloudRuns.ts";
import { commitFiles } from "../testing/commitFiles.ts";
import { chunk, startModelServer } from "../testing/modelServer.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";
import { findRun, type Run } from "./records.ts";
import { createSpending } from "./spending.ts";

let cloud: TestControlPlane;
let models: Awaited<ReturnType<typeof startModelServer>>;
let ada: TestAccount;
let repo_url: string;
beforeAll(async () => {
  models = await startModelServer(async (_request, reply) => {
    reply.writeHead(200, { "content-type": "text/event-stream" });
    // The pause keeps answers open long enough to overlap; otherwise each could be booked before
    // the next one asks.
    await new Promise((resolve) => setTimeout(resolve, 300));
    reply.write(chunk({ content: "All done." }));
    // 4096 tokens at 1e6 / 4096 dollars per million make one dollar. A request without a maximum
    // is also expected to take 4096, so what is reserved equals what is booked.
    const usage = { prompt_tokens: 0, completion_tokens: 4096, total_tokens: 4096 };
    reply.write(`data: ${JSON.stringify({ choices: [], usage })}\n\n`);
    reply.end("data: [DONE]\n\n");
  });
  // A dollar for each answer.
  const prices = { "big-model": { input_per_m: 0, output_per_m: 1e6 / 4096 } };
  cloud = await startTestControlPlane({ models: { url: models.url, prices } });
  ada = await cloud.signUp("Ada");
  const { id, slug } = await ada.json<{ id: string; slug: string }>("/v1/core/repos", { name: "a" });
  await commitFiles(cloud.services.git.folderOf(id), "main", { "a.txt": "one" });
  repo_url = `${cloud.url}/v1/core/git/${ada.account.tenantId}/${slug}`;
});
afterAll(async () => {
  await cloud.close();
  await models.close();
});

// Two answers reserve 2 of the 2.5 dollars. A third would make 3, so it waits; once both are
// booked 0.5 is left, less than its dollar, and it fails. So does the fourth. Which two win isn't
// fixed, hence the sorting.
test("runs that work at once stop at the workspace's monthly limit together", async () => {
  const settings = { team_follow_ups: false, cloud_spend_limit_usd: 2.5 };
  await ada.json("/v1/org/cloud-settings", settings, "PUT");
  const launch = () => ada.json<{ id: string }>("/v1/agent/sessions", { prompt: "Work", repo_url });
  const ids = await Promise.all(Array.from({ length: 4 }, launch));
  const read = () => Promise.all(ids.map(({ id }) => ada.json<CloudRunRecord>(`/v1/agent/sessions/${id}`)));
  const states = async () => (await read()).map(({ state }) => state).sort();
  await expect.poll(states, RUN).toEqual(["failed", "failed", "succeeded", "succeeded"]);
  const runs = await read();
  expect(runs.reduce((sum, { cost_usd = 0 }) => sum + cost_usd, 0)).toBe(2);
  for (const { state, steps } of runs) {
    expect(steps?.some(({ step }) => step === "budget_exhausted")).toBe(state === "failed");
  }
});

// The first three limits don't count as numbers of at least one, so 4096 tokens are assumed: a
// dollar, over the limit of 0.9. In the last, 2000 tokens alone would cost about 0.49 and pass,
// but three answers make 6000, about 1.46.
test.each([
  { max_tokens: -1 },
  { max_tokens: "9" },
  { max_completion_tokens: 0 },
  { max_tokens: 2000, n: 3 },
])("no request looks cheaper than its answer: %j", async (asked) => {
  const settings = { team_follow_ups: false, cloud_spend_limit_usd: 0.9 };
  await ada.json("/v1/org/cloud-settings", settings, "PUT");
  const { db, runs } = cloud.services;
  // Without this, the two dollars booked by the test before would cause the refusal, whatever the
  // request asked for.
  db.run("DELETE FROM agent_run_spending");
  const id = runs.launch(ada.account, { prompt: "Work", repoUrl: repo_url, source: "web" });
  runs.stop(ada.account, id);
  const request = { model: "big-model", messages: [], ...asked } as unknown as ChatRequest;
  const asking = createSpending(db, cloud.services.settings).reserve(
    findRun(db, id) as Run,
    "big-model",
    request,
  );
  await expect(asking).rejects.toThrow("limit");
});
