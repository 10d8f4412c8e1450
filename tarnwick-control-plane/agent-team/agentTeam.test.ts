/*
 * Drives a test control plane through its HTTP routes, with a scripted model server behind it, and
 * checks how agents get tasks, share them out, talk, spend money and have their work reviewed.
 * Each model request ends up in `answer`, which a test sets to whatever the model shall say next.
 * One control plane and Ada's workspace serve all tests but the last, so agents, tasks, spending
 * and notices pile up from test to test. Some expectations count on that: the figures for reviews
 * and for spending rest on what earlier tests have left. Only the script and the log of model
 * requests start afresh each time.
 */
import type { ServerResponse } from "node:http";
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import type { RunMetrics } from "../../src/lib/agentTeam/records.ts";
import { PRACTICE_LABEL } from "../practice-model/jobs/modules.ts";
import { startModelServer, streamText } from "../testing/modelServer.ts";
import { handOffTo, hire, listTasksOf, taskWith } from "../testing/team.ts";
import {
  joinDeltas,
  readEvents,
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";
import { listRoles } from "./roles/index.ts";
import { handOff } from "./tasks/handOff.ts";
import type { Task } from "./tasks/tasks.ts";

const MODELS = [{ id: "big-model" }];
/** Each answer costs two dollars. */
const PRICES = { "big-model": { input_per_m: 1, output_per_m: 2 } };

let upstream: Awaited<ReturnType<typeof startModelServer>>;
let cloud: TestControlPlane;
let ada: TestAccount;
let answer: (prompt: string, reply: ServerResponse, system: string) => void;
beforeAll(async () => {
  // Looks up `answer` anew for each request, so a test can change the script while the server
  // keeps running.
  upstream = await startModelServer(({ body }, reply) => {
    // The system text comes first and the current prompt last; whatever lies between is earlier
    // conversation, which the scripts don't get to see.
    const [system, prompt] = [body.messages[0], body.messages.at(-1)].map((one) => String(one?.content));
    answer(prompt ?? "", reply, system ?? "");
  }, MODELS);
  cloud = await startTestControlPlane({ models: { url: upstream.url, prices: PRICES } });
  ada = await cloud.signUp("Ada");
});
beforeEach(() => {
  // Empties the server's own list in place, so that a test can count just the requests it caused
  // itself.
  upstream.requests.length = 0;
  // Without a script of its own, a test gets the first line of the prompt back: a task "Letter"
  // ends as "Done: Letter".
  answer = (prompt, reply) => streamText(reply, `Done: ${prompt.split("\n")[0]}`);
});
afterAll(() => Promise.all([cloud.close(), upstream.close()]));

test("every role says what it is for and how it works", () => {
  const roles = listRoles();
  expect(roles.length).toBeGreaterThan(100);
  // Comparing the thin roles with an empty list, instead of counting them, makes a failure print
  // the roles concerned.
  const thin = roles.filter(
    ({ description, instructions }) => description.length < 20 || instructions.length < 200,
  );
  expect(thin).toEqual([]);
});

test("parts of a task go to those who report to the agent, and are combined", async () => {
  const lead = await hire(ada, "Lena");
  const [tom, mia] = [await hire(ada, "Tom"), await hire(ada, "Mia")];
  for (const { id } of [tom, mia]) await ada.json(`/v1/run/agents/${id}`, { reports_to: lead.id }, "PATCH");
  // Reporting in a circle must not end in handing parts around forever.
  await ada.json(`/v1/run/agents/${lead.id}`, { reports_to: tom.id }, "PATCH");
  // Tells three kinds of request apart by the system text: Lena combining, Lena splitting, and a
  // colleague doing a part. The first match wins, so the check for combining has to stay in front
  // of the one for her name.
  answer = (prompt, reply, system) => {
    // "mia" is written small on purpose: the part must still reach Mia, whose name shows up
    // properly in the progress below.
    const parts = ["Tom", "mia"].map((to) => ({ to, title: `Part of ${to}`, instructions: "Do it." }));
    // Counts the data blocks in the prompt. Two finished parts make "Combined 2"; a part that got
    // lost would show in the number.
    if (system.includes("You lead a team")) streamText(reply, `Combined ${prompt.match(/<data/g)?.length}`);
    else if (system.includes("name is Lena"))
      streamText(reply, `\`\`\`json\n${JSON.stringify({ parts })}\n\`\`\``);
    else streamText(reply, "My part.");
  };
  const { id } = await handOffTo(ada, lead.id, "Big plan");
  const task = await taskWith(ada, id, "done");
  // Lena is asked twice, to split and to combine: 2 × 2 = 4 dollars. Tom and Mia are asked once
  // each, which adds 4 and makes 8 for the team.
  expect(task).toMatchObject({ result: "Combined 2", cost_usd: 4, team_cost_usd: 8 });
  expect(task.progress.map(({ stage, note }) => note ?? stage)).toEqual([
    "started",
    "Tom, Mia",
    "synthesis",
    "writing",
    "done",
  ]);
  const parts = await listTasksOf(ada, `?parent_task_id=${id}`);
  expect(parts.map(({ result }) => result)).toEqual(["My part.", "My part."]);
  const notices = await ada.json<{ items: { title: string }[] }>("/v1/notifications");
  // Three tasks are done by now, but only the whole one may be announced. The count also relies on
  // no earlier test having finished a task in this workspace.
  expect(notices.items.filter(({ title }) => title.includes("finished"))).toHaveLength(1);

  // An answer for the team that can't be followed is no result: the agent then works alone.
  answer = (prompt, reply) =>
    streamText(reply, prompt.includes("colleagues below") ? '{"parts": [{"to": "Nobody"}]}' : "Alone.");
  // The useless plan is paid for as well: one answer for it and one for working alone make 4
  // dollars.
  const alone = await handOffTo(ada, lead.id, "Another plan");
  expect(await taskWith(ada, alone.id, "done")).toMatchObject({ result: "Alone.", cost_usd: 4 });
});

test("a model server that is busy is asked again, and one that refuses isn't", async () => {
  const { id: agentId } = await hire(ada, "Ben");
  // Both tasks draw on this list. The first two requests are turned away, with 429 and 503; after
  // that `shift` gives undefined and the model answers.
  const replies = [429, 503];
  answer = (_prompt, reply) => {
    const status = replies.shift();
    if (status) reply.writeHead(status, { "retry-after": "1" }).end("Too busy.");
    else streamText(reply, "At last.");
  };
  const [one, two] = await Promise.all(["One", "Two"].map((title) => handOffTo(ada, agentId, title)));
  for (const task of [one, two]) {
    const done = await taskWith(ada, task?.id ?? "", "done");
    // Two dollars, not four: the attempt that was turned away costs nothing.
    expect(done).toMatchObject({ result: "At last.", cost_usd: 2 });
    expect(done.progress.map(({ stage }) => stage)).toContain("waiting");
  }
  // A 400 is final, so the task fails with the server's words in its error. It keeps its
  // instructions, which the repeat further down needs.
  answer = (_prompt, reply) => void reply.writeHead(400).end("No.");
  const refused = await handOffTo(ada, agentId, "Three");
  const failed = await taskWith(ada, refused.id, "failed");
  expect(failed).toMatchObject({ error: expect.stringContaining("No."), instructions: "Write it." });

  // Called without any pieces, the stream ends properly but holds no text.
  answer = (_prompt, reply) => streamText(reply);
  const silent = await handOffTo(ada, agentId, "Four");
  expect(await taskWith(ada, silent.id, "failed"), "which costs all the same").toMatchObject({ cost_usd: 2 });

  // Answers "Now." only if the title of the failed task is in the prompt, which proves that the
  // repeat carries the old assignment along.
  answer = (prompt, reply) => streamText(reply, prompt.includes("Three") ? "Now." : "What?");
  const again = await ada.json<Task>(`/v1/run/tasks/${failed.id}/repeat`, undefined, "POST");
  expect(await taskWith(ada, again.id, "done")).toMatchObject({ title: "Three", result: "Now." });
  // The repeated task is done by now, and finished work can't be repeated.
  expect((await ada.request(`/v1/run/tasks/${again.id}/repeat`, undefined, "POST")).status).toBe(409);
});

test("what only somebody who has left could review ends, and those who wait for it are told", async () => {
  const agent = await hire(ada, "Vera", { review_required: true, review_sla_hours: 4 });
  const [dan, zoe] = [await cloud.signUp("Dan", ada), await cloud.signUp("Zoe", ada)];
  // Ada is left out of this private channel. Once Dan has gone, only Zoe can still read it, and
  // she isn't one who could review.
  const members = { name: "closed", private: true, member_ids: [zoe.account.id] };
  const { id } = await dan.json<{ id: string }>("/v1/spaces/channels", members);
  const path = `/v1/spaces/channels/${id}/messages`;
  const root = await dan.json<{ id: number }>(path, { body: "@Vera write it" });
  const [task] = await listTasksOf(dan, `?agent_id=${agent.id}`);
  await taskWith(dan, task?.id ?? "", "in_review");
  await ada.page("/dashboard/end-access", { person: dan.account.id });
  // Runs what is due five hours from now, one hour past the four that a review may take, without
  // the test having to wait.
  await cloud.services.clock.runDue(new Date(Date.now() + 5 * 3600_000));
  // Reads the thread as Zoe, because Dan's access has ended. The last message is the one that
  // counts.
  const answers = async () =>
    (await zoe.json<{ messages: { body: string }[] }>(`${path}?thread_id=${root.id}`)).messages.at(-1)?.body;
  await expect.poll(answers).toMatch(/nobody is left/i);
});

test("reviewed work waits for a manager, is changed by the note, and tells when nobody looks", async () => {
  const agent = await hire(ada, "Rita", { review_required: true, review_sla_hours: 4 });
  const bob = await cloud.signUp("Bob", ada);
  const { id } = await handOffTo(bob, agent.id, "Letter");
  await taskWith(bob, id, "in_review");
  const decide = (who: TestAccount, decision: string, note = "") =>
    who.request(`/v1/run/tasks/${id}/review`, { decision, note });
  // Bob gave the task out himself, yet that doesn't entitle him to approve it.
  expect((await decide(bob, "approve")).status).toBe(403);
  // Asking for changes needs a note that says something; a blank one is refused and leaves the
  // task in review.
  expect((await decide(ada, "changes", " ")).status).toBe(422);
  await cloud.services.clock.runDue(new Date(Date.now() + 5 * 3600_000));
  // Being late only marks the task. It stays in review, and a manager can still decide.
  expect(await taskWith(ada, id, "in_review")).toMatchObject({ escalated: true });

  // Checks that the new prompt holds the former result and ends with the note. "Shorter" has seven
  // letters and the slice takes eight characters, so the result only fits if nothing but white
  // space comes along.
  answer = (prompt, reply) => streamText(reply, prompt.includes("Done: Letter") ? prompt.slice(-8) : "Lost.");
  expect((await decide(ada, "changes", "Shorter")).status).toBe(200);
  const revised = await taskWith(ada, id, "in_review");
  // The revised work starts its review afresh, so the mark for being late is gone.
  expect(revised).toMatchObject({ revisions: 1, result: "Shorter", escalated: false });
  expect((await decide(ada, "approve")).status).toBe(200);
  expect((await decide(ada, "reject")).status).toBe(409);
  expect(await taskWith(bob, id, "done")).toMatchObject({ result: "Shorter" });
  const { reviews } = await ada.json<{ reviews: object }>("/v1/run/metrics");
  // Asking for changes and approving are two reviews. The first came after the escalation, the
  // second in time: 1 of 2 gives 0.5. Vera's task from the test before ended without a decision
  // and isn't counted.
  expect(reviews).toEqual({ reviewed: 2, on_time_rate: 0.5, escalated: 1 });
});

test("an answer without words fails the task, and has cost what it has cost", async () => {
  const quiet = await hire(ada, "Quinn");
  // Unlike a stream without pieces, this one sends a piece, but an empty one. Both must count as
  // no answer.
  answer = (_prompt, reply) => streamText(reply, "");
  const { id } = await handOffTo(ada, quiet.id, "Say nothing");
  expect(await taskWith(ada, id, "failed")).toMatchObject({ cost_usd: 2 });
});

test("what the whole team costs, only managers are told", async () => {
  const dora = await cloud.signUp("Dora", ada);
  // Adds up the agents' spending separately from the total, since either figure could give away
  // what others have spent.
  const spentBy = async (who: TestAccount) => {
    const { savings, budget, spend_usd, agents } = await who.json<RunMetrics>("/v1/run/metrics");
    return {
      total: spend_usd.total,
      byAgents: agents.reduce((sum, agent) => sum + agent.spend_usd, 0),
      isOfAll: Boolean(savings && budget),
    };
  };
  // Dora has spent nothing herself, so she sees zeros although the workspace has paid for many
  // answers.
  expect(await spentBy(dora)).toEqual({ total: 0, byAgents: 0, isOfAll: false });
  const all = await spentBy(ada);
  // Ada's total is above zero only because of the tests before this one.
  expect([all.total > 0, all.isOfAll]).toEqual([true, true]);
});

test("an agent reads what all in the workspace may open, and for outsiders nothing of it", async () => {
  const write = async (name: string, isPrivate: boolean, body: string) => {
    const { id } = await ada.json<{ id: string }>("/v1/spaces/channels", { name, private: isPrivate });
    await ada.json(`/v1/spaces/channels/${id}/messages`, { body });
  };
  // Both messages speak of the lamp, so the search words can't explain why one is found and the
  // other isn't. Ada wrote both: what counts is what is open to everybody, not what she may read.
  await write("launch", false, "The lamp launches in May.");
  await write("board", true, "The lamp is sold at a loss.");
  // Echoes the prompt, so the result shows exactly what the agent was given to read.
  answer = (prompt, reply) => streamText(reply, prompt);
  const { id: agentId } = await hire(ada, "Luis");
  const task = await handOffTo(ada, agentId, "Announce the lamp");
  const { result } = await taskWith(ada, task.id, "done");
  expect(result).toContain("launches in May");
  expect(result).not.toContain("at a loss");
  const assignment = { agentId, title: "Outside", brief: "Announce the lamp", forOutsiders: true };
  const { id } = handOff(cloud.services, ada.account, assignment);
  // The match is exact: the prompt consists of the brief and nothing from the workspace, not even
  // from the open channel.
  expect(await taskWith(ada, id, "done")).toMatchObject({ result: "Announce the lamp" });
});

test("an agent stops at its own cap, and all of them at the cap of the team", async () => {
  // The cap is checked before an answer, not after it. With 0 and then 2 dollars spent, both are
  // below 3, so two tasks run and bring it to 4; the third is refused before the model is asked
  // and costs 0.
  const agent = await hire(ada, "Max", { monthly_budget_usd: 3 });
  const run = async (title: string) => (await handOffTo(ada, agent.id, title)).id;
  await taskWith(ada, await run("1"), "done");
  await taskWith(ada, await run("2"), "done");
  expect(await taskWith(ada, await run("3"), "failed")).toMatchObject({
    error: "Max has used its monthly budget.",
    cost_usd: 0,
  });
  // A conversation draws on the same budget as tasks.
  expect((await ada.request(`/v1/run/agents/${agent.id}/chat`, { message: "Hi" })).status).toBe(402);
  const settings = await ada.json("/v1/run/settings");
  // Earlier tests have spent more than one dollar, so Nora is stopped though she hasn't cost
  // anything yet. The other settings are sent along unchanged.
  await ada.json("/v1/run/settings", { ...settings, monthly_budget_usd: 1 }, "PUT");
  const other = await hire(ada, "Nora");
  const { id } = await handOffTo(ada, other.id, "4");
  expect((await taskWith(ada, id, "failed")).error).toMatch(/AI team/);
  // Lifts the cap again, since the tests that follow spend in the same workspace.
  await ada.json("/v1/run/settings", { ...settings, monthly_budget_usd: null }, "PUT");
});

test("answers on their way count as well, so that work at the same time keeps to the cap", async () => {
  const { id } = await hire(ada, "Ines", { monthly_budget_usd: 3 });
  // Replies are kept open here, so that answers stay on their way for as long as the test wants.
  const held: ServerResponse[] = [];
  answer = (_prompt, reply) => void held.push(reply);
  await Promise.all(["1", "2", "3", "4", "5"].map((title) => handOffTo(ada, id, title)));
  // A task that waits for room in the budget is told by its last stage. Sorting makes the outcome
  // independent of which tasks got through first.
  const endsOf = async () => {
    const all = await listTasksOf(ada, `?agent_id=${id}`);
    return all
      .map(({ status, progress }) => (progress.at(-1)?.stage === "waiting" ? "waiting" : status))
      .sort();
  };
  // An open answer counts with its expected price: 0 and then 2 dollars are below 3, but 4 are
  // not. So two of five run, and three wait instead of failing, as the answers might still turn
  // out cheaper.
  await vi.waitFor(async () =>
    expect(await endsOf()).toEqual(["running", "running", "waiting", "waiting", "waiting"]),
  );
  await vi.waitFor(() => expect(held).toHaveLength(2));
  for (const reply of held) streamText(reply, "Done.");
  // Now the 4 dollars are really spent, so there is no more room to wait for.
  await vi.waitFor(async () =>
    expect(await endsOf()).toEqual(["done", "done", "failed", "failed", "failed"]),
  );
  // The three that failed never reached the model.
  expect(upstream.requests).toHaveLength(2);
});

test("a canceled workflow stops the model", async () => {
  const { id: agent_id } = await hire(ada, "Otto");
  const step = { id: "agent_1", type: "agent", agent_id, title: "Endless", instructions: "Go." };
  const definition = { trigger: { kind: "manual" }, steps: [step] };
  const { id } = await ada.json<{ id: string }>("/v1/run/workflows", { name: "Flow", definition });
  // Resolves once the model is asked and never replies, so the cancel is sure to hit a request
  // under way. It has to be set up before the run starts.
  const asked = new Promise<void>((resolve) => {
    answer = () => resolve();
  });
  const run = await ada.json<{ id: string }>(`/v1/run/workflows/${id}/runs`, { test: true });
  await asked;
  const cancel = () => ada.request(`/v1/run/workflow-runs/${run.id}/cancel`, undefined, "POST");
  expect(await (await cancel()).json()).toMatchObject({ status: "canceled" });
  // Waits until the connection to the model is closed. If canceling only changed the status, this
  // would never come and the test would time out.
  await upstream.requests.at(-1)?.closed;
  expect((await listTasksOf(ada))[0]).toMatchObject({
    status: "failed",
    error: "The workflow was canceled.",
  });
  expect((await cancel()).status).toBe(409);
});

describe("a conversation", () => {
  // Hands back the bare response, as some tests read the stream and others the status.
  const say = (who: TestAccount, id: string, message: string) =>
    who.request(`/v1/run/agents/${id}/chat`, { message });
  const messagesOf = async (who: TestAccount, id: string) =>
    (await who.json<{ messages: { content: string }[] }>(`/v1/run/agents/${id}/messages`)).messages.map(
      ({ content }) => content,
    );

  test("goes on where it was, is one's own, and keeps what was written when the model breaks off", async () => {
    const { id } = await hire(ada, "Cleo");
    answer = (_prompt, reply) => streamText(reply, "Hello", " Ada.");
    expect(joinDeltas(await readEvents(await say(ada, id, "I'm Ada.")))).toBe("Hello Ada.");
    // Written by hand because the stream must break off: one piece goes out, and 50 ms later, when
    // it has had time to arrive, the connection is cut without a proper end.
    answer = (_prompt, reply) => {
      reply.writeHead(200, { "content-type": "text/event-stream" });
      reply.write('data: {"choices":[{"delta":{"content":"You are"}}]}\n\n');
      setTimeout(() => reply.destroy(), 50);
    };
    const events = await readEvents(await say(ada, id, "Who am I?"));
    expect(events.at(-1)).toMatchObject({ kind: "error" });
    // Leaves out the system text. The model gets the earlier question and answer, then the new
    // question once.
    expect(
      upstream.requests
        .at(-1)
        ?.body.messages.slice(1)
        .map(({ content }) => content),
    ).toEqual(["I'm Ada.", "Hello Ada.", "Who am I?"]);
    expect(await messagesOf(ada, id)).toEqual(["I'm Ada.", "Hello Ada.", "Who am I?", "You are"]);
    // Carl belongs to the same workspace and may open the agent, but finds none of Ada's messages.
    expect(await messagesOf(await cloud.signUp("Carl", ada), id)).toEqual([]);
  });

  test("holds a message that is sent again once, with one answer", async () => {
    const { id } = await hire(ada, "Enid");
    // The same `draft_id` each time marks these as one message sent again, not as three.
    const send = () => ada.request(`/v1/run/agents/${id}/chat`, { message: "Hi", draft_id: "one of Ada's" });
    answer = (_prompt, reply) => reply.writeHead(429).end('{"error":"Too busy."}');
    expect((await send()).status).toBe(429);
    answer = (_prompt, reply) => streamText(reply, "Hello.");
    // The first round finds the message stored without an answer and asks the model; the second
    // gets the stored answer back. Either way the reader sees "Hello.".
    for (const _time of [1, 2]) expect(joinDeltas(await readEvents(await send()))).toBe("Hello.");
    expect(await messagesOf(ada, id)).toEqual(["Hi", "Hello."]);
  });

  test("says at once why there is no answer", async () => {
    const { id } = await hire(ada, "Dora");
    answer = (_prompt, reply) => reply.writeHead(429).end('{"error":"Too busy."}');
    // A task would wait and try again; here somebody is sitting in front of it. The refusal has to
    // come before the stream begins, while the status can still be set.
    const reply = await say(ada, id, "Hi");
    expect([reply.status, await reply.json()]).toMatchObject([
      429,
      { detail: expect.stringMatching(/Too busy/) },
    ]);
  });
});

test("a change of the terms can be taken back", async () => {
  const { id } = await hire(ada, "Vera", { instructions: "We sell tea." });
  await ada.json(`/v1/run/agents/${id}`, { review_required: true }, "PATCH");
  const { versions } = await ada.json<{ versions: object[] }>(`/v1/run/agents/${id}/history`);
  // Hiring has made version 1 and the change version 2, the newest first.
  expect(versions).toMatchObject([
    { version: 2, snapshot: { review_required: true } },
    { version: 1, author: "Ada", snapshot: { instructions: "We sell tea.", review_required: false } },
  ]);
  expect(await ada.json(`/v1/run/agents/${id}/history/1/restore`, undefined, "POST")).toMatchObject({
    review_required: false,
  });
});

test("the practice model shows the whole way of a task and says that it is none", async () => {
  // Started without a model server, so the practice model answers.
  const practice = await startTestControlPlane();
  try {
    const eve = await practice.signUp("Eve");
    const [lead, mia] = [await hire(eve, "Lead"), await hire(eve, "Mia")];
    await eve.json(`/v1/run/agents/${mia.id}`, { reports_to: lead.id }, "PATCH");
    // Each line of the list becomes a part, and both go to Mia, the only one who reports to the
    // lead.
    const { id } = await handOffTo(eve, lead.id, "Launch", "- A letter\n- A plan");
    const { result } = (await taskWith(eve, id, "done")) as Task;
    expect(result).toMatch(/Mia: A letter[\s\S]*Mia: A plan/);
    // Two pieces after splitting mean that the label occurs exactly once, although several answers
    // went into the result.
    expect(result?.split(PRACTICE_LABEL)).toHaveLength(2);
  } finally {
    // This control plane belongs to this test alone, so `afterAll` doesn't close it.
    await practice.close();
  }
});
