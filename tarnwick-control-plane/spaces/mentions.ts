import { escapeRegExp } from "../../src/lib/escapeRegExp.ts";
import type { Account } from "../accounts/accounts.ts";

const namesOf = ({ name }: Account) => [name, name.split(/\s+/)[0] ?? ""];

/** Whom a text names: an @ before the whole name or the first one, which several may share. */
export function findMentioned(text: string, people: readonly Account[]): Account[] {
  const mentioned = new Set<Account>();
  let rest = text;
  const names = [...new Set(people.flatMap(namesOf))].filter(Boolean);
  for (const name of names.sort((a, b) => b.length - a.length)) {
    const mention = new RegExp(`(?<![\\p{L}\\p{N}])@${escapeRegExp(name)}(?![\\p{L}\\p{N}])`, "giu");
    const without = rest.replace(mention, "");
    if (without === rest) continue;
    rest = without;
    for (const person of people) if (namesOf(person).includes(name)) mentioned.add(person);
  }
  return [...mentioned];
}
