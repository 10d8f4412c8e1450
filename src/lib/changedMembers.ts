/** For items that are sent whole while others change other members of them. */
import { sameValue } from "./sameValue.ts";

type Members = Readonly<Record<string, unknown>>;

export const changedMembers = (before: object, after: object): string[] => {
  const [old, now] = [before as Members, after as Members];
  return Object.keys({ ...old, ...now }).filter((name) => !sameValue(old[name], now[name]));
};

/** The item as it is now, with what `sent` says of the named members. */
export const takeMembers = (now: object, sent: object, names: readonly unknown[]): Members => ({
  ...now,
  ...Object.fromEntries(names.map((name) => [name, (sent as Members)[String(name)]])),
});
