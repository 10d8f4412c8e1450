/** Finished work that waits for a person, whatever happens to those who wait for it and to what it was made of. */
import type { ServerResponse } from "node:http";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { RunTask, WorkflowRun } from "../../../src/lib/agentTeam/records.ts";
import { startModelServer, streamText } from "../../testing/modelServer.ts";
import { handOffTo, hire, listTasksOf, taskWith } from "../../testing/team.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../testing/testControlPlane.ts";

vi.setConfig({ testTimeout: 60_000 });

let models: Awaited<ReturnType<typeof startModelServer>>;
let cloud: TestControlPlane;
let ada: TestAccount;
let rita: string;
/** What becomes of a text that somebody wants changed. */
let revise: (prompt: string, reply: ServerResponse) => void;
beforeAll(async () => {
  models = await startModelServer(
    ({ body: { messages } }, reply) => {
      const [system, prompt] = [messages[0], messages.at(-1)].map((one) => String(one?.content));
      if (system?.startsWith("A reviewer wants changes")) revise(prompt ?? "", reply);
      else streamText(reply, "The first version.");
    },
    [{ id: "model" }],
  );
  cloud = await startTestControlPlane({ models: { url: models.url } });
  ada = await cloud.signUp("Ada");
  rita = (await hire(ada, "Rita", { review_required: true })).id;
});
beforeEach(() => {
  revise = (prompt, reply) =>
    streamText(reply, prompt.includes("The first version.") ? "The second version." : "Lost.");
});
afterAll(() => Promise.all([cloud.close(), models.close()]));

const decide = (id: string, decision: string, note = "") =>
  ada.json<RunTask>(`/v1/run/tasks/${id}/review`, { decision, note });
const endAccess = ({ account }: TestAccount) => ada.page("/dashboard/end-access", { person: account.id });
const step = { id: "write", type: "agent", title: "Letter", instructions: "Write it." };
async function startFlow(who: TestAccount) {
  const definition = { trigger: { kind: "manual" }, steps: [{ ...step, agent_id: rita }] };
  const { id } = await ada.json<{ id: string }>("/v1/run/workflows", { name: "Letters", definition });
  await ada.json(`/v1/run/workflows/${id}/publish`, {});
  const run = await who.json<WorkflowRun>(`/v1/run/workflows/${id}/runs`, {});
  const runNow = async () =>
    (await ada.json<{ runs: WorkflowRun[] }>(`/v1/run/workflow-runs?workflow_id=${id}`)).runs[0];
  const [task] = await listTasksOf(ada, `?agent_id=${rita}`);
  return { runId: run.id, taskId: task?.id ?? "", runNow };
}

test("a reviewed text is there again when the agent makes no new one of it", async () => {
  const bob = await cloud.signUp("Bob", ada);
  const wantChanges = async (id: string) => {
    await taskWith(ada, id, "in_review");
    await decide(id, "changes", "Shorter");
  };
  const kept = { result: "The first version.", review_note: "Shorter" };

  revise = (_prompt, reply) => void reply.writeHead(400).end("I won't.");
  const refused = await handOffTo(bob, rita, "Refused");
  await wantChanges(refused.id);
  expect(await taskWith(bob, refused.id, "failed")).toMatchObject({
    ...kept,
    error: expect.stringContaining("I won't."),
  });
  // Started again, it is the same text that is changed. Also the second time, should that fail, too.
  const repeat = async (id: string) =>
    (await bob.json<RunTask>(`/v1/run/tasks/${id}/repeat`, undefined, "POST")).id;
  const again = await taskWith(bob, await repeat(refused.id), "failed");
  expect(again).toMatchObject(kept);
  revise = (prompt, reply) => {
    const isWhole = ["Shorter", "The first version."].every((words) => prompt.includes(words));
    streamText(reply, isWhole ? "Short." : "Lost.");
  };
  expect(await taskWith(bob, await repeat(again.id), "in_review")).toMatchObject({ result: "Short." });

  const isAsked = Promise.withResolvers<void>();
  revise = () => isAsked.resolve();
  const { runId, taskId } = await startFlow(ada);
  const left = await handOffTo(bob, rita, "Left");
  await wantChanges(taskId);
  await wantChanges(left.id);
  await isAsked.promise;
  await ada.json(`/v1/run/workflow-runs/${runId}/cancel`, {});
  expect(await taskWith(ada, taskId, "failed")).toMatchObject(kept);
  await endAccess(bob);
  expect(await taskWith(ada, left.id, "failed")).toMatchObject(kept);
});

test("work in review goes on with whoever looks at it, once its owner has left", async () => {
  const cy = await cloud.signUp("Cy", ada);
  const { taskId, runNow } = await startFlow(cy);
  await taskWith(ada, taskId, "in_review");
  await endAccess(cy);
  await decide(taskId, "changes", "Shorter");
  expect(await taskWith(ada, taskId, "in_review")).toMatchObject({ result: "The second version." });
  await decide(taskId, "approve");
  await expect
    .poll(runNow)
    .toMatchObject({ status: "succeeded", steps: [{ output: "The second version." }] });
});
