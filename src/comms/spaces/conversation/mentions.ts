import type { CompletionToken, Suggestion } from "../../../agents/commands/index.ts";
import { withoutAccents } from "../../../lib/withoutAccents.ts";

const MOST_SHOWN = 8;
const LONGEST_NAME = 80;

/** The "@" before the caret with what was typed of a name, which may have several words. */
export function mentionAt(text: string, caret: number): CompletionToken | null {
  const before = text.slice(Math.max(0, caret - LONGEST_NAME), caret);
  const token = /(?<![\p{L}\p{N}])@[^@\n]*$/u.exec(before)?.[0];
  return token === undefined ? null : { kind: "at", token, start: caret - token.length };
}

/** People whose name or surname begins with `token`. None once a name is complete, so that Enter sends the message. */
export function suggestMentions(token: string, people: readonly Suggestion[]): Suggestion[] {
  const typed = withoutAccents(token.slice(1));
  const names = people.map((person) => ({ person, name: withoutAccents(person.text.slice(1)) }));
  if (names.some(({ name }) => name === typed.trimEnd())) return [];
  return names
    .filter(({ name }) => ` ${name}`.includes(` ${typed}`))
    .map(({ person }) => person)
    .slice(0, MOST_SHOWN);
}
