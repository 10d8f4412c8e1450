/*
 * Hammers one key with 300 randomly timed calls, changes and failures, and checks that nobody gets
 * a state older than the one current when they asked.
 */
import { expect, test } from "vitest";
import { rememberFor } from "./recentAnswers.ts";

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

test.each([0, 20])(
  "answers for %i ms are never older than the last change, and asked one at a time",
  async (ms) => {
    let state = 0;
    let atWork = 0;
    let asked = 0;
    const answers = rememberFor(ms, async () => {
      asked++;
      // Two questions at once would reject here with another message than "away", which the
      // callers' check below doesn't accept.
      expect(++atWork).toBe(1);
      // Read before the wait, so that a change meanwhile makes this answer stale.
      const seen = state;
      await wait(Math.random() * 5);
      atWork--;
      if (Math.random() < 0.2) throw new Error("away");
      return seen;
    });
    const callers: Promise<void>[] = [];
    for (let round = 0; round < 300; round++) {
      if (Math.random() < 0.3) {
        state++;
        answers.forget();
      }
      const known = state;
      const check = (seen: number) => expect(seen).toBeGreaterThanOrEqual(known);
      callers.push(answers.get("a").then(check, ({ message }) => expect(message).toBe("away")));
      if (Math.random() < 0.5) await wait(Math.random() * 3);
    }
    await Promise.all(callers);
    expect(asked).toBeLessThan(200);
  },
);
