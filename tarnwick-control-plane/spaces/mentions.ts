import { escapeRegExp } from "../../src/lib/escapeRegExp.ts";
import { withoutAccents } from "../../src/lib/withoutAccents.ts";

interface Named {
  name: string;
}
const namesOf = ({ name }: Named) => [name, name.split(/\s+/)[0] ?? ""].map(withoutAccents);

/** Whom a text names: an @ before the whole name or the first one, which several may share. */
export function findMentioned<Person extends Named>(text: string, people: readonly Person[]): Person[] {
  const mentioned = new Set<Person>();
  // "@jose" names José.
  let rest = withoutAccents(text);
  const lowered = rest;
  const names = [...new Set(people.flatMap(namesOf))].filter(Boolean);
  for (const name of names.sort((a, b) => b.length - a.length)) {
    // To make a pattern for each of hundreds of people takes a quarter of a second.
    if (!lowered.includes(`@${name}`)) continue;
    const mention = new RegExp(`(?<![\\p{L}\\p{N}])@${escapeRegExp(name)}(?![\\p{L}\\p{N}])`, "gu");
    const without = rest.replace(mention, "");
    if (without === rest) continue;
    rest = without;
    for (const person of people) if (namesOf(person).includes(name)) mentioned.add(person);
  }
  return [...mentioned];
}
