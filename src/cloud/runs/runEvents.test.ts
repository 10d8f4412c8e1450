/*
 * Tests the way from raw cloud steps to what the thread shows: parsing of tool calls, folding into
 * events, and the session built from them. `step` makes a step with a fixed time, and `shown`
 * folds steps and drops the fields that are the same or only positional, so that whole events can
 * be compared. Tests in which ids matter call `cloudStepsToEvents` or a reader directly.
 */
import { expect, test } from "vitest";
import { promptTurnsOfSession, wasStopped } from "../../agents/session/turns.ts";
import type { CloudRunStep } from "../../lib/cloudRuns/records.ts";
import { cloudStepsToEvents, createRunReader } from "./runEvents.ts";
import { cloudRunToAgent } from "./runSession.ts";
import { parseCloudToolCall } from "./toolCall.ts";

const step = (kind: string, payload: Record<string, unknown> = {}): CloudRunStep => ({
  step: kind,
  payload,
  at: "2030-01-01T00:00:00Z",
});
const shown = (...steps: CloudRunStep[]) =>
  cloudStepsToEvents("r", steps).map(({ id, session_id, agent_id, at, ...fields }) => fields);

test("a tool call is told as it begins and as it ends", () => {
  // The second call comes before any result of the first, which is therefore closed as ok. The
  // first result fails the second call, its error replacing the target, and the last result finds
  // no open call and adds nothing.
  const calls = shown(
    step("tool_call", { call: "read_file src/a.ts" }),
    step("tool_call", { call: { name: "run_command", arguments: { command: "npm test" } } }),
    step("tool_result", { ok: false, error: "exit\n1" }),
    step("tool_result"),
  );
  expect(calls).toEqual([
    { type: "operation", verb: "read file", tool: "explore", path: "src/a.ts", inflight: true },
    { type: "operation", verb: "read file", tool: "explore", path: "src/a.ts", inflight: false, ok: true },
    { type: "operation", verb: "run command", tool: "run", target: "npm test", inflight: true },
    { type: "operation", verb: "run command", tool: "run", target: "exit 1", inflight: false, ok: false },
  ]);
});

test.each([
  ["grep  TODO src", { name: "grep", arg: "TODO src" }],
  [
    { tool: "find", input: { query: "x" } },
    { name: "find", arg: "x" },
  ],
  [
    { function: "f", file: "a.ts" },
    { name: "f", arg: "a.ts" },
  ],
  [7, { name: "tool", arg: "" }],
])("the call %j", (call, expected) => expect(parseCloudToolCall(call)).toEqual(expected));

test("setup commands are terminals, also when only their end is told", () => {
  // The first command makes events 0 to 2, so the terminal opened by the lone result gets the
  // number 3.
  const events = cloudStepsToEvents("r", [
    step("setup_start", { command: "npm ci" }),
    step("setup_result", { output: "ok", rc: 0 }),
    step("setup_result", { command: "make", output: "no", rc: 2 }),
  ]);
  expect(events).toMatchObject([
    { id: "cloud-term-0", command: "npm ci" },
    { id: "cloud-term-0", chunk: "ok", stream: "stdout" },
    { id: "cloud-term-0", exit_code: 0, done: true },
    { id: "cloud-term-3", command: "make" },
    { id: "cloud-term-3", chunk: "no", stream: "stderr" },
    { id: "cloud-term-3", exit_code: 2, done: true },
  ]);
});

test("steps without a kind of their own still say something", () => {
  // The user's words are the run's first and so its task, which adds no event. Of the 101 letters
  // 99 remain, as the ellipsis counts towards the limit of 100.
  expect(
    shown(step("disk_nearly_full", { error: "x".repeat(101) }), { role: "user", content: "Do it" }),
  ).toEqual([{ type: "status", label: `disk nearly full — ${"x".repeat(99)}…` }]);
  expect(shown({ step: "diff", content: { path: "a", diff: "+b" } })).toMatchObject([
    { path: "a", unified: "+b" },
  ]);
});

test("a run is a session, with a turn for each thing that the user says", () => {
  // "Quickly" comes while the second turn is at work, so it steers that turn and is no follow-up.
  // "Go on" comes after `stopped` and begins a turn.
  const steps: CloudRunStep[] = [
    { step: "user", content: "Fix it" },
    step("finish", { summary: "Fixed." }),
    { step: "user", content: "Test it" },
    step("message", { text: "Testing" }),
    { step: "follow_up", content: "Quickly" },
    step("stopped"),
    { step: "follow_up", content: "Go on" },
  ];
  const run = { id: "r", state: "queued", repo_url: "https://example.org/acme/site.git", steps };
  expect(cloudRunToAgent(run, steps)).toMatchObject({
    title: "site",
    displayGoal: "Fix it",
    followUps: ["Test it", "Go on"],
    status: "running",
  });
  // A state that is neither active nor among the good endings counts as failed, as "pending" does
  // here.
  expect(
    ["succeeded", "pending", "error"].map((state) => cloudRunToAgent({ ...run, state }, []).status),
  ).toEqual(["completed", "failed", "failed"]);
});

test("a run tells which of its turns were stopped, also of the first", () => {
  // `stopped` adds no event of its own: the first turn just has none that completes it, while
  // `finish` completes the second.
  const steps: CloudRunStep[] = [
    { step: "user", content: "Fix it" },
    step("message", { text: "Fixing" }),
    step("stopped"),
    { ...step("follow_up"), content: "Test it" },
    step("finish", { summary: "Tested." }),
  ];
  const session = cloudRunToAgent({ id: "r", state: "succeeded", steps }, steps);
  expect(promptTurnsOfSession(session).map(wasStopped)).toEqual([true, false]);
});

test("a reader goes on where it stopped, and begins anew for other steps", () => {
  const read = createRunReader("r");
  const steps = [step("hooks_loaded"), step("tool_call", { call: "ls" })];
  const { events } = read(steps);
  // A copied list with the same step objects must give the very same events array, hence `toBe`.
  expect(read([...steps]).events).toBe(events);
  const more = read([...steps, step("tool_result")]).events;
  expect(more[0]).toBe(events[0]);
  expect(more.at(-1)).toMatchObject({ verb: "ls", ok: true });
  // This list is shorter than the one read before, so the fold starts over and the numbering is
  // back at 0.
  expect(read([step("memory_loaded")]).events).toMatchObject([{ id: "cloud-r-0", label: "Loaded memories" }]);
});
