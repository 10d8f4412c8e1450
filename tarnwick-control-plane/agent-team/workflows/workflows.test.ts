/*
 * Runs workflows from end to end through the HTTP routes of a started control plane. The tests
 * share one server, the manager Ada and one hired agent, and each creates its own workflow, so
 * runs don't mix. The usual path is create, publish, start by hand, post or clock, then poll until
 * the runs have ended. Time is moved by handing the clock a later date, not by waiting.
 */
import { expect, test, vi } from "vitest";
import { holdRequest } from "../../testing/heldRequest.ts";
import { branch, hire, startTeam } from "../../testing/team.ts";

/**
 * Set up once for the whole file. People who sign up, change roles or leave in one test remain so
 * for the next, which is why each such test signs up somebody of its own.
 */
const { cloud, ada } = await startTeam("Ada");
const { id: agent_id } = await hire(ada, "Mia");

interface Run {
  id: string;
  status: string;
  error: string | null;
  steps: { output?: string }[];
}
/**
 * Leaves a draft: nothing can start it by itself until it is published.
 */
const create = async (steps: object[], trigger: object = { kind: "manual" }) =>
  (await ada.json<{ id: string }>("/v1/run/workflows", { name: "Flow", definition: { trigger, steps } })).id;
/**
 * Gives the raw response, so that a test can check a refusal as well as read the hook_url.
 */
const publish = (id: string) => ada.request(`/v1/run/workflows/${id}/publish`, undefined, "POST");
const runsOf = async (id: string) =>
  (await ada.json<{ runs: Run[] }>(`/v1/run/workflow-runs?workflow_id=${id}`)).runs;
/**
 * Polls until exactly this many runs are listed and none is running or waiting. Failed and
 * canceled runs count as ended, so a test that needs success must check the status itself.
 */
const ended = (id: string, count = 1) =>
  vi.waitFor(
    async () => {
      const runs = await runsOf(id);
      expect(runs).toHaveLength(count);
      expect(runs.filter(({ status }) => status === "running" || status === "waiting")).toEqual([]);
      return runs;
    },
    { interval: 50 },
  );
/**
 * The smallest agent step that can be published. Its instructions are what the tests vary.
 */
const work = (id: string, instructions: string) => ({
  id,
  type: "agent",
  agent_id,
  title: "T",
  instructions,
});

test("publishing names all that keeps a workflow from running", async () => {
  const id = await create(
    [
      {
        id: "agent_1",
        type: "agent",
        name: "Draft",
        agent_id: "",
        title: "",
        instructions: "{{input.a}} {{steps.x.output}}",
      },
      { id: "wait_1", type: "wait", minutes: 0 },
      branch("condition_1", { source: "", op: "is_empty" }, ["gone", "end"]),
    ],
    { kind: "schedule", cron: "every day" },
  );
  const reply = await publish(id);
  const { detail } = await reply.json();
  // requireRunnable joins the problems with a full stop and a space, so splitting there gives one
  // part for each. The stop at the very end has no space after it and adds none: eight parts are
  // eight problems.
  expect([reply.status, detail.split(". ").length]).toEqual([422, 8]);
  expect(detail).toContain("“Draft” uses {{steps.x.output}}, which doesn't exist.");
});

// Each post carries its own number, which the step's instructions pass on to the output. A hundred
// different numbers in the outputs show that no run was lost, doubled or given another's input.
// The run list stops at 100 as well, so a larger count couldn't be checked this way.
test("a hundred posts at once start a hundred runs", async () => {
  const id = await create([work("agent_1", "{{input.n}}")], { kind: "webhook" });
  const { hook_url } = await (await publish(id)).json();
  // Nobody names the type of what they send at the first try.
  const post = (body: string, url = hook_url) => fetch(url, { method: "POST", body });
  const replies = await Promise.all(
    Array.from({ length: 100 }, (_, n) => post(JSON.stringify({ n: `no. ${n}` }))),
  );
  expect(new Set(replies.map(({ status }) => status))).toEqual(new Set([202]));
  const outputs = (await ended(id, 100)).map(({ steps }) => /no\. \d+/.exec(steps[0]?.output ?? "")?.[0]);
  expect(new Set(outputs).size).toBe(100);

  for (const body of ["[1]", "company=Acme"]) expect((await post(body)).status).toBe(422);
  // 300,000 characters are more than the 262,144 allowed.
  expect((await post(JSON.stringify({ text: "x".repeat(300_000) }))).status).toBe(413);
  const nonsense = "[".repeat(1000);
  // The body would earn a 422 at the right address. The 404 shows that the secret is checked
  // first.
  expect((await post(nonsense, `${hook_url}x`)).status, "who has no secret isn't read").toBe(404);
  await ada.json(`/v1/run/workflows/${id}`, { enabled: false }, "PATCH");
  expect((await post("{}")).status).toBe(409);
  // The workflow already has a hook hash, so publishing again makes no new secret and the old
  // address stays in force.
  expect(await (await publish(id)).json(), "the address is shown once").not.toHaveProperty("hook_url");
  await ada.json(`/v1/run/workflows/${id}`, { enabled: true }, "PATCH");
  const renewed = await ada.json<{ hook_url: string }>(`/v1/run/workflows/${id}/hook`, undefined, "POST");
  // Renewing overwrites the one stored hash, so the old address is unknown at once while the new
  // one works.
  expect([(await post("{}")).status, (await post("{}", renewed.hook_url)).status]).toEqual([404, 202]);
});

test("a post that is still arriving when its address ends or the workflow is switched off starts nothing", async () => {
  const id = await create([work("agent_1", "Go")], { kind: "webhook" });
  const { hook_url } = await (await publish(id)).json();
  const hold = (url: string) => holdRequest(url, {}, "{}");
  // The address is still good when this request begins, so the handler's first look-up passes. The
  // renewal happens before the body is complete, and the second look-up then finds nothing.
  const first = await hold(hook_url);
  const renewed = await ada.json<{ hook_url: string }>(`/v1/run/workflows/${id}/hook`, undefined, "POST");
  expect((await first.finish()).status).toBe(404);
  // The same with a workflow that is still known but no longer live, hence 409 instead of 404.
  const second = await hold(renewed.hook_url);
  await ada.json(`/v1/run/workflows/${id}`, { enabled: false }, "PATCH");
  expect((await second.finish()).status).toBe(409);
  expect(await runsOf(id)).toEqual([]);
});

test("an event that a service sends again, because it got no answer, starts one run", async () => {
  const id = await create([work("agent_1", "Go")], { kind: "webhook" });
  const { hook_url } = await (await publish(id)).json();
  const post = (event: string) =>
    fetch(hook_url, { method: "POST", body: "{}", headers: { "webhook-id": event } });
  // The repeated event gets the same 202 as the first, so its sender stops trying, but three posts
  // leave two runs.
  const replies = [await post("one"), await post("one"), await post("two")];
  expect(replies.map(({ status }) => status)).toEqual([202, 202, 202]);
  await ended(id, 2);
});

test("a workflow whose publisher has left says so, and runs again for whoever publishes it next", async () => {
  const bob = await cloud.signUp("Bob", ada);
  await ada.page("/dashboard/roles", { manager: bob.account.id });
  // Bob publishes this one, so its runs by web address depend on him. The second workflow is
  // published by Ada and merely started by Bob, which tests the other tie to a person.
  const id = await create([work("a", "Do it.")], { kind: "webhook" });
  const { hook_url } = await bob.json<{ hook_url: string }>(
    `/v1/run/workflows/${id}/publish`,
    undefined,
    "POST",
  );
  const approval = { id: "ok", type: "approval", message: "", timeout_hours: 1 };
  const asked = await create([approval, work("b", "Go on.")]);
  await publish(asked);
  const run = await bob.json<{ id: string }>(`/v1/run/workflows/${asked}/runs`, { input: {} });
  await ada.page("/dashboard/end-access", { person: bob.account.id });
  await ada.json(`/v1/run/workflow-runs/${run.id}/approve`, { decision: "approve", note: "" });
  expect(await ended(asked, 1), "whoever approves goes on with it").toMatchObject([{ status: "succeeded" }]);
  const post = async () => (await fetch(hook_url, { method: "POST" })).status;
  // The first post finds the publisher gone, the second finds the workflow switched off. Both are
  // refused alike, and the single notification below shows that switching off happens once.
  expect([await post(), await post()]).toEqual([409, 409]);
  const { items } = await ada.json<{ items: { title: string }[] }>("/v1/notifications");
  expect(items.filter(({ title }) => title === "“Flow” was switched off")).toHaveLength(1);
  await publish(id);
  // Publishing names a new publisher but doesn't switch the workflow on, so this takes a second
  // request. The address stays the same throughout.
  await ada.json(`/v1/run/workflows/${id}`, { enabled: true }, "PATCH");
  expect(await post()).toBe(202);
});

test("a run that waits when its starter leaves goes on with the manager who takes it over", async () => {
  const cy = await cloud.signUp("Cy", ada);
  // The pause keeps the run open while its starter leaves, so that the change of hands happens in
  // the middle of it.
  const id = await create([{ id: "pause", type: "wait", minutes: 60 }, work("a", "One."), work("b", "Two.")]);
  await publish(id);
  await cy.json(`/v1/run/workflows/${id}/runs`, { input: {} });
  await ada.page("/dashboard/end-access", { person: cy.account.id });
  // Two hours ahead, which is past the 60 minutes of the pause.
  await cloud.services.clock.runDue(new Date(Date.now() + 2 * 3600_000));
  const [run] = await runsOf(id);
  // The run didn't go straight on to "a": an approval that the workflow doesn't contain now stands
  // before it, and the run waits there for a manager.
  expect(run).toMatchObject({
    status: "waiting",
    steps: [{ status: "done" }, { type: "approval", status: "waiting" }, { id: "a" }, { id: "b" }],
  });
  await ada.json(`/v1/run/workflow-runs/${run?.id}/approve`, { decision: "approve", note: "" });
  expect(await ended(id)).toMatchObject([{ status: "succeeded", error: null }]);
});

test("a workflow runs by itself only as long as its publisher may publish one", async () => {
  const dan = await cloud.signUp("Dan", ada);
  await ada.page("/dashboard/roles", { manager: dan.account.id });
  const id = await create([work("a", "Do it.")], { kind: "webhook" });
  const { hook_url } = await dan.json<{ hook_url: string }>(`/v1/run/workflows/${id}/publish`, {});
  const post = async () => (await fetch(hook_url, { method: "POST" })).status;
  expect(await post()).toBe(202);
  // Dan keeps his access but is no longer a manager. That is enough to stop the address, although
  // he could publish when he did.
  await ada.page("/dashboard/roles", { hr: dan.account.id });
  expect([await post(), await post()]).toEqual([409, 409]);
  await publish(id);
  await ada.json(`/v1/run/workflows/${id}`, { enabled: true }, "PATCH");
  expect(await post()).toBe(202);
});

test("two people change one workflow: different steps are joined, the same one is told", async () => {
  // What both editors saw before they typed. All three saves send this same state as read, so the
  // second and third are based on an outdated version.
  const read = {
    name: "Flow",
    definition: { trigger: { kind: "manual" }, steps: [work("a", "A"), work("b", "B")] },
  };
  const id = await create(read.definition.steps);
  const save = (steps: object[]) => {
    const sent = { name: "Flow", definition: { ...read.definition, steps }, read };
    return ada.request(`/v1/run/workflows/${id}`, sent, "PATCH");
  };
  expect((await save([work("a", "A, mended"), work("b", "B"), work("c", "C")])).status).toBe(200);
  // This editor changed b and moved it to the front. Step a is sent as it was read, so the mended
  // text stays, and c, which this editor never saw, isn't taken for deleted.
  const joined = await (await save([work("b", "B, too"), work("a", "A")])).json();
  expect(joined.definition.steps).toMatchObject([
    { id: "b", instructions: "B, too" },
    { id: "a", instructions: "A, mended" },
    { id: "c" },
  ]);
  // Step a now differs from what was read on both sides. The refusal quotes the stored text, so
  // the editor can see what the other person wrote.
  const refused = await save([work("a", "Another A"), work("b", "B")]);
  expect([refused.status, (await refused.json()).detail.detail]).toEqual([
    409,
    expect.stringContaining("A, mended"),
  ]);
});

test("an address that starts a workflow stands in no log", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const id = await create([work("a", "Do it.")], { kind: "webhook" });
  const { hook_url } = await (await publish(id)).json();
  // Twenty thousand nested arrays inside a valid object. The request ends in a 500, which makes
  // the server write the error log that this test inspects.
  const body = `{"a":${"[".repeat(20_000)}${"]".repeat(20_000)}}`;
  const headers = { "content-type": "application/json" };
  expect((await fetch(hook_url, { method: "POST", headers, body })).status).toBe(500);
  expect(log.mock.calls.flat().map(String).join("\n")).toContain("POST /hooks/run/:secret");
  // The last part of the address is the secret. The log names the route's pattern instead.
  expect(log.mock.calls.flat().map(String).join("\n")).not.toContain(hook_url.split("/").at(-1));
  log.mockRestore();
});

test("a run keeps the version that it began with, and a branch can't lead back forever", async () => {
  const condition = { source: "condition_1", op: "not_contains", value: "?" };
  // The branch can lead to itself, and its condition holds each time, so without a limit the run
  // would go round without end.
  const back = branch("condition_1", condition, ["condition_1", "end"]);
  const id = await create([back]);
  const run = (test: boolean) => ada.request(`/v1/run/workflows/${id}/runs`, { input: {}, test });
  // Nothing is published yet, so an ordinary run is refused, while a test run takes the draft.
  expect((await run(false)).status).toBe(409);
  expect(await (await run(true)).json()).toMatchObject({
    status: "failed",
    error: expect.stringMatching(/in circles/),
  });

  const approval = { id: "approval_1", type: "approval", message: "", timeout_hours: 1 };
  const change = (steps: object[]) =>
    ada.json(`/v1/run/workflows/${id}`, { definition: { trigger: { kind: "manual" }, steps } }, "PATCH");
  await change([approval]);
  await publish(id);
  await run(false);
  await change([back]);
  await publish(id);
  // The list is newest first, so [0] is the run waiting for approval and not the earlier test run.
  // It still has its own step, although the published version is now the branch.
  expect((await runsOf(id))[0]).toMatchObject({ status: "waiting", steps: [{ id: "approval_1" }] });
  // Two hours ahead, past the approval's limit of one hour.
  await cloud.services.clock.runDue(new Date(Date.now() + 2 * 3600_000));
  expect((await runsOf(id))[0]).toMatchObject({ status: "failed", error: expect.stringMatching(/in time/) });
});

test("a schedule starts by itself until it is switched off", async () => {
  const id = await create([work("agent_1", "Go.")], { kind: "schedule", cron: "0 9 * * 1" });
  const { next_fire_at } = await (await publish(id)).json();
  // The cron line asks for Mondays at nine, and getUTCDay counts Monday as 1.
  expect(new Date(next_fire_at).getUTCDay()).toBe(1);
  // A draft changes nothing of what runs.
  const draft = { definition: { trigger: { kind: "manual" }, steps: [work("agent_1", "Go.")] } };
  expect(await ada.json(`/v1/run/workflows/${id}`, draft, "PATCH")).toMatchObject({
    definition: { trigger: { kind: "manual" } },
    live_trigger: "schedule",
    next_fire_at,
  });
  await cloud.services.clock.runDue(new Date(next_fire_at));
  expect(await ended(id)).toMatchObject([{ status: "succeeded", trigger: "schedule" }]);
  await ada.json(`/v1/run/workflows/${id}`, { enabled: false }, "PATCH");
  // Eight days after the first start, so the next weekly time has passed as well. Still one run
  // means that switching off ended the schedule.
  await cloud.services.clock.runDue(new Date(Date.parse(next_fire_at) + 8 * 24 * 3600_000));
  expect(await runsOf(id)).toHaveLength(1);
});
