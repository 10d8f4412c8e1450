/** Finished work that waits for a person, whatever happens to those who wait for it and to what it was made of. */
import type { ServerResponse } from "node:http";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import type { RunTask, WorkflowRun } from "../../../src/lib/agentTeam/records.ts";
import { updateWith } from "../../testing/drive.ts";
import { startModelServer, streamText } from "../../testing/modelServer.ts";
import { handOffTo, hire, listTasksOf, taskWith } from "../../testing/team.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../testing/testControlPlane.ts";

let models: Awaited<ReturnType<typeof startModelServer>>;
let cloud: TestControlPlane;
let ada: TestAccount;
let rita: string;
/** What becomes of a text that somebody wants changed. */
let revise: (prompt: string, reply: ServerResponse) => void;
beforeAll(async () => {
  models = await startModelServer(
    ({ body: { messages } }, reply) => {
      // The first message tells what kind of work is asked for, the last one holds the text that
      // goes with it.
      const [system, prompt] = [messages[0], messages.at(-1)].map((one) => String(one?.content));
      // Revisions go to `revise`, which each test can replace. All else is a first writing, and
      // says "zebra" just when the prompt did.
      if (system?.startsWith("A reviewer wants changes")) revise(prompt ?? "", reply);
      else streamText(reply, prompt?.includes("zebra") ? "It is zebra." : "The first version.");
    },
    [{ id: "model" }],
  );
  cloud = await startTestControlPlane({ models: { url: models.url } });
  ada = await cloud.signUp("Ada");
  // With `review_required`, what she writes stops in review and waits for a decision.
  rita = (await hire(ada, "Rita", { review_required: true })).id;
});
// Tests put their own `revise` in place, so each one starts from this answer again. "Lost." would
// show that the earlier text was missing from the prompt.
beforeEach(() => {
  revise = (prompt, reply) =>
    streamText(reply, prompt.includes("The first version.") ? "The second version." : "Lost.");
});
afterAll(() => Promise.all([cloud.close(), models.close()]));

const decide = (id: string, decision: string, note = "") =>
  ada.json<RunTask>(`/v1/run/tasks/${id}/review`, { decision, note });
const endAccess = ({ account }: TestAccount) => ada.page("/dashboard/end-access", { person: account.id });
const step = { id: "write", type: "agent", title: "Letter", instructions: "Write it." };
/**
 * Ada owns the workflow and `who` starts it. That way a run can belong to somebody who leaves
 * later on.
 */
async function startFlow(who: TestAccount) {
  const definition = { trigger: { kind: "manual" }, steps: [{ ...step, agent_id: rita }] };
  const { id } = await ada.json<{ id: string }>("/v1/run/workflows", { name: "Letters", definition });
  await ada.json(`/v1/run/workflows/${id}/publish`, {});
  const run = await who.json<WorkflowRun>(`/v1/run/workflows/${id}/runs`, {});
  const runNow = async () =>
    (await ada.json<{ runs: WorkflowRun[] }>(`/v1/run/workflow-runs?workflow_id=${id}`)).runs[0];
  // The newest task comes first, so right after the start this is the one that the run has made
  // for Rita.
  const [task] = await listTasksOf(ada, `?agent_id=${rita}`);
  return { runId: run.id, taskId: task?.id ?? "", runNow };
}

test("a reviewed text is there again when the agent makes no new one of it", async () => {
  const bob = await cloud.signUp("Bob", ada);
  // It waits for the review to begin, because a decision on a task in any other status is refused
  // with 409.
  const wantChanges = async (id: string) => {
    await taskWith(ada, id, "in_review");
    await decide(id, "changes", "Shorter");
  };
  // A failed revision must keep both: the last whole text, and the note by which it was to be
  // changed.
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
  // `revise` still refuses, so the repeated task fails too. It has the text and the note of the
  // first one nevertheless.
  const again = await taskWith(bob, await repeat(refused.id), "failed");
  expect(again).toMatchObject(kept);
  revise = (prompt, reply) => {
    // The repeated task has to give the model the note and the text together. With one of them
    // missing, the answer is "Lost."
    const isWhole = ["Shorter", "The first version."].every((words) => prompt.includes(words));
    streamText(reply, isWhole ? "Short." : "Lost.");
  };
  expect(await taskWith(bob, await repeat(again.id), "in_review")).toMatchObject({ result: "Short." });

  const isAsked = Promise.withResolvers<void>();
  // The model is asked and never answers, so these revisions stay at work until something ends
  // them from outside.
  revise = () => isAsked.resolve();
  const { runId, taskId } = await startFlow(ada);
  const left = await handOffTo(bob, rita, "Left");
  await wantChanges(taskId);
  await wantChanges(left.id);
  // One revision at least has reached the model by now, so the work is cut off in the middle and
  // not before it began.
  await isAsked.promise;
  await ada.json(`/v1/run/workflow-runs/${runId}/cancel`, {});
  expect(await taskWith(ada, taskId, "failed")).toMatchObject(kept);
  // Bob's task ends along with his access, and Ada still finds the text that was there before the
  // revision.
  await endAccess(bob);
  expect(await taskWith(ada, left.id, "failed")).toMatchObject(kept);
});

test("work in review goes on with whoever looks at it, once its owner has left", async () => {
  const cy = await cloud.signUp("Cy", ada);
  const { taskId, runNow } = await startFlow(cy);
  await taskWith(ada, taskId, "in_review");
  // Cy leaves while his task waits. Ada's decision then has to carry on work whose owner is gone.
  await endAccess(cy);
  await decide(taskId, "changes", "Shorter");
  expect(await taskWith(ada, taskId, "in_review")).toMatchObject({ result: "The second version." });
  await decide(taskId, "approve");
  // The run was Cy's as well. It still gets the approved text as the output of its step and comes
  // to its end.
  await expect
    .poll(runNow)
    .toMatchObject({ status: "succeeded", steps: [{ output: "The second version." }] });
});

test("whoever deletes a question takes back its words, and not the work on it", async () => {
  const dan = await cloud.signUp("Dan", ada);
  const eve = await cloud.signUp("Eve", ada);
  // Ada is in the private channel and Eve isn't, which makes the difference between the two
  // managers further down.
  const members = { name: "letters", private: true, member_ids: [ada.account.id] };
  const { id } = await dan.json<{ id: string }>("/v1/spaces/channels", members);
  const path = `/v1/spaces/channels/${id}/messages`;
  const question = await dan.json<{ id: number }>(path, { body: "@Rita the password is hunter2, write it" });
  const [asked] = await listTasksOf(dan);
  const task = await taskWith(ada, asked?.id ?? "", "in_review");
  // The title repeats the question at first, so there is something to take back when that is
  // deleted.
  expect(task.title).toContain("hunter2");
  await dan.json(`/v1/spaces/messages/${question.id}`, undefined, "DELETE");
  // The words are gone for the one who wrote them, too, while the result stays readable for both.
  for (const who of [ada, dan]) {
    const [left] = (await listTasksOf(who)).filter((one) => one.id === task.id);
    expect(left).toMatchObject({ title: "From a deleted message", result: "The first version." });
  }
  // The clock runs what is due up to 25 hours from now, or 90,000,000 ms, which has to lie beyond
  // the time allowed for the review.
  await cloud.services.clock.runDue(new Date(Date.now() + 25 * 3600_000));
  const bell = JSON.stringify(await ada.json("/v1/notifications"));
  expect(bell).toContain("The review of “From a deleted message” is overdue");
  // The earlier notice, which asked for the review by its old title, may not show those words any
  // more either.
  expect(bell).not.toContain("hunter2");
  // As a manager Eve sees that there is such a task. She isn't in the channel, so title and result
  // are both withheld from her.
  await ada.page("/dashboard/roles", { manager: eve.account.id });
  expect((await listTasksOf(eve)).find((one) => one.id === task.id)).toMatchObject({
    title: "From a private conversation",
    result: expect.stringMatching(/isn't open to you/),
  });
  await decide(task.id, "approve");
  const answers = async () => JSON.stringify(await dan.json(`${path}?thread_id=${question.id}`));
  // The answer still goes to the thread of the question, though the question itself was deleted.
  await expect.poll(answers).toContain("The first version.");
});

test.each(["approve", "changes"])(
  "work that may tell what was closed while it waited is written anew: %s",
  async (decision) => {
    const title = `Launch ${decision}`;
    const write = async (text: string) => {
      const document = await ada.json<{ id: string }>("/v1/docs", { title, visibility: "workspace" });
      await ada.json(`/v1/docs/${document.id}/updates`, { update: updateWith(text) });
      return document.id;
    };
    // The task asks for a word that stands in this document alone. "It is zebra." thus proves that
    // the text was found and given to the model.
    const closed = await write(`${title}: the word is zebra`);
    const { id } = await handOffTo(ada, rita, title, "Write the launch word.");
    expect(await taskWith(ada, id, "in_review")).toMatchObject({ result: "It is zebra." });
    // Without this share the document is no longer open to the workspace, while the finished text
    // still tells what it said.
    await ada.json(`/v1/drive/shares/${closed}.workspace`, undefined, "DELETE");
    await decide(id, decision, "Shorter");
    // Neither decision uses the old text. "The first version." is the answer to a prompt without
    // "zebra" that wasn't a revision, so the agent began from scratch and the task is in review
    // again.
    expect(await taskWith(ada, id, "in_review")).toMatchObject({ result: "The first version." });
    // The reviewer's note reaches the model even when the text is written anew after an approval.
    expect(models.requests.at(-1)?.body.messages.at(-1)?.content).toContain("Shorter");

    // What was deleted is nobody's secret.
    const deleted = await write(`${title}: the word is zebra`);
    const other = await handOffTo(ada, rita, title, "Write the launch word.");
    await taskWith(ada, other.id, "in_review");
    // Here the document is deleted instead of closed, so the approval counts at once and the text
    // stays as it was.
    await ada.json(`/v1/docs/${deleted}`, undefined, "DELETE");
    await decide(other.id, "approve");
    expect(await taskWith(ada, other.id, "done")).toMatchObject({ result: "It is zebra." });
  },
);
