/*
 * Makes up random editing histories of a text, together with what should be left of them, for
 * tests to compare with. Both generators keep a model in which each line knows its writer and what
 * it replaced. The steps hold the texts before and after, while the expected results come from the
 * model. All choices are draws from one seeded sequence, so a seed repeats its history exactly,
 * and one draw more or less changes what follows.
 */
import type { Change } from "../history.ts";

/** Numbers from 0 to 1 that a seed decides. */
export function randomFrom(seed: number): () => number {
  let state = seed * 2_654_435_761;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
    // Made unsigned and divided by 2 ** 32, the result can be 0 but never 1, so below(limit) gives
    // 0 to limit - 1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

interface Line {
  text: string;
  /** Who has put it there; a line that was replaced is behind the new one, for when that goes. */
  by: string;
  replaces?: Line;
}

const FIELDS = ['  "type": "text",', '  "required": false,', '  "label": "",', "  },"];
const WRITERS = ["agent", "another agent", "command", "user"];

/** Several writers in a file of alike blocks, of which some are exactly alike. */
export function writeTogether(seed: number) {
  const random = randomFrom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  const block = (name: string) => [`"${name}": {`, ...FIELDS];
  // 4 to 11 blocks of five lines. About one in five is named f, so that several may be alike in
  // every line.
  let lines: Line[] = Array.from({ length: 4 + below(8) }, (_, n) => block(random() < 0.8 ? `f${n}` : "f"))
    .flat()
    .map((text) => ({ text, by: "" }));
  const textOf = (some: readonly Line[]) => some.map(({ text }) => text).join("\n");
  const first = textOf(lines);
  const steps: (Change & { by: string })[] = [];
  for (let count = 2 + below(7); count > 0; count--) {
    const by = WRITERS[below(WRITERS.length)] as string;
    const before = textOf(lines);
    const at = below(lines.length + 1);
    const old = lines[at];
    const kind = random();
    // Only first lines and one's own can be replaced, so a chain of replaces is never longer than
    // one step.
    const isOwn = old && (old.by === "" || old.by === by);
    if (kind < 0.4) {
      const start = random() < 0.7 ? at - (at % 5) : at;
      const added = random() < 0.5 ? block(random() < 0.5 ? "f" : `${by}${count}`) : ['  "required": true,'];
      lines = lines.toSpliced(start, 0, ...added.map((text) => ({ text, by })));
    } else if (old && isOwn) {
      const text = random() < 0.7 ? '  "required": true,' : `  "${by}": ${count},`;
      lines = lines.with(at, old.by === by ? { ...old, text } : { text, by, replaces: old });
    }
    steps.push({ by, before, after: textOf(lines) });
  }
  /** How a place is when only these writers' lines are kept. */
  const leftOf = (line: Line, isKept: (by: string) => boolean) => {
    let left: Line | undefined = line;
    // Goes back to the newest line that counts. With only the agent kept, a first line that the
    // user replaced is there again, and a line that the user inserted leaves nothing.
    while (left && left.by !== "" && !isKept(left.by)) left = left.replaces;
    return left ? [left.text] : [];
  };
  const expected = (isKept: (by: string) => boolean) =>
    lines.flatMap((line) => leftOf(line, isKept)).join("\n");
  /** Whether a text is the first one with some of these writers' places, each of them whole. */
  const isPart = (text: string | null = null, isKept: (by: string) => boolean) => {
    // Neighbouring lines that all differ from the first text, or all don't, make one place. A text
    // may have it as old or as own, but not half of each.
    const places: { old: string[]; own: string[]; isSame: boolean }[] = [];
    for (const line of lines) {
      const [old, own] = [leftOf(line, () => false), leftOf(line, isKept)];
      if (old.length + own.length === 0) continue;
      const isSame = old[0] === own[0];
      const last = places.at(-1);
      if (last?.isSame === isSame) {
        last.old.push(...old);
        last.own.push(...own);
      } else places.push({ old, own, isSame });
    }
    const whole = text?.split("\n") ?? [];
    const begins = (some: readonly string[], at: number) => some.every((word, n) => whole[at + n] === word);
    // Every position at which the places so far can end. An inserted line has nothing as its old
    // form, so from 4 both 4 and 5 may be open; following only one could miss the way that fits.
    let ends = new Set([0]);
    for (const { old, own } of places)
      ends = new Set(
        [...ends].flatMap((at) => [old, own].flatMap((some) => (begins(some, at) ? at + some.length : []))),
      );
    return ends.has(whole.length);
  };
  return { first, now: textOf(lines), steps, expected, isPart };
}

interface Place {
  /** null: somebody has removed it. */
  text: string | null;
  by: "" | "agent" | "user";
  was?: Place;
  isBack?: boolean;
}

/**
 * A user corrects, rewrites, removes or takes back what an agent wrote, and writes elsewhere. `committed`: the first text
 * with the agent's changes as they stand now; `earlier`: as they stood after half of the steps.
 */
export function correctByHand(seed: number, hasAlike = false) {
  const random = randomFrom(seed);
  const below = (limit: number) => Math.floor(random() * limit);
  let count = 0;
  const word = (by: string) => (hasAlike && random() < 0.25 ? "}" : `${by} ${++count}`);
  let places: Place[] = Array.from({ length: 8 + below(20) }, () => ({ text: word("first"), by: "" }));
  const textOf = (some: readonly Place[]) => some.flatMap(({ text }) => text ?? []).join("\n");
  const first = textOf(places);
  const steps: (Change & { by: string })[] = [];
  // The place before counts too, because an insertion goes between it and this one. A place that
  // was taken back counts against both writers, so no new edit lands on it or beside it.
  const isNear = (at: number, by: string) =>
    places.slice(Math.max(0, at - 1), at + 2).some((place) => place.by === by || place.isBack);
  // A user's place gives way to what it replaced, or to nothing if it was inserted. Corrected
  // lines still have the agent as their writer, so they stay.
  const committed = () =>
    textOf(places.flatMap((place) => (place.by === "user" ? (place.was ?? []) : place)));
  let earlier = first;
  const total = 3 + below(8);
  for (let left = total; left > 0; left--) {
    // With 7 steps this is reached when 3 are left, so after 4 of them.
    if (left === total >> 1) earlier = committed();
    const by = left % 2 ? "user" : "agent";
    const before = textOf(places);
    for (let edits = 1 + below(3); edits > 0; edits--) {
      const at = below(places.length);
      const old = places[at] as Place;
      const isFree = !isNear(at, by === "agent" ? "user" : "agent");
      const kind = random();
      if (by === "user" && old.by === "agent") {
        if (kind < 0.3 && old.was) places = places.with(at, { ...old.was, isBack: true });
        else if (old.text === null) continue;
        else if (kind < 0.6) places = places.with(at, { ...old, text: `corrected ${++count}` });
        else if (kind < 0.7) places = places.with(at, { ...old, text: null });
        else {
          // Without a was, these lines can be corrected or removed later, but not taken back.
          const rewritten = [`corrected ${++count}`, `more ${++count}`];
          places = places.toSpliced(at, 1, ...rewritten.map((text) => ({ text, by: "agent" as const })));
        }
      } else if (isFree) {
        // A second edit of one's own place keeps what was there before the first one, not one's
        // own earlier text.
        const was = old.by === by ? old.was : old;
        const text = kind < 0.2 ? null : word(by);
        if (kind < 0.6) places = places.with(at, { text, by, ...(was && { was }) });
        else
          places = places.toSpliced(
            at,
            0,
            ...Array.from({ length: 1 + below(4) }, (): Place => ({ text: word(by), by })),
          );
      }
    }
    steps.push({ by, before, after: textOf(places) });
  }
  return { first, earlier, now: textOf(places), steps, committed: committed() };
}
