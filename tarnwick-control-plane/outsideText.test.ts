/** However a text from outside is made, nobody else waits for it. */

import { setTimeout } from "node:timers/promises";
import { expect, test } from "vitest";
import { cpuTime } from "../system/testing/cpuTime.ts";
import { fillIn } from "./agent-team/workflows/definition.ts";
import { ASSIST_TASKS } from "./documents/assist.ts";
import { readValue } from "./manage/data/values.ts";
import { ownWords } from "./manage/it/desk/ownWords.ts";
import { passageJobs } from "./practice-model/jobs/passages.ts";
import { withoutMarks } from "./varo/answers/citations.ts";

/**
 * `as const` keeps the type as the literal "number" rather than any string.
 */
const amount = { name: "amount", label: "Amount", type: "number", required: false } as const;

const shorten = passageJobs.find(([task]) => task === ASSIST_TASKS.shorten)?.[1];

// Long runs that end in something unfitting are the worst case for a pattern that backtracks:
// 150,000 digits, tried anew from each one, would take some 11 billion steps.
test.each([
  ["a number with a letter at its end", () => readValue(amount, `${"1".repeat(150_000)}x`)],
  ["blanks in an earlier answer", () => withoutMarks(`a${" ".repeat(200_000)}b`)],
  ["a placeholder that never ends", () => fillIn(`{{${" ".repeat(5000)}x`, { input: {}, outputs: {} })],
  [
    "a long line without a sentence",
    () => shorten?.({ prompt: "", data: [{ title: "", text: `${"a".repeat(99_000)}\nb` }] }),
  ],
])("%s is read at once", async (_name, read) => {
  expect(await cpuTime(read)).toBeLessThan(3000);
});

test("a mail of empty lines is read apart", async () => {
  const words = ownWords(`Thanks${"\n".repeat(19_000)}`);
  // The timer can win only if the event loop stays free while the mail is still being read. Were
  // the work done before the promise is handed back, `words` would win.
  expect(await Promise.race([words, setTimeout(50, "others")])).toBe("others");
  expect(await words).toBe("Thanks");
});
