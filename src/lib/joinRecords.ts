import { isRecord } from "./isRecord.ts";
import { sameValue } from "./sameValue.ts";

/**
 * What two have made of the record that both had read: different fields are joined, and so are lists of texts or
 * records. Where both have changed the same, `sent` has it, and `conflicts` what that would replace.
 */
export function joinRecords<T extends object>(read: T, now: T, sent: T): { joined: T; conflicts: unknown[] } {
  const conflicts: unknown[] = [];
  return { joined: join(read, now, renameAdded(read, now, sent), conflicts) as T, conflicts };
}

/** Who changes the same field second wins here, and what they would replace is noted. */
function join(read: unknown, now: unknown, sent: unknown, conflicts: unknown[]): unknown {
  if (sameValue(read, sent)) return now;
  if (sameValue(read, now) || sameValue(now, sent)) return sent;
  if (isRecord(read) && isRecord(now) && isRecord(sent)) {
    const names = Object.keys({ ...now, ...sent });
    return Object.fromEntries(
      names.map((name) => [name, join(read[name], now[name], sent[name], conflicts)]),
    );
  }
  if (isNamed(read) && isNamed(now) && isNamed(sent)) {
    const [before, theirs, yours] = [read, now, sent].map(
      (list) => new Map(list.map((item) => [item.id, item])),
    );
    return joinOrder(read, now, sent)
      .map((id) => join(before?.get(id), theirs?.get(id), yours?.get(id), conflicts))
      .filter((item) => item !== undefined);
  }
  if (isList(read) && isList(now) && isList(sent)) {
    const name = nameValues();
    const [before, theirs, yours] = [name(read), name(now), name(sent)];
    return (join(before, theirs, yours, conflicts) as typeof before).map(({ value }) => value);
  }
  conflicts.push(now);
  return sent;
}

type Named = readonly { id: string }[];
const idsOf = (list: Named) => list.map(({ id }) => id);

/**
 * What both have added is two, also when they numbered it alike or it says the same: the later one gets the next free
 * number.
 */
function renameAdded(read: unknown, now: unknown, sent: unknown): unknown {
  if (isNamed(read) && isNamed(now) && isNamed(sent)) {
    const taken = new Set([read, now, sent].flatMap(idsOf));
    const added = idsOf(sent).filter((id) => idsOf(now).includes(id) && !idsOf(read).includes(id));
    return added.reduce<unknown>((list, id) => {
      const [, name = id, number = "1"] = /^(.*)_(\d+)$/.exec(id) ?? [];
      let next = Number(number) + 1;
      while (taken.has(`${name}_${next}`)) next++;
      taken.add(`${name}_${next}`);
      return renameIn(list, id, `${name}_${next}`);
    }, sent);
  }
  if (!isRecord(read) || !isRecord(now) || !isRecord(sent)) return sent;
  return Object.fromEntries(
    Object.entries(sent).map(([name, value]) => [name, renameAdded(read[name], now[name], value)]),
  );
}

/** Items name each other by their id, or in placeholders such as "{{steps.agent_1.output}}". */
function renameIn(value: unknown, id: string, next: string): unknown {
  if (value === id) return next;
  if (typeof value === "string") {
    const rename = (name: string) => (name === id ? next : name);
    return value.replace(/\{\{[^{}]*\}\}/g, (place) => place.replace(/\w+/g, rename));
  }
  if (Array.isArray(value)) return value.map((item) => renameIn(item, id, next));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [name, renameIn(part, id, next)]));
}

/** The present order, unless the writer has changed it. A name that only one list has stays after the same neighbour, or last. */
function joinOrder(read: Named, now: Named, sent: Named): string[] {
  const [theirs, yours] = [idsOf(now), idsOf(sent)];
  const [ids, others] = sameValue(idsOf(read), yours) ? [theirs, yours] : [yours, theirs];
  const lastShared = others.findLastIndex((id) => ids.includes(id));
  let next = 0;
  for (const [index, id] of others.entries()) {
    if (index === lastShared + 1) next = ids.findLastIndex((known) => others.includes(known)) + 1;
    const place = ids.indexOf(id);
    if (place < 0) ids.splice(next++, 0, id);
    else next = place + 1;
  }
  return ids;
}

/** What has no id is known by what it says; a list may say the same twice. */
function nameValues() {
  const known: unknown[] = [];
  return (list: readonly unknown[]) => {
    const counts: Record<number, number> = {};
    return list.map((value) => {
      let place = known.findIndex((other) => sameValue(other, value));
      if (place < 0) place = known.push(value) - 1;
      counts[place] = (counts[place] ?? 0) + 1;
      return { id: `${place} ${counts[place]}`, value };
    });
  };
}

/** Records that keep their ids, in an order that means something. */
const isNamed = (value: unknown): value is { id: string }[] =>
  Array.isArray(value) && value.every((item) => isRecord(item) && typeof item.id === "string");
/** Numbers mean something by their place. */
const isList = (value: unknown): value is unknown[] =>
  Array.isArray(value) && !value.some((item) => typeof item === "number");
