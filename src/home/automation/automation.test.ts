/*
 * Checks the two ways in which a session gets a message without the user: a nudge when it stops
 * before its goal is met, and loops that repeat a prompt. Both are given the same mocked
 * `followUp`, whose calls are what the tests count. The goal file lies in a real test workspace,
 * while the stored loops and the mock are cleared before each test so that none sees another's.
 */
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { loadSessionLoops, saveSessionLoops, startSessionLoop } from "../../agents/sessionLoops.ts";
import type { AgentSession } from "../../agents/types.ts";
import { writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { event, session } from "../testing/sessions.ts";
import { createGoalWatcher } from "./goalNudges.ts";
import { sendDueLoops } from "./sessionLoopTicker.ts";

const workspace = await openTestWorkspace();
// One item is checked and one is open, with different bullets; only the open one may turn up in
// the nudge.
beforeAll(() => {
  writeFiles(workspace.folder, { ".tarnwick/goal.md": "- [x] done\n* [ ] open item\n" });
});
beforeEach(() => saveSessionLoops([]));

const followUp = vi.fn(async () => {});
beforeEach(() => followUp.mockClear());

/**
 * A session in the middle of a turn, whose goal starts with the heading of the goal skill;
 * `fields` overrides any of it.
 */
const running = (fields: Partial<AgentSession> = {}) =>
  session({
    goal: "# Skill: goal\n\nShip it",
    status: "running",
    turnStartedAt: Date.now(),
    workspaceRoot: workspace.folder,
    ...fields,
  });
/**
 * The end of a turn as the agent reports it. Cases without these events stand for a turn that the
 * user stopped.
 */
const finished = (summary = "Enough for today.") => [
  event("agent_completed", { agent_id: "main", summary }),
  event("session_completed"),
];

/** What is sent when a session goes from one state to the next. */
async function sentAfter(before: AgentSession, after: Partial<AgentSession>, later = after) {
  let agents = [before];
  const watch = createGoalWatcher(() => ({ agents, followUp }));
  // The first call shows the watcher the state before, since it can only notice a change against
  // something it has seen.
  void watch(agents);
  agents = [{ ...before, ...after }];
  const sent = watch(agents);
  // Set while the check is still under way: `later` is what the watcher finds when it looks at the
  // sessions again before sending.
  agents = [{ ...before, ...after, ...later }];
  await sent;
  return followUp.mock.calls.length;
}

test("an agent that stops before its goal is met is sent back to work", async () => {
  expect(await sentAfter(running(), { status: "completed", events: finished() })).toBe(1);
  expect(followUp.mock.calls[0]).toEqual([
    expect.any(String),
    expect.stringMatching(/unchecked in \.tarnwick\/goal\.md:\n- open item\n\nKeep working/),
  ]);
});

// The third value, where given, is the state that arrives during the check; a queued message or a
// new turn must then hold the nudge back.
test.each<[string, Partial<AgentSession>, Partial<AgentSession>?]>([
  ["the user stops", { status: "completed" }],
  ["is blocked", { status: "completed", events: finished("  blocked: no key") }],
  ["failed", { status: "failed", events: finished() }],
  ["gets a queued message", { status: "completed", events: finished() }, { queued: ["next"] }],
  ["works again", { status: "completed", events: finished() }, { status: "running" }],
])("but not one that %s", async (_, after, later) => {
  expect(await sentAfter(running(), after, later)).toBe(0);
});

test("a stopped follow-up is not taken for the finished turn before it", async () => {
  const { goal } = running();
  // The completion in these events belongs to the first turn. The follow-up was stopped without
  // one, so the old events must not count as its end.
  const events = [event("session_started", { goal }), ...finished()];
  const before = running({ events, followUps: ["go on"] });
  expect(await sentAfter(before, { status: "completed" })).toBe(0);
});

test("loops wait for idle sessions, count their runs, and end with their session", () => {
  const [idle, busy] = [session(), session({ status: "running" })];
  const now = Date.now();
  const putAway = session({ archived: true });
  // Four loops: for an idle, a busy and an archived session, and for an id that no session has.
  for (const { id } of [idle, busy, putAway, { id: "gone" }]) startSessionLoop(id, 60_000, "check CI", now);
  sendDueLoops({ agents: [idle, busy, putAway], followUp }, now);
  // At 59 of 60 seconds the idle session's next run isn't due, so there is still one call in all.
  sendDueLoops({ agents: [idle, busy], followUp }, now + 59_000);
  expect(followUp.mock.calls).toEqual([[idle.id, "check CI"]]);
  // The busy session keeps its loop with no run counted, while the loops of the archived and the
  // unknown session are gone.
  expect(loadSessionLoops().map(({ agentId, runs }) => [agentId, runs])).toEqual([
    [idle.id, 1],
    [busy.id, 0],
  ]);
  // A loop with 199 runs behind it is due: the prompt is sent once more, and then the loop is
  // removed.
  saveSessionLoops([{ agentId: idle.id, everyMs: 60_000, prompt: "last", nextAt: 0, runs: 199 }]);
  sendDueLoops({ agents: [idle], followUp }, now);
  expect([followUp.mock.calls.at(-1), loadSessionLoops()]).toEqual([[idle.id, "last"], []]);
});
