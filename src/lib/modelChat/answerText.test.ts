/** Answers made of parts whose meaning is known, as servers without a parser hand them on. */
import { expect, test } from "vitest";
import { dice } from "../../../system/testing/dice.ts";
import { ReplyReader } from "./replyReader.ts";

const TOOLS = ["write_file", "list_dir"];
/**
 * One event of the stream. JSON writes a line break in the content as \n, so it can't end the
 * event early.
 */
const piece = (content: string) => `data: ${JSON.stringify({ choices: [{ delta: { content } }] })}\n\n`;

/**
 * Each slice becomes an event of its own, so a small size cuts marks in two: at 4, "<think>" comes
 * as "<thi" and "nk>". The arguments are parsed, so that their spacing doesn't count. The size
 * must be above 0, or the loop would never end.
 */
function read(answer: string, size: number) {
  const reader = new ReplyReader({ tools: TOOLS });
  for (let at = 0; at < answer.length; at += size) reader.push(piece(answer.slice(at, at + size)));
  reader.push("data: [DONE]\n\n");
  reader.end();
  const { content, tool_calls = [] } = reader.message();
  const calls = tool_calls.map((call) => [call.function.name, JSON.parse(call.function.arguments)]);
  return { text: content ?? "", calls };
}

const SENTENCES = [
  "It's done.",
  'He said "yes" to it.',
  "I look at the file first.",
  "That is 5 < 6, as the user's test says.",
  "Use `npm test` for it.",
];
/** Somebody writes about marks. */
const TALK = [
  "The model ends its turn with `<|im_end|>`.",
  'Strip "<think>" and "</think>" from the answer.',
  "A call begins with `<tool_call>` or `<function=`.",
  'const END = "<|eot_id|>";',
  "Its thoughts end with `</think>`, then it speaks.",
  'text.replace("</s>", "")',
];
/** Named without quotes, which only what follows can tell from a call. */
const NAMED = ["So <function=write_file> it is.", "With <tool_call> it begins."];
const FENCES = [
  "```js\nrun(1);\n```",
  "```\n<think>\nHm\n</think>\nYes<|im_end|>\n```",
  '```xml\n<tool_call>\n{"name": "x"}\n</tool_call>\n```',
];
/**
 * Lines for a written file that look like the end of the call around them, of thoughts or of a
 * fence; they must come back as content.
 */
const FILE_LINES = [
  "</think>",
  "<think>",
  "const a = 1;",
  "<|im_end|>",
  "<tool_call>",
  "</tool_call>",
  "```",
  '  "quoted"',
  "</function>",
  "It's.",
];

/**
 * The same call in four notations. Two put the values between elements as they are, so a
 * "</tool_call>" in the content stands there unescaped; the other two carry them as JSON.
 */
const FORMS: ((args: Record<string, string>) => string)[] = [
  (args) => `<tool_call>\n${JSON.stringify({ name: "write_file", arguments: args })}\n</tool_call>`,
  (args) =>
    `<tool_call>\n<function=write_file>\n${Object.entries(args)
      .map(([key, value]) => `<parameter=${key}>\n${value}\n</parameter>`)
      .join("\n")}\n</function>\n</tool_call>`,
  (args) =>
    `<tool_call>write_file\n${Object.entries(args)
      .map(([key, value]) => `<arg_key>${key}</arg_key>\n<arg_value>${value}</arg_value>`)
      .join("\n")}\n</tool_call>`,
  (args) => `<function=write_file>${JSON.stringify(args)}</function>`,
];

/**
 * Makes an answer together with what must be read from it. The draws come from the seed one after
 * the other, so a draw added or moved changes the answers of all seeds.
 */
function makeAnswer(seed: number, marks: boolean) {
  const { next, below, pick } = dice(seed);
  const some = (most: number, ...lists: readonly string[][]) =>
    Array.from({ length: 1 + below(most) }, () => pick(pick(lists) ?? []) ?? "").join("\n");
  const talk = marks ? [TALK] : [];
  const thoughts = () => some(3, SENTENCES, ...talk, ...(marks ? [NAMED] : []));
  const kind = below(3);
  // No thoughts, marked ones, or thoughts with only their end mark. Both texts are drawn whichever
  // is taken.
  const before = ["", `<think>\n${thoughts()}\n</think>\n\n`, `${thoughts()}\n</think>\n\n`][kind] ?? "";
  const text = next() < 0.8 ? some(4, SENTENCES, ...talk, marks ? FENCES : FENCES.slice(0, 1)) : "";
  const calls = Array.from({ length: next() < 0.5 ? 1 + below(2) : 0 }, () => ({
    path: "a.txt",
    content: some(5, marks ? FILE_LINES : ["const a = 1;"]),
  }));
  // Drawn once, so that all calls of an answer share one notation.
  const form = pick(FORMS) as (typeof FORMS)[number];
  // The line break before the first call belongs to the expected text; the end mark below doesn't.
  const gap = text && calls.length > 0 ? "\n" : "";
  const end = marks && next() < 0.3 ? "<|im_end|>" : "";
  return {
    answer: `${before}${text}${gap}${calls.map(form).join("\n")}${end}`,
    text: text + gap,
    calls: calls.map((args) => ["write_file", args]),
  };
}

test.each([
  ["full of marks", true],
  ["as they mostly are", false],
])("answers %s are read as they were meant, however the network cuts them", (_, marks) => {
  const wrong: object[] = [];
  for (let seed = 1; seed <= 10_000; seed++) {
    const { answer, text, calls } = makeAnswer(seed, marks);
    // An empty answer has length 0, which is no size to step by.
    for (const size of [4, answer.length || 1]) {
      let found: unknown;
      try {
        found = read(answer, size);
      } catch (error) {
        // An error becomes {} as JSON and equals no expected result, so it counts as wrong and the
        // other seeds still run.
        found = error;
      }
      if (JSON.stringify(found) !== JSON.stringify({ text, calls }))
        wrong.push({ seed, size, answer, text, calls, found });
    }
  }
  expect(wrong.length, JSON.stringify(wrong.slice(0, 6), null, 1)).toBe(0);
});

// Nothing here says which reading is right, only that whole, single characters and pieces of five
// give the same one.
test("no heap of marks is read otherwise when the network cuts it otherwise", () => {
  const bits = [...TALK, ...NAMED, ...FILE_LINES, ..."`\"'<{"].concat([
    "<thinking>",
    "</thinking>",
    "<|channel|>analysis<|message|>",
    "<|end|>",
    "<|start|>assistant",
    "<|im_start|>",
    "</s>",
    "[/INST]",
    "<|begin_of_box|>",
    "<answer>",
    "</answer>",
    '{"name":"list_dir","arguments":{}}',
    "\n",
    " ",
  ]);
  for (let seed = 1; seed <= 5000; seed++) {
    const { below, pick } = dice(seed);
    const answer = Array.from({ length: 1 + below(12) }, () => pick(bits)).join("");
    const readings = [answer.length, 1, 5].map((size) => {
      try {
        return JSON.stringify(read(answer, size));
      } catch (error) {
        // Failing is a reading too: it must then fail with the same words at every size.
        return String(error);
      }
    });
    expect(new Set(readings).size, JSON.stringify({ answer, readings })).toBe(1);
  }
});

test("a call with words behind it may be one: the model is asked", () => {
  const reader = new ReplyReader({ tools: TOOLS });
  reader.push(piece('Well.\n<function=write_file>{"path":"a"}</function>\nThat is all.'));
  reader.push("data: [DONE]\n\n");
  reader.end();
  // Known only after the end, since words behind the call decide it. Until callWritten is called,
  // the call is merely possible; then it leaves the text.
  expect(reader.mayCall).toBe(true);
  reader.callWritten();
  expect(reader.message()).toMatchObject({
    content: "Well.\nThat is all.",
    tool_calls: [{ function: { name: "write_file", arguments: '{"path":"a"}' } }],
  });
});

// The mark opens a line, as a real call would, but no call follows, so every word has to come back
// as text.
test("who writes about a call at the beginning of a line calls nothing", () => {
  const said = "It begins so:\n<tool_call> and the name, such as write_file.";
  expect(read(said, 4)).toEqual({ text: said, calls: [] });
});

test("neither a long request nor many marks make it slow", () => {
  // 35 characters 15,000 times, about half a million. Searching that anew for every mark would
  // take long, so the reader has to remember what it found.
  const asked = [{ role: "user", content: "a line with <think> and </s> in it\n".repeat(15_000) }];
  const reader = new ReplyReader({ tools: TOOLS, asked });
  const begun = performance.now();
  // Every twentieth piece has marks, 3,000 in all: index 20 gives the quoted one, index 40 the
  // "</answer>".
  for (let index = 0; index < 60_000; index++)
    reader.push(piece(index % 20 ? `word ${index} ` : index % 40 ? "`</s>` <eos " : "</answer> x\n"));
  reader.push("data: [DONE]\n\n");
  reader.end();
  // A second where nobody else is at work.
  expect(performance.now() - begun).toBeLessThan(15_000);
});
