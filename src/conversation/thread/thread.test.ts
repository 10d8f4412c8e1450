/*
 * Tests the logic behind the thread without drawing anything: turns, model, items, silence,
 * durations, context usage, search and the spoken state. Small factories make events and sessions,
 * and one clock for the whole module stamps each event, so the order in which events are made is
 * their order in time. The readers that remember earlier input are tested by feeding one of them a
 * growing session, then comparing with a full reading or checking that finished parts are the very
 * same objects.
 */
import { describe, expect, it, test } from "vitest";
import { changedFilesOf } from "../../agents/session/changedFiles.ts";
import { promptTurnsOfSession } from "../../agents/session/turns.ts";
import type { AgentSession, SessionUsage } from "../../agents/types.ts";
import { undoneEvents } from "../../agents/undo/agentEdits.ts";
import type { SessionEvent, SessionEventType } from "../../lib/sessionEvents.ts";
import { createFinder, findCounterText, wrapIndex } from "../find/findItems.ts";
import { occurrencesOf } from "../find/textRanges.ts";
import { contextUsageOf, formatContextTokens, percentOf } from "../footer/contextUsage.ts";
import { servedModelName } from "../footer/modelNames.ts";
import { threadItems } from "../state/threadItems.ts";
import { formatElapsed, formatQuietTime, turnDurationText } from "./durations.ts";
import { createPromptTurns } from "./promptTurns.ts";
import { spokenState } from "./spokenState.ts";
import { quietSince, type StallFacts, stallNotice } from "./stall.ts";
import { createThreadModel } from "./threadModel.ts";

/**
 * Milliseconds since the epoch. It is not reset between tests, so a test that needs a time reads
 * it from here instead of expecting a fixed number.
 */
let clock = 0;
/**
 * Each call moves the clock by one, so ids and times are unique: the first event is "e1" at 1 ms.
 * The given fields are spread last and can replace any default, such as the agent id with null.
 */
function event(type: SessionEventType, fields: object = {}): SessionEvent {
  const at = new Date(++clock).toISOString();
  const agent_id = type === "session_started" ? null : "main";
  return { type, id: `e${clock}`, session_id: "s", agent_id, at, ...fields } as SessionEvent;
}
const start = (goal: string) => event("session_started", { goal });
const token = (text = "x") => event("token", { text });
/**
 * One prompt, running and still without events. It was created at 0, before any event the clock
 * can stamp.
 */
const session = (fields: Partial<AgentSession> = {}): AgentSession => ({
  id: "a",
  title: "A",
  goal: "first",
  sessionId: "s",
  status: "running",
  events: [],
  lanes: {},
  createdAt: 0,
  ...fields,
});

describe("a growing thread", () => {
  it("gives the same turns as one that is read anew", () => {
    const turnsOf = createPromptTurns();
    const steps: Partial<AgentSession>[] = [{}];
    let now = session();
    // Makes a new list each time but keeps the event objects, because the reader recognises known
    // events by identity. Earlier steps keep their own shorter lists.
    const grow = (events: SessionEvent[], fields: Partial<AgentSession> = {}) => {
      now = { ...now, ...fields, events: [...now.events, ...events] };
      steps.push(now);
    };
    grow([start("first"), token()]);
    grow([token(), event("agent_completed", { summary: "1" })]);
    // A prompt is queued without any new event. The changed list of follow-ups alone has to make
    // the reader match everything anew.
    grow([], { followUps: ["second"] });
    grow([token()]);
    // The goal that opens the turn is longer than the follow-up it belongs to.
    grow([start("context\nsecond"), token()]);
    grow([token(), token()]);
    // Puts an event into the middle. There were nine before, so place 8 now holds another event
    // than the last known one, and the change can't pass for an addition.
    now = { ...now, events: now.events.toSpliced(2, 0, event("question_answered")) };
    steps.push(now);
    grow([token()]);
    // Fewer events than before, as after a restore, which can't be an addition either.
    now = { ...now, events: now.events.slice(0, 3), followUps: [] };
    steps.push(now);
    grow([token()]);
    // The sessions go through the single reader in order, so each result depends on what it
    // remembered from the step before.
    for (const fields of steps) {
      const shown = session(fields);
      expect(turnsOf(shown)).toEqual(promptTurnsOfSession(shown));
    }
  });

  it("reads finished turns once", () => {
    const read = createThreadModel();
    const events = [start("first"), token(), event("agent_completed", { summary: "1" }), start("second")];
    const before = read(session({ events, followUps: ["second"] }));
    // The follow-ups are an equal but different array here, so the finished turn has to stay the
    // same object even when the prompts look changed by identity.
    const after = read(session({ events: [...events, token("Hello")], followUps: ["second"] }));
    expect(after.turns[0]).toBe(before.turns[0]);
    // The count of 3 is that of the events ahead of the second start, not of those in the turn.
    expect(after.turns[1]).toMatchObject({ live: true, eventCount: 3, digest: { final: "Hello" } });
    expect(after.changedFiles).toBe(before.changedFiles);
  });

  it("counts no lines that the user has undone, unless that is taken back", () => {
    const read = createThreadModel();
    const edit = () => event("diff", { path: "a", unified: "--- a/a\n+++ b/a\n@@ -1 +1 @@\n-1\n+2\n" });
    let events = [start("first"), edit(), edit()];
    // Adds to the events and reads them with the same reader, then checks that its count agrees
    // with changedFilesOf, which gets the whole session.
    const counted = (...more: SessionEvent[]) => {
      events = [...events, ...more];
      const now = session({ events });
      const [file] = read(now).changedFiles;
      expect(changedFilesOf(now)).toEqual([["a", { add: file?.add, del: file?.del }]]);
      return file?.add;
    };
    expect(counted()).toBe(2);
    expect(counted(...undoneEvents(events, ["a"]))).toBe(0);
    expect(counted(edit())).toBe(1);
    // The arguments are worked out before the list grows, so the undoing covers the edits made so
    // far and not the one passed along with it.
    expect(counted(...undoneEvents(events, ["a"]), edit())).toBe(1);
    // Taking back reaches the latest undoing alone: the third edit counts again beside the fourth,
    // which makes 2. The first two stay undone, or it would be 4.
    expect(counted(...undoneEvents(events, ["a"], true))).toBe(2);
  });

  it("leaves nothing open when it is over", () => {
    // One of each thing that can stay open: a call without result, a command without end, and two
    // requests without answer.
    const events = [
      start("first"),
      event("tool_call", { tool: "write_file", args: { path: "a.txt" } }),
      event("terminal", { id: "t", command: "sleep 9", chunk: "" }),
      event("confirm_request", { id: "c", title: "Run?" }),
      event("question", { id: "q", prompts: [{ question: "Which?", options: [] }] }),
    ];
    const open = (fields: Partial<AgentSession>) => {
      const { turns, completed } = createThreadModel()(session({ events, ...fields }));
      const [call, terminal, confirm, question] = turns[0]?.digest?.rows ?? [];
      return [completed, call?.unfinished, terminal?.card, confirm?.card, question?.card];
    };
    const expired = expect.objectContaining({ expired: true });
    // Also matches a card that has no such field at all.
    const waits = expect.not.objectContaining({ expired: true });
    const ended = (outcome: string) => expect.objectContaining({ done: true, outcome });
    const isRunning = expect.objectContaining({ done: false });
    expect(open({})).toEqual([false, undefined, isRunning, waits, waits]);
    // The status alone doesn't count as completed: without the closing event the work was stopped,
    // and so was its command.
    expect(open({ status: "completed" })).toEqual([false, true, ended("stopped"), expired, expired]);
    // The agent may still be there, and hear the answer.
    expect(open({ status: "failed" })).toEqual([false, true, ended("stopped"), expired, waits]);
    // With the closing event the same command counts as left running instead of stopped.
    const finished = [...events, { ...event("session_completed"), agent_id: null }];
    expect(open({ status: "completed", events: finished })).toEqual([
      true,
      true,
      ended("left running"),
      expired,
      expired,
    ]);
  });

  it("asks for a message again that never arrived, not for the one before", () => {
    // The session id on the second start tells whether the message arrived: it is empty when no
    // session took it.
    const retryOf = (session_id: string, second = "second") => {
      const events = [
        start("first"),
        event("agent_completed"),
        { ...start(second), session_id },
        { ...event("agent_failed", { error: "away" }), session_id: "" },
      ];
      // Goes by prompt, with the goal first: none for "first", one image for the follow-up.
      const promptImages = [null, [{ name: "a.png", thumb: "data:" }]];
      const { turns } = createThreadModel()(
        session({ status: "failed", events, followUps: [second], promptImages }),
      );
      return [turns[1]?.retryPrompt, turns[1]?.retryImages.length];
    };
    // A message that didn't arrive is sent again in full with its image. One that did is only
    // referred to, without sending the image twice.
    expect(retryOf("")).toEqual(["second", 1]);
    expect(retryOf("s")).toEqual(["Please try that again.", 0]);
    // This tag has a note where a description would be, so the image goes along again although the
    // message arrived.
    const undescribed = 'second\n\n<attached_images count="1" note="The user attached 1 image(s), but …" />';
    expect(retryOf("s", undescribed)).toEqual(["Please try that again.", 1]);
  });

  it.each([
    '<attached_images count="1">\nA red square\n</attached_images>',
    '<attached_images count="1" note="The user attached 1 image(s), but …" />',
  ])("shows an image, not what the agent is told about it: %s", (told) => {
    const promptImages = [null, [{ name: "a.png", thumb: "data:" }]];
    // The pictures kept end with the first follow-up. "Queued" mentions one that isn't there and
    // has lost it; "Plain" has none either but mentions none, so nothing is lost.
    const followUps = [`See image\n\n${told}`, `Queued\n\n${told}`, "Plain"];
    const { turns } = createThreadModel()(session({ followUps, promptImages }));
    expect(turns.slice(1).map(({ prompt, hasLostImages }) => [prompt, hasLostImages])).toEqual([
      ["See image", false],
      ["Queued", true],
      ["Plain", false],
    ]);
  });

  // Reduces the items to something short to compare: notes by their text, all others by their
  // kind.
  const kinds = (fields: Partial<AgentSession>) =>
    threadItems(createThreadModel()(session(fields))).map((item) =>
      item.kind === "note" ? item.text : item.kind,
    );

  it("says what it waits for", () => {
    expect(kinds({})).toEqual(["prompt", "Waiting for the agent to start…"]);
    // Only the last prompt can still be waited for. The first had started and counts as stopped,
    // while "a" has no events at all.
    expect(kinds({ events: [start("first")], followUps: ["a", "b"] })).toEqual([
      "prompt",
      "Stopped",
      "prompt",
      "No activity recorded for this prompt.",
      "prompt",
      "Waiting for response…",
    ]);
  });

  it("says of each earlier prompt whose work was stopped that it was", () => {
    // Puts the given endings between the first answer and the second start.
    const shown = (...ends: SessionEventType[]) => {
      const events = [
        start("first"),
        token("One, two"),
        ...ends.map((type) => event(type, { agent_id: null })),
      ];
      return kinds({ events: [...events, start("second"), token()], followUps: ["second"] });
    };
    expect(shown()).toEqual(["prompt", "answer", "Stopped", "prompt", "answer"]);
    // A failure may add an item of its own, so just the absence of the note is checked.
    expect([...shown("session_completed"), ...shown("agent_failed")]).not.toContain("Stopped");
  });
});

describe("a silent agent", () => {
  // Exactly at the threshold, which already counts as silent. No activity text goes with "usage",
  // so the general "Still working" is used.
  const facts: StallFacts = {
    liveness: "alive",
    quietMs: 120_000,
    awaitingUser: false,
    runningCommand: "",
    pendingTool: undefined,
    lastEventType: "usage",
  };
  // A running command goes before a pending tool. NaN gives no notice because the threshold check
  // negates "at least"; a plain "less than" would let it through.
  test.each<[Partial<StallFacts>, string | undefined]>([
    [{}, "Still working — no output for 2m. The session is still running."],
    [
      { runningCommand: "npm t", pendingTool: "shell" },
      "Still running `npm t` — no output for 2m. The session is still running.",
    ],
    [{ pendingTool: "grep" }, "Still working on grep — no output for 2m. The session is still running."],
    [{ quietMs: 119_999 }, undefined],
    [{ quietMs: Number.NaN }, undefined],
    [{ liveness: "unknown" }, undefined],
    [{ awaitingUser: true }, undefined],
  ])("%j", (change, text) => {
    expect(stallNotice({ ...facts, ...change })?.text).toBe(text);
  });
  it("is silent since its last word, but no longer than it has had its prompt", () => {
    const events = [token()];
    // The token was stamped with this very value, so it is the time of the last event.
    const spokeAt = clock;
    const since = (turnStartedAt: number) => quietSince(session({ events, turnStartedAt }));
    expect([since(0), since(spokeAt + 500_000)]).toEqual([spokeAt, spokeAt + 500_000]);
  });
  it("can be stopped unless it is gone", () => {
    const canStop = (liveness: StallFacts["liveness"]) => stallNotice({ ...facts, liveness })?.canStop;
    expect([canStop("gone"), canStop("unreachable")]).toEqual([false, true]);
  });
});

test("durations", () => {
  // Whole minutes drop their seconds, but whole hours keep "0m".
  expect([59_400, 60_000, 65_000, 7_200_000].map(formatElapsed)).toEqual(["59s", "1m", "1m 5s", "2h 0m"]);
  // Rounding comes first: 89,400 ms become 89 s and stay below the limit of 90, while 89,600 ms
  // become 90 s and are told in minutes.
  expect([89_400, 89_600, 3_600_000, 5_400_000].map(formatQuietTime)).toEqual(["89s", "1m", "1h", "1h 30m"]);
  // Rounds to 60 s and keeps the zero seconds, unlike formatElapsed. With no start of the turn it
  // counts from the creation.
  expect(turnDurationText({ createdAt: 0, finishedAt: 59_600 })).toBe("1m 0s");
});

describe("context usage", () => {
  const usage = (fields: Partial<SessionUsage>) =>
    ({ context: 0, window: 0, reserved: 0, ...fields }) as SessionUsage;

  it("is estimated until the model reports it", () => {
    const events = [
      event("tool_result", { tool: "read_file", output: "12345678" }),
      event("tool_result", { tool: "shell", output: "", images: [{}, {}] }),
    ];
    // Ten characters at four to a token are 2.5, which becomes 3.
    expect(contextUsageOf(session({ goal: "0123456789" }))).toMatchObject({
      used: 3,
      cap: 128_000,
      estimated: true,
    });
    const { parts } = contextUsageOf(session({ goal: "", events }));
    // The two images make 2200, so 1100 each, and the eight characters of the file that was read
    // make 2.
    expect(parts.map(({ tokens }) => tokens)).toEqual([0, 0, 0, 2200, 2]);
  });

  it("is the model's own figure then, within the chosen size", () => {
    const shown = contextUsageOf(
      session({ usage: usage({ context: 250_000, window: 200_000 }), contextSize: 100_000 }),
    );
    // The chosen size is below the window and becomes the cap. The share stops at 100 instead of
    // 250, but the messages keep the full figure.
    expect(shown).toMatchObject({ pct: 100, cap: 100_000, estimated: false });
    expect(shown.parts[2]).toMatchObject({ id: "messages", tokens: 250_000 });
    // A negative size is ignored in favour of the default.
    expect(contextUsageOf(session({ contextSize: -1 })).cap).toBe(128_000);
  });

  it("is written short", () => {
    expect([999, 1000, 128_000, 2_000_000, 1_234_567].map(formatContextTokens)).toEqual([
      "999",
      "1.0K",
      "128.0K",
      "2M",
      "1.2M",
    ]);
    // One in 100,000 is 0.001 percent but is given as 0.1, so that a little use doesn't look like
    // none. A cap of 0 gives 0 instead of a division by zero.
    expect([percentOf(1, 100_000), percentOf(0, 1000), percentOf(1, 0)]).toEqual([0.1, 0, 0]);
  });
});

test.each([
  [undefined, undefined],
  ["ostrel-varo-1.0", "VARO"],
  ["llama-4", "llama-4"],
])("an answer by %s is credited to %s", (served, name) => {
  expect(servedModelName(served)).toBe(name);
});

describe("find", () => {
  const options = { matchCase: false, wholeWord: false, useRegex: false };
  // Returns the matched pieces of text instead of their places, which also checks that start and
  // end fit the original.
  const find = (text: string, query: string, changes: Partial<typeof options> = {}) =>
    createFinder(query, { ...options, ...changes })([{ id: "i", text, turn: 0 }]).map(({ start: s, end }) =>
      text.slice(s, end),
    );
  // A broken pattern finds nothing instead of throwing, and "x*" leaves out its empty matches
  // between the other letters.
  test.each<[string, string, Partial<typeof options>, string[]]>([
    ["a log file, logger", "log", { wholeWord: true }, ["log"]],
    ["Log log", "log", { matchCase: true }, ["log"]],
    ["f(a(b", "a(", {}, ["a("]],
    ["f(a(b", "a(", { useRegex: true }, []],
    ["axxb", "x*", { useRegex: true }, ["xx"]],
    ["text", "", {}, []],
  ])("in %j for %j %j", (text, query, changes, found) => {
    expect(find(text, query, changes)).toEqual(found);
  });

  it("wraps around", () => {
    // With no matches at all the index is 0, where a remainder by zero would give NaN.
    expect([wrapIndex(-1, 3), wrapIndex(3, 3), wrapIndex(2, 0)]).toEqual([2, 0, 0]);
    expect([findCounterText(0, 0), findCounterText(1, 3)]).toEqual(["No results", "2 of 3"]);
  });

  it("knows letters that change their length with their case", () => {
    // In lower case "İ" takes two units, which would move the "l" to 2; the place has to be 1, as
    // in the original text. Matches don't overlap, so "aaaa" holds two.
    expect([occurrencesOf("İl", "l"), occurrencesOf("aaaa", "AA")]).toEqual([[1], [0, 2]]);
  });
});

it("tells those who only hear it what the agent does, asks and has come to", () => {
  const readModel = createThreadModel();
  const events = [start("first")];
  // Events pile up from call to call, and each session gets its own copy, so that later additions
  // don't change one that was already read.
  const heard = (fields: Partial<AgentSession>, ...more: SessionEvent[]) => {
    events.push(...more);
    const now = session({ ...fields, events: [...events] });
    return spokenState(now, readModel(now));
  };
  const card = { title: "Run this command?", command: "ls" };
  expect(heard({})).toBe("Working");
  expect(heard({}, event("confirm_request", { card_id: "c", ...card }))).toBe(
    "Waiting for your approval: Run this command? ls",
  );
  // The approval is still unanswered, but once the session is over it is no longer spoken of.
  expect(heard({ status: "completed" })).toBe("Stopped");
  const done = [
    event("agent_completed", { summary: "**Done** in `a`" }),
    event("session_completed", { agent_id: null }),
  ];
  expect(heard({ status: "completed" }, ...done)).toBe("Completed. Done in a");
});
