import { isRecord, recordOf } from "./isRecord.ts";
import { sameValue } from "./sameValue.ts";

type Members = Readonly<Record<string, unknown>>;

/**
 * Makes operations fit for several people who change one item at the same time, each other members of it. An operation
 * holds the whole item, in its member `name`. Of one that was there before, only the members listed in `changed` count;
 * earlier versions of the application take it whole. Those of the member `inner` are members of their own.
 */
export function createMemberChanges(name: string, inner = "") {
  const prefix = `${inner} `;
  const split = ({ [inner]: parts, ...others }: Members): Members => ({
    ...others,
    ...Object.fromEntries(Object.entries(recordOf(parts)).map(([part, value]) => [prefix + part, value])),
  });
  const join = (members: Members): Members => {
    if (!inner) return members;
    const { in: parts = [], out: others = [] } = Object.groupBy(Object.entries(members), ([member]) =>
      member.startsWith(prefix) ? "in" : "out",
    );
    const within = parts.map(([member, value]) => [member.slice(prefix.length), value]);
    return { ...Object.fromEntries(others), [inner]: Object.fromEntries(within) };
  };
  const changedIn = (before: Members, after: Members): string[] => {
    const [old, now] = [split(before), split(after)];
    return Object.keys({ ...old, ...now }).filter((member) => !sameValue(old[member], now[member]));
  };
  const itemIn = (op: unknown): Members | null => {
    const item = isRecord(op) ? op[name] : null;
    return isRecord(item) ? item : null;
  };
  const byId = (items: readonly object[]) =>
    new Map((items as readonly Members[]).map((item) => [item.id, item]));

  return {
    /** Says what has changed of the items that were there before. */
    mark<Op extends object>(ops: readonly Op[], before: readonly object[]): (Op & { changed?: string[] })[] {
      const known = byId(ops.length > 0 ? before : []);
      return ops.map((op) => {
        const item = itemIn(op);
        const old = known.get(item?.id);
        return item && old ? { ...op, changed: changedIn(old, item) } : op;
      });
    },
    /** Puts what has changed into the items as they are now. The operations may come from outside. */
    fill(ops: unknown, now: readonly object[]): unknown {
      if (!Array.isArray(ops)) return ops;
      const known = byId(now);
      return ops.map((op) => {
        const item = itemIn(op);
        const present = known.get(item?.id);
        if (!item || !present || !Array.isArray(op.changed)) return op;
        const sent = split(item);
        const changed = op.changed.map((member: unknown) => [member, sent[String(member)]]);
        return { ...op, [name]: join({ ...split(present), ...Object.fromEntries(changed) }) };
      });
    },
    /** What is wanted of an operation, if anything. The item with that key comes from whoever changed it last. */
    pick(op: unknown, key: string, isWanted: (key: string) => boolean): unknown[] {
      const isItemWanted = isWanted(key);
      const item = itemIn(op);
      if (!item) return isItemWanted ? [op] : [];
      const { changed } = op as { changed?: unknown };
      const members = Array.isArray(changed) ? changed : changedIn({ id: item.id }, item);
      const wanted = members.filter((member) => isWanted(`${key} ${member}`));
      if (wanted.length === members.length) return [op];
      return wanted.length > 0 ? [{ ...(op as object), changed: wanted }] : [];
    },
  };
}
