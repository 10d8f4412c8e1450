/** How long a large thread takes to open, and how typing feels while three of them grow. */
import { setTimeout as pause } from "node:timers/promises";
import { longSession, token } from "../e2e/fixtures/thread/longSession.ts";
import { openThreadPage } from "../e2e/fixtures/thread/openThreadPage.ts";
import { longTasks, measureTasks } from "./measure/pageTasks.ts";

/**
 * Works through three situations in one page: opening a thread of 20,000 events, typing while
 * three such threads receive text, and reading a long code block that arrives in pieces. The first
 * is timed within the page, the other two are recorded with `measureTasks` and summed up by
 * `longTasks`. The order matters: the steady feeding has to stop before the code block is
 * measured. The results are printed without a goal.
 */
const EVENTS = 20_000;
const TOKENS_PER_SECOND = 50;
const SECONDS = 8;
const CODE_LINES = 5000;
const codeLine = (piece: number, line: number) =>
  `export const total${piece}_${line} = (prices: number[]) => prices.reduce((sum, price) => sum + price, ${line}); // "cents"\n`;
/**
 * Each match keeps the white space after its word, so the pieces put together again give the same
 * Markdown, line breaks included.
 */
const WORDS =
  "The total of an order is the sum of its `prices`, **rounded** to cents.\n\n- one\n- two\n\n".match(
    /\S+\s*/g,
  ) as string[];

const { page, close } = await openThreadPage();
const sessions = await Promise.all(["a", "b", "c"].map((id) => longSession(EVENTS, id)));

/** Until the thread is on the screen. */
const openMs = await page.evaluate(
  async (session) => {
    const start = performance.now();
    window.threads.show([session]);
    // The callback runs just before a frame is drawn, and the timer set in it fires after that. So
    // layout and drawing count, not just the call to `show`.
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    return performance.now() - start;
  },
  sessions[0] as (typeof sessions)[0],
);
console.log(`${sessions[0]?.events.length} events: opened in ${openMs.toFixed(0)} ms`);

await page.evaluate((all) => window.threads.show(all), sessions);
let number = 0;
/**
 * Every 20 ms the same event goes to all three threads.
 */
const feeding = setInterval(() => {
  number += 1;
  const event = token(WORDS[number % WORDS.length] as string, number);
  // Not awaited, so a busy page doesn't slow the feeding. A failed call is dropped, or its
  // rejection would end the script.
  void page
    .evaluate((next) => {
      for (const thread of [0, 1, 2]) window.threads.append(thread, [next]);
    }, event)
    .catch(() => undefined);
}, 1000 / TOKENS_PER_SECOND);

// They have been growing for a moment when the user begins to type.
await pause(2000);
await page.focus(".thread textarea");
const typing = await measureTasks(page, async () => {
  const end = Date.now() + SECONDS * 1000;
  // The time is checked between whole phrases. One has 15 characters at 60 ms each, so typing can
  // go on for about a second beyond the eight.
  while (Date.now() < end) await page.keyboard.type("typing goes on ", { delay: 60 });
});
// Otherwise the tokens would go on arriving during the next measurement.
clearInterval(feeding);
console.log(
  `typing beside three threads with ${TOKENS_PER_SECOND} tokens a second each: ${longTasks(typing)}`,
);

/** A long file in an answer: it comes piece by piece, is coloured, and is scrolled through. */
const pieces = Array.from({ length: 100 }, (_, piece) =>
  Array.from({ length: CODE_LINES / 100 }, (_, line) => codeLine(piece, line)).join(""),
);
await page.evaluate((session) => window.threads.show([session]), sessions[0] as (typeof sessions)[0]);
/**
 * Makes 102 events: the opening fence, 100 pieces of 50 lines and the closing fence. Numbering
 * from a million keeps them apart from the few hundred that the feeding used.
 */
const events = ["\n\n```ts\n", ...pieces, "```\n"].map((text, index) => token(text, 1e6 + index));
/**
 * The whole loop runs within the page, so no messages between the processes come between the
 * frames.
 */
const reading = await measureTasks(page, () =>
  page.evaluate(async (events) => {
    for (const event of events) {
      window.threads.append(0, [event]);
      // Waits for a frame after each piece, so that the pieces aren't drawn all at once.
      await new Promise(requestAnimationFrame);
    }
    // Work that goes on after the last piece, such as colouring, still falls into the recording.
    await new Promise((resolve) => setTimeout(resolve, 3000));
    const stream = document.querySelector(".thread-stream") as HTMLElement;
    // Scrolls by 400 pixels a frame, at most 80,000 in all.
    for (let step = 0; step < 200; step++) {
      stream.scrollTop -= 400;
      await new Promise(requestAnimationFrame);
    }
  }, events),
);
console.log(`a code block of ${CODE_LINES} lines: ${longTasks(reading)}`);
await close();
