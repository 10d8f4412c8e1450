/*
 * Holds the estimate of `textTokens` against real token counts for prose, code, a log, a table and
 * three other scripts, then uses the same texts to check that `charactersOf` agrees with it.
 */
import { expect, test } from "vitest";
import { charactersOf, textTokens } from "./textTokens.ts";

const times = (count: number, line: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => line(index)).join("\n");

/** Counted by the tokenizers o200k_base and cl100k_base. */
test.each<[string, string, number, number]>([
  [
    "prose",
    times(
      40,
      () => "The function returns all orders of the current user, sorted by the date of their creation.",
    ),
    720,
    720,
  ],
  [
    "code",
    times(40, (index) => `  const total${index} = orders.reduce((sum, { price }) => sum + price, 0);`),
    840,
    840,
  ],
  [
    "a log",
    times(
      60,
      (index) =>
        `2030-01-02T05:${10 + (index % 50)}:07.${100 + index}Z INFO [worker-${index % 8}] request ${(index * 7919 + 1e6).toString(16)} took ${index * 7}ms`,
    ),
    1840,
    1842,
  ],
  [
    "a table",
    times(90, (index) => `${index},${index * 37.25},${(index * 7919) % 997},2030-01-0${(index % 9) + 1}`),
    1366,
    1366,
  ],
  ["Chinese", times(40, () => "函数返回当前用户的所有订单，并按照创建时间倒序排列。"), 600, 760],
  ["Japanese", times(40, () => "この関数は現在のユーザーの注文をすべて返します。"), 680, 1000],
  ["Russian", times(40, () => "Эта функция возвращает все заказы текущего пользователя."), 480, 520],
])("%s is estimated about as tokenizers count it", (_, text, least, most) => {
  const tokens = textTokens(text);
  // The two counts differ by script, so the room runs from a fifth below the lower to a quarter
  // above the higher: Japanese, at 680 and 1000, may come out between 544 and 1250.
  expect(tokens).toBeGreaterThan(least * 0.8);
  expect(tokens).toBeLessThan(most * 1.25);
  // With 0 digits, `toBeCloseTo` allows a difference below 0.5, so a piece cut for 100 tokens must
  // be estimated at between 50 and 150. It can't be exact: the cut goes by the whole text's
  // average.
  expect(textTokens(text.slice(0, charactersOf(text, 100))) / 100).toBeCloseTo(1, 0);
});
