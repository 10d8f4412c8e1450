/** What agents remember of long conversations, and that none goes on for ever. */
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, afterEach, expect, test, vi } from "vitest";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";
import { type Message, userMessage } from "../model/conversation.ts";
import type { ModelBody, ScriptedModel, ScriptedReply } from "../testing/scriptedModel.ts";
import { startScriptedService } from "../testing/scriptedService.ts";
import { ofType, type TestClient, type TestFolders } from "../testing/testService.ts";
import { compactConversation, cutTexts } from "./compaction.ts";
import { applyStep, emptyHistory } from "./history.ts";
import { longTexts } from "./longTexts.ts";

/**
 * Filled anew by each call of start, so a test that talks to the service has to await start before
 * it uses folders, model or client.
 */
let folders: TestFolders;
let model: ScriptedModel;
let client: TestClient;
/**
 * Does nothing at first, so that afterEach has something to call before any service has been
 * started.
 */
let stop = async () => {};

async function start(script: Parameters<typeof startScriptedService>[0]): Promise<void> {
  ({ folders, model, client, stop } = await startScriptedService(script));
}
afterEach(() => stop());

/**
 * One folder for the whole test file, for the tests that call the shortening directly and without
 * a service. It outlives the single test and goes in afterAll.
 */
const kept = mkdtempSync(path.join(tmpdir(), "texts-"));
const texts = longTexts(kept);
afterAll(() => rmSync(kept, { recursive: true }));
/**
 * Looks at folders when it is called, not when it is defined, because every start puts another
 * root there.
 */
const file = (name: string) => path.join(folders.root, name);
const at = (id: string, call: string) => `/v1/orchestrator/sessions/${id}/${call}`;
const allowed = { permission: "full-auto" as const };
const goOn = { model_class: "test-model", spend_chunk_usd: 0, ...allowed };
const shell = (command: string): ScriptedReply => ({ calls: [["shell", { command }]] });
const textOf = (message: Message | undefined) => JSON.stringify(message?.content);
/**
 * A request without tools is taken to ask for a summary. Scripts test this before anything else,
 * or a summary would be answered with the agent's next step.
 */
const isSummary = ({ tools }: ModelBody) => !tools;

/**
 * What is in more comes last and so wins over goOn. Tests use it to set the mode, the window's
 * size or the id of the prompt.
 */
async function followUp(id: string, message: string, more: object = {}): Promise<SessionEvent[]> {
  await client.json(at(id, "continue"), { message, ...goOn, ...more });
  return client.finish(id);
}

// Each row holds the end of the test's name, a script that gets the number of the request, and
// what the error has to say.
test.each<[string, (index: number) => ScriptedReply, RegExp]>([
  [
    "never comes to the end of its answer",
    () => ({ text: "and so on ", finish: "length" }),
    /didn't come to/,
  ],
  ["does two things in turn", (index) => shell(`echo ${index % 2}`), /same things/],
  [
    "does two things at once, in changing order",
    (index) => {
      // Made anew for each request, because reverse changes the array in place. Odd requests ask
      // for a and then b, even ones for b and then a: the same pair, though never in the order of
      // the request before.
      const calls: [string, object][] = [
        ["list_dir", { path: "a" }],
        ["list_dir", { path: "b" }],
      ];
      return { calls: index % 2 ? calls : calls.reverse() };
    },
    /same things/,
  ],
  ["calls what isn't there", (index) => ({ calls: [["fly", { to: index }]] }), /same things/],
  ["asks for something that is always different", () => shell("date +%N"), /same things/],
])("an agent that %s is stopped", async (_, reply, reason) => {
  await start((_body, index) => reply(index));
  const events = await client.finish(await client.createSession("Go", folders.root, allowed));
  expect(events.at(-1)).toMatchObject({ type: "agent_failed", error: expect.stringMatching(reason) });
  // The reason alone would also fit an agent that is stopped very late; this holds the stop to
  // fewer than 15 requests.
  expect(model.requests.length).toBeLessThan(15);
});

test("a large circle is one too", async () => {
  // Paths run from 0 to 24 and begin again, so no call is repeated until 25 others have been made.
  // Fewer than 60 requests means that the circle is noticed in its third round at the latest.
  await start((_, index) => ({ calls: [["list_dir", { path: `${index % 25}` }]] }));
  const events = await client.finish(await client.createSession("Go", folders.root, allowed));
  expect(events.at(-1)).toMatchObject({ type: "agent_failed", error: expect.stringMatching(/same things/) });
  expect(model.requests.length).toBeLessThan(60);
});

test("waiting for something is no circle, nor are many checks after each edit", async () => {
  // Requests 0 to 11 repeat one command with the same output. From 12 to 59, every twelfth writes
  // new content (12, 24, 36 and 48) and the eleven after it list the same folders as in the round
  // before. Neither may count as a circle, so request 60 is reached.
  await start((_, index) => {
    if (index < 12) return shell("sleep 1; echo building");
    if (index >= 60) return { text: "Done." };
    return index % 12
      ? { calls: [["list_dir", { path: `${index % 12}` }]] }
      : { calls: [["write_file", { path: "a", content: `${index}` }]] };
  });
  const events = await client.finish(await client.createSession("Go", folders.root, allowed));
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe("Done.");
});

test("tests between edits are no circle", async () => {
  // Even requests write their own number and odd ones read it back. The command is the same
  // fifteen times, but its output differs each time: 0, then 2, then 4.
  await start((_, index) => {
    if (index >= 30) return { text: "Done." };
    return index % 2 ? shell("cat a") : { calls: [["write_file", { path: "a", content: `${index}` }]] };
  });
  const events = await client.finish(await client.createSession("Go", folders.root, allowed));
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe("Done.");
  // Completing isn't enough: the model mustn't have been told off on the way either, and the last
  // request would show it.
  expect(JSON.stringify(model.requests.at(-1))).not.toContain("exactly this");
});

test("after many steps the user is asked, also where nothing has a price", async () => {
  // Every path is new, so the check for circles stays out of it and only the number of steps can
  // stop the agent.
  await start((_, index) => ({ calls: [["list_dir", { path: `${index}` }]] }));
  const id = await client.createSession("Go", folders.root, allowed);
  const stream = client.stream(id);
  const card = await stream.next("iterate_request");
  expect(card.reason).toBe("This prompt has taken 200 steps so far. Continue working?");
  await client.send(at(id, `resolve/${card.id}`), { kind: "iterate", choice: "pause" });
  await stream.closed;
  expect(stream.events.at(-1)?.type).toBe("session_completed");
  // The question comes before request 201 is sent, and a pause sends no further one. It also ends
  // the session as completed, not as failed.
  expect(model.requests).toHaveLength(200);
});

test("what was done, written and said before a stop is known afterwards", async () => {
  // Three commands in one answer give the stop one of each kind: the first has ended, the second
  // is running and the third hasn't begun. Later turns are told apart by length: the second sends
  // 10 messages and gets the long explanation, the third sends 12 and gets "Fine."
  await start(({ messages }, index) => {
    if (index === 0)
      return {
        calls: ["echo deployed >> log", "sleep 30", "touch later"].map((command) => ["shell", { command }]),
      };
    // Long enough to be stopped in its middle on a busy machine.
    const explanation = `I was just about to explain it${", and more".repeat(60)}`;
    return messages.length > 10 ? { text: "Fine." } : { text: explanation, delayMs: 60 };
  });
  const id = await client.createSession("Deploy once", folders.root, allowed);
  const first = client.stream(id);
  // Stopping before this command shows up could catch the first one still at work, and the results
  // expected below would be others.
  await first.next("terminal", ({ command }) => command === "sleep 30");
  // Sent while a command runs and followed at once by the stop, so no step is left that could take
  // it up. It still has to be in the conversation afterwards.
  await client.send(at(id, "steer"), { message: "Use pnpm" });
  await client.send(at(id, "cancel"));
  await first.closed;

  await client.json(at(id, "continue"), { message: "Go on", ...goOn });
  const second = client.stream(id);
  // Waits until part of the answer has arrived; that part is what the next turn must find, marked
  // as interrupted.
  await second.next("token", ({ text }) => text.includes("just"));
  await client.send(at(id, "cancel"));
  await second.closed;
  await followUp(id, "And now?");

  const sent = model.requests.at(-1)?.messages ?? [];
  // The first message, which precedes the user's words, is left aside. The order matters as much
  // as the words: each of the three calls has its result, and what was said in passing stands
  // before the next prompt.
  expect(sent.slice(1).map((message) => [message.role, textOf(message)])).toEqual([
    ["user", '"Deploy once"'],
    ["assistant", "null"],
    ["tool", expect.stringContaining("Exit code 0")],
    ["tool", expect.stringContaining("may have run in part")],
    ["tool", expect.stringContaining("not begun")],
    ["assistant", expect.any(String)],
    ["user", '"Use pnpm"'],
    ["assistant", expect.stringContaining("interrupted")],
    ["user", '"Go on"'],
    ["assistant", expect.stringMatching(/^"I was just.*interrupted/)],
    ["user", '"And now?"'],
  ]);
});

test.each([1, 2])("what a helper did before a stop is known afterwards (%i agents)", async (count) => {
  // One script plays all agents and knows them by their first prompt. With "Deploy" in it, an
  // agent writes to the log and then sleeps; without it, the agent hands "Deploy" to a helper. "Go
  // on" is tested first, since that turn has to end whatever came before.
  await start(({ messages }) => {
    if (textOf(messages.at(-1)).includes("Go on")) return { text: "Fine." };
    const first = textOf(messages[1]);
    if (first.includes("Deploy"))
      return messages.some(({ role }) => role === "tool") ? shell("sleep 30") : shell("echo deployed >> log");
    return { calls: [["subagent", { subagent: "worker", description: "Part", prompt: "Deploy" }]] };
  });
  // A single agent gets "Do it" and so works through a helper; two agents get "Deploy" and run the
  // commands themselves. Both ways have to leave the same account behind.
  const goal = count === 1 ? "Do it" : "Deploy";
  const agents = Array.from({ length: count }, (_, key) => ({
    key: `${key}`,
    name: `Worker ${key}`,
    role: "worker",
    goal,
    depends_on: [],
  }));
  const id = await client.createSession("Do it", folders.root, { agents, ...allowed });
  await client.stream(id).next("terminal", ({ command }) => command === "sleep 30");
  await client.send(at(id, "cancel"));
  await followUp(id, "Go on");
  // The last message is "Go on"; the one before it tells what the helpers did.
  const sent = textOf(model.requests.at(-1)?.messages.at(-2));
  expect(sent).toContain("echo deployed >> log");
  expect(sent).toContain("may have run in part");
});

test("a shortened conversation keeps the user's words, the tasks and the changed files", async () => {
  const rule = `Never touch the migrations. ${"It matters. ".repeat(20)}`;
  // Given out in this order: an empty summary, one cut off at its length, and a good one. The
  // first two must be asked for again, and "Half a summ" may not get into the conversation.
  const summaries = ["", "Half a summ", "SUMMARY"];
  await start((body) => {
    if (isSummary(body)) {
      const text = summaries.shift() ?? "SUMMARY";
      return text.startsWith("Half") ? { text, finish: "length" } : { text };
    }
    const { messages } = body;
    const last = messages.at(-1);
    const words = textOf(last);
    // Results of tools, and a prompt that tells of the shortening, end the turn. So each prompt of
    // the user leads to one round of calls at most.
    if (last?.role !== "user" || words.includes("was shortened")) return { text: "Done." };
    if (words.includes("Begin"))
      return {
        calls: [
          ["todos", { items: [{ title: "Build the ark", status: "in_progress" }] }],
          ["write_file", { path: "ark.txt", content: "wood" }],
          ["shell", { command: "echo oak > made.txt; mv plan.txt moved.txt; rm gone.txt" }],
          ["read_file", { path: "old.txt" }],
        ],
      };
    if (words.includes("Read"))
      return { calls: [1, 2, 3].map((part) => ["read_file", { path: `big${part}.txt` }]) };
    if (words.includes("Replace")) return { calls: [["write_file", { path: "old.txt", content: "mine" }]] };
    return { text: "Yes." };
  });
  // Committed before the agent begins, so that what its shell command makes, moves and deletes
  // differs from the last commit. No tool for writing names those files.
  for (const name of ["old.txt", "plan.txt", "gone.txt"]) writeFileSync(file(name), "not mine");
  for (const args of ["init -q", "add .", "-c user.name=Ada -c user.email=a@b.c commit -qm Begin"])
    execFileSync("git", args.split(" "), { cwd: folders.root });
  // Each file has 42,000 characters. All three come to about 31,500 tokens at four characters
  // each, far more than the window of 18,000, so reading them forces a shortening.
  for (const part of [1, 2, 3]) writeFileSync(file(`big${part}.txt`), "some words in a line\n".repeat(2000));
  const options = { context_size: 18_000 };
  const id = await client.createSession("Begin", folders.root, { ...allowed, ...options });
  await client.finish(id);
  await followUp(id, rule, options);
  await followUp(id, "Read it", options);
  const events = await followUp(id, "Replace old.txt", options);

  const opening = String(model.requests.at(-1)?.messages[1]?.content);
  for (const kept of ["Begin", rule, "Build the ark (in_progress)", "SUMMARY"])
    expect(opening).toContain(kept);
  // Only ark.txt was written with a tool; the other three were changed by the shell command, and
  // one of them no longer exists.
  for (const name of ["ark", "made", "moved", "gone"]) expect(opening).toContain(`- ${name}.txt`);
  expect(opening).not.toContain("Half a summ");
  // It was read, but the agent no longer sees that.
  expect(ofType(events, "tool_result").at(-1)?.output).toContain("haven't read");
  // The refusal must come before the write, not after it.
  expect(readFileSync(file("old.txt"), "utf8")).toBe("not mine");
});

test("whoever goes back to before long work goes on with all that was said until then", async () => {
  await start((body, index) => {
    if (isSummary(body)) return { text: "SUMMARY" };
    // The script reports how large the prompt was: a flat 3000 and a token for every four
    // characters. The window of 16,000 is therefore full at about 52,000 characters of messages.
    const promptTokens = 3000 + Math.round(JSON.stringify(body.messages).length / 4);
    if (textOf(body.messages.at(-1)).includes("How"))
      return { text: "With a queue, or with a table.", promptTokens };
    return index < 20 ? { ...shell(`seq ${index} 2000`), promptTokens } : { text: "Done.", promptTokens };
  });
  const options = { ...goOn, context_size: 16_000 };
  const id = await client.createSession("How?", folders.root, options);
  await client.finish(id);
  // Ids chosen here, so that the copy can name the prompt before which it ends and the test knows
  // the copy's own id.
  const [prompt, copy] = [randomUUID(), randomUUID()];
  await followUp(id, "Take the table", { ...options, id: prompt });
  // Makes sure that the long work was in fact summed up; without that, the copy would prove
  // nothing.
  expect(JSON.stringify(model.requests.at(-1))).toContain("SUMMARY");

  expect((await client.send(at(id, "copy"), { id: copy, before: prompt })).status).toBe(204);
  await followUp(copy, "Take the queue", options);
  // Neither the summary nor "Take the table" is there: the copy has the words themselves from
  // before that prompt, though the original has lost them.
  expect(model.requests.at(-1)?.messages.slice(1).map(textOf)).toEqual([
    '"How?"',
    '"With a queue, or with a table."',
    '"Take the queue"',
  ]);
});

test("a result that the window can't hold is seen in part, instead of being read for ever", async () => {
  await start((body) => {
    if (isSummary(body)) return { text: "SUMMARY" };
    const sent = JSON.stringify(body.messages);
    const promptTokens = 3000 + Math.round(sent.length / 4);
    // Tested before the rows, because the refusal comes in a conversation that may still show
    // them; the other way round, the script would try to write for ever.
    if (sent.includes("haven't read")) return { text: "Seen.", promptTokens };
    // What was left out of it must not be replaced.
    if (sent.includes("row 1 ")) return { calls: [["write_file", { path: "a.txt", content: "" }]] };
    const calls = ["a.txt", "b.txt"].map((path): [string, object] => ["read_file", { path }]);
    return { calls, promptTokens };
  });
  // About 55,900 characters a file, or some 14,000 tokens. One would nearly fill the window of
  // 16,000, and both are asked for at once.
  const rows = Array.from({ length: 1900 }, (_, index) => `row ${index} some words in a line`).join("\n");
  for (const name of ["a.txt", "b.txt"]) writeFileSync(file(name), rows);
  const events = await client.finish(
    await client.createSession("Read", folders.root, { ...allowed, context_size: 16_000 }),
  );
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe("Seen.");
  expect(model.requests).toHaveLength(4);
  expect(JSON.stringify(model.requests.at(-1)).length / 4).toBeLessThan(16_000);
});

// The last item of a row is laid over the bad text, so it can add a reason for ending or turn the
// reply into an error.
test.each<[string, string, ScriptedReply?]>([
  ["goes on with the work", '<tool_call>{"name":"read_file"}</tool_call>'],
  ["goes on with the conversation", "[call] read_file {}"],
  ["finds no end", "and so on ".repeat(5000)],
  ["a filter stops", "Half a summ", { finish: "content_filter" }],
  ["a filter refuses", "Not allowed", { status: 400, error: "Filtered by the content policy" }],
])("a summary that %s is none", async (_, bad, more) => {
  await start((body, index) => {
    // Bad summaries go on until a request speaks of the last attempt. The test thus also needs the
    // service to ask again in other words, not just to repeat itself.
    if (isSummary(body))
      return JSON.stringify(body).includes("last attempt") ? { text: "SUMMARY" } : { text: bad, ...more };
    const promptTokens = 3000 + Math.round(JSON.stringify(body.messages).length / 4);
    return index < 12 ? { ...shell(`seq ${index} 3000`), promptTokens } : { text: "Done." };
  });
  await client.finish(
    await client.createSession("Count", folders.root, { ...allowed, context_size: 16_000 }),
  );
  const opening = String(model.requests.at(-1)?.messages[1]?.content);
  expect(opening).toContain("SUMMARY");
  expect(opening).not.toContain(bad);
});

test("one long paste doesn't cost the user's other words", async () => {
  // The paste has 180,000 characters, and all 59 rules together about 13,500. The limit below is
  // 76,800, so the paste can't stay whole but the rules can.
  const state = emptyHistory(
    Array.from({ length: 60 }, (_, index) => {
      const words = index === 7 ? "log line\n".repeat(20_000) : `Rule ${index}: ${"it matters ".repeat(20)}`;
      return { ...userMessage(words), said: [words] };
    }),
  );
  const rules = state.entries.flatMap(({ said = [] }) => said).filter((words) => words.startsWith("Rule"));
  const entries = await compactConversation(state, 32_000, texts, async () => "SUMMARY");
  const kept = entries.map(({ content }) => String(content)).join("\n");
  // Compares lists instead of counting, so that a failure names the rules that were lost.
  expect(rules.filter((rule) => !kept.includes(rule))).toEqual([]);
  expect(kept.length).toBeLessThan(32_000 * 4 * 0.6);
});

test("what the user answers to a question outlasts every shortening, word for word", async () => {
  const answer = `Which records?\n→ NEVER delete a customer record. ${"Others write there. ".repeat(40)}`;
  const state = emptyHistory();
  // Goes through a step as the history expects it: the call, its result, then the close. Each
  // leaves two entries, the assistant's and the tool's, so the answer is entry 1 and the first
  // file read is entry 3.
  const step = (name: string, output: string) => {
    const call = { id: randomUUID(), type: "function" as const, function: { name, arguments: "{}" } };
    applyStep(state, { add: [{ role: "assistant", content: null, tool_calls: [call] }], begun: 1 });
    applyStep(state, { result: { call: 0, output } });
    applyStep(state, { close: "" });
  };
  step("ask_user", answer);
  for (let index = 0; index < 30; index++) step("read_file", "some words in a line\n".repeat(150));
  // The lighter way comes first: texts of tools are cut while the entries stay. The answer came
  // from a tool too, yet must be left whole.
  const { entries: lighter, isEnough } = cutTexts(state.entries, 25_000, 40_000, texts.cut);
  expect(isEnough).toBe(true);
  expect(lighter[1]?.content).toBe(answer);
  expect(lighter[3]?.content).toContain("left out");
  const entries = await compactConversation(state, 16_000, texts, async () => "SUMMARY");
  expect(entries[0]?.content).toContain(answer);
});

test("the latest images that the user has shown outlast every shortening", async () => {
  // The name serves as the image's data, so the pattern below can read from the entries which
  // images are left.
  const shown = (name: string) => ({
    ...userMessage(`See ${name}`, [{ media_type: "image/png", data: name }]),
    said: [`See ${name}`],
  });
  const filler = { role: "assistant" as const, content: "words ".repeat(20_000) };
  let state = emptyHistory([shown("first"), filler, shown("second"), shown("third"), filler]);
  // The second round shortens what the first has made. Images that were carried over once have to
  // be recognised again, or they would be lost here.
  for (let round = 0; round < 2; round++) {
    const entries = await compactConversation(state, 16_000, texts, async () => "SUMMARY");
    const images = JSON.stringify(entries).match(/(?<=base64,)\w+/g);
    expect(images).toEqual(["second", "third"]);
    state = emptyHistory([...entries, filler]);
  }
});

test("a window that hardly holds the instructions is told of once", async () => {
  await start((body, index) => {
    if (isSummary(body)) return { text: "SUMMARY" };
    return index < 9 ? { calls: [["list_dir", { path: `${index}` }]] } : { text: "Done." };
  });
  const events = await client.finish(
    await client.createSession("Go", folders.root, { ...allowed, context_size: 2048 }),
  );
  // Comparing the whole list proves that it is said once, although up to ten requests meet the
  // same small window.
  expect(ofType(events, "intent").map(({ text }) => text)).toEqual([
    expect.stringMatching(/2,048 tokens is hardly enough.*OLLAMA_CONTEXT_LENGTH/),
  ]);
});

test("old results go first, all at once, before anything is summed up", async () => {
  await start((body, index) => {
    if (isSummary(body)) return { text: "SUMMARY" };
    if (index === 40) return { text: "Done." };
    const size = JSON.stringify(body.messages).length / 4;
    return { calls: [["read_file", { path: `${index}.txt` }]], promptTokens: Math.round(size) };
  });
  // Each file begins with a line of its own, so the last request shows whether the oldest result
  // can still be recognised after the cut.
  for (let index = 0; index < 40; index++)
    writeFileSync(file(`${index}.txt`), `file ${index}\n${"some words in a line\n".repeat(150)}`);
  await client.finish(await client.createSession("Read", folders.root, { ...allowed, context_size: 50_000 }));
  const last = JSON.stringify(model.requests.at(-1)?.messages);
  expect(last).not.toContain("SUMMARY");
  expect(last).toContain("left out");
  expect(last).toContain("file 0");
});

test("from turn to turn, requests begin with the same bytes, whatever has changed", async () => {
  // Only Date is faked; the timers stay real, because the service and the streams need them to get
  // on.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date("2030-01-01T12:00:00Z") });
  await start(({ messages }) =>
    messages.at(-1)?.role === "user" ? { calls: [["list_dir", {}]] } : { text: "Done." },
  );
  const id = await client.createSession("Build", folders.root, allowed);
  await client.finish(id);
  writeFileSync(file("AGENTS.md"), "Use tabs.");
  vi.setSystemTime(new Date("2030-01-02T12:00:00Z"));
  await followUp(id, "Why?", { mode: "ask" });
  await followUp(id, "Now do it", { mode: "build" });
  await followUp(id, "More");
  vi.useRealTimers();

  // Without the closing bracket, a longer list can begin with a shorter one: "[a,b" begins with
  // "[a", but "[a,b]" doesn't begin with "[a]". Tools stand in front, so a change in them would
  // show as well.
  const sent = model.requests.map(({ tools, messages }) => JSON.stringify([tools, ...messages]).slice(0, -1));
  for (const [index, request] of sent.slice(1).entries())
    expect(request.startsWith(sent[index] ?? "")).toBe(true);
  // Each turn makes two requests, the second ending in a tool's result. The gaps skip those and
  // the whole first turn, which leaves requests 2, 4 and 6: the prompts of the three later turns.
  const [, , ask, , build, , more] = model.requests.map(({ messages }) => String(messages.at(-1)?.content));
  for (const news of ["Use tabs.", "2030-01-02", "Answer the question from the code"])
    expect(ask).toContain(news);
  expect(build).toContain("Carry the change through");
  // News is told once. It stands in the earlier prompt, which is still sent, and "More" below has
  // nothing added at all.
  expect(build).not.toContain("Use tabs.");
  expect(more).toBe("More");
});

test("in a mode that only looks, tools of an earlier mode do nothing", async () => {
  // Request 0 is the whole first turn, so request 1 opens the one in ask mode. The model calls the
  // shell there regardless, and gets a failed result that names a tool it can use.
  await start((_, index) => (index === 1 ? shell("touch made") : { text: "Done." }));
  const id = await client.createSession("Build", folders.root, allowed);
  await client.finish(id);
  const events = await followUp(id, "Why?", { mode: "ask" });
  expect(ofType(events, "tool_result")).toMatchObject([
    { ok: false, output: expect.stringContaining("read_file") },
  ]);
});
