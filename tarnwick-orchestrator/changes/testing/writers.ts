import type { Change } from "../history.ts";

/** Numbers from 0 to 1 that a seed decides. */
export function randomFrom(seed: number): () => number {
  let state = seed * 2_654_435_761;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed);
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
    const isOwn = old && (old.by === "" || old.by === by);
    if (kind < 0.4) {
      const start = random() < 0.7 ? at - (at % 5) : at;
      const added = random() < 0.5 ? block(random() < 0.5 ? "f" : `${by}${count}`) : ['  "required": true,'];
      lines = lines.toSpliced(start, 0, ...added.map((text) => ({ text, by })));
    } else if (old && isOwn) {
      const text = random() < 0.7 ? '  "required": true,' : `  "${by}": ${count},`;
      lines = lines.with(at, { text, by, replaces: old.by === by ? (old.replaces as Line) : old });
      if (old.by === by && !old.replaces) lines = lines.with(at, { text, by });
    }
    steps.push({ by, before, after: textOf(lines) });
  }
  const expected = (isKept: (by: string) => boolean) =>
    textOf(
      lines.flatMap((line) => {
        let left: Line | undefined = line;
        while (left && left.by !== "" && !isKept(left.by)) left = left.replaces;
        return left ?? [];
      }),
    );
  return { first, now: textOf(lines), steps, expected };
}
