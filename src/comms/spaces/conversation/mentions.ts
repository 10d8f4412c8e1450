import type { CompletionToken, Suggestion } from "../../../agents/commands/index.ts";

const MOST_SHOWN = 8;
const LONGEST_NAME = 80;

/** The "@" before the caret with what was typed of a name, which may have several words. */
export function mentionAt(text: string, caret: number): CompletionToken | null {
  const before = text.slice(Math.max(0, caret - LONGEST_NAME), caret);
  const token = /(?<![\p{L}\p{N}])@[^@\n]*$/u.exec(before)?.[0];
  return token === undefined ? null : { kind: "at", token, start: caret - token.length };
}

/** Those whose name or surname begins like this. A name that is complete needs no more help: Enter sends. */
export function suggestMentions(token: string, people: readonly Suggestion[]): Suggestion[] {
  const typed = token.slice(1).toLowerCase();
  return people
    .filter(({ text }) => {
      const name = text.slice(1).toLowerCase();
      return name !== typed && ` ${name}`.includes(` ${typed}`);
    })
    .slice(0, MOST_SHOWN);
}
