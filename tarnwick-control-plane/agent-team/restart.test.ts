/** Work that is under way when the control plane dies. */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { freePort } from "../../system/testing/freePort.ts";
import { spawnControlPlane } from "../testing/controlPlaneProcess.ts";
import { startModelServer, streamText } from "../testing/modelServer.ts";
import { branch, hire } from "../testing/team.ts";
import { startTestControlPlane } from "../testing/testControlPlane.ts";
import type { Task } from "./tasks/tasks.ts";

/**
 * Holds the data that outlives a control plane: each one started within a test opens the same
 * folder. A new folder for each test keeps their data apart.
 */
let folder: string;
beforeEach(() => {
  folder = mkdtempSync(path.join(tmpdir(), "run-"));
});
afterEach(() => {
  rmSync(folder, { recursive: true, force: true });
});

// Ten requests get the numbers 0 to 9. Numbers 0, 3, 6 and 9 are answered in full, 1, 4 and 7 stop
// after "Half", and 2, 5 and 8 hear nothing. That is where the 4 and the 3 awaited below come
// from, and six tasks are left open at the kill.
test("of ten running tasks none is lost and none is billed twice when the process is killed", async () => {
  const held: ServerResponse[] = [];
  let isHolding = true;
  let answered = 0;
  const upstream = await startModelServer(
    (_request, reply) => {
      // Some are done, some are in the middle of an answer, some have heard nothing.
      const number = answered++;
      // Number 0 has to be among the answered ones: until a first answer is paid there is no usual
      // price, so its question reserves the whole budget and the others are put off.
      if (!isHolding || number % 3 === 0) return streamText(reply, "All done.");
      held.push(reply);
      if (number % 3 === 1) {
        reply.writeHead(200, { "content-type": "text/event-stream" });
        reply.write('data: {"choices":[{"delta":{"content":"Half"}}]}\n\n');
      }
    },
    [{ id: "big-model" }],
  );
  const prices = { "big-model": { input_per_m: 1, output_per_m: 2 } };
  writeFileSync(path.join(folder, "settings.json"), JSON.stringify({ models: { prices } }));

  // This first control plane only sets up the account and the agent. It is closed before the child
  // process starts on the same folder.
  const first = await startTestControlPlane({}, { dataFolder: folder });
  const ada = await first.signUp("Ada");
  // Enough for all, not for those as well that the dead process was waiting for.
  const agent = await hire(ada, "Mia", { monthly_budget_usd: 21 });
  await first.close();
  // Takes the address as an argument because the two child processes are reached at their own
  // ones. Without a body it sends a GET.
  const call = async <T>(url: string, route: string, body?: object): Promise<T> => {
    const headers = { authorization: `Bearer ${ada.apiToken}`, "content-type": "application/json" };
    const init = body && { method: "POST", body: JSON.stringify(body) };
    return (await fetch(url + route, { headers, ...init })).json();
  };
  const tasksAt = async (url: string) => (await call<{ tasks: Task[] }>(url, "/v1/run/tasks")).tasks;

  try {
    const { child, url } = await spawnControlPlane(folder, upstream.url);
    for (let title = 1; title <= 10; title++) {
      await call(url, `/v1/run/agents/${agent.id}/tasks`, { title: `${title}`, instructions: "Do it." });
    }
    // Retried until both expectations hold at once, so the kill comes when the tasks are spread
    // over all three states.
    await vi.waitFor(
      async () => {
        const tasks = await tasksAt(url);
        expect(tasks.filter(({ status }) => status === "done")).toHaveLength(4);
        expect(tasks.filter(({ partial_result }) => partial_result === "Half")).toHaveLength(3);
      },
      { interval: 50 },
    );
    // Listening starts before the kill, so the exit can't be missed.
    const gone = new Promise((resolve) => child.once("exit", resolve));
    // SIGKILL can't be caught: the process gets no chance to save or tidy up, and the next one has
    // only what was already on disk.
    child.kill("SIGKILL");
    await gone;
    // Switched only after the process is gone; before that it could still have had further
    // questions answered in full.
    isHolding = false;

    const second = await spawnControlPlane(folder, upstream.url);
    const tasks = await vi.waitFor(
      async () => {
        const list = await tasksAt(second.url);
        expect(list.map(({ status }) => status)).toEqual(Array(10).fill("done"));
        return list;
      },
      { interval: 50 },
    );
    // The result holds no "Half" in front, so an interrupted answer was asked for anew, not
    // continued. Each task costs 2, including those that were asked twice.
    expect(tasks.map(({ result, cost_usd }) => [result, cost_usd])).toEqual(Array(10).fill(["All done.", 2]));
    const { pools } = await call<{ pools: { used_usd: number }[] }>(second.url, "/v1/billing/pools");
    // Ten times 2. The costs on the tasks alone wouldn't show whether the broken attempts had been
    // charged to the pools as well.
    expect(pools.reduce((sum, { used_usd }) => sum + used_usd, 0)).toBe(20);
  } finally {
    // Replies on hold are still open connections; they are ended before the server is closed.
    for (const reply of held) reply.destroy();
    await upstream.close();
  }
});

test("a workflow goes on through restarts: work, a wait, an approval, a branch", async () => {
  // One port for all starts, because the hook's address and the signed-in client must still work
  // after a restart.
  const port = await freePort();
  const open = () => startTestControlPlane({}, { dataFolder: folder, port });
  let cloud = await open();
  const restart = async () => {
    await cloud.close();
    cloud = await open();
    // The first call may find a connection to the old process.
    await vi.waitFor(() => fetch(`${cloud.url}/health`));
  };
  try {
    const ada = await cloud.signUp("Ada");
    const { id: agent_id } = await hire(ada, "Mia");
    const work = { type: "agent", agent_id, title: "Greet {{input.company}}" };
    // The wait of 10,080 minutes is 7 days, which the clock is moved around below. The approval's
    // note is meant to lead the branch to agent_3, past agent_2.
    const definition = {
      trigger: { kind: "webhook" },
      steps: [
        { ...work, id: "agent_1", instructions: "Write to {{input.company}}." },
        { id: "wait_1", type: "wait", minutes: 10_080 },
        { id: "approval_1", type: "approval", message: "Good?", timeout_hours: 24 },
        branch("condition_1", { source: "approval_1", op: "contains", value: "yes" }, ["agent_3", "end"]),
        { ...work, id: "agent_2", instructions: "Never reached." },
        { ...work, id: "agent_3", instructions: "Send {{steps.agent_1.output}}" },
      ],
    };
    const { id } = await ada.json<{ id: string }>("/v1/run/workflows", { name: "Greeting", definition });
    const { hook_url } = await ada.json<{ hook_url: string }>(
      `/v1/run/workflows/${id}/publish`,
      undefined,
      "POST",
    );
    // The workflow is published but hasn't run yet, so the hook must be found again from stored
    // data.
    await restart();

    const headers = { "content-type": "application/json" };
    // The value itself contains a placeholder. Were it filled in a second time, the title would
    // read "Greet Acme Acme {{input.company}}".
    const body = JSON.stringify({ company: "Acme {{input.company}}" });
    expect((await fetch(hook_url, { method: "POST", headers, body })).status).toBe(202);
    interface Run {
      id: string;
      status: string;
      current_step: string;
      steps: { id: string; status: string; output?: string }[];
    }
    // Matching against a list of one also proves that no restart has started a second run.
    const runAt = (status: string, step: string) =>
      vi.waitFor(
        async () => {
          const { runs } = await ada.json<{ runs: Run[] }>(`/v1/run/workflow-runs?workflow_id=${id}`);
          expect(runs).toMatchObject([{ status, current_step: step }]);
          return runs[0] as Run;
        },
        { interval: 50 },
      );
    await runAt("waiting", "wait_1");
    await restart();
    // Six days on, the wait of seven isn't over, so the run must stay where it is. Eight days on,
    // it moves to the approval.
    await cloud.services.clock.runDue(new Date(Date.now() + 6 * 24 * 3600_000));
    const run = await runAt("waiting", "wait_1");
    await cloud.services.clock.runDue(new Date(Date.now() + 8 * 24 * 3600_000));
    await runAt("waiting", "approval_1");
    await restart();
    const approve = (step_id: string) =>
      ada.request(`/v1/run/workflow-runs/${run.id}/approve`, { decision: "approve", note: "Yes!", step_id });
    // The run has left wait_1 behind. An approval names its step, and one for another step than
    // the current one is refused without moving the run.
    expect((await approve("wait_1")).status).toBe(409);
    expect((await approve("approval_1")).status).toBe(200);
    const { steps } = await runAt("succeeded", "agent_3");
    // In the order of the definition: agent_2 is the one that stays pending, because the branch
    // jumped over it.
    expect(steps.map(({ status }) => status)).toEqual(["done", "done", "done", "done", "pending", "done"]);
    // What comes from outside is put in once.
    expect(steps[0]?.output).toContain("**input.company:** Acme {{input.company}}");
    const { tasks } = await ada.json<{ tasks: Task[] }>("/v1/run/tasks");
    // Two tasks, from agent_1 and agent_3, which share their title. A third would mean that a
    // restart repeated finished work or that the branch was ignored.
    expect(tasks.map(({ title }) => title)).toEqual(Array(2).fill("Greet Acme {{input.company}}"));
  } finally {
    await cloud.close();
  }
});
