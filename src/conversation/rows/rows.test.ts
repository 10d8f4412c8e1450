/*
 * Feeds small lists of made-up events through the whole fold and compares the rows and the digest
 * that come out; tables further down check the helpers for tool names, calls, action blocks,
 * answers and step groups on their own. The builders below share one clock, so events get rising
 * times in the order in which they are created, not in which they are listed. Expectations with
 * toMatchObject name only the fields that matter to the test, and an empty object there merely
 * holds the place of a row.
 */
import { describe, expect, it, test } from "vitest";
import type { SessionEvent, SessionEventFields, SessionEventType } from "../../lib/sessionEvents.ts";
import { changedFilesOfRows } from "../changes/changedFiles.ts";
import { stripActionBlocks } from "./assistantText.ts";
import { buildThreadRows, growThreadRows } from "./buildThreadRows.ts";
import { endRows } from "./endedRows.ts";
import { normalizeQuestionAnswers } from "./questionAnswers.ts";
import { rowFindText } from "./rowFindText.ts";
import { buildStepGroups, stepGroupSummary } from "./stepGroups.ts";
import { presentToolCall } from "./toolCall.ts";
import { classifyToolName } from "./toolNames.ts";
import type { ThreadRow } from "./types.ts";

/**
 * Shared by all tests and never reset, so no test may rely on a certain time or default id.
 */
let clock = 0;
type Meta = { id?: string; agent_id?: string | null };
/**
 * The default id is worked out before the clock moves on: the first event is e0 at 1 ms, the next
 * e1 at 2 ms. Events that belong together, such as a request and its resolution, must therefore be
 * given the same id.
 */
function event<T extends SessionEventType>(
  type: T,
  fields: Partial<SessionEventFields<T>> = {},
  { id = `e${clock}`, agent_id = "main" }: Meta = {},
): SessionEvent {
  const at = new Date(++clock).toISOString();
  // `fields` comes last and may replace what stands before it. The cast lets tests leave out
  // fields that the type demands.
  return { type, id, agent_id, session_id: "s", at, ...fields } as unknown as SessionEvent;
}
const call = (tool: string, args: Record<string, unknown> = {}, meta?: Meta) =>
  event("tool_call", { tool, args }, meta);
const result = (tool: string, ok = true, meta?: Meta) =>
  event("tool_result", { tool, ok, output: ok ? "" : "no" }, meta);
const diff = (path: string, unified: string) => event("diff", { path, unified });
/**
 * Counts as 2 lines added and 1 removed, the numbers that the tests below expect.
 */
const edited = (path: string) => diff(path, `--- a/${path}\n+++ b/${path}\n@@ -1 +1,2 @@\n-a\n+b\n+c\n`);
/**
 * The old side is /dev/null, which marks a new file in a unified diff; it adds 1 line.
 */
const created = (path: string) => diff(path, `--- /dev/null\n+++ b/${path}\n@@ -0,0 +1 @@\n+a\n`);
const rowsOf = (...events: SessionEvent[]) => buildThreadRows(events).rows;

describe("rows of a turn", () => {
  // The failure of the other agent must hit c.ts, although two older calls of the same tool wait.
  // The one result of the main agent settles a.ts and leaves b.ts running. The grep result has no
  // call, so its row was never in flight and `inflight` stays undefined.
  it("settles calls of one tool in their order, and those of another agent apart", () => {
    const other = { agent_id: "other" };
    const rows = rowsOf(
      call("read_file", { path: "a.ts" }),
      call("read_file", { path: "b.ts" }),
      call("read_file", { path: "c.ts" }, other),
      result("read_file", false, other),
      result("read_file"),
      result("grep", false),
    );
    expect(rows.map(({ path, ok, inflight, verb }) => [path ?? verb, ok, inflight])).toEqual([
      ["a.ts", true, false],
      ["b.ts", undefined, true],
      ["c.ts", false, false],
      ["Searched", false, undefined],
    ]);
  });

  // A second session_started after a failure is a new attempt: it clears the error, and the answer
  // starts afresh, giving "Whole" and not "HalfWhole".
  it("shows no failure that the agent has got over", () => {
    const started = () => event("session_started", { goal: "go" }, { agent_id: null });
    const first = [started(), event("token", { text: "Half" }), event("agent_failed", { error: "cut" })];
    expect(buildThreadRows(first)).toMatchObject({ failed: "cut", final: "Half" });
    const all = buildThreadRows([...first, started(), event("token", { text: "Whole" })]);
    expect(all).toMatchObject({ failed: "", final: "Whole" });
    expect(all.rows.map(({ verb }) => verb)).toContain("Taken up again after an interruption");
  });

  // Three events name a.ts, before and after the end of the command, and it is still told once.
  // The last event brings b.ts along, and only that one is new.
  it("says once which files changed without anybody knowing by whom", () => {
    const unclear = (...paths: string[]) => event("unclear_changes", { paths });
    const rows = rowsOf(
      call("shell"),
      unclear("a.ts"),
      result("shell"),
      unclear("a.ts"),
      unclear("a.ts", "b.ts"),
    );
    const notes = rows.filter(({ isReport }) => isReport);
    expect(notes.map(({ target }) => target)).toEqual(["a.ts", "b.ts"]);
  });

  // Both attempts run the same command, so their calls share one key and could be mixed up.
  it("ends what an attempt had open when the next one begins", () => {
    const started = () => event("session_started", { goal: "go" }, { agent_id: null });
    const attempt = (id: string) => [
      started(),
      call("shell", { command: "make" }),
      event("confirm_request", { title: "Run?" }, { id }),
    ];
    const asked = [...attempt("old"), event("agent_failed", { error: "cut" }), ...attempt("new")];
    // The first two rows belong to the old attempt, the third is the note between the attempts,
    // and the last two are the new call and its request.
    expect(buildThreadRows(asked)).toMatchObject({
      pendingCard: { id: "new" },
      rows: [
        { unfinished: true },
        { card: { expired: true } },
        {},
        { inflight: true },
        { card: { id: "new" } },
      ],
    });
    const allowed = event("confirm_resolved", { choice: "once" }, { id: "new" });
    const after = buildThreadRows([...asked, allowed, result("shell")]);
    expect(after.pendingCard).toBeUndefined();
    // The result settles the new call at index 3. Were the old call still in the queue, it would
    // be taken first and the new one would go on for ever.
    expect(after.rows.map(({ ok }) => ok)).toEqual([undefined, undefined, undefined, true, undefined]);
  });

  // The diff arrives between the two operation events and has to find the row of the first, so its
  // 1 added line shows there and no second row appears.
  it("tells an operation, its change and its end in one row", () => {
    const write = { verb: "write file", tool: "create", path: "src/a.ts" };
    const rows = rowsOf(
      event("operation", { ...write, inflight: true }),
      created("src/a.ts"),
      event("operation", { ...write, inflight: false, ok: true }),
    );
    expect(rows).toMatchObject([{ verb: "write file", path: "src/a.ts", add: 1, inflight: false, ok: true }]);
  });

  // Three of the paths end in index.ts, so the last segment alone can't decide. Relative paths
  // must be equal once a leading ./ is gone, which joins ./src/a/index.ts to the first call. An
  // absolute and a relative path match by their end, which joins Makefile to /work/Makefile. The
  // other two get rows of their own.
  it("books a change on its own file, however its path is written", () => {
    const rows = rowsOf(
      call("edit_file", { path: "src/a/index.ts" }),
      call("edit_file", { path: "/work/Makefile" }),
      edited("lib/b/index.ts"),
      edited("index.ts"),
      edited("./src/a/index.ts"),
      edited("Makefile"),
    );
    expect(changedFilesOfRows(rows).map(({ path, add, del }) => [path, add, del])).toEqual([
      ["src/a/index.ts", 2, 1],
      ["Makefile", 2, 1],
      ["lib/b/index.ts", 2, 1],
      ["index.ts", 2, 1],
    ]);
  });

  // write_file is shown as a creation until a diff tells otherwise, as for notes.txt. new.txt
  // stays new after its second diff and has 1 + 2 = 3 added lines. The refused write keeps its
  // verb but has changed nothing, so it is missing from the changed files.
  it("calls a file new only when its diff says so", () => {
    const rows = rowsOf(
      call("write_file", { path: "notes.txt" }),
      edited("notes.txt"),
      call("write_file", { path: "new.txt" }),
      created("new.txt"),
      edited("new.txt"),
      call("write_file", { path: "refused.txt" }),
      result("write_file", false),
    );
    expect(changedFilesOfRows(rows)).toMatchObject([
      { path: "notes.txt", isNew: false },
      { path: "new.txt", isNew: true, add: 3 },
    ]);
    expect(rows.map(({ verb }) => verb)).toEqual(["Edited", "Created", "Created"]);
  });

  // The call is open and has neither a result nor a diff. Ending the turn marks it unfinished but
  // leaves `ok` undefined, so it must not count as written then either.
  it("takes no file for written that waits for an approval, also when the turn ends there", () => {
    const asked = [
      call("write_file", { path: "/tmp/outside.txt" }),
      event("confirm_request", { title: "?" }),
    ];
    const { rows, readyPath } = buildThreadRows(asked);
    for (const shown of [rows, endRows(rows, { completed: false, hearsAnswers: false })])
      expect(changedFilesOfRows(shown)).toEqual([]);
    expect(readyPath).toBeUndefined();
    // With the successful result the same call counts, and its path becomes the ready one.
    expect(buildThreadRows([...asked, result("write_file")]).readyPath).toBe("/tmp/outside.txt");
  });

  // Words that no row has followed yet stay in the speaker's text, so they are in `final` and not
  // in the rows. The summary repeats them and must not add a row.
  it("says a streamed answer once", () => {
    const said = [event("token", { text: "All " }), event("token", { text: "done." })];
    expect(buildThreadRows(said)).toMatchObject({ rows: [], final: "All done." });
    const finishedBy = (agents: number) =>
      buildThreadRows([
        ...said,
        event("agent_completed", { summary: "All done." }),
        event("session_completed", { merged: agents }),
      ]);
    expect(finishedBy(1)).toMatchObject({ rows: [], final: "All done." });
    // More than one finished agent brings a closing row. `rejected` is left out here and is told
    // as 0 failed.
    expect(finishedBy(3)).toMatchObject({
      rows: [{ verb: "Session done", target: "3 finished · 0 failed" }],
      final: "All done.",
    });
  });

  // Two workers under their own ids and the main agent take turns. What the workers report or fail
  // at has to stay visible outside the folded steps.
  it("keeps apart what several agents say and ask", () => {
    const from = (agent_id: string) => ({ agent_id });
    const { rows, failed } = buildThreadRows([
      event("agent_spawned", { name: "Worker 1", role: "worker" }, from("lane-1")),
      event("agent_spawned", { name: "Worker 2", role: "worker" }, from("lane-2")),
      event("confirm_request", { title: "Run?" }, { id: "c", ...from("lane-2") }),
      event("intent", { text: "**Worker 1:** All good.", report: true }, from("lane-1")),
      call("read_file", { path: "a.txt" }),
      event("agent_failed", { name: "Worker 2", error: "No key." }, from("lane-2")),
      event("session_completed", { merged: 1, rejected: 1 }),
    ]);
    // The two spawn events take indexes 0 and 1. The request carries just the id lane-2, and the
    // card has to show the name that was given with it.
    expect(rows[2]?.card).toMatchObject({ kind: "confirm", agent: "Worker 2" });
    const shown = buildStepGroups(rows, false).flatMap((item) =>
      item.kind === "row" ? rows[item.index]?.text : [],
    );
    expect(shown).toEqual(
      expect.arrayContaining(["**Worker 1:** All good.", "**Worker 2** failed: No key."]),
    );
    // The turn itself has not.
    expect(failed).toBe("");
  });

  // The request comes between the call and its terminal. The terminal takes over the call's row,
  // so it stands before the request and keeps the kind "run". The request has no arguments of its
  // own and shows those of the shell call.
  it("shows a command in the place of its call", () => {
    const terminal = (fields: Partial<SessionEventFields<"terminal">>) =>
      event("terminal", { stream: "stdout", ...fields }, { id: "t" });
    const rows = rowsOf(
      call("shell", { command: "npm test" }),
      event("confirm_request", { title: "Run?", tool: "shell" }, { id: "c" }),
      event("confirm_resolved", { choice: "once" }, { id: "c" }),
      terminal({ command: "npm test" }),
      terminal({ chunk: "ok" }),
      terminal({ exit_code: 0, done: true }),
    );
    expect(rows).toMatchObject([
      { type: "terminal", kind: "run", card: { chunks: [{ text: "ok" }], exitCode: 0, done: true } },
      { type: "confirm", card: { args: { command: "npm test" }, resolved: "once" } },
    ]);
    // Here the output comes first, so the terminal has a row before the call does. When the
    // command is known at last, the row of the call goes and one is left.
    const late = rowsOf(
      terminal({ chunk: "a" }),
      call("shell", { command: "ls" }),
      terminal({ command: "ls" }),
    );
    expect(late).toMatchObject([{ type: "terminal", card: { command: "ls" } }]);
  });

  // The 2000 entries are the first 200 (0 to 199), one notice at index 200, and the newest 1799
  // (301 to 2099).
  it("keeps the beginning and the newest part of a long output", () => {
    const chunks = Array.from({ length: 2100 }, (_, i) =>
      event("terminal", { command: "yes", chunk: `${i}`, stream: "stdout" }, { id: "t" }),
    );
    const card = rowsOf(...chunks)[0]?.card;
    const texts = card?.kind === "terminal" ? card.chunks.map(({ text }) => text) : [];
    expect([texts.length, texts[199], texts[201], texts.at(-1)]).toEqual([2000, "199", "301", "2099"]);
    expect(texts[200]).toContain("earlier output trimmed");
  });

  // The id of explore_start is the agent_id of what happens inside. The main agent speaks in the
  // middle of the sub-agent's thought, and yet "Hm" and "m" join to "Hmm" in the card, while
  // "Still me." stays the main answer. The thought lasts 2 ms, hence 0 seconds.
  it("puts what a sub-agent does into its card", () => {
    const inner = { agent_id: "x" };
    const events = [
      event("token", { text: "Let me ask. " }),
      event("explore_start", { subagent: "explore" }, { id: "x" }),
      event("thinking", { text: "Hm" }, inner),
      event("token", { text: "Still me." }),
      event("thinking", { text: "m", done: true }, inner),
      event("token", { text: "Found it." }, inner),
      event("agent_completed", { summary: "Found it." }, inner),
      event("explore_end", { ok: true }, { id: "x" }),
    ];
    expect(buildThreadRows(events)).toMatchObject({
      rows: [
        { text: "Let me ask." },
        { card: { done: true, ok: true, children: [{ text: "Hmm", secs: 0 }, { text: "Found it." }] } },
      ],
      final: "Still me.",
    });
  });

  // The question is newer but answered, so the older confirmation is the one that waits and gives
  // the label. Skipping it settles it as well as allowing it would.
  it("names the newest request that still waits", () => {
    const waiting = [
      event("confirm_request", { title: "Run?" }, { id: "c" }),
      event("question", { prompts: [] }, { id: "q" }),
      event("question_answered", { answers: [{ choice: 1 }] }, { id: "q" }),
    ];
    expect(buildThreadRows(waiting)).toMatchObject({
      pendingCard: { kind: "confirm" },
      liveLabel: "Waiting for your approval",
      rows: [{}, { card: { answered: true, answers: [{ choice: 1 }] } }],
    });
    const settled = [...waiting, event("confirm_resolved", { choice: "skip" }, { id: "c" })];
    expect(buildThreadRows(settled).pendingCard).toBeUndefined();
  });

  // A blank line begins a new entry, and the next event goes on in the last one: "b" and "c"
  // become "bc". A status in between closes that entry, so "c" stands alone.
  it("collects reasoning by paragraphs", () => {
    const thoughts = [event("thinking", { text: "a\n\nb" }), event("thinking", { text: "c" })];
    expect(buildThreadRows(thoughts)).toMatchObject({ thinking: ["a", "bc"], rows: [{ text: "a\n\nbc" }] });
    const interrupted = thoughts.toSpliced(1, 0, event("status", { label: "Waiting" }));
    expect(buildThreadRows(interrupted).thinking).toEqual(["a", "b", "Waiting", "c"]);
  });

  // The copy is taken before the list grows, since a change made in place would show in `before`
  // itself and go unnoticed.
  it("grows without touching rows that were handed out", () => {
    const events = [
      call("read_file", { path: "a.ts" }),
      event("explore_start", { subagent: "explore" }, { id: "x" }),
      call("grep", { pattern: "a" }, { agent_id: "x" }),
    ];
    const before = growThreadRows(events);
    const copy = structuredClone(before);
    const after = growThreadRows([...events, result("grep", true, { agent_id: "x" })]);
    expect(before).toEqual(copy);
    // Compares identity, not content: a row that didn't change must be the same object, or it
    // would be drawn anew.
    expect(after.rows[0]).toBe(before.rows[0]);
    expect(after.rows[1]).toMatchObject({ card: { children: [{ ok: true }] } });
    // A list that got shorter is accepted too. The call of the sub-agent lies in its card and
    // doesn't count among the two rows.
    expect(growThreadRows(events.slice(0, 2)).rows).toHaveLength(2);
  });
});

// The name alone decides, and a name with several telling words gets one kind: search_replace is a
// search. An unknown tool is "other" and keeps its name as the verb.
test.each([
  ["search_replace", "search Searched"],
  ["git_status", "explore Read"],
  ["web_search", "search Fetching"],
  ["todo_write", "other Planned"],
  ["run_tests", "run Tested"],
  ["read_lints", "explore Checked"],
  ["create_pr", "create Created"],
  ["list_dir", "explore Listed"],
  ["write_file", "create Created"],
  ["edit_file", "edit Edited"],
  ["zap_widget", "other zap_widget"],
])("tool %s is shown as %s", (tool, expected) => {
  const { kind, verb } = classifyToolName(tool);
  expect(`${kind} ${verb}`).toBe(expected);
});

// Each entry holds the tool, its arguments, the part of the row that matters and the live label.
// Long paths are cut to their last two segments, and an end of -1 in view_range reads as open. In
// github__create_issue the part before the double underscore names the server.
test.each<[string, Record<string, unknown>, Partial<ThreadRow>, string]>([
  [
    "read_file",
    { path: "src/app/main.ts", view_range: [10, -1] },
    { target: "…/app/main.ts", note: "from line 10", path: "src/app/main.ts" },
    "Reading …/app/main.ts",
  ],
  ["grep", { pattern: "x", glob: "*.ts" }, { target: '"x"', note: "in *.ts" }, 'Searching "x"'],
  ["run_tests", { command: "npm t" }, { target: "npm t" }, "Tested terminal command"],
  ["list_dir", { path: "src" }, { target: "src" }, "Listed src"],
  ["open_browser", { url: "http://a" }, { target: "http://a" }, "Opening browser http://a"],
  ["web_search", { query: "a" }, { verb: "Searched the web", target: '"a"' }, 'Searching the web for "a"'],
  ["memory", { command: "create", path: "/m/a.md" }, { verb: "Created memory" }, "Created memory a.md"],
  ["check_terminal", { id: "t" }, { target: "npm start" }, "Waiting for npm start"],
  ["check_terminal", {}, { target: "background command" }, "Waiting for the background command"],
  [
    "github__create_issue",
    {},
    { verb: "Github", target: "Create issue", mcp: "github" },
    "Github · Create issue",
  ],
])("a call of %s %j", (tool, args, row, label) => {
  // Knows the command of terminal "t" alone; for others the empty string leads to the words about
  // a background command.
  const shown = presentToolCall(tool, args, (id) => (id === "t" ? "npm start" : ""));
  expect(shown.row).toMatchObject({ inflight: true, ...row });
  expect(shown.liveLabel).toBe(label);
});

// A closed block goes if it is empty or holds an action, and the gap it leaves shrinks to one
// blank line. An unclosed json block goes at once, as its action may still be growing, while an
// unclosed js block stays. Bare JSON without its closing brace is kept.
test.each([
  ['{"action": "read"}', ""],
  ['Hello\n\n```json\n{"action": 1}\n```\n\n\nthere', "Hello\n\nthere"],
  ['Look:\n```json\n{"a": ', "Look:"],
  ["```js\nlet a", "```js\nlet a"],
  ["```\n\n```\nx", "x"],
  ['{"intent": "go', '{"intent": "go'],
])("without actions %j is %j", (text, expected) => {
  expect(stripActionBlocks(text)).toBe(expected);
});

// The text beside a real answer leaves undefined in its place; a list with nothing but texts gives
// undefined as a whole.
test.each<[unknown, unknown]>([
  [
    [{ choice: 1 }, "text"],
    [{ choice: 1 }, undefined],
  ],
  [{ answers: [{ choice: 0 }] }, [{ choice: 0 }]],
  [{ answer: "yes" }, [{ choice: -1, custom: "yes" }]],
  [["text"], undefined],
  [null, undefined],
])("answers %j", (raw, expected) => {
  expect(normalizeQuestionAnswers(raw)).toEqual(expected);
});

describe("step groups", () => {
  const row = (type: ThreadRow["type"], more: Partial<ThreadRow> = {}): ThreadRow => ({
    type,
    icon: "",
    verb: "",
    target: "",
    ...more,
  });
  // The verb repeats the kind, and the target is the same by default, so two steps of one kind
  // look like a repetition.
  const step = (kind: string, target = "a", ok = true) => row("action", { kind, verb: kind, target, ok });
  const text = row("text", { text: "…" });

  it("folds a finished turn between its words, and nothing of a live one", () => {
    const rows = [text, step("explore"), step("explore"), text, step("edit"), text, text];
    // The equal steps at 1 and 2 become one entry with repeat 2, and the words at 3 go into the
    // group because steps follow them. Of the texts that stay outside, only the last is not
    // superseded.
    expect(buildStepGroups(rows, false)).toEqual([
      { kind: "row", index: 0, active: false, superseded: true, repeat: 1 },
      { kind: "group", entries: [1, 3, 4].map((index) => ({ index, repeat: index === 1 ? 2 : 1 })) },
      { kind: "row", index: 5, active: false, superseded: true, repeat: 1 },
      { kind: "row", index: 6, active: false, superseded: false, repeat: 1 },
    ]);
    expect(buildStepGroups(rows, true)).toHaveLength(7);
    expect(buildStepGroups([row("reasoning"), step("edit"), row("reasoning")], false)).toHaveLength(3);
  });

  // The same two steps would be one entry with repeat 2 if they had succeeded.
  it("never merges a failed step", () => {
    const items = buildStepGroups([step("run", "a", false), step("run", "a", false)], false);
    expect(items).toMatchObject([{ entries: [{ repeat: 1 }, { repeat: 1 }] }]);
  });

  // The second list tells how often each row happened, so one row with 3 stands for three
  // commands. The summary has its own order: reading comes before editing even where the diff is
  // first. A failed creation counts as a failed step, not as a created file.
  test.each<[ThreadRow[], number[], string]>([
    [[step("run")], [3], "Executed 3 commands and checked terminal output"],
    [[step("run"), step("explore")], [1, 1], "Read 1 file and executed a command"],
    [[row("diff", { verb: "Edited" }), step("explore")], [2, 2], "Read 2 files and edited 2"],
    [
      [row("action", { kind: "other", verb: "Github" }), step("search")],
      [3, 1],
      "Searched the codebase and github 3",
    ],
    [[row("sys", { verb: "Part one" })], [1], "Worked on the task"],
    [[step("explore"), step("create", "a", false)], [1, 1], "Read 1 file and failed at 1 step"],
  ])("%#: %s", (rows, repeats, summary) => {
    expect(stepGroupSummary(rows, repeats)).toBe(summary);
  });
});

// The row of a terminal has an empty verb and target, so the text consists of the command and the
// output from its card.
test("folded output can be found", () => {
  const rows = rowsOf(event("terminal", { command: "ls", chunk: "a.ts", stream: "stdout" }));
  expect(rows.map(rowFindText)).toEqual(["ls a.ts"]);
});
