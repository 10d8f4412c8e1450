/*
 * Feeds made-up server answers to a ReplyReader and compares the text, thoughts and calls that
 * come out; further tests cover error wording, reworded requests, costs, call ids and answers
 * without an end. Most answers are strings of events built with says, line or spoken, and go
 * through read, which has readIn read them twice. Each reading makes its own ReplyReader and uses
 * it in one order: push for the pieces, then end, then message. Where an answer must be refused,
 * the test looks for the error thrown on that way.
 */
import { describe, expect, test } from "vitest";
import { Concessions } from "./concessions.ts";
import { type ChatMessage, messagesFor } from "./messages.ts";
import { readReply } from "./readReply.ts";
import { ReplyReader } from "./replyReader.ts";
import { saysTooLong, serverErrorText } from "./serverError.ts";
import { costOf, readUsage } from "./usage.ts";

/**
 * One event of the stream. The blank line behind it ends the event, so events can simply be joined
 * to make a body.
 */
const line = (value: unknown) => `data: ${JSON.stringify(value)}\n\n`;
/**
 * A null finish_reason means that more is to come. Tests that need an end pass a reason here or
 * put DONE behind.
 */
const says = (delta: object, finish_reason: string | null = null) =>
  line({ choices: [{ delta, finish_reason }] });
const DONE = "data: [DONE]\n\n";

/** The same, however the network cuts it. */
function readIn(size: number, body: string, options = {}) {
  // The options come last, so a test may replace the tools too. Calls written as text are checked
  // against these names.
  const reader = new ReplyReader({ tools: ["write_file", "list_dir"], ...options });
  let [text, thinking] = ["", ""];
  // Plays the part of a listener who shows the answer while it arrives. A retracted part takes
  // back all text heard so far, but not the thoughts, which therefore may hold something twice.
  const hear = (parts: ReturnType<ReplyReader["push"]>) => {
    for (const part of parts) {
      if ("retracted" in part) text = "";
      else if ("text" in part) text += part.text;
      else thinking += part.thinking;
    }
  };
  // The cuts fall anywhere, also within a JSON record, a mark or a line end. With an empty body
  // the size is 0 as well, but the loop then never starts, and the reader hears nothing but its
  // end.
  for (let at = 0; at < body.length; at += size) hear(reader.push(body.slice(at, at + size)));
  // What the end brings belongs to the answer too: text that was held back would otherwise be
  // lacking in the comparison below.
  hear(reader.end());
  const message = reader.message();
  // What a listener has put together must be just what the finished message holds. A message with
  // calls alone may have no content, which counts as empty text.
  expect(message.content ?? "").toBe(text);
  // The ids are left out, since a server may send none or the same one twice. A test that cares
  // for them looks at the message.
  const calls = (message.tool_calls ?? []).map((call) => [call.function.name, call.function.arguments]);
  return { text, thinking, calls, message, reader };
}
function read(body: string, options = {}) {
  // Once in one piece and once by three characters: a mark such as "</think>" is then spread over
  // several pushes and must be found all the same. The message and the reader that tests get back
  // are those of the first reading.
  const whole = readIn(body.length, body, options);
  const { text, thinking, calls } = readIn(3, body, options);
  expect({ text, thinking, calls }).toEqual({
    text: whole.text,
    thinking: whole.thinking,
    calls: whole.calls,
  });
  return whole;
}
/** As tokens come. */
const spoken = (text: string) =>
  (text.match(/[\s\S]{1,5}/g) ?? []).map((content) => says({ content })).join("") + DONE;

describe("thoughts are no text", () => {
  // Each row has a name, what the model says, the text that must be shown and the thoughts that
  // must be told apart from it. Rows with empty thoughts are the counterpart: there the marks are
  // only quoted, or belong to a file, and must stay in the text.
  test.each([
    ["marked", "<think>\nHm </b>.\n</think>\n\n    return 1;", "    return 1;", "\nHm </b>.\n"],
    ["marked otherwise", "[THINK]Hm[/THINK]Yes", "Yes", "Hm"],
    ["opened by the template", "Okay, so\n</think>\n\nYes", "Yes", "Okay, soOkay, so\n"],
    ["taken out but for their end", "</think>\n\nYes", "Yes", ""],
    ["twice", "<think>a</think>\n<think>b</think>Yes", "Yes", "ab"],
    ["spoken of", "Write `</think>` or <b>.", "Write `</think>` or <b>.", ""],
    [
      "spoken of in one line",
      'Use `re.sub("<think>.*?</think>", "", text)`.',
      'Use `re.sub("<think>.*?</think>", "", text)`.',
      "",
    ],
    ["never ended", "<think>Hm", "", "Hm"],
    ["between two parts", "<think>a</think>One\n<think>b</think>Two", "One\nTwo", "ab"],
    ["behind the first words", "Sure.\n<thinking>b</thinking>Yes", "Sure.\nYes", "b"],
    [
      "named at the beginning of a line",
      "Tags:\n<think> opens it.",
      "Tags:\n<think> opens it.",
      " opens it.",
    ],
    [
      "in a channel of their own",
      "<|channel|>analysis<|message|>Hm<|end|><|start|>assistant<|channel|>final<|message|>Yes",
      "Yes",
      "Hm",
    ],
    ["in a channel without marks", "analysisHmassistantfinalYes", "Yes", "Hm"],
    ["ended by a quotation", 'It is "yes"</think>\n\nYes', "Yes", 'It is "yes"'],
    ["closed otherwise", "Hm\n[/THINK]Yes", "Yes", "Hm\n"],
    [
      "marked by makers",
      "<|START_THINKING|>Hm<|END_THINKING|><|START_RESPONSE|>Yes<|END_RESPONSE|>",
      "Yes",
      "Hm",
    ],
    ["before a marked answer", "<think>Hm</think>\n<answer>\nYes\n</answer>", "Yes\n", "Hm"],
    ["not elements of a file", "  <a>\n <reasoning>b</reasoning>", "  <a>\n <reasoning>b</reasoning>", ""],
    ["not there", "  <three", "  <three", ""],
  ])("%s", (_, answer, text, thinking) => {
    const found = read(spoken(answer));
    expect(found.text).toBe(text);
    // The row that starts with "Okay" and ends in "Yes" is compared loosely, because its thoughts
    // may be heard twice: first they could pass for text, then they are retracted. For the other
    // rows the first condition holds, and the thoughts must match to the letter.
    if (text !== "Yes" || !answer.startsWith("Okay")) expect(found.thinking).toBe(thinking);
    else expect(found.thinking).toContain("Okay, so");
  });

  // Marks that end a turn also end the text, so the "user" and "More" behind them are dropped.
  // Marks that merely frame something vanish and leave their content: the boxed 42 stays in its
  // sentence.
  test.each([
    ["the end of a turn", "Yes.<|im_end|>\n<|im_start|>user\nMore", "Yes."],
    ["headers", "<|start_header_id|>assistant<|end_header_id|>\n\nYes.<|eot_id|>", "Yes."],
    ["the end behind a quotation", 'Say "yes"<|im_end|>', 'Say "yes"'],
    ["the end behind a fence", "```js\nyes\n```<|im_end|>", "```js\nyes\n```"],
    ["frames", "It is <|begin_of_box|>42<|end_of_box|>.", "It is 42."],
  ])("%s of a chat template isn't shown", (_, answer, text) => {
    expect(read(spoken(answer)).text).toBe(text);
  });

  // The same marks within quotes, a fence or a template string are what the answer is about. To
  // cut there would lose the rest of the user's code.
  test.each([
    'const END = "<|im_end|>";\n',
    "```\nYes<|im_end|>\n```\nDone",
    "price</s> new",
    "Old <s>price</s> new",
    "prompt = `<|im_start|>user\n{a}<|im_end|>\n<|im_start|>assistant\n`",
  ])("who writes about such marks keeps them: %s", (answer) => {
    expect(read(spoken(answer)).text).toBe(answer);
  });

  // Only the mark that the question names becomes text. "<|end|>" isn't in it and still ends the
  // answer, which leaves "pad_token: " with nothing behind. Without the question the first mark
  // ends it already.
  test("marks are text where the question is about them", () => {
    const said = "eos_token: <|endoftext|>\npad_token: <|end|>\n";
    expect(read(spoken(said), { asked: [{ role: "user", content: "eos_token: <|endoftext|>" }] }).text).toBe(
      "eos_token: <|endoftext|>\npad_token: ",
    );
    expect(read(spoken(said)).text).toBe("eos_token: ");
  });

  const PLAN = "<think>\nPlan it.\n</think>\n";
  const asked = [{ role: "user", content: `Shorten this:\nYou teach.\n${PLAN}Be short, please.` }];
  // Each row has a name, thoughts that come first, the text that must be given back whole, and
  // options. The question holds PLAN, so a passage like it in the answer is a quotation, even when
  // the model changed it or began in its middle. Real thoughts before it must still be taken out.
  test.each<[string, string, string, object?]>([
    ["in the middle", "", `You teach.\n${PLAN}Be short.`],
    ["at the beginning", "", `${PLAN}Be short.`],
    ["changed", "", "You teach.\n<think>\nPlan.\n</think>\nBe short."],
    ["from its middle on", "", "Plan it.\n</think>\nBe short."],
    ["behind marked thoughts", "<think>Plan it?</think>\n", `You teach.\n${PLAN}Be short.`],
    ["behind thoughts without a beginning", "Plan it?\n</think>\n", `You teach.\n${PLAN}Be short.`],
    ["by a model that mostly thinks first", "", `You teach.\n${PLAN}Be short.`, { startsThinking: true }],
    ["by a model that has thought first", "Well\n</think>\n", `${PLAN}Be short.`, { startsThinking: true }],
  ])("what looks like them in the user's text is given back: %s", (_, thoughts, text, options) => {
    expect(read(spoken(thoughts + text), { asked, ...options }).text).toBe(text);
  });

  // Two places where searching for thoughts would do harm: the content of a file, which must reach
  // the tool with its think marks, and the text of a server that already sends thoughts in a
  // member of their own.
  test("nor are they looked for in what a written call holds, or where they come apart", () => {
    const content = `You teach.\n${PLAN}Be short.`;
    const written = `<tool_call>\n<function=write_file>\n<parameter=content>\n${content}\n</parameter>\n</function>\n</tool_call>`;
    expect(read(spoken(`I write it.\n${written}`)).calls).toEqual([
      ["write_file", JSON.stringify({ content })],
    ]);
    const apart = says({ reasoning_content: "Hm" }) + spoken("<think>\nAnew.\n</think>\nYes.");
    expect(read(apart, { asked }).text).toBe("<think>\nAnew.\n</think>\nYes.");
  });

  test("a model known to begin with them isn't heard too early, nor lost when it doesn't", () => {
    const known = { startsThinking: true };
    expect(read(spoken("Okay\n</think>\nYes"), known)).toMatchObject({ text: "Yes", thinking: "Okay\n" });
    expect(read(spoken("Just yes."), known).text).toBe("Just yes.");
  });

  // The set outlives the readers, and noteStart changes it after each answer, so the order of the
  // calls to hear matters. The second answer puts "a" into it. The next "Yes." is therefore taken
  // for a thought at first, which gives true, but shows that the model no longer begins so, and
  // the last one gives false.
  test("whether a model begins with them is what its latest answer has shown", () => {
    const models = new Set<string>();
    const hear = (text: string) => {
      const reader = new ReplyReader({ startsThinking: models.has("a") });
      const parts = [...reader.push(spoken(text)), ...reader.end()];
      reader.noteStart(models, "a");
      return parts.some((part) => "thinking" in part);
    };
    expect(["Yes.", "Hm\n</think>\nYes.", "Hm\n</think>\nYes."].map(hear)).toEqual([false, true, true]);
    expect(["Yes.", "Yes."].map(hear)).toEqual([true, false]);
  });
});

/**
 * The arguments may be anything, because some servers send a record where the protocol has a
 * string of JSON.
 */
const call = (name: string, args: unknown) => ({ function: { name, arguments: args } });
const A = '{"path":"a"}';
const B = '{"path":"b"}';
/**
 * What all forms of the two calls below must come to. The paths differ, so that a call that was
 * lost, doubled or mixed with the other is noticed.
 */
const both = [
  ["write_file", A],
  ["write_file", B],
];
describe("calls", () => {
  // Each row has a name and the pieces of two calls as a server might send them. Neither index nor
  // id can be relied on alone: one row gives both calls the number 0, another one id, and another
  // a new id with each piece. "Told twice" sends A, B, B and must give two calls, not three; "{}"
  // followed by A must give A, since both joined would be no JSON.
  test.each<[string, object[]]>([
    [
      "in pieces",
      [
        { index: 0, id: "1", ...call("write_file", "") },
        { index: 0, function: { arguments: A.slice(0, 5) } },
        { index: 0, function: { arguments: A.slice(5) } },
        { index: 1, id: "2", ...call("write_file", B) },
      ],
    ],
    [
      "all under one id",
      [0, 1].map((index) => ({ index, id: "write_file", ...call("write_file", [A, B][index]) })),
    ],
    ["all numbered 0, without id", [A, B].map((args) => ({ index: 0, ...call("write_file", args) }))],
    [
      "with index null and an empty id",
      [A, B].map((args) => ({ index: null, id: "", ...call("write_file", args) })),
    ],
    ["with arguments as records", [A, B].map((args) => call("write_file", JSON.parse(args)))],
    ["told twice", [A, B, B].map((args) => ({ index: 0, id: args, ...call("write_file", args) }))],
    [
      "with a new id in every piece",
      [
        { index: 0, id: "x1", ...call("write_file", A.slice(0, 5)) },
        { index: 0, id: "x2", ...call("write_file", A.slice(5)) },
        { index: 1, id: "x3", ...call("write_file", B) },
      ],
    ],
    [
      "with names in pieces",
      [
        { index: 0, id: "1", ...call("write_", "") },
        { index: 0, ...call("file", "") },
        { index: 0, function: { arguments: A } },
        { index: 1, id: "2", ...call("write_file", B) },
      ],
    ],
    [
      "with the model's own marks around names",
      [
        { index: 0, id: "1", ...call("write_file<|channel|>commentary", A) },
        { index: 1, id: "2", ...call("functions.write_file", B) },
      ],
    ],
    [
      "from the beginning in each piece",
      [A, B].flatMap((args, index) =>
        [1, 2, 8, 9, 12, args.length].map((length) => ({
          index,
          id: `${index}`,
          ...call("write_file", args.slice(0, length)),
        })),
      ),
    ],
    [
      "with names in other letters",
      [A, B].map((args, index) => ({ index, ...call(["Write_File", "WriteFile"][index] ?? "", args) })),
    ],
    [
      "after an empty record",
      [
        { index: 0, id: "1", ...call("write_file", "{}") },
        { index: 0, function: { arguments: A } },
        { index: 1, id: "2", ...call("write_file", B) },
      ],
    ],
  ])("%s", (_, pieces) => {
    // Each piece travels in an event of its own, and no reason to end is given, so the calls must
    // be complete by DONE alone.
    const { calls, message } = read(pieces.map((piece) => says({ tool_calls: [piece] })).join("") + DONE);
    expect(calls).toEqual(both);
    // Results are matched to calls by id. So the two ids must differ even where the server sent
    // none or used one for both.
    expect(new Set(message.tool_calls?.map(({ id }) => id)).size).toBe(2);
  });

  // Each row holds the same two calls in another notation that models write into their text. The
  // line break between two calls belongs to neither and must not be left over as text.
  test.each([
    [
      "tagged records",
      `<tool_call>\n{"name":"write_file","arguments":${A}}\n</tool_call>\n<tool_call>{"name":"write_file","arguments":${B}}</tool_call>`,
    ],
    [
      "tagged parameters",
      ["a", "b"]
        .map(
          (path) =>
            `<tool_call><function=write_file>\n<parameter=path>\n${path}\n</parameter>\n</function></tool_call>`,
        )
        .join("\n"),
    ],
    [
      "keys and values",
      ["a", "b"]
        .map(
          (path) =>
            `<tool_call>write_file\n<arg_key>path</arg_key>\n<arg_value>${path}</arg_value>\n</tool_call>`,
        )
        .join("\n"),
    ],
    ["records in functions", [A, B].map((args) => `<function=write_file>${args}</function>`).join("\n")],
    [
      "bare invocations",
      ["a", "b"]
        .map((path) => `<invoke name="write_file">\n<parameter name="path">${path}</parameter>\n</invoke>`)
        .join("\n"),
    ],
    [
      "a marked list",
      `[TOOL_CALLS][{"name":"write_file","arguments":${A}},{"name":"write_file","arguments":${B}}]`,
    ],
  ])("written as text: %s", (_, text) => {
    // The quoted mark comes before the real ones on purpose: a reader that took the first
    // "<tool_call>" for a call would fail here.
    const words = "I'll do it by `<tool_call>` now.\n";
    expect(read(spoken(words + text))).toMatchObject({ calls: both, text: words });
    expect(read(says({ content: words + text }) + DONE)).toMatchObject({ calls: both, text: words });
  });

  const thoughts = `I need both.\n<tool_call>{"name":"write_file","arguments":${A}}</tool_call>\n<tool_call>{"name":"Write_File","arguments":${B}}</tool_call>`;
  // Calls within thoughts count when the thoughts end with them and no answer follows. A further
  // sentence, an answer, or the finish reason "length" shows that the model went on or was
  // stopped, and then nothing may be run.
  test.each([
    ["written before they ended", spoken(`<think>${thoughts}`), both],
    ["taken for them by the server", says({ reasoning_content: thoughts }) + DONE, both],
    ["that are only weighed", spoken(`<think>${thoughts}\nNo, I'd rather ask.`), []],
    ["that were cut off", says({ content: `<think>${thoughts}` }, "length") + DONE, []],
    ["beside an answer", spoken(`<think>${thoughts}</think>No.`), []],
  ])("in thoughts: %s", (_, body, found) => {
    expect(read(body).calls).toEqual(found);
  });

  test("a single call needs no list", () => {
    expect(read(says({ tool_calls: call("write_file", A) }) + DONE).calls).toEqual([["write_file", A]]);
  });

  // The call is still reported by name, but its arguments must not begin with a brace. They can't
  // then pass for a record in which "hal" is the whole content of a file.
  test("a written call that was cut off is never run in part", () => {
    const text = "<function=write_file><parameter=path>a</parameter><parameter=content>hal";
    const { calls } = read(says({ content: text }, "length") + DONE);
    expect(calls).toEqual([["write_file", expect.not.stringMatching(/^\{/)]]);
  });

  // The brace within the path is there to catch counting without regard to strings: it would end
  // the record after "a}", in the middle.
  const record = '{"name": "write_file", "arguments": {"path": "a}"}}';
  // Each row has a name, what is said, the text that stays when the calls are taken out, and how
  // many calls there are. Each is read in two ways: as from a model known to write its calls, and
  // as from one that is not.
  test.each([
    [
      "fenced",
      `I'll do it:\n\n\`\`\`json\n${record}\n\`\`\`\n\nThat's all.`,
      "I'll do it:\n\n\n\nThat's all.",
      1,
    ],
    ["bare", `I'll do it.\n${record}`, "I'll do it.", 1],
    ["in a row", `${record}; ${record}`, "", 2],
    ["in a tag", `<tools>\n${record}\n</tools>`, "", 1],
    [
      "as the protocol has them",
      'So: {"function": {"name": "write_file", "arguments": "{\\"path\\":\\"a}\\"}"}}',
      "So:",
      1,
    ],
  ])("a model calls between its words, %s", (_, said, text, count) => {
    const answer = read(spoken(said), { writesCalls: true });
    expect(answer.text).toBe(text);
    expect(answer.calls).toEqual(Array(count).fill(["write_file", '{"path":"a}"}']));
    // Others may only show one.
    const shown = read(spoken(said));
    // Without writesCalls the record stays in the text, since it may be an example. mayCall tells
    // that it could be meant, and callWritten then turns it into calls.
    expect(shown).toMatchObject({ text: said, calls: [] });
    expect(shown.reader.mayCall).toBe(true);
    // The parts from callWritten bring the text anew, without the records. Put together they must
    // equal what the first way gave.
    expect(
      shown.reader
        .callWritten()
        .map((part) => ("text" in part ? part.text : ""))
        .join(""),
    ).toBe(text);
    expect(shown.reader.message().tool_calls).toHaveLength(count);
  });

  // The template puts real line feeds into the JSON string, which JSON.parse refuses, and the
  // content has a fence within the fence around the call. The arguments must come out as proper
  // JSON, with the line feeds escaped and the inner fence kept.
  test("a written call may hold line ends as they are, and fences", () => {
    const content = "# Use\n```sh\nnpm i\n```\n";
    const args = `{"path": "a", "content": "${content}"}`;
    const said = `Sure:\n\`\`\`json\n{"name": "write_file", "arguments": ${args}}\n\`\`\``;
    const { calls } = read(spoken(said), { writesCalls: true });
    expect(calls).toEqual([["write_file", JSON.stringify({ path: "a", content })]]);
  });

  // "write_file" is among the tools and "Ada" is not, so the second record remains text. A tagged
  // record can't be taken for an example as easily: when it is no valid JSON, as with the bare
  // name here, it must raise an error and not be shown.
  test("a bare record is a call only when it names a tool", () => {
    const known = { writesCalls: true };
    const fenced = `\`\`\`json\n{"name":"write_file","arguments":${A}}\n\`\`\``;
    expect(read(spoken(fenced), known).calls).toEqual([["write_file", A]]);
    expect(read(spoken(`{"name":"write_file","parameters":${A}}`), known).calls).toEqual([["write_file", A]]);
    expect(read(spoken('{"name":"Ada"}'))).toMatchObject({ calls: [], text: '{"name":"Ada"}' });
    expect(read(spoken("Models write `<tool_call>` or\n```\n<tool_call>\n```")).text).toContain("```");
    expect(() => read(spoken('<tool_call>{"name": write_file}</tool_call>'))).toThrow(/tool parser/);
  });

  test.each([`{"tool":"write_file","args":${A}}`, `<tool_use>{"name":"write_file","input":${A}}</tool_use>`])(
    "a record may name its parts otherwise: %s",
    (said) => {
      expect(read(spoken(said), { writesCalls: true }).calls).toEqual([["write_file", A]]);
    },
  );

  // Shown as text, such a call would look like a finished answer while nothing was done. An error
  // tells at least that the tool wasn't run.
  test.each([
    "<write_file>\n<path>a</path>\n</write_file>",
    "<function=write_file>path: a</function>",
    `Thought: I write it.\nAction: write_file\nAction Input: ${A}`,
    "<start_function_call>call:write_file{path:<escape>a<escape>}<end_function_call>",
  ])("nobody takes a call that can't be read for an answer: %s", (said) => {
    expect(() => read(spoken(said))).toThrow(/tool parser/);
  });

  test("what a server wants back is kept with them", () => {
    const signed = {
      index: 0,
      id: "1",
      ...call("list_dir", "{}"),
      extra_content: { google: { signature: "S" } },
    };
    // Both pieces have index 0 and the same type, by which mergeLists takes them for one part, and
    // "text" is a member that grows: "Let " and "me" become "Let me".
    const detail = (text: string) => ({ reasoning_details: [{ type: "reasoning.text", index: 0, text }] });
    const body =
      says({ reasoning_content: "Let ", ...detail("Let ") }) +
      says({ reasoning_content: "me", ...detail("me") });
    const { message } = read(body + says({ tool_calls: [signed] }, "tool_calls"));
    expect(message).toMatchObject({
      reasoning_content: "Let me",
      reasoning_details: [{ type: "reasoning.text", text: "Let me" }],
      tool_calls: [{ id: "1", extra_content: { google: { signature: "S" } } }],
    });
    // These blocks have no index, so they are joined as long as the last one is unsigned. The null
    // signature of the first pieces doesn't count as one, and "S" then closes the block.
    const block = (part: object) =>
      says({ thinking_blocks: [{ type: "thinking", signature: null, ...part }] });
    const blocks =
      block({ thinking: "Let " }) + block({ thinking: "me" }) + block({ thinking: "", signature: "S" });
    expect(read(blocks + says({ tool_calls: [signed] }, "tool_calls")).message.thinking_blocks).toEqual([
      { type: "thinking", thinking: "Let me", signature: "S" },
    ]);
    // Index and type are alike here, but the ids differ, so the two parts must stay apart. Joined,
    // their data would become "ab".
    const sealed = ["a", "b"].map((id) => ({ type: "reasoning.encrypted", index: 0, id, data: id }));
    const seals = sealed.map((part) => says({ reasoning_details: [part] })).join("");
    expect(read(seals + says({ tool_calls: [signed] }, "tool_calls")).message.reasoning_details).toEqual(
      sealed,
    );
    // Without calls the message is role and content alone: the thoughts are not kept with it.
    expect(read(body + spoken("Yes")).message).toEqual({ role: "assistant", content: "Yes" });
  });
});

test.each([
  ["whole", JSON.stringify({ choices: [{ message: { content: "Yes" }, finish_reason: "stop" }] })],
  ["with line feeds of another system", (says({ content: "Yes" }) + DONE).replaceAll("\n", "\r\n")],
  ["without blank lines", (says({ content: "Yes" }) + DONE).replaceAll("\n\n", "\n")],
  ["with signs of life", `: wait\n\n${says({ content: "Yes" })}: wait\n\n${says({}, "stop")}`],
  ["in typed parts", says({ content: [{ type: "text", text: "Yes" }] }, "stop")],
  [
    "with nothing but its use at the end",
    says({ content: "Yes" }) + line({ choices: [], usage: { prompt_tokens: 1 } }),
  ],
  [
    "once more behind its pieces",
    says({ content: "Yes" }) + line({ choices: [{ message: { content: "Yes" }, finish_reason: "stop" }] }),
  ],
])("an answer comes %s", (_, body) => {
  expect(read(body).text).toBe("Yes");
});

// Each row has a name, a body and the error it must raise. Where text came first, "Ye" must not be
// returned as if it were whole. The finish reason "null", sent as a string, is no end either.
// Patterns from ^ to $ demand the server's own words with nothing added.
test.each([
  ["broken off", says({ content: "Ye" }), /middle of its answer/],
  [
    "an error in the stream",
    says({ content: "Ye" }) + line({ error: { message: "Overloaded" } }),
    /^Overloaded$/,
  ],
  ["an error instead of an answer", '{"error":{"message":"No such model"}}', /^No such model$/],
  ["an error in other words", line({ object: "error", message: "Out of memory" }), /^Out of memory$/],
  ["what ended by a failure", says({ content: "Ye" }) + says({}, "network_error") + DONE, /network_error/],
  ["what a filter ended", says({ content: "Ye" }) + says({}, "content_filter") + DONE, /filter stopped/],
  [
    "a choice with an error",
    says({ content: "Ye" }) + line({ choices: [{ delta: {}, error: { message: "Gone" } }] }) + DONE,
    /^Gone$/,
  ],
  ["a bad state", '{"choices":null,"base_resp":{"status_code":1008,"status_msg":"No money"}}', /^No money$/],
  [
    "what began with its use and broke off",
    line({ choices: [], usage: { prompt_tokens: 9 } }) + says({ content: "Ye" }, "null"),
    /middle of its answer/,
  ],
  ["a web page", "<!doctype html><p>Sign in", /web page/],
  ["a list without an answer", '{"choices":[]}', /no message/],
  ["nothing", "", /middle of its answer/],
])("%s is no answer", (_, body, message) => {
  expect(() => read(body)).toThrow(message);
});

// The message may lie at different depths. Of a place such as ["body", "x"] the field "x" is
// named, several faults are joined by "; ", and an error packed as JSON into "raw" is opened and
// put behind the general one.
test.each([
  [{ message: "a" }, "a"],
  [{ detail: [{ loc: ["body", "x"], msg: "a" }, { msg: "b" }] }, "x: a; b"],
  [[{ error: { code: 400, message: "a" } }], "a"],
  [
    { error: { message: "Provider returned error", metadata: { raw: '{"error":{"message":"a"}}' } } },
    "Provider returned error: a",
  ],
])("the error %j reads %j", (error, text) => expect(serverErrorText(error)).toBe(text));

test.each([
  "This model's maximum context length is 8192 tokens",
  "prompt is too long: 210000 tokens > 200000 maximum",
  "The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).",
  "This model's maximum prompt length is 131072 but the request contains 140000 tokens.",
  "input length and `max_tokens` exceed context limit: 190000 + 20000 > 200000",
  "`inputs` tokens + `max_new_tokens` must be <= 4096. Given: 5000 `inputs` tokens",
  "the request exceeds the available context size, try increasing it",
  "Input length 40000 exceeds maximum allowed token size 32768",
  "Please reduce the length of the messages or completion.",
  "failed to find KV cache slot for ubatch of size 512",
  "failed to find free space in the KV cache, retrying with smaller n_batch",
])("%j means that the conversation is too long", (reason) => expect(saysTooLong(reason)).toBe(true));

// These speak of tokens, limits and maxima as well, so such words alone can't decide. A shorter
// conversation would not help against a quota or an unknown parameter.
test.each([
  "Rate limit reached: limit of 30000 tokens per min",
  "max_tokens is too large: 64000. This model supports at most 8192 completion tokens",
  "You exceeded your current quota",
  "Unsupported parameter: 'max_tokens'",
  "Image exceeds the maximum size",
])("%j doesn't", (reason) => expect(saysTooLong(reason)).toBe(false));

/** Named alike each time, as some servers do. */
const twoCalls = (content: string): ChatMessage[] => [
  { role: "assistant", content: null, tool_calls: [{ id: "a" }, { id: "b" }] },
  { role: "tool", tool_call_id: "a", content },
  { role: "tool", tool_call_id: "b", content },
];

// Each row has the server's reason, the messages sent and those to be sent afterwards. In the last
// one the ids "a" and "b" come in both turns, and the contents "1" and "2" show whether each
// result stays with the call of its own turn when the calls are split up.
test.each<[string, ChatMessage[], ChatMessage[]]>([
  [
    "System role not supported",
    [
      { role: "system", content: "Be brief." },
      { role: "user", content: "Hi" },
    ],
    [{ role: "user", content: "Be brief.\n\nHi" }],
  ],
  [
    "Expected last role User or Tool, got: user after tool. Conversation roles must alternate",
    [
      { role: "tool", content: "1" },
      { role: "user", content: "Use npm" },
      { role: "user", content: "now" },
    ],
    [
      { role: "tool", content: "1" },
      { role: "assistant", content: expect.any(String) },
      { role: "user", content: "Use npm\n\nnow" },
    ],
  ],
  [
    "This model only supports single tool-calls at once!",
    [...twoCalls("1"), ...twoCalls("2")],
    ["1", "2"].flatMap(
      (content) =>
        twoCalls(content)[0]?.tool_calls?.flatMap((call) => [
          { role: "assistant", content: null, tool_calls: [call] },
          { role: "tool", tool_call_id: call.id, content },
        ]) ?? [],
    ),
  ],
])("after %j the request is put otherwise, also the next time", (reason, messages, accepted) => {
  const concessions = new Concessions();
  const body = { model: "m", messages };
  // Before any complaint the messages must pass unchanged. Then learn gives true when the reason
  // led to a new change and false when the same reason comes again, which keeps a caller who
  // repeats the request from doing so for ever.
  expect(concessions.fit(body).messages).toEqual(messages);
  expect(concessions.learn(body, 400, reason)).toBe(true);
  expect(concessions.fit(body).messages).toEqual(accepted);
  expect(concessions.learn(body, 400, reason), "nothing is left to change").toBe(false);
  // What was learnt counts for the model that complained; another one still gets the messages as
  // they are.
  expect(concessions.fit({ ...body, model: "other" }).messages).toEqual(messages);
});

test("what an answer costs follows its server's word, then the prices", () => {
  const price = { input_per_m: 10, output_per_m: 20, cached_per_m: 1 };
  const counts = { prompt_tokens: 1e6, completion_tokens: 1e6 };
  const cached = { prompt_tokens_details: { cached_tokens: 5e5 } };
  const cost = (usage: object) => costOf(readUsage(usage) ?? { input_tokens: 0, output_tokens: 0 }, price);
  expect(cost(counts)).toBe(30);
  // Half of the input is cached and costs less: 0.5 × 10 + 0.5 × 1 + 1 × 20 = 25.5.
  expect(cost({ ...counts, ...cached })).toBe(25.5);
  expect(cost({ ...counts, ...cached, cost: 3 })).toBe(3);
  // The sum exceeds input and output by a million tokens. These are priced as output: 10 + 2 × 20
  // = 50.
  expect(cost({ ...counts, total_tokens: 3e6 }), "thoughts only in the sum").toBe(50);
  // Here the sum is input, output and the cached half million together, so the cached tokens come
  // on top of prompt_tokens and are not a part of them: 10 + 20 + 0.5 × 1 = 30.5.
  const apart = { prompt_tokens: 1e6, completion_tokens: 1e6, cache_read_input_tokens: 5e5 };
  expect(cost({ ...apart, total_tokens: 2.5e6 }), "cached input only in the sum").toBe(30.5);
});

test("a conversation goes on with another model, whatever the first one called its calls", () => {
  const called = (id: string, answered_by: string) => [
    { role: "assistant", answered_by, reasoning: "Hm", tool_calls: [{ id, function: { name: "a" } }] },
    { role: "tool", tool_call_id: id, content: "ok" },
  ];
  const messages = [...called("functions.a:0", "first"), ...called("call_0", "second")];
  // For "second" the first answer is foreign: plainMessage drops its reasoning and its call gets a
  // new id, which the result below it must follow. The other two messages are its own and keep
  // everything, also the id "call_0".
  const [first, result, ...own] = messagesFor("second", messages);
  const id = first?.tool_calls?.[0]?.id;
  expect(id).toMatch(/^[a-z0-9]{9}$/);
  expect(result?.tool_call_id).toBe(id);
  expect(first).not.toHaveProperty("reasoning");
  expect(own).toMatchObject([
    { reasoning: "Hm", tool_calls: [{ id: "call_0" }] },
    { tool_call_id: "call_0" },
  ]);
  // The new ids are computed from the old ones and nothing is remembered between calls, so the
  // same conversation is sent in the same words each time.
  expect(messagesFor("second", messages)).toEqual([first, result, ...own]);

  // Some servers begin anew with each answer, and others refuse what they have seen.
  const again = [...called("0", "first"), ...called("0", "first"), ...called("0", "second")];
  // All three calls are named "0". For "first" they become "0", the form of "0 1", since "0" is
  // used and one name is taken, and the form of "0", since the last is foreign. For "second" the
  // first and last change places.
  for (const model of ["first", "second"]) {
    const sent = messagesFor(model, again);
    const ids = sent.flatMap(({ tool_calls = [] }) => tool_calls.map((call) => call.id));
    expect(new Set(ids).size).toBe(3);
    // Each result comes right after its call, so it must bear the latest id given for "0".
    // Messages without a tool_call_id add nothing to the list.
    expect(sent.flatMap(({ tool_call_id = [] }) => tool_call_id)).toEqual(ids);
  }
});

test("an answer is whole also when its server never hangs up", async () => {
  const body = new ReadableStream<Uint8Array>({
    // The stream is never closed and no DONE is sent. Reading has to stop by itself after the
    // finish reason, or the loop below would wait for ever.
    start: (stream) => stream.enqueue(new TextEncoder().encode(says({ content: "Yes" }, "stop"))),
  });
  const reader = new ReplyReader();
  for await (const _ of readReply(new Response(body), reader));
  expect(reader.message().content).toBe("Yes");
});

// Each row has a name and a beginning that already looks like an end. The tests run side by side,
// as each waits some seconds.
test.concurrent.each([
  ["counts", says({ content: "One " }) + line({ choices: [], usage: { prompt_tokens: 5 } })],
  ["reasons to end", says({ content: "On" }, "stop") + says({ content: "e " }, "stop")],
])(
  "an answer isn't cut at %s that come in the middle, however long the model then thinks",
  async (_, first) => {
    const pieces = [first, says({ content: "two" }, "stop") + DONE];
    const body = new ReadableStream<Uint8Array>({
      async pull(stream) {
        // The pause comes before the last piece alone. Whoever took the counts or the first "stop"
        // for the end and gave up during it would lose "two".
        if (pieces.length === 1) await new Promise((resolve) => setTimeout(resolve, 5500));
        stream.enqueue(new TextEncoder().encode(pieces.shift()));
        if (pieces.length === 0) stream.close();
      },
    });
    const reader = new ReplyReader();
    for await (const _ of readReply(new Response(body), reader));
    expect(reader.message().content).toBe("One two");
  },
);

describe("an answer has an end", () => {
  // Hides the outer helper of that name within this block, while says goes on using the outer one.
  // The index makes each line differ from the others, so that a long text of them is no circle.
  const line = (index: number) => `const row${index} = { name: "row", value: 0 };\n`;
  const SENTENCE = "I will now look into the file and see what is there. ";
  const asText = (content: string) => ({ content });
  const asCall = (args: string) => ({
    tool_calls: [{ index: 0, function: { name: "write_file", arguments: args } }],
  });
  const asThought = (reasoning: string) => ({ reasoning });
  /** Lets a server speak so many characters. */
  function hear(put: (text: string) => object, text: (index: number) => string, most: number, options = {}) {
    const reader = new ReplyReader({ tools: ["write_file"], ...options });
    let length = 0;
    // Counts the characters of the text itself, not of the events around it. The text is asked for
    // twice per round, so it must give the same for the same index.
    for (let index = 0; length < most; index++) {
      reader.push(says(put(text(index))));
      length += text(index).length;
    }
    reader.push(says({}, "stop") + DONE);
    reader.end();
    return reader.message();
  }

  // 80000 characters lie beyond the 50000 at which EndWatch first looks for a circle. The steps
  // repeat after 30 sentences, or 1850 characters; ten times that is less than the 50000 looked
  // at, so they count as one passage too.
  test.each([
    ["a sentence", asText, () => SENTENCE],
    ["a sentence in a file", asCall, () => SENTENCE],
    ["a thought", asThought, () => SENTENCE],
    ["a blank", asCall, () => " "],
    ["several steps", asText, (index: number) => `Step ${index % 30}: ${SENTENCE}`],
  ])("when it is %s again and again", (_, put, text) => {
    expect(() => hear(put, text, 80_000)).toThrow(/without an end/);
  });

  test("when it is longer than any answer of the model could be", () => {
    // EndWatch raises the window of 8000 tokens to 16000, which at 8 characters each allows
    // 128000. Without a window it allows 1600000. Both texts are longer, and their lines differ,
    // so length alone must stop them.
    expect(() => hear(asText, line, 200_000, { window: 8000 })).toThrow(/without an end/);
    expect(() => hear(asText, line, 2_000_000)).toThrow(/without an end/);
  });

  test("when it was cut off while it went round in a circle", () => {
    const cut = (text: string) => read(says({ content: text }) + says({}, "length") + DONE);
    // The sentence has 53 characters, so the text has 10612. Its second half, 5306, is above the
    // 4000 needed at the limit and holds the sentence about a hundred times, where ten are enough.
    expect(() => cut(`Let me see. ${SENTENCE.repeat(200)}`)).toThrow(/without an end/);
    expect(cut(Array.from({ length: 200 }, (_, index) => line(index)).join("")).reader.isCutOff).toBe(true);
  });

  // In the last 50000 characters a passage of up to 5000 would count as a circle. The table
  // repeats only after 97 × 89 = 8633 lines, and the long runs of "A" are broken by numbers that
  // rise.
  test.each<[string, (index: number) => string]>([
    ["a large file of like lines", line],
    ["a table of numbers", (index) => `${index % 97},0,0,0,${index % 89}\n`],
    ["much of nothing between two parts", (index) => (index % 1000 ? "AAAAAAAAAAAAAAAAAAAA" : `${index}`)],
  ])("but %s comes whole", (_, text) => {
    for (const put of [asText, asCall])
      expect(JSON.stringify(hear(put, text, 600_000)).length).toBeGreaterThan(600_000);
  });

  // The text is one passage over and over, but comes in a single event. EndWatch judges what came
  // before a piece, which here is nothing, and the reason "stop" says that the model finished by
  // itself.
  test("and what came whole is never too long", () => {
    expect(read(says({ content: " 0".repeat(40_000) }) + says({}, "stop") + DONE).text).toHaveLength(80_000);
  });
});
