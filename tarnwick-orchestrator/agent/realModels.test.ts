/** What model servers and models really send, however odd. */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterEach, expect, test } from "vitest";
import { inOrder, type ScriptedModel, type ScriptedReply } from "../testing/scriptedModel.ts";
import { startScriptedService } from "../testing/scriptedService.ts";
import { ofType, type TestClient, type TestFolders } from "../testing/testService.ts";

let folders: TestFolders;
let model: ScriptedModel;
let client: TestClient;
/**
 * Until a first `start` has succeeded, `afterEach` needs something harmless to call.
 */
let stop = async () => {};

/**
 * Fills the variables that `file` and `run` read, so it comes first in a test. Files are written
 * after it, as the root folder is known only then.
 */
async function start(script: Parameters<typeof startScriptedService>[0]): Promise<void> {
  ({ folders, model, client, stop } = await startScriptedService(script));
}
afterEach(() => stop());

const file = (name: string) => path.join(folders.root, name);
const run = async (more: object = {}) => client.finish(await client.createSession("Go", folders.root, more));

/**
 * `arguments` is a JSON text inside the JSON, as chat completions have it. `more` lays `index` and
 * `id` beside the function, so each case decides what a server tells of them.
 */
const call = (name: string, args: object, more: object = {}) => ({
  type: "function",
  function: { name, arguments: JSON.stringify(args) },
  ...more,
});
/**
 * Each file holds its own name, so two calls that got mixed up would show in the contents.
 */
const write = (name: string) => ["write_file", { path: name, content: name }] as const;

// Pieces of a streamed call belong together by `index`. Here that alone isn't enough: in the first
// case both calls have index 0 and only the ids differ, in the second there is no index, and in
// the third a later piece repeats the name, which must not be appended to itself.
test.each([
  [
    "under the same index",
    [
      { tool_calls: [call(...write("a"), { index: 0, id: "1" })] },
      { tool_calls: [call(...write("b"), { index: 0, id: "2" })] },
    ],
  ],
  [
    "without an index",
    [{ tool_calls: [call(...write("a"), { id: "1" }), call(...write("b"), { id: "2" })] }],
  ],
  [
    "with the name in every piece",
    [
      { tool_calls: [call(...write("a"), { index: 0, id: "1" })] },
      { tool_calls: [{ index: 0, id: "1", function: { name: "write_file", arguments: "" } }] },
      { tool_calls: [call(...write("b"), { index: 1, id: "2" })] },
    ],
  ],
])("several calls arrive %s", async (_, deltas) => {
  await start(inOrder({ deltas }, { text: "Done." }));
  const events = await run();
  expect(ofType(events, "tool_result").map(({ ok }) => ok)).toEqual([true, true]);
  expect([readFileSync(file("a"), "utf8"), readFileSync(file("b"), "utf8")]).toEqual(["a", "b"]);
});

test("arguments of the wrong form but with a clear meaning are taken", async () => {
  // A list encoded twice: `items` reaches the tool as a text that holds JSON.
  const items = JSON.stringify([{ title: "One", status: "pending" }]);
  await start(
    inOrder(
      {
        calls: [
          ["read_file", { path: "a.txt", view_range: "[2, 2]" }],
          ["grep", { pattern: "b", glob: null, context: "0", ignore_case: "true" }],
          ["todos", { items }],
        ],
      },
      { text: "Done." },
    ),
  );
  writeFileSync(file("a.txt"), "a\nB\nc\n");
  const events = await run();
  expect(ofType(events, "tool_result").map(({ output }) => output)).toEqual([
    expect.stringContaining("2\tB"),
    expect.stringContaining("a.txt:2:B"),
  ]);
  expect(ofType(events, "todos")).toHaveLength(1);
});

test.each<[string, string, string]>([
  ["with its line ends as they are", '{"path": "a", "content": "\\"1\\"\n\t2"}', '"1"\n\t2'],
  ["as a record", '{"path": "a", "content": {"b": null, "c": [null]}}', '{"b":null,"c":[null]}'],
])("a text that comes %s is written whole", async (_, args, text) => {
  // Written by hand instead of with `call`, whose `JSON.stringify` would escape the raw line break
  // and tab. Strict JSON forbids both inside a string, and that is the point of the first case.
  const deltas = [{ tool_calls: [{ index: 0, id: "1", function: { name: "write_file", arguments: args } }] }];
  await start(inOrder({ deltas }, { text: "Done." }));
  await run();
  const written = readFileSync(file("a"), "utf8");
  // How a record is spaced in the file is left open, so it is parsed and written again before
  // comparing. A plain text has to match character by character.
  expect(text.startsWith("{") ? JSON.stringify(JSON.parse(written)) : written).toBe(text);
});

test("no server gets half a character, wherever a text was cut", async () => {
  await start(inOrder({ calls: [["read_file", { path: "a.txt" }]] }, { text: "Done." }));
  // Each rocket takes two UTF-16 units. The "x" moves them to odd offsets, so that a cut after an
  // even number of units would split one: after 2 units there is the "x" and half a rocket.
  writeFileSync(file("a.txt"), `x${"🚀".repeat(2000)}`);
  await run();
  // The second request ends with the tool's result, which is what the server would have to parse.
  const result = String(model.requests[1]?.messages.at(-1)?.content);
  expect(result).toContain("🚀");
  expect(result.isWellFormed()).toBe(true);
});

test("a call that was cut off doesn't spoil the conversation for strict servers", async () => {
  // The text stops inside a string, without closing quote or brace, and `finish: "length"` below
  // says that the limit on tokens was the reason.
  const broken = { function: { name: "write_file", arguments: '{"path": "a.txt", "content": "half' } };
  const deltas = [{ tool_calls: [{ index: 0, id: "1", ...broken }] }];
  await start(inOrder({ deltas, finish: "length" }, { text: "Too long." }));
  const events = await run();
  expect(ofType(events, "tool_result")[0]?.output).toContain("cut off");
  expect(existsSync(file("a.txt"))).toBe(false);
  // The assistant's call goes back to the server with the next request. Its broken arguments are
  // replaced by an empty object there, so that the history holds valid JSON and the result still
  // has its call.
  const sent = model.requests[1]?.messages.flatMap((message) =>
    message.role === "assistant" ? (message.tool_calls ?? []) : [],
  );
  expect(sent).toMatchObject([{ function: { name: "write_file", arguments: "{}" } }]);
});

test.each<[string, ScriptedReply]>([
  ["ends without a reason", { text: "Hello.", finish: "" }],
  [
    "comes in one piece",
    {
      whole: {
        type: "application/json",
        body: JSON.stringify({ choices: [{ message: { role: "assistant", content: "Hello." } }] }),
      },
    },
  ],
])("an answer that %s is taken as it is", async (_, reply) => {
  await start(inOrder(reply));
  expect(ofType(await run(), "agent_completed")[0]?.summary).toBe("Hello.");
  // The script has one reply, and one request is all there may be: neither form counts as a
  // failure worth another try.
  expect(model.requests).toHaveLength(1);
});

test("a web page is no answer, and asking again wouldn't help", async () => {
  // The same page would come for every request, so a second try would show in the count below.
  await start(() => ({ whole: { type: "text/html; charset=utf-8", body: "<h1>Sign in</h1>" } }));
  expect(ofType(await run(), "agent_failed")[0]?.error).toMatch(/^A web page came .* Settings → Models\.$/);
  expect(model.requests).toHaveLength(1);
});

test("a refusal is the answer", async () => {
  await start(inOrder({ deltas: [{ refusal: "I can't help " }, { refusal: "with that." }] }));
  expect(ofType(await run(), "agent_completed").at(-1)?.summary).toBe("I can't help with that.");
});

test("a model that says nothing, even when asked again, has failed", async () => {
  // Neither text nor calls. The count of 2 below is the first request and the one time that it is
  // asked again.
  await start(() => ({ finish: "stop" }));
  expect((await run()).at(-1)).toMatchObject({ type: "agent_failed", agent_id: null });
  expect(model.requests).toHaveLength(2);
});

test("one image that a server refuses takes only older ones with it", async () => {
  const images: number[] = [];
  await start(({ messages }, index) => {
    // Counts the images in the whole conversation by their base64 data, so `images` records how
    // many each request carried.
    const shown = JSON.stringify(messages).match(/(?<=base64,)\w+/g) ?? [];
    images.push(shown.length);
    if (shown.some((data) => data.length > 100)) return { status: 400, error: "image exceeds 5 MB maximum" };
    const names = ["a.png", "large.png", "a.png"];
    const seen = messages.filter(({ role }) => role === "tool").length;
    return seen < names.length
      ? { calls: [["view_image", { path: names[seen] }]] }
      : { text: `Done ${index}` };
  });
  writeFileSync(path.join(folders.root, "a.png"), "small");
  // 250 bytes give more than 300 characters of base64, above the 100 that the script allows;
  // "small" stays far below.
  writeFileSync(path.join(folders.root, "large.png"), "large".repeat(50));
  await client.finish(await client.createSession("Look", folders.root, { permission: "full-auto" }));
  // The third request has both images and is refused. The fourth has dropped the older one, but
  // the large one is still there, so it is refused too. The fifth has none and passes, and the
  // sixth shows the image that was viewed afterwards: a refusal doesn't end the use of images.
  expect(images).toEqual([0, 1, 2, 1, 0, 1]);
});

test("a result that the server's filter refuses is left out, and the answer follows the notice of it", async () => {
  await start(({ messages }) => {
    const result = messages.find(({ role }) => role === "tool")?.content;
    if (!result) return { calls: [["read_file", { path: "a.txt" }]] };
    // The script refuses as long as the words of the file are in the result, so it answers only
    // once they have been taken out.
    const isRefused = String(result).includes("child process");
    return isRefused
      ? { status: 400, error: "content_filter: the prompt was filtered" }
      : { text: "It went on." };
  });
  writeFileSync(path.join(folders.root, "a.txt"), "kill the child process");
  const events = await client.finish(await client.createSession("Look", folders.root));
  const notice = events.findIndex(({ type }) => type === "intent");
  // The refused round is marked as retracted just before the notice, and the only text after the
  // notice is the new answer.
  expect(events[notice - 1]).toMatchObject({ type: "round_summary", retracted: true });
  expect(events.slice(notice).flatMap((event) => (event.type === "token" ? [event.text] : []))).toEqual([
    "It went on.",
  ]);
});

test("who is told when to come back comes back, however many were served before", async () => {
  // Twelve refusals in a row, so a small fixed number of tries would give up too early. The wait
  // of 5 ms that the message names keeps the test quick.
  await start((_, index) =>
    index < 12 ? { status: 429, error: "Rate limit reached. Please try again in 5ms." } : { text: "Served." },
  );
  const events = await client.finish(await client.createSession("Go", folders.root));
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe("Served.");
});

test("a model that can't see images goes on without them", async () => {
  await start(({ messages }, index) => {
    if (index === 0) return { calls: [["view_image", { path: "a.png" }]] };
    // Refuses as long as any image is in the conversation, also one from an earlier step, so
    // leaving it out of the newest message alone wouldn't do.
    if (JSON.stringify(messages).includes("image_url"))
      return { status: 400, error: "This model does not support image input." };
    return { text: "I can't see it." };
  });
  writeFileSync(file("a.png"), "not looked at");
  expect(ofType(await run(), "agent_completed").at(-1)?.summary).toBe("I can't see it.");
});

test("a busy model doesn't end the agent while the conversation is shortened", async () => {
  let refusals = 1;
  await start(({ messages, tools }, index) => {
    // A request without tools is the one that asks for a summary. It is refused once and then
    // answered.
    if (!tools) return refusals-- > 0 ? { status: 429 } : { text: "SUMMARY" };
    // 40,000 tokens are reported for a window of 30,000, which makes the agent shorten the
    // conversation after its first step.
    return messages.length < 3 && index === 0
      ? { calls: [["list_dir", {}]], promptTokens: 40_000 }
      : { text: "Done." };
  });
  const events = await run({ context_size: 30_000 });
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe("Done.");
});

test("a window that nobody told of is found out by its refusals", async () => {
  // In characters of the JSON, not in tokens.
  const fits = 30_000;
  await start(({ messages, tools }, index) => {
    if (JSON.stringify(messages).length > fits) {
      return { status: 400, error: "The request exceeds the available context size." };
    }
    if (!tools) return { text: "SUMMARY" };
    // One token is reported whatever was sent, so the count gives no hint and only the refusals
    // tell the size. The file has 6,300 characters: five results that hold it whole are more than
    // `fits`.
    return index < 8 ? { calls: [["read_file", { path: "a.txt" }]], promptTokens: 1 } : { text: "Done." };
  });
  writeFileSync(file("a.txt"), "some words in a line\n".repeat(300));
  expect(ofType(await run(), "agent_completed").at(-1)?.summary).toBe("Done.");
});

test("a model that goes round in a circle is told so, and stopped when it doesn't listen", async () => {
  await start(() => ({ calls: [["read_file", { path: "none.txt" }]] }));
  expect((await run()).at(-1)).toMatchObject({
    type: "agent_failed",
    error: expect.stringContaining("same"),
  });
  // `Repetition` lets nine repeats follow the first step; the tenth step ends the agent.
  expect(model.requests).toHaveLength(10);
  // The hint comes after the third equal step, so the fourth request is the first to carry it.
  expect(JSON.stringify(model.requests[3]?.messages)).toContain("exactly this 3 times");
});

test("the tools are described in a way that every server accepts", async () => {
  await start(inOrder({ text: "Hello." }));
  await run();
  const schemas = JSON.stringify(model.requests[0]?.tools);
  // JSON Schema allows `prefixItems` and a boolean `items`, but not every server takes them. A new
  // tool whose parameters bring them in fails here.
  expect(schemas).not.toMatch(/prefixItems|"items":(false|true)|9007199254740991/);
});
