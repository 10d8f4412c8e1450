/*
 * Runs a control plane against a fake model server and checks both ends: what the client gets and
 * what the model server was sent. The fake hands each request to the shared "answer", which a test
 * sets before it asks, and records it in upstream.requests. Both are reset before each test, while
 * the servers and the account live for the whole run, so what the control plane has learned about
 * the model server carries over unless a test resets it. Chat, edits, completions of code, the
 * OpenAI-compatible route and the model list are covered in turn; a few tests start servers of
 * their own.
 */
import { createServer, type ServerResponse } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import OpenAI from "openai";
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { mannersOf, newManners } from "../../src/lib/modelChat/manners.ts";
import { listen } from "../../system/testing/listen.ts";
import { chunk, type ReceivedRequest, startModelServer, streamText } from "../testing/modelServer.ts";
import {
  joinDeltas,
  readEvents,
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "../testing/testControlPlane.ts";
import { cleanSuggestion } from "./tabRequest.ts";

const KEY = "sk-very-secret";
let answer: (request: ReceivedRequest, reply: ServerResponse) => void | Promise<void>;
let upstream: Awaited<ReturnType<typeof startModelServer>>;
let cloud: TestControlPlane;
let ada: TestAccount;
beforeAll(async () => {
  // The arrow function looks "answer" up at each request. Passing "answer" itself would hand over
  // undefined, since no test has set it yet.
  upstream = await startModelServer((request, reply) => answer(request, reply));
  const map = { tab: "small-model", "chat-fast": "small-model" };
  cloud = await startTestControlPlane({ models: { url: upstream.url, key: KEY, map } });
  ada = await cloud.signUp("Ada");
});
beforeEach(() => {
  // Emptying the array in place keeps the one that the server object holds. Tests can then count
  // from zero and take requests[0] as their own first request.
  upstream.requests.length = 0;
  answer = (_request, reply) => streamText(reply, "Hel", "lo");
});
afterAll(() => Promise.all([cloud.close(), upstream.close()]));

const hello = [{ role: "user", content: "hi" }];
/**
 * Makes an "answer" that fails with a status and a message in the JSON form of an OpenAI error.
 * Some tests call the result at once, to refuse only certain requests.
 */
const refuse = (status: number, message: string) => (_request: ReceivedRequest, reply: ServerResponse) => {
  reply.writeHead(status, { "content-type": "application/json" });
  reply.end(JSON.stringify({ error: { message } }));
};

describe("/v1/chat", () => {
  test("sends context, images and effort in the protocol's form and names who answered", async () => {
    const image = { type: "image", media_type: "image/png", data: "aGk=" };
    const reply = await ada.request("/v1/chat", {
      messages: [{ role: "user", content: [{ type: "text", text: "Look" }, image] }],
      model_class: "ostrel-varo-1.0",
      context_chunks: ["// rules\nBe brief"],
      reasoning_effort: "xhigh",
    });
    expect(reply.headers.get("x-varo-model")).toBe("big-model");
    expect(reply.headers.get("x-request-id")).toMatch(/^req_/);
    expect(joinDeltas(await readEvents(reply))).toBe("Hello");
    const [request] = upstream.requests;
    expect(request?.headers.authorization).toBe(`Bearer ${KEY}`);
    // "xhigh" goes in and "high" comes out: the effort is translated for the model server, not
    // passed on as it is.
    expect(request?.body).toMatchObject({ model: "big-model", stream: true, reasoning_effort: "high" });
    // The body is turned into JSON again before the search, so the line break in the context
    // appears as a backslash and an n.
    expect(JSON.stringify(request?.body.messages)).toContain("// rules\\nBe brief");
    expect(request?.body.messages.at(-1)?.content).toContainEqual({
      type: "image_url",
      image_url: { url: "data:image/png;base64,aGk=" },
    });
  });

  test("text arrives while the model writes, and the model stops when the reader does", async () => {
    let goOn = () => {};
    // The fake holds back its second piece until this resolves, which happens only after the first
    // has reached the reader. A control plane that collected the answer before sending it would
    // leave the test waiting here for ever.
    const read = new Promise<void>((resolve) => {
      goOn = resolve;
    });
    answer = async (_request, reply) => {
      reply.writeHead(200, { "content-type": "text/event-stream" });
      reply.write(chunk({ content: "first" }));
      await read;
      reply.write(chunk({ content: "second" }));
    };
    const stop = new AbortController();
    const reply = await fetch(`${cloud.url}/v1/chat`, {
      method: "POST",
      headers: { authorization: `Bearer ${ada.apiToken}`, "content-type": "application/json" },
      body: JSON.stringify({ messages: hello }),
      signal: stop.signal,
    });
    const reader = (reply.body as ReadableStream<Uint8Array>).getReader();
    const next = async () => new TextDecoder().decode((await reader.read()).value);
    expect(await next()).toBe('data: {"delta":"first"}\n\n');
    goOn();
    expect(await next()).toBe('data: {"delta":"second"}\n\n');
    stop.abort();
    // Settles when the model server's side of the request has closed. If the abort weren't passed
    // on, the test would run into its time limit.
    await upstream.requests[0]?.closed;
  });

  test("tells visible thinking apart, and a switch to another model", async () => {
    answer = (_request, reply) => {
      reply.writeHead(200, { "content-type": "text/event-stream" });
      reply.write(chunk({ reasoning_content: "Hm" }));
      reply.write(chunk({ content: "Yes" }));
      reply.end("data: [DONE]\n\n");
    };
    const body = { messages: hello, model_class: "chat-frontier", model_override: "claude-opus-5-5" };
    // The order counts here: the switch is told first, and the thinking is closed with its
    // duration before the first word of the answer.
    expect(await readEvents(await ada.request("/v1/chat", body))).toEqual([
      { kind: "model_switch", requested: "claude-opus-5-5", served: "auto", reason: expect.any(String) },
      { kind: "thinking", text: "Hm", done: false },
      { kind: "thinking", text: "", done: true, duration_ms: expect.any(Number) },
      { delta: "Yes" },
    ]);
  });

  test("a refusal is shown as the answer", async () => {
    answer = (_request, reply) => {
      reply.writeHead(200, { "content-type": "text/event-stream" });
      reply.end(`${chunk({ refusal: "I can't help with that." })}data: [DONE]\n\n`);
    };
    const events = await readEvents(await ada.request("/v1/chat", { messages: hello }));
    expect(events).toEqual([{ delta: "I can't help with that." }]);
  });

  test("an answer without a word is a failure that says so", async () => {
    // One empty piece and one line break: the stream is well formed but holds nothing to read,
    // which must not pass for an answer.
    answer = (_request, reply) => streamText(reply, "", "\n");
    const log = vi.spyOn(console, "error").mockReturnValue();
    const reply = await ada.request("/v1/chat", { messages: hello });
    let said = "";
    // The text is gathered piece by piece because the stream ends in an error. reply.text() would
    // reject as a whole and lose the message that came before it.
    const reading = (async () => {
      for await (const bytes of reply.body ?? []) said += new TextDecoder().decode(bytes);
    })();
    await expect(reading).rejects.toThrow();
    expect(said).toContain("The model gave no answer. Try again.");
    log.mockRestore();
  });

  test("a busy model server's wish when to come back is handed on", async () => {
    answer = (_request, reply) => {
      reply.writeHead(429, { "retry-after": "7" });
      reply.end("slow down");
    };
    const reply = await ada.request("/v1/chat", { messages: hello });
    expect([reply.status, reply.headers.get("retry-after")]).toEqual([429, "7"]);
  });

  test("an answer that breaks off doesn't look complete", async () => {
    answer = async (_request, reply) => {
      reply.writeHead(200, { "content-type": "text/event-stream" });
      reply.write(chunk({ content: "half" }));
      // Gives "half" time to get through before the connection is cut, so that the break comes in
      // the middle of an answer that has begun.
      await pause(20);
      reply.destroy();
    };
    const log = vi.spyOn(console, "error").mockReturnValue();
    const reply = await ada.request("/v1/chat", { messages: hello });
    await expect(reply.text()).rejects.toThrow();
    log.mockRestore();
  });

  // A 401 becomes 424, so the client can't mistake it for a failure of its own sign-in. A 429
  // stays as it is, and a 500 becomes 502.
  test.each([
    [401, 424, "refuses the key that is set under Settings → Models. Incorrect API key: •••"],
    [429, 429, "Incorrect API key"],
    [500, 502, "Incorrect API key"],
  ])("the model server's %i becomes %i and never shows the key", async (from, to, text) => {
    // The fake puts the key into its message on purpose. Otherwise the check below that it never
    // shows would pass without proving anything.
    answer = refuse(from, `Incorrect API key: ${KEY}`);
    const reply = await ada.request("/v1/chat", { messages: hello });
    expect(reply.status).toBe(to);
    const { detail } = (await reply.json()) as { detail: string };
    expect(detail).toContain(text);
    expect(detail).not.toContain(KEY);
  });

  test("a model that can't be told how hard to think answers all the same", async () => {
    // Refuses as long as an effort is in the request, so "ok" can arrive only if the control plane
    // asks again without it.
    answer = (request, reply) =>
      request.body.reasoning_effort
        ? refuse(400, "reasoning_effort is not supported")(request, reply)
        : streamText(reply, "ok");
    const reply = await ada.request("/v1/chat", { messages: hello, reasoning_effort: "high" });
    expect(joinDeltas(await readEvents(reply))).toBe("ok");
  });
});

// Each row is one answer, cut where the stream cuts it. Fences and tags are split between pieces,
// as in "``" and "`ts\ncon", so they have to be recognised across the cuts. Words before and after
// the block go too, and the last row, which has nothing around it, comes through whole.
test.each([
  ["``", "`ts\ncon", "st a = `x`;\n", "```", "\n"],
  ["Here is", " it:\n", "\n``", "`ts\nconst a = `x`;\n``", "`\n\nNow a is:\n```ts\nx\n```"],
  ["Sure!\n\nHere's the updated `f()`", ":\n\n``", "`ts\nconst a = `x`;\n```"],
  ["I've added the check.\n\n```ts\nconst a = `x`;\n```\n\nLet me know!"],
  ["**Updated code**\n```ts\nconst a = `x`;", "\n```\n"],
  ["### New\n~~~ts\nconst a = `x`;\n~~~"],
  ["````ts\nconst a = `x`;\n`", "```"],
  ["<selec", "tion>\nconst a = `x`;\n</sel", "ection>"],
  ["const a", " = `x`;"],
])("/v1/edit gives the bare replacement, whatever the model puts around it: %s", async (...said) => {
  answer = (_request, reply) => streamText(reply, ...said);
  const body = {
    instruction: "rename",
    file_path: "a.ts",
    language: "typescript",
    selection: "b",
    full_file: "b",
  };
  expect(joinDeltas(await readEvents(await ada.request("/v1/edit", body)))).toBe("const a = `x`;");
});

// The counterpart of the test above: fences inside a docstring or a template string, a row of
// tildes under a heading and a tag that only resembles the selection's are part of the code and
// must survive to the last character.
test.each([
  ["python", 'def f():\n    """Calls g.\n\n```\ng()\n```\n    """\n'],
  ["typescript", "const PROMPT = `Answer so:\n```json\n{}\n```\n`;\nexport default PROMPT;"],
  ["yaml", "name: build\non: push"],
  ["python", "Colours of the lamp\n~~~~~~~~~~~~~~~~~~~\n\nThey say how far it is."],
  ["markdown", "Run this:\n\n```sh\nls\n```\n\nThen that."],
  ["html", "  <selected>\n    <b>a</b>"],
])("/v1/edit leaves alone what belongs to the code: %s", async (language, code) => {
  // Cuts the code into pieces of up to four characters. [\s\S] also matches line breaks, which a
  // dot would drop from the pieces.
  answer = (_request, reply) => streamText(reply, ...(code.match(/[\s\S]{1,4}/g) ?? []));
  expect(joinDeltas(await readEvents(await ada.request("/v1/edit", { ...asked, language })))).toBe(code);
});

describe("a model with a small window", () => {
  const most = 8000;
  beforeEach(() => {
    // The limit counts characters of the messages as JSON, not tokens. This runs after the outer
    // beforeEach and so replaces its answer for the tests in this block.
    answer = (request, reply) =>
      JSON.stringify(request.body.messages).length > most
        ? refuse(400, "the request exceeds the available context size")(request, reply)
        : streamText(reply, "Yes");
  });

  test("goes on with a long chat, and knows what the user said", async () => {
    // Twenty replies of about 2,000 characters make some 40,000, five times what fits. The chat
    // gets through only if the assistant's part is shortened.
    const turns = Array.from({ length: 20 }, (_, index) => [
      { role: "user", content: `Wish ${index}.` },
      { role: "assistant", content: `Well, ${"and so on ".repeat(200)}` },
    ]).flat();
    const messages = [
      { role: "system", content: "Be brief." },
      ...turns,
      { role: "user", content: "And now?" },
    ];
    expect(joinDeltas(await readEvents(await ada.request("/v1/chat", { messages })))).toBe("Yes");
    const sent = upstream.requests.at(-1)?.body.messages ?? [];
    // No message may vanish: the roles must match one by one, and whatever the system and the user
    // said must arrive word for word. Only the assistant's texts may differ.
    expect(sent.map(({ role }) => role)).toEqual(messages.map(({ role }) => role));
    const words = sent.filter(({ role }) => role !== "assistant").map(({ content }) => content);
    expect(words).toEqual(messages.filter(({ role }) => role !== "assistant").map(({ content }) => content));
  });

  test("isn't asked for ever about thousands of short messages", async () => {
    // The 750 messages of the user alone hold over 23,000 characters, so shortening the
    // assistant's can't help. The refusal has to reach the client after a limited number of tries.
    const many = Array.from({ length: 1500 }, (_, index) => ({
      role: index % 2 ? "assistant" : "user",
      content: `Message number ${index} of a long chat`,
    }));
    const reply = await ada.request("/v1/chat", { messages: [...many, ...hello] });
    expect(reply.status).toBe(400);
    expect(upstream.requests.length).toBeLessThan(12);
  });

  test("edits in a long file", async () => {
    // Each side of the selection is 9,000 lines of 7 characters, 63,000 in all, so most of the
    // file has to be left out.
    const full_file = `${"let a;\n".repeat(9000)}const here;\n${"let b;\n".repeat(9000)}`;
    const body = { ...asked, selection: "const here;", full_file };
    expect(joinDeltas(await readEvents(await ada.request("/v1/edit", body)))).toBe("Yes");
    // What is kept must be the lines right next to the selection, still joined to it in their
    // order.
    expect(JSON.stringify(upstream.requests.at(-1)?.body)).toContain("let a;\\nconst here;\\nlet b;");
  });

  test("says so when the question itself is too long", async () => {
    // The last question fills the 8,000 characters by itself, before any JSON around it. Nothing
    // else could be cut to make it fit, so a single request is expected.
    const messages = [
      ...hello,
      { role: "assistant", content: "Hi" },
      { role: "user", content: "x".repeat(most) },
    ];
    const reply = await ada.request("/v1/chat", { messages });
    expect([reply.status, await reply.text()]).toEqual([400, expect.stringContaining("context size")]);
    expect(upstream.requests).toHaveLength(1);
  });
});

test("a model that can't see goes on with a chat in which an image was shown", async () => {
  answer = (request, reply) =>
    JSON.stringify(request.body).includes("image_url")
      ? refuse(400, "messages[1]: unknown variant `image_url`, expected `text`")(request, reply)
      : streamText(reply, "Yes");
  const image = { type: "image", media_type: "image/png", data: "iVBORw0KGgo=" };
  const shown = { role: "user", content: [{ type: "text", text: "What is this?" }, image] };
  // An image in the newest message is what the question is about, so leaving it out silently would
  // be wrong and the user is told to ask in words. Once it lies further back, as in the second
  // request, the chat goes on with the text that stood beside it.
  const refused = await ada.request("/v1/chat", { messages: [shown] });
  expect([refused.status, await refused.text()]).toEqual([400, expect.stringContaining("ask in words")]);
  const reply = await ada.request("/v1/chat", { messages: [shown, ...hello] });
  expect(joinDeltas(await readEvents(reply))).toBe("Yes");
  expect(JSON.stringify(upstream.requests.at(-1)?.body)).toContain("What is this?");
});

test("/v1/edit never takes thoughts for code, though the model sometimes begins with them unmarked", async () => {
  const ask = async () => joinDeltas(await readEvents(await ada.request("/v1/edit", asked)));
  const thinks = (_: ReceivedRequest, reply: ServerResponse) =>
    streamText(reply, "Okay, so", " b.\n</think>\n\n", "const b;");
  // What is known about a model server is kept by its address and outlives a test. Object.assign
  // resets the fields of the same object, so whoever already holds it sees the reset too.
  Object.assign(mannersOf(upstream.url), newManners());
  answer = thinks;
  expect(await ask()).toBe("const b;");
  Object.assign(mannersOf(upstream.url), newManners());
  answer = (_request, reply) => streamText(reply, "const a;");
  expect(await ask()).toBe("const a;");
  answer = thinks;
  const log = vi.spyOn(console, "error").mockReturnValue();
  onTestFinished(() => log.mockRestore());
  // The plain "const a;" before this taught that the model doesn't begin with thoughts. The first
  // answer that does so fails instead of passing them off as code, and the next one is read
  // rightly again.
  await expect(ask()).rejects.toThrow();
  expect(await ask()).toBe("const b;");
});

/**
 * Used by tests further up as well. That works because their bodies run only after the whole
 * module has been evaluated.
 */
const asked = { instruction: "x", selection: "b", full_file: "b" };
const jsonReply = (body: object) => (_: ReceivedRequest, reply: ServerResponse) =>
  void reply.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(body));
/**
 * Sends the given parts in one go and adds no end mark, so a test can leave out "[DONE]" to make
 * an answer that stops short. "void" drops the reply object that end() returns, which the type of
 * "answer" doesn't allow.
 */
const streamed =
  (...parts: string[]) =>
  (_: ReceivedRequest, reply: ServerResponse) =>
    void reply.writeHead(200, { "content-type": "text/event-stream" }).end(parts.join(""));
const half = chunk({ content: "half" });

describe.each(["/v1/chat", "/v1/edit"])("%s", (path) => {
  const ask = () => ada.request(path, path === "/v1/edit" ? asked : { messages: hello });

  test("takes an answer that comes whole, and leaves out thoughts in it", async () => {
    // The blank lines after the thoughts go with them, but the two spaces before "b" stay, since
    // in an edit they are the indentation.
    answer = jsonReply({ choices: [{ message: { content: "<think>Hm</think>\n\n  b" } }] });
    expect(joinDeltas(await readEvents(await ask()))).toBe("  b");
  });

  // In each row something is wrong although the status is 200. By then the reply may have begun,
  // so the failure can show only in the stream: it has to give the reason, break off, and never
  // send "[DONE]".
  test.each([
    ["an error in place of an answer", jsonReply({ error: { message: "No GPU" } }), "No GPU"],
    ["an error in the middle", streamed(half, 'data: {"error":{"message":"No GPU"}}\n\n'), "No GPU"],
    ["an answer without an end", streamed(half), "broke off"],
    [
      "nothing but thoughts without an end",
      streamed(chunk({ content: "<think>Hm" }), "data: [DONE]\n\n"),
      "stopped while it was thinking",
    ],
    [
      "an answer at its limit",
      streamed(half, 'data: {"choices":[{"delta":{},"finish_reason":"length"}]}\n\n'),
      "broke off",
    ],
  ])("%s never looks complete", async (_, answers, reason) => {
    answer = answers;
    const log = vi.spyOn(console, "error").mockReturnValue();
    onTestFinished(() => log.mockRestore());
    const body = (await ask()).body as ReadableStream<Uint8Array>;
    let text = "";
    const read = async () => {
      for await (const bytes of body as unknown as AsyncIterable<Uint8Array>) text += Buffer.from(bytes);
    };
    await expect(read()).rejects.toThrow();
    expect(text).toContain(reason);
    expect(text).not.toContain("[DONE]");
  });
});

// The end of a suggestion is dropped where it repeats what already stands behind the cursor: "1);"
// before ")" leaves "1". What closes something opened in the suggestion stays, so "f(1)" before
// ")" is kept whole. A brace with another indentation than the next one stays too.
test.each([
  ["\n  return 1;\n}", "}\n", "\n  return 1;\n"],
  ["a(() => {})", "", "a(() => {})"],
  ["b: {}", "}", "b: {}"],
  ["1])", "])", "1"],
  ["1);", ")", "1"],
  ["1);", ");", "1"],
  ["1;", ";", "1"],
  ['./x";', '"', "./x"],
  ['a", "b")', '")', 'a", "b'],
  ['"a"', '"', '"a"'],
  ["f(1)", ")", "f(1)"],
  ["return 1;\n}", "\r\n}\n", "return 1;"],
  ["\n    return;\n  }", "\n}\n", "\n    return;\n  }"],
  ["yz = 1;", "yz = 2;", ""],
  ["Y", "Z = 2;", "Y"],
])("of the suggestion %j before %j stays %j", (text, suffix, kept) => {
  expect(cleanSuggestion(text, "x", suffix)).toBe(kept);
});

// Models often repeat the line that they should continue: behind "const a", "const a = 1;" adds
// only " = 1;". Indentation may differ in that repetition. Mere likeness isn't enough: behind
// "the", " then" is a new word and keeps all its letters.
test.each([
  ["const a", "const a = 1;", " = 1;"],
  ["const a", " const a = 1;", " = 1;"],
  ["  const a", "\nconst a = 1;", " = 1;"],
  ["  })", "\n  })", "\n  })"],
  ["  ", "  return 1;", "return 1;"],
  ["the", " then", " then"],
  ["_", "_all__ = []", "_all__ = []"],
  ["~~~~", "~~~~~~", "~~~~~~"],
])("behind %j, %j adds %j", (line, text, added) => {
  expect(cleanSuggestion(text, `x\n${line}`)).toBe(added);
});

test.each([
  "const a = 1;",
  "```ts\nconst a = 1;\n```",
  "Here is the code:\n\n```ts\nconst a = 1;\n```\nIt sets a.",
])("/v1/tab/complete asks the quick model and drops what isn't missing there: %j", async (content) => {
  answer = (_request, reply) => {
    reply.end(JSON.stringify({ choices: [{ message: { content } }] }));
  };
  const body = { prefix: "// x\nconst a", suffix: "", language: "typescript", max_tokens: 64 };
  expect(await ada.json("/v1/tab/complete", body)).toEqual({ text: " = 1;" });
  expect(upstream.requests[0]?.body).toMatchObject({ model: "small-model", max_tokens: 64 });
});

test("a model that thinks instead of completing code is asked once, and Settings say why", async () => {
  // Plays a model that refuses "max_tokens", then a temperature of 0, and at last spends its whole
  // limit without writing a word. The control plane has to get past both refusals before it can
  // learn the last part.
  answer = ({ body }, reply) => {
    if (body.max_tokens)
      return refuse(400, "Unsupported parameter: 'max_tokens'. Use 'max_completion_tokens'.")(
        {} as ReceivedRequest,
        reply,
      );
    if (body.temperature === 0)
      return refuse(400, "Unsupported value: 'temperature' does not support 0")({} as ReceivedRequest, reply);
    reply.end(JSON.stringify({ choices: [{ message: { content: "" }, finish_reason: "length" }] }));
  };
  const body = { prefix: "const a", suffix: "", language: "typescript" };
  expect(await ada.json("/v1/tab/complete", body)).toEqual({ text: "" });
  expect(upstream.requests.at(-1)?.body).toMatchObject({ max_completion_tokens: 64 });
  // This count hides the shared "asked" inside this test. The second completion must leave it
  // unchanged: the model is known to be of no use here and isn't asked again.
  const asked = upstream.requests.length;
  expect(await ada.json("/v1/tab/complete", body)).toEqual({ text: "" });
  expect(upstream.requests).toHaveLength(asked);
  expect((await ada.json("/v1/models")).tab_problem).toMatch(/^small-model thinks before/);
});

test.each([
  ["thinks aloud", "Okay, the user wants", " code.\n</think>\n\n = 1;", ""],
  ["only writes much", " = 1;", "\nconst b = 2;", " = 1;"],
])(
  "suggestions that are cut off are shown once it is known that the model %s",
  async (_, start, rest, then) => {
    Object.assign(mannersOf(upstream.url), newManners());
    answer = ({ body }, reply) => {
      // Below 100 tokens the fake stops after "start" with the reason "length"; from 100 on it
      // gives the whole text. The 64 asked for below therefore always yield a cut answer.
      const isShort = (body.max_tokens ?? 0) < 100;
      const message = { content: isShort ? start : start + rest };
      reply.end(JSON.stringify({ choices: [{ message, finish_reason: isShort ? "length" : "stop" }] }));
    };
    const ask = () =>
      ada.json("/v1/tab/complete", { prefix: "const a", suffix: "", language: "typescript", max_tokens: 64 });
    expect(await ask()).toEqual({ text: "" });
    const { known } = mannersOf(upstream.url);
    // What kind of model it is becomes known only after the first reply has gone out, so the test
    // polls for it. Asking again at once could still give the empty text.
    await vi.waitFor(() => expect(known.has("small-model")).toBe(true));
    expect(await ask()).toEqual({ text: then });
    expect(upstream.requests.length).toBeLessThan(4);
  },
);

describe("/v1/chat/completions", () => {
  // A function, because the address and the token exist only once beforeAll has run. Without
  // retries by the client, each call stands for one request.
  const client = () => new OpenAI({ baseURL: `${cloud.url}/v1`, apiKey: ada.apiToken, maxRetries: 0 });
  const tools = [{ type: "function" as const, function: { name: "shell", parameters: { type: "object" } } }];

  test("serves the official client: tools, streaming and usage pass through", async () => {
    const call = { index: 0, id: "c1", type: "function", function: { name: "shell", arguments: "{}" } };
    answer = (_request, reply) => {
      reply.writeHead(200, { "content-type": "text/event-stream" });
      reply.write(chunk({ tool_calls: [call] }));
      reply.write(`data: ${JSON.stringify({ choices: [], usage: { prompt_tokens: 7 } })}\n\n`);
      reply.end("data: [DONE]\n\n");
    };
    // These fields aren't in the client's types. Spreading them from a variable avoids the
    // compiler's complaint about unknown properties, and the checks below make sure that they
    // don't reach the model server.
    const own = { model_class: "chat-fast", privacy_strict: true };
    const stream = await client().chat.completions.create({
      ...own,
      model: "chat-fast",
      messages: [{ role: "user", content: "hi" }],
      tools,
      stream: true,
      stream_options: { include_usage: true },
    });
    const chunks: OpenAI.ChatCompletionChunk[] = [];
    for await (const item of stream) chunks.push(item);
    expect(chunks[0]?.choices[0]?.delta.tool_calls).toEqual([call]);
    expect(chunks[1]?.usage?.prompt_tokens).toBe(7);
    const sent = upstream.requests[0]?.body;
    expect(sent).toMatchObject({ model: "small-model", tools, stream_options: { include_usage: true } });
    expect(sent).not.toHaveProperty("model_class");
    expect(sent).not.toHaveProperty("privacy_strict");
  });

  test("a model that isn't there is refused in words that the client shows", async () => {
    const request = client().chat.completions.create({
      model: "gpt-4.1",
      messages: [{ role: "user", content: "hi" }],
    });
    await expect(request).rejects.toThrow("404 The model gpt-4.1 isn't available here.");
  });
});

test("the catalog lists what the server offers beside the entries that the application needs", async () => {
  type Model = { id: string; recommended: boolean; model_override?: string; context: number };
  const { models, groups } = await ada.json<{ models: Model[]; groups: string[] }>("/v1/models");
  const recommended = models.filter((model) => model.recommended).map(({ id }) => id);
  expect(recommended).toEqual(["auto", "varo-fast", "varo-frontier", "big-model", "small-model"]);
  expect(models.find(({ id }) => id === "big-model")?.context).toBe(64_000);
  expect(models.map((model) => model.model_override)).toEqual(
    expect.arrayContaining([
      "claude-opus-5-5",
      "claude-sonnet-5-5",
      "claude-haiku-5-5",
      "gpt-4.1",
      "gpt-4.1-mini",
    ]),
  );
  expect(groups[0]).toBe("VARO");
});

test("a server that doesn't list its models is asked for them by name", async () => {
  // The only entry has a number for its id, so the list names no usable model. The name in the
  // request must then go through unchanged instead of being refused as unknown.
  const silent = await startModelServer((_request, reply) => streamText(reply, "ok"), [{ id: 5 }]);
  const alone = await startTestControlPlane({ models: { url: silent.url } });
  const bob = await alone.signUp("Bob");
  const reply = await bob.request("/v1/chat/completions", { model: "my-model", messages: hello });
  expect(reply.status).toBe(200);
  expect(silent.requests[0]?.body.model).toBe("my-model");
  await Promise.all([alone.close(), silent.close()]);
});

test("looking for models again keeps nobody waiting", async () => {
  let isSlow = false;
  let listModels = () => {};
  const slow = createServer(async (request, reply) => {
    if (request.url !== "/v1/models") return streamText(reply, "ok");
    // Holds the list back until the test calls listModels, which this line replaces with the
    // function that lets the request go on.
    if (isSlow) await new Promise<void>((resolve) => (listModels = resolve));
    reply.end(JSON.stringify({ data: [{ id: "m" }] }));
  });
  const { url, close } = await listen(slow);
  const alone = await startTestControlPlane({ models: { url } });
  const bob = await alone.signUp("Bob");
  const ask = async () => (await bob.request("/v1/chat", { messages: hello })).text();
  await ask();
  isSlow = true;
  // Only Date is faked: a minute seems to have passed, so the list counts as old, while timers and
  // the network run on as usual. The next answer has to arrive although the new list is still held
  // back.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 60_000 });
  expect(await ask()).toContain("ok");
  vi.useRealTimers();
  // Lets the waiting request finish, since the servers are closed next and an open one could hold
  // that up.
  listModels();
  await alone.close();
  await close();
});

test("a model server that is gone is named, and worth another try", async () => {
  // The test relies on nothing listening at port 9 of this machine, so the connection is refused
  // at once.
  const alone = await startTestControlPlane({ models: { url: "http://127.0.0.1:9" } });
  const bob = await alone.signUp("Bob");
  const reply = await bob.request("/v1/chat", { messages: hello });
  expect([reply.status, reply.headers.get("retry-after")]).toEqual([503, "1"]);
  expect(await reply.json()).toMatchObject({
    detail: expect.stringMatching(/^The model server 127.0.0.1:9 doesn't answer\. Start it/),
  });
  await alone.close();
});
