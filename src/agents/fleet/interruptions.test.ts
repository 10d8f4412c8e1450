/*
 * Runs a fleet against a real test service and a scripted model, and cuts the work off by stopping
 * the service, replacing the window or both. The model answers a "note x" message with a shell
 * command that adds x to a log file, so the log shows which messages were worked on and in what
 * order. Each test gets fresh folders, shell, model, service and fleet, held in the variables
 * below, and the helpers read whichever of them is current.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { dice } from "../../../system/testing/dice.ts";
import {
  type ModelBody,
  type ScriptedModel,
  startScriptedModel,
} from "../../../tarnwick-orchestrator/testing/scriptedModel.ts";
import {
  startTestService,
  type TestFolders,
  testFolders,
} from "../../../tarnwick-orchestrator/testing/testService.ts";
import { setOrchestratorOverride } from "../../services/orchestrator/index.ts";
import { trustRoot } from "../../services/workspace/folderTrust.ts";
import { listSessions, loadSessionsFromBridge } from "../storage/sessionFiles.ts";
import { installTestShell, type TestShell } from "../testing/testShell.ts";
import type { AgentLaunchOptions, AgentSession } from "../types.ts";
import { createFleet } from "./fleet.ts";

let folders: TestFolders;
let shell: TestShell;
let model: ScriptedModel;
let service: Awaited<ReturnType<typeof startTestService>>;
let fleet: ReturnType<typeof createFleet>;

/** "note x" asks for a line in a file. Told to go on with it, the agent looks first whether it is there. */
function script({ messages }: ModelBody) {
  // Once the newest message is a tool's result and not the user's, the turn ends.
  if (messages.at(-1)?.role !== "user") return { text: "Done." };
  // Looks through all user messages, as the whole conversation comes with each request. After
  // "note first" and "note a" the matches are first and a, and the last one, a, is what counts.
  const asked = messages.flatMap(({ role, content }) =>
    role === "user" ? [...JSON.stringify(content).matchAll(/note (\w+)/g)] : [],
  );
  const word = asked.at(-1)?.[1];
  // A helper that the agent has called.
  if (!word) return { text: "Seen." };
  // Sleeps far longer than the test may take, so this work ends only by being cut off.
  if (word === "forever") return { calls: [["shell", { command: "sleep 600" }] as [string, object]] };
  // The pause leaves time for a cut in the middle of a command. grep -x compares whole lines, so a
  // turn that is run again adds no second line.
  const command = `sleep 0.3; grep -sqx ${word} log || echo ${word} >> log`;
  const isLooking = JSON.stringify(messages.at(-1)?.content).includes("Look around");
  const look: [string, object][] = isLooking
    ? [["subagent", { description: "Look", prompt: "Explore" }]]
    : [];
  return { calls: [...look, ["shell", { command }] as [string, object]] };
}

/**
 * Sets the address again at each start, so that the fleet reaches the new service and not the one
 * that was stopped.
 */
async function startService(): Promise<void> {
  service = await startTestService(folders, model.url);
  setOrchestratorOverride(service.client.base);
}

beforeEach(async () => {
  folders = testFolders();
  shell = installTestShell(path.join(folders.root, "..", "shell"));
  model = await startScriptedModel(script);
  await startService();
  trustRoot(folders.root);
  fleet = createFleet([]);
});
afterEach(async () => {
  fleet.dispose();
  setOrchestratorOverride(null);
  await service.stop();
  await model.stop();
  await shell.settled();
  shell.remove();
  folders.remove();
});

const get = (id: string) => fleet.sessions.get(id) as AgentSession;
const launch = (goal: string, options: AgentLaunchOptions = {}) =>
  fleet.launch(goal, {
    workspaceRoot: folders.root,
    permission: "full-auto",
    model: "varo-frontier",
    ...options,
  });
/**
 * Waits for an empty queue as well as an end: between two queued messages a thread may be
 * completed for a moment.
 */
const idle = (id: string) =>
  vi.waitFor(() =>
    expect(get(id)).toMatchObject({ status: expect.stringMatching(/completed|failed/), queued: [] }),
  );

/** The next window knows no more than what lay on the disk when this one went. */
async function replaceWindow(): Promise<void> {
  // The old fleet lets go before another reads the disk. pickUp enters the interrupted turns in
  // the runs before sendWaiting looks at the queue.
  fleet.dispose();
  fleet = createFleet([]);
  await loadSessionsFromBridge();
  fleet = createFleet(listSessions());
  fleet.pickUp();
  fleet.sendWaiting();
}

test.each([1, 2, 3, 4, 5, 6])(
  "queued messages go out once and in order, whatever ends in between (seed %i)",
  async (seed) => {
    // The seed fixes the choices and the lengths of the pauses, so a failing seed can be tried
    // again.
    const random = dice(seed).next;
    const id = await launch("Look around, and note first");
    for (const word of ["a", "b", "c"]) fleet.enqueueFollowUp(id, `note ${word}`);
    await vi.waitFor(() => expect(get(id).status).toBe("running"));
    for (let i = 0; i < 3; i++) {
      await pause(random() * 500);
      const ending = random();
      // Below 0.35 only the service restarts, between 0.35 and 0.7 the window is replaced while
      // the service is down, and from 0.7 only the window goes. A draw of 0.5 does both.
      if (ending < 0.7) {
        await service.stop();
        if (ending > 0.35) await replaceWindow();
        await pause(random() * 300);
        await startService();
      } else await replaceWindow();
    }
    await idle(id);
    expect(get(id).followUps).toEqual(["note a", "note b", "note c"]);
    const log = readFileSync(path.join(folders.root, "log"), "utf8").trim().split("\n");
    expect(log).toEqual(["first", "a", "b", "c"]);
  },
  60_000,
);

test("what is queued behind a team's work waits for the user when that was cut off", async () => {
  const agents = ["left", "right"].map((key) => ({
    key,
    name: key,
    role: "worker",
    goal: "note forever",
    depends_on: [],
  }));
  const id = await launch("Both sides", { agents, maxConcurrency: 2 });
  fleet.enqueueFollowUp(id, "note a");
  const calls = () => get(id).events.filter(({ type }) => type === "tool_call");
  // Two tool calls mean that both workers are inside their command when the service stops.
  await vi.waitFor(() => expect(calls()).toHaveLength(2));
  await service.stop();
  await startService();
  await replaceWindow();
  await vi.waitFor(() => expect(get(id).status).toBe("failed"));
  expect(get(id).queued).toEqual(["note a"]);
  // The user's new message goes out ahead of the queued one, hence "first" before "a" in the log.
  await fleet.followUp(id, "note first");
  await idle(id);
  expect(readFileSync(path.join(folders.root, "log"), "utf8")).toBe("first\na\n");
}, 60_000);
