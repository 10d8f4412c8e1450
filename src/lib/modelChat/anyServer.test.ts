/** Answers of servers that nobody has met yet: all habits mixed, cut anywhere. */
import { expect, test } from "vitest";
import { dice, RUN_SEED, SEEDED } from "../../../system/testing/dice.ts";
import { readReply } from "./readReply.ts";
import { ReplyReader } from "./replyReader.ts";

/**
 * Builds random answers whose text and calls are known, encodes them in the way of a made-up
 * server, and expects the reader to give back that text and those calls. A round draws the answer
 * first, then a set of habits, and turns both into deltas, events and at last bytes in cuts of
 * random size. The bytes pass through readReply into one ReplyReader, which is checked twice: by
 * the parts it gives out on the way and by its final message.
 */
const TOOLS = ["write_file", "list_dir"];
/**
 * Several hold beginnings of marks that are plain text here. The one ending in "[T" could still
 * become "[THINK]" or "[TOOL_CALLS]" when the stream stops, so it must come out whole.
 */
const TEXTS = [
  "",
  "Yes.",
  "  return a < b;\n",
  "Ünïcode 🙂 und `</think>` in Wörtern.",
  "```ts\nif (a <b) {}\n```\nDone",
  "A <b>bold</b> word\n\n[1] and [T",
  "One\n\nTwo < three",
];
const THOUGHTS = [
  "Hm.",
  "So {a: 1} 🙂\n\nthen `x`?",
  'I could call {"name":"write_file"} <b',
  "a\n```\nb\n```\n",
];
/**
 * Brackets and an escaped quote stand inside strings, so counting brackets alone would find the
 * wrong end of a record.
 */
const ARGS = [{}, { path: "ä/b.txt", content: 'x"}{\\\n🙂' }, { path: "a", list: [{ b: "]" }] }];

test(`any mix of habits gives the same answer ${SEEDED}`, async () => {
  const { next: random, pick } = tools(RUN_SEED);
  for (let round = 0; round < 600; round++) {
    const text = pick(TEXTS);
    const thought = pick(["", ...THOUGHTS]);
    const calls = Array.from({ length: pick([0, 0, 1, 2, 3]) }, () => ({
      name: pick(TOOLS),
      args: JSON.stringify(pick(ARGS.slice(1))),
    }));
    const habit = {
      thoughts: pick([
        "reasoning",
        "reasoning_content",
        "<think>",
        "[THINK]",
        "channel",
        "parts",
        "unopened",
      ]),
      numbers: pick(["counted", "none", "zero"]),
      ids: pick(["own", "none", "first"]),
      whole: random() < 0.15,
      end: pick(["\n\n", "\n", "\r\n\r\n"]),
      last: pick(["done", "finish", "both", "usage"]),
      size: pick([1, 3, 20, 1000]),
      pieces: pick([1, 4, 1000]),
    };
    const apart = ["reasoning", "reasoning_content"].includes(habit.thoughts);
    // Thoughts written into the text itself. For the other habits this stays empty, and the
    // thoughts travel in members of their own.
    const before = !thought
      ? ""
      : ({
          "<think>": `<think>${thought}</think>\n\n`,
          "[THINK]": `[THINK]${thought}[/THINK]`,
          channel: `<|channel|>analysis<|message|>${thought}<|end|><|start|>assistant<|channel|>final<|message|>`,
          unopened: `${thought}\n</think>\n\n`,
        }[habit.thoughts] ?? "");
    // Cuts between code points, so an emoji is never halved inside a JSON string. An empty text
    // gives no pieces.
    const split = (all: string) => {
      const parts: string[] = [];
      const signs = [...all];
      for (let at = 0; at < signs.length; at += habit.pieces)
        parts.push(signs.slice(at, at + habit.pieces).join(""));
      return parts;
    };
    const deltas: object[] = [{ role: "assistant", content: "" }];
    const thinks = thought && !before;
    if (thinks && apart) for (const part of split(thought)) deltas.push({ [habit.thoughts]: part });
    if (thinks && !apart)
      for (const part of split(thought)) deltas.push({ content: [{ type: "thinking", thinking: part }] });
    // Cut as one string, so marks break too: in fours, "<think>Hm." arrives as "<thi", "nk>H",
    // "m.".
    for (const part of split(before + text)) deltas.push({ content: part });
    for (const [index, { name, args }] of calls.entries()) {
      // With "zero" or "none" the number can't part two calls; only a new name after a finished
      // record does, or another id.
      const number = { counted: { index }, none: {}, zero: { index: 0 } }[habit.numbers];
      // "own" and "first" differ only in later pieces, where "first" leaves the id out.
      const id = { own: `id${index}`, none: undefined, first: `id${index}` }[habit.ids];
      const [first = "", ...others] = split(args);
      deltas.push({ tool_calls: [{ ...number, id, function: { name, arguments: first } }] });
      for (const part of others)
        deltas.push({
          tool_calls: [
            { ...number, id: habit.ids === "own" ? id : undefined, function: { arguments: part } },
          ],
        });
    }
    const event = (value: unknown) =>
      `data: ${typeof value === "string" ? value : JSON.stringify(value)}${habit.end}`;
    let body = deltas.map((delta) => event({ choices: [{ index: 0, delta, finish_reason: null }] })).join("");
    if (habit.last !== "done" && habit.last !== "usage")
      body += event({ choices: [{ delta: {}, finish_reason: "stop" }] });
    // The opening delta is always there, so more than one means content. An empty answer gets
    // "[DONE]" whatever the habit.
    const hasContent = deltas.length > 1;
    if (habit.last === "usage" && hasContent)
      body += event({ choices: [], usage: { prompt_tokens: 1, completion_tokens: 1 } });
    if (habit.last === "done" || habit.last === "both" || !hasContent) body += event("[DONE]");
    if (habit.whole) {
      const message = {
        role: "assistant",
        content: before + text,
        ...(thinks && { reasoning_content: thought }),
        tool_calls: calls.map(({ name, args }) => ({ function: { name, arguments: args } })),
      };
      body = JSON.stringify({ choices: [{ message, finish_reason: "stop" }] });
    }
    const bytes = new TextEncoder().encode(body);
    const stream = new ReadableStream<Uint8Array>({
      start(controller) {
        // Cuts bytes, not characters, so a chunk may end within an "ü".
        for (let at = 0; at < bytes.length; ) {
          const size = 1 + Math.floor(random() * habit.size);
          controller.enqueue(bytes.slice(at, at + size));
          at += size;
        }
        controller.close();
      },
    });
    const reader = new ReplyReader({ tools: TOOLS });
    let heard = "";
    for await (const part of readReply(new Response(stream), reader)) {
      // Text given out earlier may be taken back; only what is heard after the last retraction
      // counts.
      if ("retracted" in part) heard = "";
      else if ("text" in part) heard += part.text;
    }
    const message = reader.message();
    const found = {
      text: message.content ?? "",
      heard,
      calls: (message.tool_calls ?? []).map(({ function: { name, arguments: args } }) => ({ name, args })),
    };
    expect(found, JSON.stringify({ round, habit, body })).toEqual({ text, heard: text, calls });
  }
});

/**
 * Picks by position, so repeated entries weigh more: [0, 0, 1, 2, 3] gives no calls in two of five
 * draws.
 */
function tools(seed: number) {
  const { next } = dice(seed);
  return { next, pick: <T>(from: readonly T[]): T => from[Math.floor(next() * from.length)] as T };
}
