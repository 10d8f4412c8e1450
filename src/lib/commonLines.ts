/**
 * Places of lines that each text has exactly once, the longest row of them that goes forward in both. `around`: what both
 * have elsewhere.
 */
export function commonLines(
  before: readonly string[],
  after: readonly string[],
  around: readonly string[] = [],
): [before: number, after: number][] {
  const places = new Map<string, { before: number; after: number }>();
  const TWICE = -2;
  const note = (lines: readonly string[], side: "before" | "after") =>
    lines.forEach((line, index) => {
      const place = places.get(line) ?? { before: -1, after: -1 };
      place[side] = place[side] === -1 ? index : TWICE;
      places.set(line, place);
    });
  note(before, "before");
  note(after, "after");
  for (const line of around) {
    const place = places.get(line);
    if (place) place.before = TWICE;
  }
  const pairs = before.flatMap((line, index) => {
    const place = places.get(line);
    return place && place.before >= 0 && place.after >= 0 ? [[index, place.after] as const] : [];
  });
  // Each pile's top is the pair with which a row of that length ends soonest.
  const tops: number[] = [];
  const previous: number[] = [];
  pairs.forEach(([, after], index) => {
    let [low, high] = [0, tops.length];
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((pairs[tops[middle] ?? 0]?.[1] ?? 0) < after) low = middle + 1;
      else high = middle;
    }
    previous[index] = tops[low - 1] ?? -1;
    tops[low] = index;
  });
  const row: [number, number][] = [];
  for (let at = tops.at(-1) ?? -1; at >= 0; at = previous[at] ?? -1) {
    const pair = pairs[at];
    if (pair) row.push([...pair]);
  }
  return row.reverse();
}
