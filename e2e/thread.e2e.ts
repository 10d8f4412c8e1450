/** The thread in a real browser: what it draws, where it stands, and what stays when entries leave the page. */
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import { longSession, token } from "./fixtures/thread/longSession.ts";
import { openThreadPage, recordedSession, type ThreadPage } from "./fixtures/thread/openThreadPage.ts";

/**
 * Shows sessions in a page that holds only the thread and acts on it as a user would, by
 * scrolling, searching, clicking and typing. Before each test the page gets a new long session,
 * which the test then reads through the selectors and small helpers below. Those that change the
 * page wait for it to settle, since positions are measured in pixels and would be wrong halfway
 * through a scroll. Tests that need a particular session show one of their own in place of the
 * prepared one.
 */
let opened: ThreadPage;
let page: Page;
/**
 * Uncaught exceptions of the page gather here; the first test expects none by its end.
 */
const errors: unknown[] = [];
beforeAll(async () => {
  opened = await openThreadPage({ width: 900, height: 700 });
  page = opened.page;
  page.on("pageerror", (error) => errors.push(error));
});
afterAll(() => opened.close());
beforeEach(async () => {
  // A random id, so that nothing the page may keep for one test's session turns up in the next.
  const session = await longSession(3000, `long-${Math.random()}`);
  await page.evaluate((shown) => window.threads.show([shown]), session);
  await settle();
});

/**
 * There are two find bars, and the one not in use is inert. Without this condition the wrong
 * counter could be read.
 */
const FIND_COUNTER = ".find-bar:not([inert]) .find-counter";
const settle = () => pause(250);
/**
 * `toEnd` is what remains below the view: a height of 5000, scrolled to 4220 in a window of 700,
 * leaves 80. Rounding takes care of fractions of a pixel.
 */
const place = () =>
  page.$eval(".thread-stream", ({ scrollTop, scrollHeight, clientHeight }) => ({
    top: Math.round(scrollTop),
    toEnd: Math.round(scrollHeight - scrollTop - clientHeight),
  }));
/**
 * A negative number goes up, towards older entries.
 */
const scrollBy = async (pixels: number) => {
  await page.$eval(".thread-stream", (stream, by) => stream.scrollBy(0, by), pixels);
  await settle();
};
/**
 * Appends all the texts in one call to the session shown first, then waits.
 */
const say = async (...texts: string[]) => {
  const events = texts.map((text) => token(text, Math.random()));
  await page.evaluate((next) => window.threads.append(0, next), events);
  await settle();
};
const drawn = () => page.$$eval(".thread-entry", (entries) => entries.length);
/**
 * Asks only whether the upper edge lies in the view; the lower part may be cut off. An element
 * that isn't in the page makes `$eval` throw, so the test fails there too.
 */
const isVisible = (selector: string) =>
  page.$eval(selector, (element) => {
    const stream = element.closest(".thread-stream")?.getBoundingClientRect();
    const box = element.getBoundingClientRect();
    return stream !== undefined && box.top >= stream.top && box.top < stream.bottom;
  });

it("follows new words at the end, and stays where the user reads", async () => {
  expect((await place()).toEnd).toBeLessThan(2);
  // The session is far longer than this: only the entries around the view are in the page.
  expect(await drawn()).toBeLessThan(60);
  await say("A line.\n\n".repeat(30));
  expect((await place()).toEnd).toBeLessThan(2);

  // Faster than the screen.
  for (let step = 0; step < 40; step++) {
    // Nothing waits for the page to settle between the forty calls, so new text comes while the
    // thread is still catching up with the last.
    const event = token("Line after line.\n\n".repeat(5), Math.random());
    await page.evaluate((next) => window.threads.append(0, [next]), event);
  }
  await settle();
  expect((await place()).toEnd).toBeLessThan(2);

  // A small step away from the end is enough to stop the following. The text added next must then
  // leave `top` as it is.
  await scrollBy(-80);
  const reading = await place();
  await say("More lines.\n\n".repeat(30));
  expect((await place()).top).toBe(reading.top);

  // A busy page hears of scrolling late.
  await page.click("[aria-label='Scroll to bottom']");
  await settle();
  const end = await place();
  // Lets the thread follow a new line, then blocks the page for 100 ms and scrolls up by 200
  // before it can handle any event. A thread that still believed itself at the end would jump
  // back; the distance of exactly 200 shows that it doesn't.
  await page.evaluate(
    async (next) => {
      const stream = document.querySelector(".thread-stream") as HTMLElement;
      // Listens before the line is appended, or the scroll that follows it could be missed.
      const hasFollowed = new Promise((resolve) =>
        stream.addEventListener("scroll", resolve, { once: true }),
      );
      window.threads.append(0, [next]);
      await hasFollowed;
      await new Promise((resolve) => setTimeout(resolve, 100));
      // An empty loop on purpose: unlike a timer, it keeps the page from doing anything else.
      for (const until = performance.now() + 100; performance.now() < until; );
      stream.scrollBy(0, -200);
    },
    token("A last line.\n\n", Math.random()),
  );
  await settle();
  expect((await place()).toEnd).toBe(200);
  expect(end.toEnd).toBeLessThan(2);

  // The button takes up the following again, so the text after it must end in view.
  await page.click("[aria-label='Scroll to bottom']");
  await say("And more.\n\n".repeat(10));
  expect((await place()).toEnd).toBeLessThan(2);
  expect(errors).toEqual([]);
});

it("leads from prompt to prompt", async () => {
  // Away from the end, so that there are later prompts to go to.
  await scrollBy(-3000);
  // The number before the slash, so "12/40" gives 12.
  const shown = () =>
    page.$eval(".sticky-prompt-place", (element) => Number(element.textContent?.split("/")[0]));
  const first = await shown();
  await page.click("[aria-label='Next prompt']");
  await settle();
  await page.click("[aria-label='Next prompt']");
  await settle();
  expect(await shown()).toBe(first + 2);
  // The number shown counts from one and the ids from zero. Starting at 5, two steps show 7, whose
  // prompt is `t6`.
  expect(await isVisible(`[data-tw-find="t${first + 1}:prompt"]`)).toBe(true);
  await page.click("[aria-label='Previous prompt']");
  await settle();
  expect(await shown()).toBe(first + 1);
});

it("finds what is folded and far away, and folds it again", async () => {
  await page.keyboard.down("Control");
  await page.keyboard.press("f");
  await page.keyboard.up("Control");
  await page.keyboard.type("3 passed");
  await settle();
  // The body of a folded group isn't in the page at all. That it exists shows the unfolding, and
  // that it is gone after Escape shows the folding.
  const terminal = ".step-group-body .terminal-block";
  expect(await page.$eval(FIND_COUNTER, (counter) => counter.textContent)).toMatch(/^1 of \d+$/);
  expect(await isVisible(terminal)).toBe(true);
  // The words themselves, in output that was folded too.
  expect(await page.$eval(`${terminal} .terminal-output`, (output) => output.textContent)).toContain(
    "3 passed",
  );
  await page.keyboard.press("Escape");
  await settle();
  expect(await page.$(terminal)).toBeNull();
});

it("opens where a search has found something, and lets the user write on", async () => {
  const session = await longSession(3000, "searched");
  // The search is asked for before the session is shown, and the composer gets the focus right
  // after. The thread has to unfold and scroll to the hit without taking the focus away, as the
  // last line checks.
  await page.evaluate((shown) => {
    window.threads.find(shown.id, "3 passed");
    window.threads.show([shown]);
    document.querySelector<HTMLElement>(".composer textarea")?.focus();
  }, session);
  await settle();
  await settle();
  expect(await page.$eval(FIND_COUNTER, (counter) => counter.textContent)).toMatch(/^1 of \d+$/);
  expect(await isVisible(".step-group-body .terminal-block")).toBe(true);
  expect(await page.$eval(".composer textarea", (field) => field === document.activeElement)).toBe(true);
});

it("highlights every occurrence and goes to those that weren't drawn", async () => {
  await page.click(".thread-stream");
  await page.keyboard.down("Control");
  await page.keyboard.press("f");
  await page.keyboard.up("Control");
  // The bar that highlights lies below the one that searches what is folded.
  await page.click('.find-bar:not([inert]) [aria-label^="Close"]');
  await page.click(".find-bar:not([inert]) input");
  await page.keyboard.type("floating-point");
  await settle();
  const counter = () => page.$eval(FIND_COUNTER, (element) => element.textContent);
  // "1 of 37" gives 37. The total must stay the same while walking through the hits.
  const total = Number((await counter())?.split(" of ")[1]);
  expect(total).toBeGreaterThan(20);
  // From the first hit, three steps lead to the fourth.
  for (let step = 0; step < 3; step++) {
    await page.keyboard.press("Enter");
    await settle();
  }
  expect(await counter()).toBe(`4 of ${total}`);
  // Highlights made through the CSS API add no elements, so there is nothing to select. The
  // current hit is a range, whose text and box are read directly; the box must lie wholly within
  // the view.
  const hit = await page.evaluate(() => {
    const range = [...(CSS.highlights.get("tw-find-current") ?? [])][0] as Range;
    const view = document.querySelector(".thread-stream")?.getBoundingClientRect() as DOMRect;
    const box = range.getBoundingClientRect();
    return { text: range.toString(), isShown: box.top > view.top && box.bottom < view.bottom };
  });
  expect(hit).toEqual({ text: "floating-point", isShown: true });
  await page.keyboard.press("Escape");
  expect(await page.evaluate(() => CSS.highlights.size)).toBe(0);
});

it("keeps what the user opened, typed and selected while it is scrolled away", async () => {
  await scrollBy(-1500);
  // Opens the first group in the page and remembers its entry by index, since the element itself
  // won't last.
  const group = await page.$eval(".step-group-head", (head) => {
    (head as HTMLElement).click();
    return head.closest("[data-index]")?.getAttribute("data-index");
  });
  await settle();
  await page.click("[aria-label='Add feedback']");
  await page.keyboard.type("Smaller");
  const entry = `[data-index='${group}']`;
  // Without the focus, the field gives the page no reason to keep the entry.
  await page.$eval(`${entry} .feedback-line input`, (field) => field.blur());
  await scrollBy(-6000);
  // Proves that the entry has left the page. What the field shows after the way back was therefore
  // kept elsewhere.
  expect(await page.$(entry)).toBeNull();
  await scrollBy(6000);
  expect(await page.$eval(`${entry} .feedback-line input`, (field) => field.value)).toBe("Smaller");

  await page.$eval(`${entry} .step-group-head`, (head) => getSelection()?.selectAllChildren(head));
  await scrollBy(-6000);
  // A selection loses its text when its nodes are removed, so the words must outlast the scrolling
  // in the page.
  expect(await page.evaluate(() => getSelection()?.toString())).toContain("file");
});

it("answers a waiting request", async () => {
  const session = await recordedSession("scripted");
  await page.evaluate((shown) => window.threads.show([shown]), session);
  await settle();
  expect(await page.$eval(".live-label", (label) => label.textContent)).toBe("Waiting for your approval");
  // Waits from before the click, or the request could be gone already.
  const request = page.waitForRequest((sent) => sent.method() === "POST");
  await page.evaluate(() => {
    const button = [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Skip");
    button?.click();
  });
  const sent = await request;
  expect(sent.url()).toMatch(/\/v1\/orchestrator\/sessions\/session\/resolve\//);
  expect(JSON.parse(sent.postData() ?? "")).toEqual({ kind: "confirm", choice: "skip" });
});
