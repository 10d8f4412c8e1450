/** What real model servers do, through the whole chain: server, gateway, agent. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import type { ServerResponse } from "node:http";
import path from "node:path";
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { mannersOf, newManners } from "../../src/lib/modelChat/manners.ts";
import { requestTokens } from "../../src/lib/modelChat/usage.ts";
import type { SessionEvent } from "../../src/lib/sessionEvents.ts";
import {
  ofType,
  startTestService,
  type TestClient,
  testFolders,
} from "../../tarnwick-orchestrator/testing/testService.ts";
import { type ReceivedRequest, startModelServer } from "../testing/modelServer.ts";
import { startTestControlPlane, type TestControlPlane } from "../testing/testControlPlane.ts";

/**
 * Open to any member, because the behaviours below look for ones that only some servers know, such
 * as `reasoning_content` or `thinking_blocks`.
 */
type Message = Record<string, unknown> & {
  role: string;
  content?: unknown;
  tool_calls?: Record<string, unknown>[];
};
interface Asked {
  body: Record<string, unknown> & { messages: Message[]; tools?: unknown[] };
  /** Requests of this task before this one. */
  index: number;
  /** The file has been written. */
  isDone: boolean;
  /**
   * Still open when a behaviour gets it. A behaviour that neither ends nor destroys it leaves the
   * answer to the server in `beforeAll`.
   */
  reply: ServerResponse;
}
/** Answers a request; what it leaves alone is answered as usual. */
type Behaviour = (asked: Asked) => unknown;

/**
 * Shared by the whole file: the server started below looks up the behaviour and the count anew for
 * each request. A test has to set them before it creates or continues a session, and two tests
 * can't run side by side, since one would answer the other's requests.
 */
let behaviour: Behaviour;
let count: number;
let upstream: Awaited<ReturnType<typeof startModelServer>>;
let cloud: TestControlPlane;
let service: Awaited<ReturnType<typeof startTestService>>;
let client: TestClient;
const folders = testFolders();
beforeAll(async () => {
  // `index` is taken as the request arrives and counts from the last reset of `count`. `isDone` is
  // true as soon as any message carries a tool's result, even a failed one, since nothing here
  // looks at the file itself.
  upstream = await startModelServer(async ({ body }: ReceivedRequest, reply) => {
    const asked = { body: body as unknown as Asked["body"], index: count++, reply };
    const isDone = asked.body.messages.some(({ role }) => role === "tool");
    await behaviour({ ...asked, isDone });
    // `end` sets `writableEnded` at once, so a reply that was answered or broken off gets nothing
    // more. An untouched one takes the usual course: the call of write_file first, "Done." after
    // its result. A behaviour that keeps a reply open must return a promise that lasts until it
    // closes, or this answer would be written into it.
    if (!reply.writableEnded && !reply.destroyed) send(reply, isDone ? { content: "Done." } : CALL);
  });
  cloud = await startTestControlPlane({ models: { url: upstream.url } });
  const { apiToken } = await cloud.signUp("Ada");
  service = await startTestService(folders, cloud.url, { firstRetryMs: 5 }, apiToken);
  client = service.client;
});
// From the asking end to the answering one: the service sends requests to the control plane, which
// sends them on to the model server. The folders go once nothing uses them any more.
afterAll(async () => {
  await service.stop();
  await Promise.all([cloud.close(), upstream.close()]);
  folders.remove();
});

const ARGS = '{"path":"a.txt","content":"hi"}';
const called = (args: unknown = ARGS) => ({ name: "write_file", arguments: args });
/**
 * `more` adds what stands beside the function. Leaving out `index` or `id`, or giving null, makes
 * the incomplete calls that some cases need.
 */
const call = (more: object = {}, args: unknown = ARGS) => ({ function: called(args), ...more });
const CALL = { tool_calls: [call({ index: 0, id: "1", type: "function" })] };

/**
 * One event of a server-sent stream; the empty line ends it. A string goes out as it is, which the
 * closing `[DONE]` needs: as JSON it would stand in quotes.
 */
const line = (value: unknown) => `data: ${typeof value === "string" ? value : JSON.stringify(value)}\n\n`;
const piece = (delta: object, finish_reason: string | null = null) =>
  line({ model: "m", choices: [{ index: 0, delta, finish_reason }] });
const stream = (reply: ServerResponse, body: string) =>
  reply.writeHead(200, { "content-type": "text/event-stream" }).end(body);
/**
 * Each delta becomes an event of its own, so a text given in parts arrives in parts. The stream
 * ends with "stop" also when it held tool calls, so they have to be found in the deltas and not by
 * the reason for the end.
 */
const send = (reply: ServerResponse, ...deltas: object[]) =>
  stream(reply, deltas.map((delta) => piece(delta)).join("") + piece({}, "stop") + line("[DONE]"));
const refuse = (reply: ServerResponse, status: number, body: unknown, headers = {}) =>
  reply.writeHead(status, headers).end(typeof body === "string" ? body : JSON.stringify(body));
const error = (message: string, more = {}) => ({ error: { message, ...more } });

/** Calls in a form of their own. */
const calls =
  (...deltas: object[]): Behaviour =>
  ({ isDone, reply }) =>
    !isDone && send(reply, ...deltas);
/**
 * Cuts the text after 7 characters, so that a longer mark at its start is spread over two events.
 * A reader that looks at single events wouldn't recognise it.
 */
const writes = (text: string): Behaviour => calls({ content: text.slice(0, 7) }, { content: text.slice(7) });
/** Refuses requests that hold something. */
const refuses =
  (isRefused: (asked: Asked) => unknown, message: string, status = 400): Behaviour =>
  (asked) =>
    isRefused(asked) && refuse(asked.reply, status, error(message));
/**
 * Only the first request since `count` was reset meets this. When the same thing is asked again,
 * the usual answer follows.
 */
const once =
  (answer: (reply: ServerResponse) => unknown): Behaviour =>
  ({ index, reply }) =>
    index === 0 && answer(reply);
/**
 * The model's own latest call as it comes back in the history. From it a case can tell whether
 * signatures or thoughts were kept, left out or moved.
 */
const lastCall = ({ body }: Asked) => body.messages.findLast((message) => message.tool_calls);

/** Says this when the work is done. */
const says =
  (...texts: string[]): Behaviour =>
  ({ isDone, reply }) =>
    isDone && send(reply, ...texts.map((content) => ({ content })));

const seen = ({ body }: Asked) => body.messages.filter(({ role }) => role === "tool").length;

test.each<[string, Behaviour]>([
  [
    "takes one call at a time",
    refuses(
      ({ body }) => body.messages.some(({ tool_calls = [] }) => tool_calls.length > 1),
      "This model only supports single tool-calls at once!",
      500,
    ),
  ],
  [
    "thinks or calls tools, but not both",
    refuses(
      ({ body }) => body.tools && body.reasoning_effort !== "none",
      "Function tools with reasoning_effort are not supported. Use /v1/responses or set reasoning_effort to 'none'.",
    ),
  ],
  [
    "has other words for the effort",
    refuses(
      ({ body }) => body.reasoning_effort,
      'invalid reasoning value: "high" (must be "medium", "low", or "none")',
    ),
  ],
])("several calls and much thinking go well with a server that %s", async (_, does) => {
  const two = { tool_calls: [0, 1].map((index) => call({ index, id: `${index}` }, ARGS)) };
  // A refusal returns the reply, which is truthy, so the two calls aren't sent after it. They are
  // sent while the history holds no result; with both results there, `seen` is 2 and the usual
  // "Done." ends the task.
  [count, behaviour] = [
    0,
    (asked) => does(asked) || (!asked.reply.writableEnded && seen(asked) === 0 && send(asked.reply, two)),
  ];
  // Changed in place, because the gateway's model server holds on to the object that `mannersOf`
  // gave it. Without the reset, what was learnt from one case would shape the first request of the
  // next, and its refusal might never be met.
  Object.assign(mannersOf(upstream.url), newManners());
  const options = { model_class: "auto", reasoning_effort: "high" };
  const events = await client.finish(await client.createSession("Write twice", folders.root, options));
  expect(ofType(events, "agent_completed").at(-1)?.summary, JSON.stringify(events.at(-1))).toBe("Done.");
  // Exactly two: a request that is refused and sent again in another form must not carry a call
  // out twice.
  expect(ofType(events, "tool_result")).toHaveLength(2);
});

/**
 * Each case completes the sentence "an agent does its work with a server that ..." and has to lead
 * to the same end: one call carried out, "hi" in the file and "Done." as the summary. A behaviour
 * covers just its oddity; where it returns without answering, the usual answer does the rest.
 */
const works: [string, Behaviour][] = [
  ["answers as the protocol says", () => {}],
  ["gives calls no number and no id", calls({ tool_calls: [call()] })],
  ["numbers calls null, with an empty id", calls({ tool_calls: [call({ index: null, id: "" })] })],
  ["sends arguments as a record", calls({ tool_calls: [call({ id: "1" }, JSON.parse(ARGS))] })],
  ["loses the last brace of a call", calls({ tool_calls: [call({ id: "1" }, ARGS.slice(0, -1))] })],
  ["closes a call twice", calls({ tool_calls: [call({ id: "1" }, `${ARGS}}`)] })],
  ["calls functions the old way", calls({ function_call: called() })],
  [
    "cuts arguments into letters",
    calls(
      { tool_calls: [call({ index: 0, id: "1" }, "")] },
      ...[...ARGS].map((letter) => ({ tool_calls: [{ index: 0, function: { arguments: letter } }] })),
    ),
  ],
  ["tells every call twice", calls(CALL, CALL)],
  [
    "puts the calls beside the words",
    ({ isDone, reply }) =>
      !isDone &&
      stream(
        reply,
        line({
          choices: [
            { index: 0, delta: { content: "I'll do it." } },
            { index: 1, delta: CALL },
          ],
        }) +
          piece({}, "tool_calls") +
          line("[DONE]"),
      ),
  ],
  [
    "leaves calls in the text, tagged",
    writes(`<tool_call>\n{"name":"write_file","arguments":${ARGS}}\n</tool_call>`),
  ],
  [
    "leaves calls in the text, with parameters",
    writes(
      "<function=write_file><parameter=path>a.txt</parameter><parameter=content>\nhi\n</parameter></function>",
    ),
  ],
  ["leaves calls in the text, as a function's record", writes(`<function=write_file>${ARGS}</function>`)],
  [
    "leaves calls in the text, as an invocation",
    writes(
      '<invoke name="write_file"><parameter name="path">a.txt</parameter><parameter name="content">hi</parameter></invoke>',
    ),
  ],
  ["leaves calls in the text, as a list", writes(`[TOOL_CALLS][{"name":"write_file","arguments":${ARGS}}]`)],
  ["leaves calls in the text, bare", writes(`{"name":"write_file","parameters":${ARGS}}`)],
  [
    "has a model that calls between its words",
    writes(`Sure, I'll do it:\n\`\`\`json\n{"name":"write_file","arguments":${ARGS}}\n\`\`\`\nThat's all.`),
  ],
  [
    "leaves thoughts in the text",
    ({ isDone, reply }) => isDone && send(reply, { content: "<thi" }, { content: "nk>Hm</think>\n\nDone." }),
  ],
  [
    "leaves only the end of thoughts in the text",
    ({ isDone, reply }) =>
      isDone && send(reply, { content: "Hm." }, { content: "\n</thi" }, { content: "nk>\n\nDone." }),
  ],
  [
    "sends thoughts apart",
    ({ isDone, reply }) => isDone && send(reply, { reasoning_content: "Hm" }, { content: "Done." }),
  ],
  [
    "types the parts of its text",
    ({ isDone, reply }) =>
      isDone &&
      send(reply, {
        content: [
          { type: "thinking", thinking: [{ type: "text", text: "Hm" }] },
          { type: "text", text: "Done." },
        ],
      }),
  ],
  [
    "leaves its template's marks in the text",
    says("<|im_start|>assist", "ant\nDone.<|im_", "end|>\n<|im_start|>user"),
  ],
  ["leaves a text's end in the text", says("Done.</", "s>")],
  [
    "leaves calls in the text, between marks",
    writes(
      `<|tool_calls_section_begin|><|tool_call_begin|>functions.write_file:0<|tool_call_argument_begin|>${ARGS}<|tool_call_end|><|tool_calls_section_end|>`,
    ),
  ],
  [
    "leaves calls in the text, in a channel",
    writes(
      `<|channel|>analysis<|message|>Hm<|end|><|start|>assistant<|channel|>commentary to=functions.write_file <|constrain|>json<|message|>${ARGS}<|call|>`,
    ),
  ],
  [
    "can't read a call of its model",
    once((reply) => refuse(reply, 400, error("Failed to call a function. Please adjust your prompt."))),
  ],
  [
    "answers in one piece",
    ({ isDone, reply }) => {
      // The whole answer is one JSON record with a `message` in place of deltas, whether or not
      // the request asked for a stream.
      const message = isDone ? { content: "Done." } : { content: null, tool_calls: [call({ id: "1" })] };
      reply
        .writeHead(200, { "content-type": "application/json" })
        .end(JSON.stringify({ choices: [{ message, finish_reason: "stop" }] }));
    },
  ],
  [
    "ends lines as on another system",
    ({ isDone, reply }) =>
      isDone && stream(reply, (piece({ content: "Done." }) + line("[DONE]")).replaceAll("\n", "\r\n")),
  ],
  [
    "sends signs of life",
    ({ isDone, reply }) =>
      isDone && stream(reply, `: wait\n\n${piece({ content: "Done." })}: wait\n\n${piece({}, "stop")}`),
  ],
  [
    "never says why it ends",
    ({ isDone, reply }) => isDone && stream(reply, piece({ content: "Done." }) + line("[DONE]")),
  ],
  [
    "hangs up behind its last word",
    ({ isDone, reply }) => {
      if (!isDone) return;
      reply.writeHead(200, { "content-type": "text/event-stream" });
      // The reason for the end comes with the last word, but no `[DONE]` follows. The connection
      // is cut 20 ms after the write has gone out, so that the words can arrive before the break.
      reply.write(piece({ content: "Done." }, "stop"), () => setTimeout(() => reply.destroy(), 20));
      // Holds the server's handler until the reply is closed. Otherwise it would find the reply
      // still open within those 20 ms and add its usual answer.
      return new Promise((resolve) => reply.once("close", resolve));
    },
  ],
  [
    "wants the signatures of calls back",
    (asked) =>
      asked.isDone
        ? (lastCall(asked)?.tool_calls?.[0]?.extra_content as { signature?: string } | undefined)
            ?.signature !== "S" && refuse(asked.reply, 400, error("Function call is missing a signature"))
        : send(asked.reply, { tool_calls: [call({ index: 0, id: "1", extra_content: { signature: "S" } })] }),
  ],
  [
    "wants its thoughts back with the calls",
    (asked) =>
      asked.isDone
        ? lastCall(asked)?.reasoning_content !== "Hm" &&
          refuse(asked.reply, 400, error("reasoning_content must be passed back"))
        : send(asked.reply, { reasoning_content: "H" }, { reasoning_content: "m" }, CALL),
  ],
  [
    "wants signatures that another model's calls never had",
    refuses(
      ({ body }) =>
        body.messages.some((message) => message.tool_calls && !message.tool_calls[0]?.extra_content),
      "Function call is missing a thought_signature in functionCall parts. This is required for tools to work.",
    ),
  ],
  [
    "wants them where only its gateway puts them",
    refuses(
      ({ body }) =>
        body.messages.some(
          ({ tool_calls: [first] = [] }) =>
            first && !(first.function as { thought_signature?: string }).thought_signature,
        ),
      "Function call is missing a thought_signature in functionCall parts. This is required for tools to work.",
    ),
  ],
  ["wants a limit for each answer", refuses(({ body }) => !body.max_tokens, "max_tokens: Field required")],
  ["loses its model", once((reply) => refuse(reply, 400, { error: "Model unloaded." }))],
  [
    "refuses to see thoughts again",
    (asked) =>
      asked.isDone
        ? lastCall(asked)?.reasoning &&
          refuse(asked.reply, 400, error("'messages.2' : property 'reasoning' is unsupported"))
        : send(asked.reply, { reasoning: "Hm" }, CALL),
  ],
  [
    "refuses stream_options",
    refuses(({ body }) => body.stream_options, "Extra inputs are not permitted: stream_options", 422),
  ],
  [
    "refuses unknown members without a name",
    ({ body, reply }) =>
      body.stream_options && refuse(reply, 422, { detail: [{ msg: "Extra inputs are not permitted" }] }),
  ],
  [
    "refuses to stream",
    refuses(({ body }) => body.stream, "Your organization must be verified to stream this model."),
  ],
  [
    "knows no system role",
    refuses(({ body }) => body.messages[0]?.role === "system", "System role not supported"),
  ],
  [
    "has no system role, in other words",
    refuses(
      ({ body }) => body.messages[0]?.role === "system",
      "Developer instruction is not enabled for models/small",
    ),
  ],
  [
    "calls no tools while it streams",
    refuses(({ body }) => body.stream, "Tool calling is not supported in streaming mode. Set stream=false."),
  ],
  [
    "wants to hear whose results they are",
    refuses(
      ({ body }) => body.messages.some((message) => message.role === "tool" && message.name !== "write_file"),
      "GenerateContentRequest.contents[2].parts[0].function_response.name: Name cannot be empty.",
    ),
  ],
  [
    "wants thoughts signed that nobody signed",
    (asked) =>
      asked.isDone
        ? lastCall(asked)?.thinking_blocks &&
          refuse(asked.reply, 400, error("messages.1.content.0.thinking.signature: Field required"))
        : send(asked.reply, { thinking_blocks: [{ type: "thinking", thinking: "Hm" }] }, CALL),
  ],
  [
    "refuses empty contents",
    refuses(
      ({ body }) => body.messages.some(({ content }) => content === null),
      "content must be a string, got null",
    ),
  ],
  [
    "is too busy at first",
    once((reply) => refuse(reply, 429, error("Slow down"), { "retry-after": "0.01" })),
  ],
  [
    "tells a limit by the minute as a lack of money",
    once((reply) =>
      refuse(reply, 429, error("You exceeded your current quota, see billing. Please retry in 0.02s.")),
    ),
  ],
  [
    "refuses to see blank texts again",
    (asked) =>
      asked.isDone
        ? lastCall(asked)?.content &&
          refuse(asked.reply, 400, error("text blocks must contain non-whitespace"))
        : send(asked.reply, { content: "\n\n" }, CALL),
  ],
  ["fails at first", once((reply) => refuse(reply, 500, "Internal error"))],
  ["is being loaded", once((reply) => refuse(reply, 503, error("Loading model")))],
  [
    "fails in the middle",
    once((reply) => stream(reply, piece({ content: "I'll" }) + line(error("Overloaded")))),
  ],
  [
    "fails in the middle, in other words",
    once((reply) => stream(reply, line({ object: "error", message: "Overloaded", code: 500 }))),
  ],
  [
    "tells only by its last word that it failed",
    once((reply) => stream(reply, piece({ content: "I'll" }) + piece({}, "error") + line("[DONE]"))),
  ],
  [
    "misses the thoughts of another model",
    refuses(
      ({ body }) => body.messages.some((message) => message.tool_calls && !message.reasoning_content),
      "thinking is enabled but reasoning_content is missing in assistant tool call message at index 2",
    ),
  ],
  [
    "hangs up in the middle of a call",
    once((reply) => {
      reply.writeHead(200, { "content-type": "text/event-stream" });
      // The nine characters are `{"path":"`, so the call breaks off where its first value begins,
      // and no reason for an end is given. The single good result that the test expects shows that
      // the fragment wasn't carried out and the answer was asked for again.
      reply.write(piece({ tool_calls: [call({ index: 0, id: "1" }, ARGS.slice(0, 9))] }), () =>
        setTimeout(() => reply.destroy(), 20),
      );
      return new Promise((resolve) => reply.once("close", resolve));
    }),
  ],
  [
    "ends in the middle of a call",
    once((reply) => stream(reply, piece({ tool_calls: [call({ index: 0, id: "1" }, ARGS.slice(0, 9))] }))),
  ],
  [
    "ends to call a tool, and calls none",
    once((reply) => stream(reply, piece({ content: "Let me write it:" }, "tool_calls") + line("[DONE]"))),
  ],
  [
    "has a filter that dislikes what a tool gave",
    refuses(
      ({ body }) =>
        body.messages.some(({ role, content }) => role === "tool" && /Created/.test(`${content}`)),
      "The response was filtered due to the prompt triggering our content management policy.",
    ),
  ],
];

async function run(does: Behaviour, options = {}): Promise<SessionEvent[]> {
  // Both are set before the session exists, since its first request may come at once.
  [behaviour, count] = [does, 0];
  // Each is met for the first time.
  Object.assign(mannersOf(upstream.url), newManners());
  // `options` come last, so that a test can replace the model class or add such things as a
  // context size.
  const id = await client.createSession("Write hi into a.txt", folders.root, {
    model_class: "auto",
    ...options,
  });
  return client.finish(id);
}
const file = (name: string) => path.join(folders.root, name);

test.each(works)("an agent does its work with a server that %s", async (_, does) => {
  // All cases write into one folder. A file left by the case before would let the check of its
  // content pass without any call.
  rmSync(file("a.txt"), { force: true });
  const events = await run(does);
  // Keeps the output of a failed result, so that a mismatch shows what went wrong. The list must
  // hold one entry: neither a call that is told twice nor a request that is sent again may write
  // twice.
  const results = ofType(events, "tool_result").map(({ output, ok }) => (ok ? "ok" : output));
  expect(ofType(events, "agent_failed").map((event) => event.error)).toEqual([]);
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe("Done.");
  expect(results).toEqual(["ok"]);
  expect(readFileSync(file("a.txt"), "utf8")).toBe("hi");
});

const RECORD = `\`\`\`json\n{"name":"write_file","arguments":${ARGS}}\n\`\`\``;
test.each([
  ["between other words", `I would call it like this:\n${RECORD}\nShall I?`],
  ["alone", RECORD],
])("a call that an answer only shows isn't carried out, %s", async (_, answer) => {
  rmSync(file("a.txt"), { force: true });
  // A record in a code block may be a call or an illustration, so the model is asked about it in a
  // second request, known by these words in its last message. "No." makes it an illustration. In
  // `works` a similar record is carried out, where the server never says no.
  const isQuestion = ({ body }: Asked) => String(body.messages.at(-1)?.content).includes("only an example");
  const show: Behaviour = (asked) => send(asked.reply, { content: isQuestion(asked) ? "No." : answer });
  const events = await run(show);
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe(answer);
  expect(existsSync(file("a.txt"))).toBe(false);
  // One request for the answer and one for the question about it. The summary is the first answer
  // in full, not the "No.".
  expect(count).toBe(2);
});

// The last column lists the `max_tokens` of all requests in order. Without a limit the answer is
// cut twice before 8192 is named; the final entry belongs to the request that brings the tool's
// result. Where 4096 is the most, 8192 is refused and 4096 follows.
test.each([
  ["", Number.POSITIVE_INFINITY, [undefined, undefined, 8192, 8192]],
  [" and takes no high one", 4096, [undefined, undefined, 8192, 4096, 4096]],
])(
  "a server that ends answers early unless a limit is named%s gets whole files",
  async (_, highest, asked) => {
    rmSync(file("a.txt"), { force: true });
    const content = "some words in a line\n".repeat(200);
    const args = JSON.stringify({ path: "a.txt", content });
    const limits: unknown[] = [];
    const events = await run(({ body, reply }) => {
      const limit = body.max_tokens as number | undefined;
      limits.push(limit);
      if (limit && limit > highest) return refuse(reply, 400, error(`max_tokens: ${limit} > ${highest}`));
      if (existsSync(file("a.txt"))) return;
      // Counts four characters as a token and allows 256 tokens when no limit is named. The
      // arguments have 4429 characters: without a limit, 1024 of them get through and "length" is
      // the reason for the end, while 4096 tokens leave room for 16,384.
      const most = 4 * (limit ?? 256);
      const delta = { tool_calls: [call({ index: 0, id: "1" }, args.slice(0, most))] };
      stream(reply, piece(delta) + piece({}, args.length > most ? "length" : "stop") + line("[DONE]"));
    });
    expect(ofType(events, "agent_completed").at(-1)?.summary, JSON.stringify(events.at(-1))).toBe("Done.");
    expect(readFileSync(file("a.txt"), "utf8")).toBe(content);
    expect(limits).toEqual(asked);
  },
);

test("a server that cuts silently what is too long for it is found out, and the user told", async () => {
  writeFileSync(file("long.txt"), "some words in a line\n".repeat(1500));
  const most = 12_000;
  const sizes: number[] = [];
  const events = await run(({ body, index, reply }) => {
    // Counts the messages at four characters to a token, without the tools. Requests that offer no
    // tools get a summary and aren't recorded, so `sizes` follows the agent's own steps alone.
    const size = Math.ceil(JSON.stringify(body.messages).length / 4);
    if (!body.tools) return send(reply, { content: "A summary." });
    sizes.push(size);
    const read = { id: `${index}`, function: { name: "read_file", arguments: '{"path":"long.txt"}' } };
    const delta = index < 12 ? { tool_calls: [read] } : { content: "Done." };
    // The only trace of the cut: however much was sent, no more than 12,000 tokens are reported as
    // read. With 15,000 sent, the 3,000 that are missing give the server away.
    const usage = { prompt_tokens: Math.min(size, most), completion_tokens: 9 };
    stream(reply, piece(delta, "stop") + line({ choices: [], usage }) + line("[DONE]"));
  });
  expect(ofType(events, "intent").map(({ text }) => text)).toEqual([
    expect.stringMatching(/sees only the last 12,000 tokens.*OLLAMA_CONTEXT_LENGTH/),
  ]);
  // The first request that is smaller than the one before it, which is where the conversation was
  // shortened. The very first is compared with 0 and can't be the one; without any, -1 fails the
  // next check. From there on requests must stay under 18,000 tokens, while 26,400 are allowed
  // before.
  const found = sizes.findIndex((size, index) => size < (sizes[index - 1] ?? 0));
  expect(found).toBeGreaterThan(0);
  expect(Math.max(...sizes)).toBeLessThan(most * 2.2);
  expect(Math.max(...sizes.slice(found))).toBeLessThan(most * 1.5);
});

test("an agent keeps its task where a server cuts silently, also when it loads its model only now", async () => {
  const window = 10_000;
  const reads = 10;
  let isLoaded = false;
  // A local server that tells the window of a model only once it is loaded, which happens with the
  // first request. The window can't be looked up before that.
  const local = await startModelServer(
    async ({ body }, reply) => {
      isLoaded = true;
      const { tools, messages } = body as unknown as Asked["body"];
      if (!tools) return void send(reply, { content: "A summary." });
      const [system, ...others] = messages as [Message, ...Message[]];
      // Drops the oldest messages behind the system's until the rest fits, and says nothing of it.
      // Once the task itself is gone, the model asks what it shall do, and that answer as the
      // summary would fail the test.
      while (requestTokens({ messages: [system, ...others], tools }) > window) others.shift();
      if (!JSON.stringify(others).includes("Read them all"))
        return void send(reply, { content: "What shall I do?" });
      // Each read starts one line further on, so that no two calls are alike.
      const args = JSON.stringify({ path: "long.txt", view_range: [count + 1, -1] });
      const read = { id: `${count}`, function: { name: "read_file", arguments: args } };
      // `count` goes up only for requests that still hold the task: ten reads and the last word
      // make the eleven expected at the end. Summaries don't count.
      send(reply, count++ < reads ? { tool_calls: [read] } : { content: "Done." });
    },
    [{ id: "hf.co/someone/other:Q4", owned_by: "someone" }, { id: "local:latest" }],
    () => (isLoaded ? [{ name: "local:latest", context_length: window }] : []),
  );
  const places = testFolders();
  const plane = await startTestControlPlane({ models: { url: local.url, map: { default: "local" } } });
  const ada = await plane.signUp("Ada");
  const own = await startTestService(places, plane.url, {}, ada.apiToken);
  // Registered before the work begins, so that everything is closed also when an expectation
  // fails.
  onTestFinished(async () => {
    await own.stop();
    await Promise.all([plane.close(), local.close()]);
    places.remove();
  });
  writeFileSync(path.join(places.root, "long.txt"), "some words in a line\n".repeat(150));
  count = 0;
  const id = await own.client.createSession("Read them all", places.root, { model_class: "auto" });
  const events = await own.client.finish(id);
  expect(ofType(events, "agent_completed").at(-1)?.summary).toBe("Done.");
  expect(count).toBe(reads + 1);
});

test("what a server would cut silently is shortened before, or refused in words", async () => {
  const window = 4096;
  let isLoaded = false;
  const local = await startModelServer(
    ({ body }, reply) => {
      isLoaded = true;
      // The answer to a cut request has words that neither expectation below matches, so the test
      // fails if such an answer is passed on.
      const isCut = requestTokens(body) > window;
      send(reply, { content: isCut ? "What is this the end of?" : "const b = 1;" });
    },
    [{ id: "local:latest", owned_by: "library" }],
    () => (isLoaded ? [{ name: "local:latest", context_length: window }] : []),
  );
  const plane = await startTestControlPlane({ models: { url: local.url } });
  onTestFinished(() => Promise.all([plane.close(), local.close()]).then(() => {}));
  const ada = await plane.signUp("Ada");
  const text = "A line of words for the model.\n".repeat(1000);
  const edit = { instruction: "Rename it", selection: "const a = 1;", full_file: `${text}const a = 1;` };
  // Speakers alternate from the user on: three texts make user, assistant, user. With a single
  // text, the long one is the question itself.
  const ask = (...said: string[]) => ({
    messages: said.map((content, index) => ({ role: index % 2 ? "assistant" : "user", content })),
  });
  const { id } = await ada.json<{ id: string }>("/v1/docs", { title: "Pumps" });
  // The file around a selection and an earlier message can be shortened. A question, or a text
  // that is to be worked on, can't, and there a refusal in words is expected. The text has 31,000
  // characters, far more than 4096 tokens hold.
  const ways: [string, object, boolean][] = [
    ["/v1/edit", edit, true],
    ["/v1/chat", ask(text, "I see.", "And now?"), true],
    ["/v1/chat", ask(text), false],
    [`/v1/docs/${id}/assist`, { action: "fix", text }, false],
  ];
  for (const [address, body, isAnswered] of ways) {
    for (const known of [false, true]) {
      // Tried both ways: with a model whose window is told from the start, and with one that is
      // loaded by the request itself, so that its window can be seen only afterwards.
      isLoaded = known;
      const reply = await ada.request(address, body);
      const said = await reply.text();
      expect(said, address).toMatch(
        isAnswered ? /const b = 1/ : /sees only 4,096 tokens.*OLLAMA_CONTEXT_LENGTH/,
      );
      expect(reply.ok).toBe(isAnswered);
    }
  }
});

test("the thread shows the cost that is booked, also for answers that were lost or not counted", async () => {
  const prices = { "big-model": { input_per_m: 3, output_per_m: 15 } };
  cloud.services.settings.models = { ...cloud.services.settings.models, prices };
  const booked = () =>
    cloud.services.db.get<{ usd: number }>("SELECT sum(used_usd) AS usd FROM model_use")?.usd ?? 0;
  // Other tests book into the same table, so only the difference counts.
  const before = booked();
  // The first answer ends without a reason, the second fails inside the stream, the third calls
  // the tool and the fourth says "Done.", hence the count of 4. None of them reports its tokens,
  // so the cost that is booked can't rest on the server's own numbers.
  const events = await run(({ index, reply }) => {
    if (index === 0) stream(reply, piece({ content: "I'll do it soon." }));
    if (index === 1) stream(reply, line(error("Overloaded")));
  });
  expect(ofType(events, "agent_completed")).toHaveLength(1);
  expect(count).toBe(4);
  const cost = booked() - before;
  expect(cost).toBeGreaterThan(0.01);
  // With six digits, the thread's sum and the table's may differ by less than half a millionth of
  // a dollar.
  expect(ofType(events, "usage").at(-1)?.spend_usd).toBeCloseTo(cost, 6);
});

test("a stop is paid for and its cost told, also where nothing was said yet", async () => {
  const prices = { "big-model": { input_per_m: 3, output_per_m: 15 } };
  cloud.services.settings.models = { ...cloud.services.settings.models, prices };
  const booked = () =>
    cloud.services.db.get<{ usd: number }>("SELECT sum(used_usd) AS usd FROM model_use")?.usd ?? 0;
  const before = booked();
  let begun = () => {};
  // The executor runs at once, so `begun` is the resolving function before any request can call
  // it.
  const isThinking = new Promise<void>((resolve) => (begun = resolve));
  [count, behaviour] = [
    0,
    ({ reply }) => {
      reply.writeHead(200, { "content-type": "text/event-stream" });
      // An event with an empty text opens the answer without saying anything. The 100 ms give it
      // time to arrive before the stop is sent.
      reply.write(piece({ role: "assistant", content: "" }), () => setTimeout(begun, 100));
      // Keeps the answer open until the stop closes it. Returning earlier would bring the usual
      // call of write_file.
      return new Promise((resolve) => reply.once("close", resolve));
    },
  ];
  const id = await client.createSession("Think hard", folders.root, { model_class: "auto" });
  await isThinking;
  const reply = await client.send(`/v1/orchestrator/sessions/${id}/cancel?changes=1`);
  const told = (await reply.json()) as SessionEvent[];
  // The booking may come after the reply to the stop, so it is waited for. Only then is the sum
  // compared with the last one that the thread was told.
  await expect.poll(() => booked() - before).toBeGreaterThan(0.005);
  expect(ofType(told, "usage").at(-1)?.spend_usd).toBeCloseTo(booked() - before, 6);
});

describe("with tools from outside", () => {
  const names = (body: Asked["body"]) =>
    (body.tools as { function: { name: string } }[]).map((tool) => tool.function.name);
  const hasOdd = (body: Asked["body"]) => names(body).includes("odd__odd");
  const hasUnions = (body: Asked["body"]) => JSON.stringify(body.tools).includes('"anyOf"');
  const home = path.join(folders.base, "home");
  // Writes the settings that start a small MCP server with these tools. Each use replaces the
  // whole file, so they name one outside server at a time.
  function offer(name: string, tools: object[]): void {
    const replies = {
      initialize: {
        protocolVersion: "2025-06-18",
        capabilities: { tools: {} },
        serverInfo: { name, version: "1" },
      },
      "tools/list": { tools },
      "tools/call": { content: [] },
    };
    // The replies are fixed by method and pasted into the program as a literal. Messages of other
    // methods, such as notifications, get no answer, and the call of a tool succeeds without
    // content. The program is handed to the Node that runs the tests by `-e`, so it needs no file
    // of its own.
    const program = `require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
      const { id, method } = JSON.parse(line);
      const result = ${JSON.stringify(replies)}[method];
      if (result) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
    });`;
    const server = { command: process.execPath, args: ["-e", program] };
    const config = JSON.stringify({ mcpServers: { [name]: server } });
    writeFileSync(path.join(home, ".tarnwick", "mcp.json"), config);
  }
  beforeAll(() => {
    vi.stubEnv("HOME", home);
    mkdirSync(path.join(home, ".tarnwick"), { recursive: true });
    // The first tool uses `anyOf`, the second has an empty input schema and an unknown type in its
    // output schema, and the third has no name. The third isn't among the names expected in any
    // case below.
    offer("odd", [
      { name: "fine", inputSchema: { type: "object", properties: { a: { anyOf: [{ type: "number" }] } } } },
      {
        name: "odd",
        inputSchema: {},
        outputSchema: { type: "object", properties: { a: { type: "nonsense" } } },
      },
      { title: "Has no name" },
    ]);
  });
  afterAll(() => void vi.unstubAllEnvs());

  // The last column holds the outside tools that the final request still offers. A refusal that
  // names a tool costs that one, and a refusal without a name costs both. Where `anyOf` is what
  // the server doesn't know, both stay and are sent without it.
  test.each<[string, (body: Asked["body"]) => boolean, string, string[]]>([
    ["one by name", hasOdd, "Invalid schema for function 'odd__odd': no properties", ["odd__fine"]],
    [
      "all, without a name",
      (body) => names(body).some((name) => name.startsWith("odd")),
      "failed to parse grammar",
      [],
    ],
    [
      "what it doesn't know of schemas",
      hasUnions,
      "tools.3.parameters: anyOf isn't a known schema",
      ["odd__fine", "odd__odd"],
    ],
  ])("a server that refuses %s stops no agent", async (_, isRefused, message, left) => {
    // Overwritten by each request, so it ends with the names in the last one.
    let sent: string[] = [];
    const events = await run(({ body, reply }) => {
      sent = names(body);
      if (isRefused(body)) refuse(reply, 400, error(message));
    });
    expect(ofType(events, "agent_completed").at(-1)?.summary, JSON.stringify(events.at(-1))).toBe("Done.");
    expect(sent.filter((name) => name.startsWith("odd"))).toEqual(left);
    const told = ofType(events, "intent").filter(({ text }) => text.includes("goes on without"));
    // The user is told once when tools are given up, and not at all when both stay.
    expect(told).toHaveLength(left.length === 2 ? 0 : 1);
  });

  test("a server that takes fewer tools gets one that finds the others, and the user sees what is used", async () => {
    let most = 0;
    const call = { name: "more_tools", arguments: '{"tool":"odd__fine","arguments":{"a":1}}' };
    const events = await run(
      ({ body, reply }) => {
        const { length } = names(body);
        // Set by the first request to one fewer than it holds, and kept from then on. If 12 tools
        // are sent, 11 are the most, so the first request is refused however many tools the agent
        // has of its own.
        most ||= length - 1;
        const refusal = `Invalid 'tools': array too long. Expected an array with maximum length ${most}, but got ${length}.`;
        if (length > most) return refuse(reply, 400, error(refusal));
        const isUsed = body.messages.some(({ role }) => role === "tool");
        return send(reply, isUsed ? { content: "Done." } : { tool_calls: [{ id: "1", function: call }] });
      },
      { permission: "full-auto" },
    );
    expect(ofType(events, "agent_completed").at(-1)?.summary, JSON.stringify(events.at(-1))).toBe("Done.");
    // The model calls `more_tools`, but the event names the tool behind it, with that tool's own
    // arguments.
    expect(ofType(events, "tool_call")).toMatchObject([{ tool: "odd__fine", args: { a: 1 } }]);
    expect(JSON.stringify(events)).not.toContain("goes on without");
  });

  test.each([
    ["known", { context_size: 16_000 }, 0],
    ["learnt from a refusal", {}, 1],
  ])("tools too long for the window, which is %s, are found through one", async (_, options, refusals) => {
    // The description has 3,040 characters, so 15 such tools come to 45,600. That is over the
    // 40,000 allowed below before anything else is counted.
    const tool = {
      description: "Creates a page with these properties. ".repeat(80),
      inputSchema: { type: "object" },
    };
    offer(
      "wide",
      Array.from({ length: 15 }, (_, index) => ({ ...tool, name: `page${index}` })),
    );
    const search = { name: "more_tools", arguments: '{"search":"create page"}' };
    let sent: string[] = [];
    let refused = 0;
    const events = await run(({ body, reply, isDone }) => {
      sent = names(body);
      // 40,000 characters match the 10,000 tokens of the message at four characters each. A
      // session that is told its context size must stay below this from the start; the other may
      // run into it once and has to learn from the refusal.
      if (JSON.stringify(body).length > 40_000) {
        refused += 1;
        refuse(reply, 400, error("This model's maximum context length is 10000 tokens."));
      } else if (!isDone) send(reply, { tool_calls: [{ id: "1", function: search }] });
    }, options);
    expect(ofType(events, "agent_completed").at(-1)?.summary, JSON.stringify(events.at(-1))).toBe("Done.");
    // No tool of the server "wide" is left in the last request, just the one that finds them.
    expect(sent.filter((name) => /wide|more/.test(name))).toEqual(["more_tools"]);
    expect(refused).toBe(refusals);
    expect(JSON.stringify(events)).not.toContain("hardly enough");
  });
});

test.each([
  [
    "'messages.1' : for 'role:user' the following must be satisfied[('messages.1.content' : value must be a string)]",
  ],
  ["messages[1]: unknown variant `image_url`, expected `text`"],
])("a model without eyes works on the text beside an image: %s", async (message) => {
  // Refuses while any content is a list of parts, so the work can go on only once each message in
  // the history is plain text.
  [behaviour, count] = [
    refuses(({ body }) => body.messages.some(({ content }) => Array.isArray(content)), message),
    0,
  ];
  Object.assign(mannersOf(upstream.url), newManners());
  const images = [{ media_type: "image/png", data: "iVBORw0KGgo=" }];
  const id = await client.createSession("Write hi", folders.root, { model_class: "auto", images });
  const events = await client.finish(id);
  expect(ofType(events, "agent_completed").at(-1)?.summary, JSON.stringify(events.at(-1))).toBe("Done.");
});

test("a server that is never content isn't asked for ever", async () => {
  const message = "Invalid request: reasoning_content is missing in message 2";
  const events = await run(({ isDone, index, reply }) => {
    // Complains of the same thing whatever is changed. The bound of 50 lets the test end with a
    // failed expectation instead of running on, should nobody give up.
    if (isDone && index < 50) refuse(reply, 400, error(message));
  });
  expect(ofType(events, "agent_failed")[0]?.error).toContain(message);
  expect(count).toBeLessThan(10);
});

test("a refusal that nobody understands costs no memory when the length wasn't its reason", async () => {
  writeFileSync(file("long.txt"), "some words in a line\n".repeat(900));
  const read = { id: "1", function: { name: "read_file", arguments: '{"path":"long.txt"}' } };
  let summaries = 0;
  const lengths: number[] = [];
  const does: Behaviour = ({ body, reply }) => {
    if (!body.tools) {
      summaries += 1;
      return send(reply, { content: "A summary." });
    }
    lengths.push(JSON.stringify(body.messages).length);
    // Refuses at any length while the word is in the history, so shortening what came before it
    // doesn't help. The length is recorded first, so refused requests are in `lengths` too.
    if (JSON.stringify(body.messages).includes("DISLIKED")) return refuse(reply, 400, error("数据检查失败"));
    return send(reply, seen({ body } as Asked) < 5 ? { tool_calls: [read] } : { content: "Done." });
  };
  [behaviour, count] = [does, 0];
  Object.assign(mannersOf(upstream.url), newManners());
  const options = { model_class: "auto", spend_chunk_usd: 0 };
  const id = await client.createSession("Read", folders.root, options);
  await client.finish(id);
  // The size of the last request of a turn that went well, with the results of five reads in it.
  const before = lengths.at(-1) ?? 0;
  const goOn = (message: string) =>
    client.json(`/v1/orchestrator/sessions/${id}/continue`, { message, ...options });
  await goOn("DISLIKED");
  const events = await client.finish(id);
  expect(ofType(events, "agent_failed")[0]?.error).toContain("数据检查失败");
  expect(summaries).toBeGreaterThan(0);
  // A shorter request was tried after the refusal, once a summary had been made, and was refused
  // as well.
  expect(lengths.at(-1)).toBeLessThan(before);
  lengths.length = 0;
  await goOn("Go on");
  await client.finish(id);
  // The next turn starts from the full history again. Had the summary taken its place, this first
  // request would be shorter than the one before the disliked message.
  expect(lengths[0]).toBeGreaterThan(before);
});

type Refusal = (reply: ServerResponse) => unknown;
/**
 * The status is 200 and the error comes as an event, so it can't be told from the status that the
 * request failed.
 */
const inStream =
  (body: object): Refusal =>
  (reply) =>
    stream(reply, line(body));
const withStatus =
  (status: number, message: string): Refusal =>
  (reply) =>
    refuse(reply, status, error(message));
const TOO_LONG = "The input token count (40000) exceeds the maximum number of tokens allowed (32768).";

test.each<[string, Refusal]>([
  ["in its own words", withStatus(400, TOO_LONG)],
  [
    "as a prompt's length",
    withStatus(400, "This model's maximum prompt length is 32768 but the request contains 40000 tokens."),
  ],
  ["as a formula", withStatus(422, "`inputs` tokens + `max_new_tokens` must be <= 32768. Given: 40000")],
  ["as a fault of its own", withStatus(500, "the request exceeds the available context size")],
  ["inside the stream", inStream(error("input length exceeds context limit: 40000 > 32768"))],
  ["by a number", withStatus(413, "Payload")],
  ["in a language that nobody here reads", withStatus(400, "输入超过模型最大限制")],
  ["by a crash", withStatus(500, "llama runner process has terminated: exit status 2")],
  [
    "as a minute's limit without a number",
    (reply) =>
      refuse(
        reply,
        429,
        error("Your requests have exceeded the token rate limit for your tier. Please retry after 1 second."),
        { "retry-after": "0.05" },
      ),
  ],
  [
    "as more than a minute allows",
    withStatus(
      429,
      "Request too large for big-model on tokens per min (TPM): Limit 30000, Requested 34396. The input or output tokens must be reduced in order to run successfully.",
    ),
  ],
  [
    "as a minute's limit that no patience satisfies",
    (reply) =>
      refuse(
        reply,
        429,
        error("This request would exceed your organization's rate limit of 20,000 input tokens per minute"),
        { "retry-after": "30" },
      ),
  ],
])("a conversation that is too long is shortened, also when told %s", async (_, tooLong) => {
  writeFileSync(file("long.txt"), "some words in a line\n".repeat(1500));
  const events = await run(({ body, index, reply }) => {
    // Checked before anything else, so a request for a summary is held to the same limit. The file
    // has 31,500 characters, 1500 lines of 21, so six whole reads would come to 189,000.
    if (JSON.stringify(body.messages).length > 80_000) return tooLong(reply);
    if (!body.tools) return send(reply, { content: "A summary." });
    const read = { id: `${index}`, function: { name: "read_file", arguments: '{"path":"long.txt"}' } };
    // `index` counts refused requests and summaries too, so the reading ends after six requests of
    // whatever kind.
    return send(reply, index < 6 ? { tool_calls: [read] } : { content: "Done." });
  });
  expect(ofType(events, "agent_completed").at(-1)?.summary, JSON.stringify(events.at(-1))).toBe("Done.");
});

// The second column is what the user has to be told. The server would give the same answer to each
// further request, and the count of 1 at the end shows that none is sent.
test.each<[string, RegExp, Refusal]>([
  [
    "knows no such key",
    /^The model server .* refuses the key that is set under Settings → Models/,
    withStatus(401, "Bad key"),
  ],
  [
    "has no tools",
    /does not support tools.*choose another/,
    withStatus(400, "big-model does not support tools"),
  ],
  [
    "was started without tools",
    /--tool-call-parser to be set\. Start the model's server so/,
    withStatus(400, '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set'),
  ],
  [
    "doesn't have the model",
    /'x' not found\. Choose a model that the server has/,
    withStatus(404, "model 'x' not found"),
  ],
  [
    "hands calls on as text that can't be read",
    /tool parser/,
    (reply) => send(reply, { content: "<tool_call>write_file(a.txt)</tool_call>" }),
  ],
  [
    "hands calls on as a program",
    /tool parser/,
    (reply) => send(reply, { content: '[write_file(path="a.txt", content="hi")]' }),
  ],
  ["isn't paid any more", /exceeded your current quota/, withStatus(429, "You exceeded your current quota")],
  [
    "asks for much patience",
    /wait for 60 minutes/,
    (reply) => refuse(reply, 429, error("Limit"), { "retry-after": "3600" }),
  ],
  [
    "explains itself in a list",
    /top_p: Too large/,
    (reply) => refuse(reply, 422, { detail: [{ loc: ["top_p"], msg: "Too large" }] }),
  ],
  [
    "is a web page",
    /web page/,
    (reply) => reply.writeHead(200, { "content-type": "text/html" }).end("<html>"),
  ],
])("an agent says in words, once, that a server %s", async (_, words, answer) => {
  const events = await run(({ reply }) => answer(reply));
  expect(ofType(events, "agent_failed")[0]?.error).toMatch(words);
  expect(count).toBe(1);
});

test.each<[string, (text: string) => object]>([
  ["its words", (content) => ({ content })],
  [
    "a file",
    (args) => ({ tool_calls: [{ index: 0, id: "1", function: { name: "write_file", arguments: args } }] }),
  ],
])("an answer that never ends is stopped, and nobody goes on from it: %s", async (_, put) => {
  let written = 0;
  let isHeard = true;
  const events = await run(async ({ reply, index }) => {
    // A later request would get the usual answers and the task would succeed, so going on from the
    // endless answer would show in the missing failure and in the count.
    if (index > 0) return;
    reply.once("close", () => (isHeard = false));
    reply.writeHead(200, { "content-type": "text/event-stream" });
    // Ends when the other side hangs up. The bound of 5000 pieces, each with 54 characters of
    // text, is there in case nobody does, and then the check of `written` fails.
    for (; isHeard && written < 5000; written++) {
      reply.write(piece(put("I will now look into the file and then write it down. ")));
      // Without a pause the loop would never give way, and the news of a closed connection would
      // not get its turn.
      if (written % 50 === 0) await new Promise((resolve) => setTimeout(resolve, 5));
    }
  });
  expect(ofType(events, "agent_failed")[0]?.error).toMatch(/without an end/);
  expect(count).toBe(1);
  await expect.poll(() => isHeard, { message: "the server goes on" }).toBe(false);
  expect(written).toBeLessThan(5000);

  let next = "";
  behaviour = ({ body }) => {
    // Only takes note of the messages and leaves the usual answer to the server. Each request
    // overwrites it, so the last one of the continued session is looked at.
    next = JSON.stringify(body.messages);
  };
  const id = events[0]?.session_id;
  expect(id).toBeDefined();
  await client.json(`/v1/orchestrator/sessions/${id}/continue`, { message: "Again", model_class: "auto" });
  await client.finish(id as string);
  expect(next).toContain("Again");
  // One part means that the phrase doesn't occur: the endless answer isn't shown to the model
  // again, though the session goes on.
  expect(next.split("look into the file")).toHaveLength(1);
});
