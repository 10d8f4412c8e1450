/*
 * Applies the hunks of both comparisons to the old text and expects the new one, over many places
 * and spacings of unique lines.
 */
import { expect, test } from "vitest";
import { hunksBetween, hunksFromBelow } from "./lineHunks.ts";

test.each([7, 90, 700])(
  "what differs in a long text leads to the other, with a name each %d lines",
  (gap) => {
    const before = Array.from({ length: 2000 }, (_, at) =>
      at % gap === 0 ? `name ${at}` : `alike ${at % 3}`,
    );
    for (let place = 0; place < 2000; place += 61) {
      const after = before.toSpliced(place, place % 4, ...before.slice(place, place + (place % 5)), "new");
      after.splice((place * 7) % 2000, 2, "alike 1");
      for (const compare of [hunksBetween, hunksFromBelow]) {
        const made = [...before];
        // Places count in the old text, so the last hunk goes first and leaves those above it
        // where they were.
        for (const { start, end, lines } of compare(before, after).toReversed())
          made.splice(start, end - start, ...lines);
        expect(made, `place ${place}`).toEqual(after);
      }
    }
  },
);
