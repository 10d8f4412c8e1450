/** Calls that a model wrote into its text, because its server doesn't know the model's way of calling. */
import { isRecord } from "../isRecord.ts";
import { CALL_MARKS } from "./answerText.ts";
import { knownName } from "./calls.ts";
import { endOfRecord } from "./recordEnd.ts";
import { readTaggedCalls } from "./taggedCalls.ts";
import { parseWritten } from "./writtenJson.ts";

export type WrittenCall = { name: string; arguments: unknown };
/** Calls, and what else was said around them. */
export type WrittenText = { calls: WrittenCall[]; words: string };

const FENCE = /^```\w*\n([\s\S]*?)\n?```$/;

const TAGGED = /^<(tool_call|function|invoke|minimax:)/;

const isOf = (tools: readonly string[], call: WrittenCall | null): boolean =>
  call !== null && tools.includes(knownName(call.name, tools));

/** The calls in a kept text, when it holds nothing but calls of these tools; null otherwise. */
export function readWrittenCalls(text: string, tools: readonly string[]): WrittenCall[] | null {
  const bare = text.trim();
  const calls = findCalls(FENCE.exec(bare)?.[1] ?? bare);
  return calls.length > 0 && calls.every((call) => isOf(tools, call)) ? (calls as WrittenCall[]) : null;
}

/** The calls with which a text begins, before words that the model should have left out. */
export function callsBeforeWords(text: string, tools: readonly string[]): WrittenText | null {
  if (!TAGGED.test(text)) return null;
  const { calls, rest } = readTaggedCalls(text, parse);
  const found = calls.flatMap(callsIn);
  return found.length > 0 && found.every((call) => isOf(tools, call))
    ? { calls: found as WrittenCall[], words: rest }
    : null;
}

/** The calls with which a model's thoughts end, when it forgot to end the thoughts first. */
export function callsInThoughts(thoughts: string, tools: readonly string[]): WrittenCall[] {
  const starts = CALL_MARKS.map((mark) => `\n${thoughts}`.indexOf(`\n${mark}`)).filter((at) => at >= 0);
  const isLast = /[>\]}]\s*$/.test(thoughts);
  return (isLast && starts.length > 0 && readWrittenCalls(thoughts.slice(Math.min(...starts)), tools)) || [];
}

export const beginsCall = (text: string): boolean => CALL_MARKS.some((mark) => text.startsWith(mark));

/** Some call as a program would: "[read_file(path='a')]". */
const CALLS_IN_CODE = /^\s*(\[\w+\(.*\)\]|```tool_code\n.*```)\s*$/s;
/** Or all is an element that has the tool's name. */
const ELEMENT = /^\s*<(\w+)>.*<\/\1>\s*$/s;
const ACTION = /^Action: *(\w+)\s*\nAction Input:/m;

/** The tool that a text was meant to call that can't be read; "" when it wasn't. */
export function looksLikeCall(text: string, tools: readonly string[]): string {
  const named = (ELEMENT.exec(text) ?? ACTION.exec(text))?.[1];
  const isCall = beginsCall(text) || CALLS_IN_CODE.test(text);
  return tools.find((name) => name === named || (isCall && text.includes(name))) ?? "";
}

/** Marks of the model's own language between names and records. */
const MARK = /<[|｜][^<>]*[|｜]>/;

/** "functions.write_file:0", mark, record: each record belongs to the last name before it. */
function markedCalls(text: string): WrittenCall[] {
  let name = "";
  return text.split(MARK).flatMap((part) => {
    const [, named = "", rest = part] = /^\s*(\w+)\s*```json([\s\S]*)```\s*$/.exec(part) ?? [];
    name = named || /(?:^|[\s.=])([\w-]+)(?::\d+)?\s*$/.exec(part)?.[1]?.replace(/^json$/, name) || name;
    const args = parse(rest);
    return name && isRecord(args) ? [{ name, arguments: args }] : [];
  });
}

const CALL_RECORD =
  /\{\s*"(type|name|tool_name|tool|function|tool_calls|arguments|parameters|args|input)"\s*:/g;
/** What is left around a call that was taken out. */
const EMPTY_FRAME = /```\w*\s*(<\w+>\s*<\/\w+>)?\s*```|<(\w+)>\s*<\/\2>/g;

/** Calls of these tools that stand between other words, as small models write them; null when there are none. */
export function callsBetweenWords(text: string, tools: readonly string[]): WrittenText | null {
  const calls: WrittenCall[] = [];
  let words = "";
  let taken = 0;
  let looked = 0;
  for (const { index } of text.matchAll(CALL_RECORD)) {
    if (index < looked) continue;
    looked = endOfRecord(text, index);
    const found = callsIn(parse(text.slice(index, looked)));
    if (!found.every((call) => isOf(tools, call))) continue;
    calls.push(...(found as WrittenCall[]));
    words += text.slice(taken, index);
    taken = looked;
  }
  if (calls.length === 0) return null;
  return { calls, words: (words + text.slice(taken)).replace(EMPTY_FRAME, "").replace(/^[\s;,]+|\s+$/g, "") };
}

/** One call, a list of them, or the record in which the protocol hands them on. */
function callsIn(value: unknown): (WrittenCall | null)[] {
  if (Array.isArray(value)) return value.flatMap(callsIn);
  const { tool_calls, function: called } = (value ?? {}) as Record<string, unknown>;
  if (Array.isArray(tool_calls) && tool_calls.length > 0) return callsIn(tool_calls);
  return [callOf(isRecord(called) ? called : value)];
}

function findCalls(text: string): (WrittenCall | null)[] {
  if (TAGGED.test(text)) {
    const { calls, rest } = readTaggedCalls(text, parse);
    return rest ? [] : calls.flatMap(callsIn);
  }
  const named = /^\[TOOL_CALLS\]\s*([\w.-]+)\s*(?:\[ARGS\])?\s*(\{[\s\S]*\})$/.exec(text);
  if (named) return [callOf({ name: named[1], arguments: parse(named[2] ?? "") })];
  if (/^<(\|tool_call|\|channel|｜tool)/.test(text)) return markedCalls(text);
  const value = parse(
    text.replace(/^(\[TOOL_CALLS\]|<\|python_tag\|>|<\|START_ACTION\|>)/, "").replace(/<\|\w+\|>$/, ""),
  );
  return callsIn(value);
}

function callOf(value: unknown): WrittenCall | null {
  const {
    tool,
    tool_name = tool,
    name = tool_name,
    input,
    args = input,
    arguments: given = args,
    parameters = given,
  } = (value ?? {}) as Record<string, unknown>;
  const record = typeof parameters === "string" ? parse(parameters) : parameters;
  return typeof name === "string" && typeof record === "object" && parameters !== undefined
    ? { name, arguments: record ?? {} }
    : null;
}

function parse(text: string): unknown {
  try {
    return parseWritten(text.trim());
  } catch {
    return null;
  }
}
