/** What a cloud agent called, from whichever form the call was written down in. */
import { isRecord } from "../../lib/isRecord.ts";
import { valueToText } from "../../services/cloudRuns/index.ts";

export interface CloudToolCall {
  name: string;
  arg: string;
}

/** "read_file src/a.ts", or an object with the name and the arguments. */
export function parseCloudToolCall(call: unknown): CloudToolCall {
  if (typeof call === "string") {
    const [name, ...words] = call.trim().split(/\s+/);
    return { name: name || "tool", arg: words.join(" ") };
  }
  if (!isRecord(call)) return { name: "tool", arg: "" };
  const given = call.arguments ?? call.args ?? call.input ?? call.path ?? call.file;
  return {
    name: valueToText(call.name ?? call.tool ?? call.function) || "tool",
    arg: isRecord(given)
      ? valueToText(given.path ?? given.file ?? given.command ?? given.query ?? given)
      : typeof given === "string"
        ? given
        : "",
  };
}

const KINDS: readonly [words: RegExp, kind: string][] = [
  [/read|open|cat|view|list|ls/, "explore"],
  [/search|grep|find|rg/, "search"],
  [/create|write|new|add/, "create"],
  [/edit|replace|patch|apply/, "edit"],
  [/run|exec|shell|bash|terminal|test/, "run"],
];

export const classifyToolKind = (name: string): string =>
  KINDS.find(([words]) => words.test(name.toLowerCase()))?.[1] ?? "other";

/** The argument when it is one file's path. */
export function pathLikeTarget(arg: string): string | undefined {
  const text = arg.trim();
  if (text.length > 200 || text.includes("\n")) return undefined;
  return /^[\w./@-]+\.\w+$|^\.?\//.test(text) ? text : undefined;
}
