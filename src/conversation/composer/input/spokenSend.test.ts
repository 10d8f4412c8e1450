/*
 * A send phrase counts only at the end and as whole words; the blank phrase in the list must match
 * nothing.
 */
import { expect, test } from "vitest";
import { withoutSendPhrase } from "./spokenSend.ts";

test.each([
  ["Fix the login. Send it!", "Fix the login."],
  ["submit", ""],
  ["fix it, then Submit.", "fix it, then"],
  ["look at what I resubmit", null],
  ["don't submit it yet", null],
  ["", null],
])("%j sends %j", (text, rest) => {
  expect(withoutSendPhrase(text, ["submit", "send it", " "])).toBe(rest);
});
