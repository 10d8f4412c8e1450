/*
 * Checks how a session's flat event list is kept, cut into turns, matched to prompts and folded
 * into a session's state. Events are made by small helpers that share a clock and an id counter,
 * so the order in which a test creates them is also their order in time. Many expectations compare
 * lengths, since a turn of n tokens made with an opening has n + 1 events. Where `toBe` is used on
 * a list, the same array must come back, not just an equal one.
 */
import { describe, expect, test } from "vitest";
import type { SessionEvent, SessionEventOf, SessionEventType } from "../../lib/sessionEvents.ts";
import type { AgentSession } from "../types.ts";
import {
  appendSessionEvents,
  capEvents,
  editEvents,
  joinTokens,
  MAX_SESSION_EVENTS,
  sortEventsByTime,
} from "./events.ts";
import { applySessionEvents } from "./fold.ts";
import { pendingInputRequest, sessionDisplayTitle, titleFromGoal } from "./record.ts";
import {
  appendLocalEnd,
  dropLeadingEmptyTurns,
  matchTurnsToPrompts,
  promptTurnsOfSession,
  splitEventsIntoTurns,
  trimSessionToBudget,
} from "./turns.ts";

/**
 * Moves on by a millisecond with each event. A test that wants events out of order therefore has
 * to create them first and rearrange them afterwards.
 */
let clock = Date.parse("2026-01-01T00:00:00Z");
let ids = 0;
/**
 * An event belongs to the session itself (`agent_id` null) unless the fields name an agent;
 * several tests rest on that difference. Fields come last, so they can replace the id and the time
 * as well.
 */
function event<T extends SessionEventType>(
  type: T,
  fields: Partial<SessionEventOf<T>> = {},
): SessionEventOf<T> {
  const at = new Date(clock++).toISOString();
  return {
    id: `e${++ids}`,
    session_id: "s",
    agent_id: null,
    at,
    type,
    ...fields,
  } as unknown as SessionEventOf<T>;
}
const token = (text = "x") => event("token", { text, agent_id: "main" });
const tokens = (count: number) => Array.from({ length: count }, () => token());
const start = (goal: string) => event("session_started", { goal });

const session = (fields: Partial<AgentSession> = {}): AgentSession => ({
  id: "agent-1",
  title: "T",
  goal: "first",
  sessionId: "s",
  status: "running",
  events: [],
  lanes: {},
  createdAt: 1,
  ...fields,
});

describe("the event list", () => {
  test("keeps an event once, by type, id and time", () => {
    const one = event("terminal", { id: "cmd", chunk: "a" });
    const later = { ...one, at: "2027-01-01T00:00:00Z" };
    const nameless = { ...one, id: "" };
    // `one` comes again and is dropped. `later` differs in its time alone and stays, and events
    // with an empty id are both kept, although they are equal.
    const events = appendSessionEvents(appendSessionEvents([], [one]), [one, later, nameless, nameless]);
    expect(events).toEqual([one, later, nameless, nameless]);
    // With nothing new to add, the list itself is returned, so callers can tell by identity that
    // nothing has changed.
    expect(appendSessionEvents(events, [one])).toBe(events);
  });

  test("an older list still tells its repeats after a newer one was made of it", () => {
    const [a, b] = [token(), token()];
    const old = appendSessionEvents([], [a]);
    // The result is thrown away on purpose: what was noted for the newer list must not make `old`
    // believe that it already holds `b`.
    appendSessionEvents(old, [b]);
    expect(appendSessionEvents(old, [b])).toEqual([a, b]);
  });

  test("cuts long terminal output and says how much is missing", () => {
    const [cut] = appendSessionEvents([], [event("terminal", { chunk: "x".repeat(40_000) })]);
    // 40,000 characters less the 32,768 that are kept leave 7232.
    expect(cut).toMatchObject({ chunk: `${"x".repeat(32_768)}\n… 7232 more characters trimmed …\n` });
  });

  test("joins pieces as it grows, and knows them all the same when they come again", () => {
    const pieces = tokens(20_000);
    let events: SessionEvent[] = [];
    for (let at = 0; at < pieces.length; at += 10) {
      events = appendSessionEvents(events, pieces.slice(at, at + 10));
    }
    // A list that was made by editing must know its repeats too, though the 20,000 pieces are by
    // now joined into fewer events.
    events = editEvents(events, (list) => [...list, event("usage")]);
    expect(events.length).toBeLessThan(10_000);
    expect(events.map((e) => (e.type === "token" ? e.text : "")).join("")).toBe("x".repeat(20_000));
    expect(appendSessionEvents(events, pieces)).toBe(events);
  });

  test("drops whole old turns when it is full, in blocks", () => {
    const many = (count: number) => Array.from({ length: count }, () => event("intent"));
    const old = [start("a"), ...many(60_000)];
    // Together with `old`, which has 60,001 events, this fills the list exactly to the limit, so
    // the one token added next is what makes it overflow.
    const recent = [start("b"), ...many(MAX_SESSION_EVENTS - old.length - 1)];
    const full = appendSessionEvents([...old, ...recent], [token()]);
    // The whole turn "a" goes, although a single event was too many; the list begins with the
    // opening of "b".
    expect(full[0]).toBe(recent[0]);
    expect(full).toHaveLength(recent.length + 1);
    // With no opening to cut at, exactly the limit remains.
    expect(capEvents(tokens(10), 4)).toHaveLength(4);
  });

  test("is put in time order, ties and unreadable times staying in place", () => {
    const [a, b, c] = [token(), token(), token()];
    const odd = { ...token(), at: "?" };
    // The unreadable time keeps index 1, while `b` and `c` change places around it.
    expect(sortEventsByTime([a, odd, c, b])).toEqual([a, odd, b, c]);
    const sorted = [a, b, c];
    expect(sortEventsByTime(sorted)).toBe(sorted);
  });
});

test("a finished answer is one piece for each agent that spoke", () => {
  const other = { ...token("c"), agent_id: "b" };
  const events = [token("a"), token("b"), other, event("usage"), token("d")];
  // "a" and "b" come from one agent and join. "d" is from the same agent but stays apart, with
  // another agent's word and a usage report in between.
  expect(joinTokens(events).map((e) => ("text" in e ? e.text : e.type))).toEqual(["ab", "c", "usage", "d"]);
});

describe("turns and prompts", () => {
  test("a goal matches a prompt that stands on its own last lines", () => {
    const withContext = [start("rules\nadd a login page"), token()];
    const other = [start("please add a login page"), token()];
    // Turns are matched from the newest back. `withContext` ends in the second prompt on a line of
    // its own. In `other` the words follow "please " on the same line, which is no match, so it
    // moves one prompt back to "fix it".
    expect(
      matchTurnsToPrompts(["fix it", "add a login page"], [other, withContext]).map((t) => t.length),
    ).toEqual([2, 2]);
    // A newest turn that matches nothing goes to the last prompt.
    expect(matchTurnsToPrompts(["a", "b"], [other]).map((t) => t.length)).toEqual([0, 2]);
  });

  test("a message sent again keeps its own answers apart", () => {
    const turn = (length: number) => [start("go on"), ...tokens(length)];
    const lengths = (turns: SessionEvent[][]) =>
      matchTurnsToPrompts(["first", "go on", "go on", "go on"], turns).map((events) => events.length);
    const first = [start("first")];
    expect(lengths([first, turn(1), turn(2), turn(3)])).toEqual([1, 2, 3, 4]);
    // Fewer turns than repeats: the earliest repeats get them and the later ones stay empty.
    expect(lengths([first, turn(1)])).toEqual([1, 2, 0, 0]);
    const cut = [...turn(3), event("agent_failed", { error: "ended", cut: true })];
    // Four turns for three repeats. The cut one has 5 events and takes the next turn's 2 with it,
    // which makes 7.
    expect(lengths([first, turn(1), cut, turn(1), turn(2)])).toEqual([1, 2, 7, 3]);
    // Both cut turns and the attempt after them belong to one message: 5 + 5 + 2 = 12.
    expect(lengths([first, cut, cut, turn(1), turn(2), turn(3)])).toEqual([1, 12, 3, 4]);
    // Here there are just as many turns as repeats, so the cut one stays alone with its 5; joining
    // it to the next would leave a later message without a turn.
    expect(lengths([first, cut, turn(1), turn(2)])).toEqual([1, 5, 2, 3]);
  });

  test("without openings a turn ends with its agent", () => {
    // The end at index 1 starts a new turn at index 2. The failure is the last event, and nothing
    // starts after it.
    const events = [token(), event("agent_completed"), token(), event("agent_failed")];
    expect(splitEventsIntoTurns(events).map((turn) => turn.length)).toEqual([2, 2]);
  });

  test("a failure before the service spoke lies under its own prompt", () => {
    const failed = session({ events: [start("first"), token()], followUps: ["second"] });
    const failure = event("agent_failed", { error: "no" });
    // "second" has no events yet, so an opening is put in for it. It has the same time as the
    // failure and stays in front because ties keep their place.
    const events = appendLocalEnd(failed, failure.at, failure);
    expect(promptTurnsOfSession({ ...failed, events }).map((turn) => turn.map((e) => e.type))).toEqual([
      ["session_started", "token"],
      ["session_started", "agent_failed"],
    ]);
  });

  test("cutting keeps whole latest turns and what belongs to their prompts", () => {
    const events = [start("first"), ...tokens(3), start("second"), ...tokens(150)];
    const long = session({ events, displayGoal: "first", followUps: ["second"], checkpoints: ["c0", "c1"] });
    // The newest turn alone has 151 events, more than the budget of 100, yet it is kept whole and
    // the one before it goes, along with checkpoint "c0".
    const cut = trimSessionToBudget(long, 100);
    expect(cut).toMatchObject({ goal: "second", followUps: [], checkpoints: ["c1"] });
    expect(cut.events).toHaveLength(151);
    expect(cut.displayGoal).toBeUndefined();
    // A single prompt can't be cut at a turn, so just its last 2 events remain.
    expect(trimSessionToBudget(session({ events: events.slice(0, 4) }), 2).events).toHaveLength(2);
    // "first" has lost its events here, and the session begins with the first prompt that still
    // has some.
    expect(dropLeadingEmptyTurns({ ...long, events: events.slice(4) }).goal).toBe("second");
  });
});

describe("folding", () => {
  test("a lane's failure leaves the session running; a session's own ends it", () => {
    const spawned = applySessionEvents(session({ status: "starting" }), [
      event("agent_spawned", { agent_id: "a" }),
      event("agent_failed", { agent_id: "a", error: "no" }),
    ]);
    expect(spawned).toMatchObject({ status: "running", lanes: { a: { status: "failed", error: "no" } } });
    // This failure names no agent, so it is the session's own; 7 is the time passed in as now.
    const failed = applySessionEvents(spawned, [event("agent_failed", { error: "gone" })], 7);
    expect(failed).toMatchObject({ status: "failed", finishedAt: 7 });
  });

  test("the context shown is that of one lane until a new session reports, the sum that of all", () => {
    const usage = (agent_id: string, session_id: string, total_tokens: number, context_tokens?: number) =>
      event("usage", { agent_id, session_id, total_tokens, context_tokens });
    // Agent "a" reports first and is the one shown, so b's 20 is passed over. A report without a
    // context leaves 30 standing, and "b" takes over with 50 because it speaks for a new session.
    const reports = [
      usage("a", "s1", 1, 10),
      usage("b", "s1", 2, 20),
      usage("a", "s1", 3, 30),
      usage("a", "s1", 4),
      usage("b", "s2", 5, 50),
    ];
    const seen = reports.map((_, at) => applySessionEvents(session(), reports.slice(0, at + 1)).usage);
    expect(seen.map((now) => now?.context)).toEqual([10, 10, 30, 30, 50]);
    // Each report's total is taken as it stands; adding them up would already give 3 at the
    // second.
    expect(seen.map((now) => now?.total)).toEqual([1, 2, 3, 4, 5]);
  });

  test("a new diff takes away the file's marks only", () => {
    const marked = session({ reviewed: { a: true, b: true }, reverted: { a: true } });
    // Only marks on the path "a" go, from both records; "b" stays reviewed.
    const next = applySessionEvents(marked, [event("diff", { path: "a", unified: "" })]);
    expect([next.reviewed, next.reverted]).toEqual([{ b: true }, {}]);
  });
});

test("the newest open request is the one that waits", () => {
  const [confirm, question] = [
    event("confirm_request", { title: "Run it?" }),
    event("question", { prompts: [] }),
  ];
  const events: SessionEvent[] = [confirm, question];
  // The question's prompts are empty, so this also shows that a request without a text of its own
  // still counts as open.
  expect(pendingInputRequest({ events })?.id).toBe(question.id);
  const answered = [...events, event("question_answered", { id: question.id })];
  expect(pendingInputRequest({ events: answered })).toEqual({ id: confirm.id, label: "Run it?" });
  // A shorter list, as after a rollback, is read anew.
  expect(pendingInputRequest({ events })?.id).toBe(question.id);
  // An opening by the session itself drops the confirmation, though nobody has answered it.
  const goesOn = event("session_started", { agent_id: null });
  expect(pendingInputRequest({ events: [...events, goesOn] })).toBe(null);
});

test("titles", () => {
  expect(titleFromGoal("  Add a login page with a form that remembers the user\nmore")).toBe(
    "Add a login page with a form that remembers the…",
  );
  expect(sessionDisplayTitle({ title: "Build: fix login", goal: "" })).toBe("fix login");
  // A title that is nothing but a prefix is shown rather than left empty.
  expect(sessionDisplayTitle({ title: "Build: ", goal: "" })).toBe("Build:");
});
