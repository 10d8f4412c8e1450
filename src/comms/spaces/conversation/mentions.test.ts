/*
 * Checks that suggestions ignore case, accept several words, and stop at a complete name even with
 * a space typed after it.
 */
import { expect, test } from "vitest";
import { suggestMentions } from "./mentions.ts";

test("whoever typed a whole name can send, though a longer name begins with it", () => {
  const people = [{ text: "@Anna" }, { text: "@Anna Maria" }];
  expect(suggestMentions("@ann", people)).toEqual(people);
  expect(suggestMentions("@anna", people)).toEqual([]);
  expect(suggestMentions("@anna ", people)).toEqual([]);
  expect(suggestMentions("@anna m", people)).toEqual([{ text: "@Anna Maria" }]);
});
