/** Calls between tags, as models write them one behind the other. */
import { endOfRecord } from "./recordEnd.ts";

export interface TaggedCalls {
  /** Each a record with a name and arguments, as far as the model wrote one. */
  calls: unknown[];
  /** What follows and is no call. */
  rest: string;
}

/** Around calls, and behind the last one. */
const FRAME = /(?:\s|<\/?(?:tool_calls?|function_calls|minimax:tool_call)>|<\|\w+\|>|<\/s>)*/y;
const FUNCTION = /<(?:function=|invoke name=")([\w.-]+)"?>\s*/y;
const FUNCTION_END = /<\/(?:function|invoke)>/y;
/** What a model writes into a file may hold the same tags: only the one before the next part ends a value. */
const PARAMETER =
  /<parameter(?:=| name=")([\w.-]+)"?[^>]*>\n?([\s\S]*?)\n?<\/parameter>\s*(?=<parameter[= ]|<\/(?:function|invoke|tool_call)>|$)/y;
const NAME = /([\w.:-]+)\s*(?=<arg_key>|<\/tool_call>)/y;
const KEY_AND_VALUE =
  /<arg_key>\s*([\s\S]*?)\s*<\/arg_key>\s*<arg_value>([\s\S]*?)<\/arg_value>\s*(?=<arg_key>|<\/tool_call>|$)/y;

export function readTaggedCalls(text: string, parse: (json: string) => unknown): TaggedCalls {
  const calls: unknown[] = [];
  let at = 0;
  const next = (pattern: RegExp): RegExpExecArray | null => {
    pattern.lastIndex = at;
    const found = pattern.exec(text);
    if (found) at = pattern.lastIndex;
    return found;
  };
  const pairs = (pattern: RegExp): Record<string, unknown> | null => {
    const found: [string, unknown][] = [];
    for (let pair = next(pattern); pair; pair = next(pattern)) found.push([pair[1] ?? "", pair[2]]);
    return found.length > 0 ? Object.fromEntries(found) : null;
  };
  const record = (): unknown => {
    if (!/[{[]/.test(text[at] ?? "")) return null;
    const end = endOfRecord(text, at);
    const value = parse(text.slice(at, end));
    if (value !== null) at = end;
    return value;
  };
  /** A function that is only named in a sentence has neither values nor an end. */
  const called = (): unknown => {
    const name = next(FUNCTION)?.[1];
    if (name) {
      const values = pairs(PARAMETER) ?? record();
      next(/\s*/y);
      return next(FUNCTION_END) || values ? { name, arguments: values ?? {} } : null;
    }
    const keyed = next(NAME)?.[1];
    return keyed ? { name: keyed, arguments: pairs(KEY_AND_VALUE) ?? {} } : record();
  };
  for (;;) {
    next(FRAME);
    const begin = at;
    const call = at < text.length ? called() : null;
    if (call === null) return { calls, rest: text.slice(begin) };
    calls.push(call);
  }
}
