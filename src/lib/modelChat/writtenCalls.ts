/** Calls that a model wrote into its text, because its server doesn't know the model's way of calling. */
import { isRecord } from "../isRecord.ts";
import { isQuoted, unfinishedMark } from "./thoughts.ts";

export type WrittenCall = { name: string; arguments: unknown };

const MARKS = [
  "<tool_call>",
  "<function=",
  "<function_calls>",
  "<minimax:tool_call>",
  "[TOOL_CALLS]",
  "<|python_tag|>",
  "<|tool_call",
  "<｜tool▁call",
  "<｜DSML｜",
  "<|channel|>commentary to=",
  "<|START_ACTION|>",
];
/** The whole answer is the record of one call, fenced or not. */
const BARE = ["{", "```json", "```tool_call"];
const FENCE = /^```\w*\n([\s\S]*?)\n?```$/;

/** Lets text through up to where a call begins; that part is kept. */
export class CallWatch {
  #held = "";
  #before = "";
  #hasBegun = false;
  #isKept = false;

  add(text: string): string {
    this.#held += text;
    if (this.#isKept) return "";
    const starts = MARKS.map((mark) => this.#held.indexOf(mark)).filter((at) => at >= 0);
    const beginning = this.#hasBegun ? null : this.#held.trimStart();
    if (beginning !== null && BARE.some((mark) => mark !== beginning && mark.startsWith(beginning)))
      return "";
    const isBare = beginning !== null && BARE.some((mark) => beginning.startsWith(mark));
    const start = isBare ? 0 : Math.min(...starts);
    if (Number.isFinite(start) && !isQuoted(this.#before + this.#held.slice(0, start))) {
      this.#isKept = true;
      return this.#release(start);
    }
    const open = Math.max(...MARKS.map((mark) => unfinishedMark(this.#held, mark)));
    return this.#release(this.#held.length - open);
  }

  /** What was kept back. */
  end(): string {
    const rest = this.#held;
    this.#held = "";
    return rest;
  }

  #release(length: number): string {
    const text = this.#held.slice(0, length);
    this.#held = this.#held.slice(length);
    this.#before += text;
    this.#hasBegun ||= text.trim() !== "";
    return text;
  }
}

const TAGGED = /<tool_call>([\s\S]*?)(?:<\/tool_call>|(?=<tool_call>)|$)/g;
const FUNCTION = /<function=([\w.-]+)>([\s\S]*?)(?:<\/function>|$)/g;
const PARAMETER = /<parameter=([\w.-]+)>\n?([\s\S]*?)\n?<\/parameter>/g;
const KEY_AND_VALUE = /<arg_key>([\s\S]*?)<\/arg_key>\s*<arg_value>([\s\S]*?)<\/arg_value>/g;

/** The calls in a kept text, when it holds nothing but calls of these tools; null otherwise. */
export function readWrittenCalls(text: string, tools: readonly string[]): WrittenCall[] | null {
  const bare = text.trim();
  const calls = findCalls(FENCE.exec(bare)?.[1] ?? bare);
  return calls.length > 0 && calls.every((call) => call && tools.includes(call.name))
    ? (calls as WrittenCall[])
    : null;
}

export const beginsCall = (text: string): boolean => MARKS.some((mark) => text.startsWith(mark));

/** Some call as a program would: "[read_file(path='a')]". */
const CALLS_IN_CODE = /^\s*(\[\w+\(.*\)\]|```tool_code\n.*```)\s*$/s;

/** The tool that a text was meant to call that can't be read; "" when it wasn't. */
export const looksLikeCall = (text: string, tools: readonly string[]): string =>
  ((beginsCall(text) || CALLS_IN_CODE.test(text)) && tools.find((name) => text.includes(name))) || "";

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

function findCalls(given: string): (WrittenCall | null)[] {
  const text = given
    .replace(/<(\/?)invoke(?: name="([\w.-]+)")?>/g, (_, end, name) =>
      end ? "</function>" : `<function=${name}>`,
    )
    .replace(/<parameter name="([\w.-]+)"[^>]*>/g, "<parameter=$1>");
  if (text.includes("<function=")) {
    return [...text.matchAll(FUNCTION)].map(([, name = "", body = ""]) => ({
      name,
      arguments: Object.fromEntries([...body.matchAll(PARAMETER)].map(([, key, value]) => [key, value])),
    }));
  }
  if (text.startsWith("<tool_call>"))
    return [...text.matchAll(TAGGED)].map(([, body = ""]) => taggedCall(body));
  const named = /^\[TOOL_CALLS\]\s*([\w.-]+)\s*(?:\[ARGS\])?\s*(\{[\s\S]*\})$/.exec(text);
  if (named) return [callOf({ name: named[1], arguments: parse(named[2] ?? "") })];
  if (/^<(\|tool_call|\|channel|｜tool)/.test(text)) return markedCalls(text);
  const value = parse(
    text.replace(/^(\[TOOL_CALLS\]|<\|python_tag\|>|<\|START_ACTION\|>)/, "").replace(/<\|\w+\|>$/, ""),
  );
  return (Array.isArray(value) ? value : [value]).map(callOf);
}

function taggedCall(body: string): WrittenCall | null {
  const pairs = [...body.matchAll(KEY_AND_VALUE)].map(([, key = "", value]) => [key.trim(), value]);
  if (pairs.length === 0) return callOf(parse(body));
  return { name: body.slice(0, body.indexOf("<arg_key>")).trim(), arguments: Object.fromEntries(pairs) };
}

function callOf(value: unknown): WrittenCall | null {
  const {
    tool_name,
    name = tool_name,
    arguments: args,
    parameters = args,
  } = (value ?? {}) as Record<string, unknown>;
  return typeof name === "string" && typeof parameters === "object"
    ? { name, arguments: parameters ?? {} }
    : null;
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text.trim());
  } catch {
    return null;
  }
}
