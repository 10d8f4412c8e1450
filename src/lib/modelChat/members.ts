import { isRecord } from "../isRecord.ts";

/** Members of messages and calls that only their server understands, gathered from pieces. */
export type Members = Record<string, unknown>;

/** Members whose texts come letter by letter; all others come whole, some of them again and again. */
const GROWS = /^(text|summary|data|thinking|reasoning.*)$/;

export function mergeMembers(target: Members, piece: Members): void {
  for (const [name, value] of Object.entries(piece)) {
    if (value === null || value === undefined) continue;
    const before = target[name];
    if (typeof value === "string" && typeof before === "string")
      target[name] = GROWS.test(name) ? before + value : value || before;
    else if (Array.isArray(value) && Array.isArray(before)) mergeLists(before, value);
    else if (isRecord(value) && isRecord(before)) mergeMembers(before, value);
    else target[name] = structuredClone(value);
  }
}

/** Thoughts without a number go on until they are signed. */
const goesOn = (part: unknown, piece: Members): boolean =>
  piece.type === "thinking" && isRecord(part) && part.type === piece.type && !part.signature;

const isSame = (part: unknown, piece: Members): boolean =>
  isRecord(part) &&
  part.index === piece.index &&
  part.type === piece.type &&
  (part.id ?? piece.id) === (piece.id ?? part.id);

/** Numbered parts grow like the whole. */
function mergeLists(target: unknown[], pieces: readonly unknown[]): void {
  for (const piece of pieces) {
    const known = isRecord(piece) && piece.index !== undefined;
    const same = known
      ? target.findLast((part) => isSame(part, piece))
      : isRecord(piece) && goesOn(target.at(-1), piece)
        ? target.at(-1)
        : undefined;
    if (isRecord(piece) && isRecord(same)) mergeMembers(same, piece);
    else target.push(structuredClone(piece));
  }
}
