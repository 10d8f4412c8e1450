/** From the start of the process to the UI's first paint, beside what the bare browser needs for any page. */
import puppeteer from "puppeteer-core";
import { startTarnwick } from "../e2e/harness.ts";
import { findBrowser } from "../system/findBrowser.ts";

/**
 * Starts the application and a bare browser in turns, five times each, and prints the median time
 * to the first paint of both. Each start is a fresh process that is stopped before the next one
 * begins. The difference between the two numbers is what the application adds to the browser.
 */
const ROUNDS = 5;
/**
 * Runs within the page. Adding `timeOrigin` turns the paint's time into time since 1970, which can
 * be compared with a clock outside the page. `buffered` also reports a paint that was over before
 * the observer existed; without it the promise could stay open.
 */
const PAINTED = `new Promise((resolve) => {
  new PerformanceObserver((list) => {
    const paint = list.getEntriesByName("first-contentful-paint")[0];
    if (paint) resolve(performance.timeOrigin + paint.startTime);
  }).observe({ type: "paint", buffered: true });
})`;

async function application(): Promise<number> {
  const app = await startTarnwick();
  try {
    return ((await app.page.evaluate(PAINTED)) as number) - app.startedAt;
  } finally {
    await app.stop();
  }
}

async function bareBrowser(): Promise<number> {
  // Taken before the launch, so that starting the browser's process counts.
  const startedAt = Date.now();
  const browser = await puppeteer.launch({
    executablePath: findBrowser(),
    args: ["--no-sandbox"],
    pipe: true,
  });
  try {
    const [page] = await browser.pages();
    // The page needs some text, because an empty one has no first contentful paint.
    await page?.goto("data:text/html,<p>text");
    return ((await page?.evaluate(PAINTED)) as number) - startedAt;
  } finally {
    await browser.close();
  }
}

const times = { application: [] as number[], bareBrowser: [] as number[] };
for (let round = 0; round < ROUNDS; round++) {
  times.application.push(await application());
  times.bareBrowser.push(await bareBrowser());
}
/**
 * Sorts in place and takes the third of five.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]?.toFixed(0);
console.log(`process start to first paint: ${median(times.application)} ms`);
console.log(`the browser alone:            ${median(times.bareBrowser)} ms`);
