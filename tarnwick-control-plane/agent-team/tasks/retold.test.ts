/** What a cloud agent has read in a private repository, wherever its words were copied to. */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { WorkflowRun } from "../../../src/lib/agentTeam/records.ts";
import { RUN } from "../../testing/cloudRuns.ts";
import { commitFiles } from "../../testing/commitFiles.ts";
import { startModelServer, streamText } from "../../testing/modelServer.ts";
import { hire, listTasksOf } from "../../testing/team.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../../testing/testControlPlane.ts";

/**
 * The words by which the model server below recognises a task for the repository. Each test puts
 * them into what it asks of Rita, be it a step, an issue, a message or a deal.
 */
const READ = "Look into the code";

let models: Awaited<ReturnType<typeof startModelServer>>;
let cloud: TestControlPlane;
let ada: TestAccount;
let bob: TestAccount;
let cy: TestAccount;
let repositoryId: string;
let reader: string;
let writer: string;
beforeAll(async () => {
  // Filled in once Cy's repository exists. The server's handler reads the variable at each
  // request, so it may start before the value is known.
  let repository = "";
  // The order of the checks decides the answer. A request with tools gets the word that has to
  // stay closed, one without tools or a JSON Schema gets plain text, and the rest get an object
  // that names the repository if READ is in the messages.
  models = await startModelServer(({ body: { messages, tools } }, reply) => {
    const asked = JSON.stringify(messages);
    // The word comes into play here alone: no test sends it to a model, and the committed file
    // holds just "a". Wherever else it turns up, it was copied from this answer.
    if (tools?.length) return streamText(reply, "The plan is zebra.");
    // Whoever hears of it tells it again.
    if (!/JSON Schema/.test(asked))
      return streamText(reply, /zebra/.test(asked) ? "So it's zebra." : "What?");
    return streamText(
      reply,
      asked.includes(READ) ? JSON.stringify({ repository, instructions: READ }) : "{}",
    );
  });
  cloud = await startTestControlPlane({ models: { url: models.url } });
  ada = await cloud.signUp("Ada");
  bob = await cloud.signUp("Bob", ada);
  cy = await cloud.signUp("Cy", ada);
  const { id, slug } = await cy.json<{ id: string; slug: string }>("/v1/core/repos", { name: "Cy's" });
  await commitFiles(cloud.services.git.folderOf(id), "main", { "a.txt": "a" });
  repositoryId = id;
  repository = `${cy.account.tenantId}/${slug}`;
  reader = (await hire(cy, "Rita")).id;
  writer = (await hire(cy, "Walt")).id;
  // Rita alone may build in the repository. When Walt says "zebra", he has it from her result and
  // not from the code.
  await cy.json(`/v1/run/agents/${reader}`, { build_repos: [repository] }, "PATCH");
});
afterAll(async () => {
  await cloud.close();
  await models.close();
});

/** Cy reads it there, others don't until the repository is theirs as well. */
async function expectClosed(place: string, colleague: TestAccount): Promise<void> {
  // It looks at the raw body, so the word counts wherever it stands: in a title, a result, a note
  // or a message.
  const isShown = async (who: TestAccount) => /zebra/.test(await (await who.request(place)).text());
  // Cy comes first, with patience: before the word has arrived for him, its absence for the
  // colleague would prove nothing.
  await expect.poll(() => isShown(cy), RUN).toBe(true);
  expect(await isShown(colleague)).toBe(false);
  const setVisibility = (visibility: string) =>
    cy.json(`/v1/core/repos/${repositoryId}`, { visibility }, "PATCH");
  // The same place shows the word as soon as the repository is open, so the copy was held back by
  // today's visibility and hadn't been removed.
  await setVisibility("internal");
  expect(await isShown(colleague)).toBe(true);
  // The tests share one repository, and the next check expects it to be private again.
  await setVisibility("private");
}

test("a workflow's later steps are as closed as those that they go on from", async () => {
  // It serves as title and as instructions, so the word gets into the later task's title as well
  // as its result.
  const goOn = "Sum up {{steps.read.output}}";
  const steps = [
    { id: "read", type: "agent", agent_id: reader, title: READ, instructions: READ },
    { id: "write", type: "agent", agent_id: writer, title: goOn, instructions: goOn },
    { id: "apart", type: "agent", agent_id: writer, title: "Greet", instructions: "Say hello." },
  ];
  const definition = { trigger: { kind: "manual" }, steps };
  const { id } = await ada.json<{ id: string }>("/v1/run/workflows", { name: "Plans", definition });
  await ada.json(`/v1/run/workflows/${id}/publish`, {});
  await cy.json(`/v1/run/workflows/${id}/runs`, {});
  const runs = `/v1/run/workflow-runs?workflow_id=${id}`;
  await expect
    .poll(async () => (await cy.json<{ runs: WorkflowRun[] }>(runs)).runs[0]?.status, RUN)
    .toBe("succeeded");
  // The list is newest first: the step apart, the one that goes on from the reading, then the
  // reading itself.
  const seen = (await listTasksOf(ada)).map(({ title, result }) => [title, result]);
  const closed = "This was made in a repository that isn't open to you.";
  // "Greet" uses nothing of the first step and stays readable, though it ran in the same workflow.
  // The second loses its title too, because that repeats the result. The third keeps its title,
  // which Ada wrote herself.
  expect(seen).toEqual([
    ["Greet", "What?"],
    ["From a private repository", closed],
    [READ, closed],
  ]);
  await expectClosed(runs, ada);
  await expectClosed("/v1/run/tasks", ada);
});

test("comments on issues, and what agents make of them", async () => {
  const project = await ada.json<{ id: string }>("/v1/manage/it/projects", { key: "WEB", name: "Web" });
  const issue = await cy.json<{ id: string }>("/v1/manage/it/issues", {
    project_id: project.id,
    title: READ,
  });
  const place = `/v1/manage/it/issues/${issue.id}`;
  // Bob does the counting, so a comment that is closed to him still has to be in his list, with
  // other words in its place.
  const comments = async () => (await bob.json<{ comments: { body: string }[] }>(place)).comments;
  const ask = async (who: TestAccount, agent_id: string) => {
    const before = (await comments()).length;
    await who.json(`${place}/agent`, { agent_id });
    await expect.poll(async () => (await comments()).length, RUN).toBe(before + 1);
  };
  await ask(cy, reader);
  await expectClosed(place, bob);
  await ask(bob, writer);
  // Bob asked while the repository was private. Walt's answer shows that the model wasn't given
  // Rita's words on his behalf.
  expect((await comments()).at(-1)?.body).toBe("What?");
  // For Cy the same agent hears the word and repeats it. That second copy has to be as closed to
  // Bob as the first.
  await ask(cy, writer);
  await expectClosed(place, bob);
  await expectClosed("/v1/run/tasks", ada);
});

test("activities of deals", async () => {
  const deal = await cy.json<{ id: string }>("/v1/manage/sales/deals", { title: "Acme" });
  await cy.json(`/v1/manage/sales/deals/${deal.id}/agent`, { agent_id: reader, ask: READ });
  await expectClosed(`/v1/manage/sales/deals/${deal.id}`, bob);
});

test("answers in conversations, also in a search", async () => {
  const { id } = await ada.json<{ id: string }>("/v1/spaces/channels", { name: "all" });
  const { id: thread } = await cy.json<{ id: number }>(`/v1/spaces/channels/${id}/messages`, {
    body: `@Rita ${READ}`,
  });
  await expectClosed(`/v1/spaces/channels/${id}/messages?thread_id=${thread}`, bob);
  await expectClosed("/v1/spaces/updates?poll=1", bob);
  await expectClosed("/v1/spaces/search?q=zebra", bob);
  // A match that Bob may not read leaves no trace, neither a placeholder nor a hint that there is
  // more.
  expect(await bob.json("/v1/spaces/search?q=zebra")).toEqual({ messages: [], more: false });
});

test("what the bell has told about tasks", async () => {
  // Her work has to be reviewed, which sends a notice with the title of her task, and that title
  // will hold the word.
  const { id: critic } = await hire(cy, "Cora", { review_required: true });
  const setVisibility = (visibility: string) =>
    cy.json(`/v1/core/repos/${repositoryId}`, { visibility }, "PATCH");
  const bell = async (who: TestAccount) => JSON.stringify(await who.json("/v1/notifications?limit=100"));
  // While the repository is open, notices with the word may reach Bob and Ada. Otherwise the last
  // check would have nothing to take back.
  await setVisibility("internal");

  const { id } = await cy.json<{ id: string }>("/v1/spaces/channels", { name: "bell" });
  const say = (who: TestAccount, body: string, thread_root_id: number | null = null) =>
    who.json<{ id: number }>(`/v1/spaces/channels/${id}/messages`, { body, thread_root_id });
  const root = await say(cy, `@Rita ${READ}`);
  const thread = `/v1/spaces/channels/${id}/messages?thread_id=${root.id}`;
  const said = async () => (await bob.json<{ messages: object[] }>(thread)).messages.length;
  // The question and Rita's answer make two. Walt is asked after that, so that the thread he
  // answers in has the word.
  await expect.poll(said, RUN).toBe(2);
  await say(bob, "@Walt and what do you say?", root.id);
  await expect.poll(() => bell(bob), RUN).toContain("Walt answered you");

  const steps = [
    { id: "read", type: "agent", agent_id: reader, title: READ, instructions: READ },
    {
      id: "judge",
      type: "agent",
      agent_id: critic,
      title: "Is it {{steps.read.output}}",
      instructions: "Say.",
    },
  ];
  const definition = { trigger: { kind: "manual" }, steps };
  const flow = await ada.json<{ id: string }>("/v1/run/workflows", { name: "Judge", definition });
  await ada.json(`/v1/run/workflows/${flow.id}/publish`, {});
  await cy.json(`/v1/run/workflows/${flow.id}/runs`, {});
  // The title is "Is it " followed by the whole output of the first step, "The plan is zebra."
  await expect.poll(() => bell(ada), RUN).toContain("asks for a review of “Is it The plan is zebra.”");

  await setVisibility("private");
  // The notices were stored while the word was open to both. Closing the repository has to hide it
  // in them as well.
  expect([await bell(bob), await bell(ada)].filter((told) => told.includes("zebra"))).toEqual([]);
});
