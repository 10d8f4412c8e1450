import { z } from "zod";
import type { ChatRequest } from "../models/modelServer.ts";

export const tabBody = z.object({
  prefix: z.string().max(20_000),
  suffix: z.string().max(20_000).default(""),
  language: z.string().default(""),
  max_tokens: z.int().min(1).max(1024).default(64),
});

export const toTabRequest = (body: z.output<typeof tabBody>, model: string): ChatRequest => ({
  model,
  max_tokens: body.max_tokens,
  temperature: 0,
  messages: [
    {
      role: "system",
      content:
        "You complete code while it is typed. Your whole reply is inserted at the cursor, between <before> and <after>: only the next few words or lines, no explanation, no code fence, nothing that is there already. Reply with nothing when nothing is missing.",
    },
    {
      role: "user",
      content: `<before language="${body.language}">\n${body.prefix}\n</before>\n<after>\n${body.suffix}\n</after>`,
    },
  ],
});

/** Models like to begin with the line that is already there, and to close what the editor has closed. */
export function cleanSuggestion(suggestion: string, prefix: string, suffix = ""): string {
  const missing = withoutTold(suggestion, prefix.slice(prefix.lastIndexOf("\n") + 1));
  return repeatsWord(missing, prefix, suffix) ? "" : withoutClosed(missing, suffix);
}

/** Begins with the rest of the word that the cursor stands in, which would be there twice. */
function repeatsWord(suggestion: string, prefix: string, suffix: string): boolean {
  const [rest] = /[\w$]$/.test(prefix) ? (/^[\w$]+/.exec(suffix) ?? []) : [];
  return rest !== undefined && suggestion.startsWith(rest);
}

function withoutTold(suggestion: string, line: string): string {
  const told = line.trimStart();
  // A row of one sign goes on with the same.
  if (suggestion.startsWith(line))
    return new Set(told.trim()).size === 1 ? suggestion : suggestion.slice(line.length);
  // Where the blanks before it differ, only more than a word is no chance.
  const text = suggestion.trimStart();
  return /\w\W+\w/.test(told) && text.startsWith(told) ? text.slice(told.length) : suggestion;
}

/**
 * Only brackets and quotes that the suggestion didn't open are taken for those behind the cursor; on the next line,
 * those that are indented alike. Models mostly end the statement with them.
 */
function withoutClosed(suggestion: string, suffix: string): string {
  const [, indent = "", closed = "", semicolon] = /^\r?(\n[ \t]*)?(["'`]*[)\]}]*)(;?)/.exec(suffix) ?? [];
  const count = (signs: RegExp, text = suggestion) => text.match(signs)?.length ?? 0;
  const surplus = count(/[)\]}]/g) - count(/[([{]/g);
  const isInside = [/"/g, /'/g, /`/g].every((quote) => !quote.test(closed) || count(quote) % 2 === 1);
  const statement = suggestion.replace(/;$/, "");
  for (let length = isInside ? closed.length : 0; length > 0; length--) {
    const end = indent + closed.slice(0, length);
    if (count(/[)\]}]/g, end) <= surplus && statement.endsWith(end)) return statement.slice(0, -end.length);
  }
  return semicolon && !indent && !closed ? statement : suggestion;
}
