/*
 * Tests the home's operations together with the transcripts they build on. The host is made of
 * mocks, and launch records what would have been started, so most checks read its calls. Where the
 * outcome depends on other parts, real ones are used: git worktrees, the message queue, files in a
 * temporary workspace and a test gateway for the model. The mocks of the fleet are shared by the
 * tests and cleared before each one.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { createQueue } from "../../agents/fleet/queue.ts";
import type { SessionRuns } from "../../agents/fleet/runs.ts";
import { SessionList } from "../../agents/fleet/sessionList.ts";
import { startTestGateway } from "../../agents/testing/gateway.ts";
import type { AgentFleet, AgentLaunchOptions, AgentSession } from "../../agents/types.ts";
import { createRepository, git, writeFiles } from "../../services/testing/localService.ts";
import { openTestWorkspace } from "../../services/testing/workspace.ts";
import { setWorkspaceRoot } from "../../services/workspace/index.ts";
import { event, session } from "../testing/sessions.ts";
import { searchSessions, sessionTranscriptText, shortTranscript } from "../transcripts.ts";
import { keepCompared, splitQueuedMessages, startSideChat } from "./childSessions.ts";
import { exportChat } from "./exportChat.ts";
import type { HomeHost } from "./homeHost.ts";
import { openInstructions } from "./instructions.ts";
import { compactSession, resumeSession, usageStats } from "./sessionCommands.ts";

const workspace = await openTestWorkspace();
let repo: string;
beforeAll(() => {
  repo = createRepository(workspace, "app", { "a.txt": "a\n" });
  setWorkspaceRoot(workspace.folder);
});

/**
 * The parameters are unused but give the recorded calls their types.
 */
const launch = vi.fn(async (_goal: string, _options?: AgentLaunchOptions) => "agent-new");
const calls = {
  cancel: vi.fn(),
  setArchived: vi.fn(),
};
/**
 * Each call makes new screen mocks, while launch, cancel and setArchived are the shared ones. A
 * test that needs more of the fleet assigns it afterwards.
 */
const host = (...agents: AgentSession[]) =>
  ({
    fleet: { agents, launch, ...calls } as unknown as AgentFleet,
    selected: null,
    select: vi.fn(),
    openToSide: vi.fn(),
    close: vi.fn(),
    startSubSession: vi.fn(),
  }) satisfies HomeHost;
// This forgets the recorded calls but not an implementation a test has set, so one given to launch
// stays for the tests that follow.
beforeEach(() => {
  for (const mock of [launch, ...Object.values(calls)]) mock.mockClear();
});

test("a side chat works where its parent does", async () => {
  const place = { worktree: "/w/tree", workspaceRoot: "/w", permission: "full-auto" } as const;
  // The follow-up has no event of its own, yet must be found in the prompt.
  const parent = session({ ...place, followUps: ["then this"] });
  const home = host(parent);
  await startSideChat(home, parent, "");
  expect(launch).toHaveBeenCalledWith(
    expect.stringContaining("then this"),
    expect.objectContaining({ ...place, parentId: parent.id, mode: "ask" }),
  );
  expect(home.openToSide).toHaveBeenCalledWith("agent-new");
  // Finds the exact limit by the ellipsis that a shortened transcript contains. The goal is one
  // character shorter than the length asked for, as the transcript adds one: 11,999 characters
  // still fit into 12,000, and 12,000 don't.
  const isCut = async (length: number) => {
    await startSideChat(home, session({ title: "", goal: "x".repeat(length - 1) }), "?");
    return launch.mock.lastCall?.[0].includes("…");
  };
  // The two run one after the other, because each reads the last call of the shared mock.
  expect([await isCut(12_000), await isCut(12_001)]).toEqual([false, true]);
});

test("whoever goes on from a long conversation knows each word of the user, and how it ended", () => {
  // The long token is ten times the limit used below, so the middle must go, while the user's
  // words around it and the last line have to stay.
  const said = [
    event("session_started", { goal: "Migrate the tables" }),
    event("steered", { message: "NEVER touch billing" }),
    event("question", { id: "q", prompts: [{ question: "Which one?", options: [{ label: "Postgres" }] }] }),
    event("question_answered", { id: "q", answers: [{ choice: 0 }] }),
    event("token", { text: `begun ${"x".repeat(60_000)}` }),
    event("session_started", { goal: "Go on" }),
    event("token", { text: "Table 12 is next." }),
  ];
  // The second follow-up is not among the events, and with 9000 characters is longer than the
  // whole transcript may be. It must appear all the same, cut short.
  const long = session({
    goal: "Migrate the tables",
    followUps: ["Go on", `A log: ${"y".repeat(9000)}`],
    events: said,
  });
  const text = shortTranscript(long, 6000);
  expect(text.length).toBeLessThanOrEqual(6000);
  // The order counts as well: goal, steering message, answered question, then both follow-ups. The
  // answer is given by index and must come out as its label, Postgres.
  expect(text).toMatch(
    /Migrate the tables\s+NEVER touch billing\s+Which one\? → Postgres\s+Go on\s+A log: y+\s+….*left out/,
  );
  expect(text).toMatch(/Table 12 is next\.$/);
  // Here the user's words alone are too long: 900 wishes of at least 23 characters make over
  // 20,000, so even they have to give way to the limit.
  const chatty = session({
    followUps: Array.from({ length: 900 }, (_, index) => `Wish number ${index}, and more`),
  });
  expect(shortTranscript(chatty, 6000).length).toBeLessThanOrEqual(6000);
});

// Follows a compaction from the request to the model through to the prompt of the new session.
test("a compacted session knows the end of the work and each wish of the user", async () => {
  const gateway = await startTestGateway();
  try {
    gateway.answers = ["SUMMARY"];
    const long = session({
      goal: "Migrate the tables",
      followUps: ["NEVER touch billing"],
      events: [event("token", { text: `begun ${"x".repeat(60_000)} table 12 is next` })],
    });
    const home = host(long);
    // The host's fleet has no open, which compactSession calls first.
    Object.assign(home.fleet, { open: async () => long });
    await compactSession(home, long.id);
    const asked = gateway.asked.at(-1)?.user ?? "";
    // The transcript may have 24,000 characters; the rest is a small allowance. The token alone
    // would have over 60,000.
    expect(asked.length).toBeLessThan(24_100);
    for (const kept of ["Migrate the tables", "NEVER touch billing", "table 12 is next"])
      expect(asked).toContain(kept);
    // The model's answer is just SUMMARY, so the wish after it can only come from the user's own
    // words, which are added separately.
    expect(launch.mock.lastCall?.[0]).toMatch(/SUMMARY[\s\S]*NEVER touch billing/);
  } finally {
    await gateway.close();
  }
});

describe("queued messages", () => {
  // Puts the real queue into the fleet, over a session list that holds the parent. What remains is
  // read from that list and not from parent, since the list has the current state.
  function startQueue(...queued: string[]) {
    const parent = session({ queued, workspaceRoot: repo, title: "Main", status: "running" });
    const sessions = new SessionList([parent]);
    // Sending is mocked, so a queued message leaves the queue only by being handed over or
    // removed.
    const sender = { followUp: vi.fn(), sendFirstQueued: vi.fn(), takeUpAgain: vi.fn() };
    const home = host(parent);
    Object.assign(
      home.fleet,
      createQueue(sessions, { ends: { add: vi.fn() } } as unknown as SessionRuns, sender),
    );
    return { home, parent, left: () => sessions.get(parent.id)?.queued };
  }

  test("become agents with worktrees in their own repository, and wait in the queue until then", async () => {
    const { home, parent, left } = startQueue("one", "two", "three");
    const waiting: unknown[] = [];
    // Notes what is still queued at the moment of each launch. The new length that push returns
    // doubles as the number in the id.
    launch.mockImplementation(async () => `agent-${waiting.push(left())}`);
    await splitQueuedMessages(home, parent);
    // A message is out of the queue by the time its agent is launched, while those behind it still
    // wait there.
    expect(waiting).toEqual([["two", "three"], ["three"], []]);
    const trees = launch.mock.calls.map(([, options]) => options?.worktree ?? "");
    // Asking git inside each folder proves that it is a real worktree on a branch of its own.
    for (const tree of trees) expect(git(tree, "rev-parse", "--abbrev-ref", "HEAD")).toMatch(/^agent\/mt-/);
    expect(new Set(trees).size).toBe(3);
    // Three worktrees were made, and the agent's own is not counted among the others.
    expect(launch.mock.calls[0]?.[0]).toContain("in parallel with 2 other task(s)");
  });

  test("go to one agent only", async () => {
    const { home, parent, left } = startQueue("one", "two");
    // Not awaited, so that the queue can change while the worktrees are being made.
    const split = splitQueuedMessages(home, parent);
    expect(left()).toEqual(["one", "two"]);
    // The session has ended its turn and taken the first one.
    home.fleet.removeQueued(parent.id, 0);
    await split;
    // Two worktrees are ready but one message is left. The first worktree gets it, and the second
    // hand-over launches nothing.
    expect(launch.mock.calls.map(([, options]) => options?.displayGoal)).toEqual(["two"]);
  });

  test("come back in their order when they can't be started", async () => {
    const { home, parent, left } = startQueue("one", "two", "three");
    // These two results come before the standing implementation: the first launch works and the
    // second fails.
    launch.mockResolvedValueOnce("agent-1").mockRejectedValueOnce(new Error("no"));
    await expect(splitQueuedMessages(home, parent)).rejects.toThrow("no");
    // The message that failed is back in front of the one behind it, and the one already started
    // is not repeated.
    expect(left()).toEqual(["two", "three"]);
  });
});

// The three differ in what matters: the one kept, a running one of the same group, and one without
// a group, which must not be touched.
test("keeping one result of a comparison puts the others away", () => {
  const [kept, other, stranger] = [
    session({ compareGroup: "c" }),
    session({ compareGroup: "c", status: "running" }),
    session(),
  ];
  const home = host(kept, other, stranger);
  keepCompared(home, kept);
  // Only a session that is running or starting is cancelled; this one is running.
  expect(calls.cancel.mock.calls).toEqual([[other.id]]);
  expect(calls.setArchived.mock.calls).toEqual([[other.id, true]]);
  expect([home.close.mock.calls, home.select.mock.calls]).toEqual([[[other.id]], [[kept.id]]]);
});

test("/resume finds a session by name, goal or id, or lists the latest", () => {
  // The creation time grows with the index, so Agent-16 is the latest. Only Agent-3 has a goal.
  const sessions = Array.from({ length: 17 }, (_, i) =>
    session({ id: `Agent-${i}`, title: `T${i}`, goal: i === 3 ? "Fix the Login" : "", createdAt: i }),
  );
  const home = host(...sessions);
  // Part of a goal is enough and case doesn't matter, but an id has to be given whole.
  expect([
    resumeSession(home, "LOGIN"),
    resumeSession(home, "agent-12"),
    resumeSession(home, "none"),
  ]).toEqual(['Resumed "T3".', 'Resumed "T12".', 'No session matches "none".']);
  const lines = resumeSession(home, "").split("\n");
  // The 17 lines are a heading, an empty line and 15 sessions, not all 17 of them. The third line
  // is therefore the latest session.
  expect([lines.length, lines[2]]).toEqual([17, "• T16  ·  build · completed"]);
  expect(usageStats(home)).toContain("Sessions: 17 (0 running · 17 done · 0 failed)");
});

test("a missing instructions file is made; one that can't be read is left alone", async () => {
  const opened = vi.fn();
  // The order matters: the first call writes the file that the second one finds.
  expect(await openInstructions("agents", opened)).toBe("Created and opened AGENTS.md.");
  expect(await openInstructions("agents", opened)).toBe("Opened AGENTS.md.");
  // A file inside makes a folder of that name, so reading fails instead of telling that nothing is
  // there.
  writeFiles(workspace.folder, { ".github/copilot-instructions.md/inside": "" });
  expect(await openInstructions("copilot", opened)).toBe("Couldn't open .github/copilot-instructions.md.");
  // The failed call must not open anything.
  expect(opened).toHaveBeenCalledTimes(2);
});

const talk = (...words: string[]) => words.map((text) => event("token", { agent_id: "main", text }));

test("conversations are found by all words, in titles first", () => {
  // Takes back the round before it: the lone "the" is missing from the text below, while "Parsed",
  // said before the tool call, stays.
  const brokenOff = event("round_summary", { retracted: true });
  const events = [
    ...talk("Par", "sed"),
    event("tool_call"),
    ...talk("the"),
    event("status", { label: "Trying again in 2 s…" }),
    brokenOff,
    ...talk("the  config\nfile"),
  ];
  const body = session({ title: "One", displayGoal: "Look", events });
  const titled = session({ title: "Config loader", goal: "parsed" });
  // Pieces of one answer are joined without a gap, so "Par" and "sed" become a word that can be
  // searched for.
  expect(sessionTranscriptText(body)).toBe("One\nLook\nParsed\nthe  config\nfile");
  // The second session comes first because its title has one of the words. Snippets are put on one
  // line with single spaces, unlike the transcript.
  expect(searchSessions([body, titled], " CONFIG parsed ")).toEqual([
    { id: titled.id, title: "Config loader", snippet: "Config loader parsed", found: "parsed" },
    { id: body.id, title: "One", snippet: "One Look Parsed the config file", found: "config" },
  ]);
  // A given name takes the place of the title, both in the search and in the result.
  const renamed = { ...body, name: "Zebra pricing" };
  expect(searchSessions([body, renamed], "zebra")).toMatchObject([{ title: "Zebra pricing" }]);
  // A single letter finds nothing although "config" has it, and one word that is missing rules a
  // session out.
  expect([searchSessions([body], "c"), searchSessions([body], "config nothing")]).toEqual([[], []]);
});

test("an exported conversation holds prompts and answers, and tells which were stopped", async () => {
  // The first turn is completed; the second just breaks off while the session is no longer
  // running, which is what makes it a stopped one.
  const events = [
    event("session_started", { goal: "Hi" }),
    event("agent_completed", { summary: "Hello!" }),
    event("session_completed"),
    event("session_started", { goal: "Count" }),
    event("token", { text: "One, two" }),
  ];
  const title = "Add: dark  mode!!";
  const file = await exportChat(session({ title, goal: "Hi", followUps: ["Count"], events, createdAt: 0 }));
  // The file name is made from the title, but the heading in the file keeps the title as it was
  // written.
  expect(file).toMatch(/^\.tarnwick\/exports\/add-dark-mode-\d+\.md$/);
  expect(readFileSync(path.join(workspace.folder, file), "utf8")).toBe(
    "# Add: dark  mode!!\n\n- **Session:** s\n- **Status:** completed\n\n---\n\n## User\n\nHi\n\n## Assistant\n\nHello!\n" +
      "\n## User\n\nCount\n\n## Assistant\n\nOne, two\n\n_Stopped._\n",
  );
});
