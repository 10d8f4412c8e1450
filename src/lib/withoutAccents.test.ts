/*
 * Checks that folding lowers the case and strips Latin and Greek accents, while Japanese, Cyrillic
 * and Korean come back unchanged.
 */
import { expect, test } from "vitest";
import { withoutAccents } from "./withoutAccents.ts";

test.each([
  ["Zoë Łukasz Søren", "zoe lukasz soren"],
  ["Weiß & Œuvre", "weiss & oeuvre"],
  ["İstanbul, Nguyễn, Άννα", "istanbul, nguyen, αννα"],
  ["バス мой 김철수", "バス мой 김철수"],
])("%s is found as %s", (text, found) => {
  expect(withoutAccents(text)).toBe(found);
});
