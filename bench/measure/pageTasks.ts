/** How long the page's own thread is at work without a pause. Measured as time on the processor, so that other programs don't count. */
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "puppeteer-core";

interface TraceEvent {
  name: string;
  ph: string;
  ts: number;
  /** Microseconds on the processor. */
  tdur?: number;
  pid: number;
  tid: number;
  args?: { name?: string };
}

const START = "measured from here";

/** Milliseconds of each task while `work` goes on, the shortest first. */
export async function measureTasks(page: Page, work: () => Promise<unknown>): Promise<number[]> {
  await page.tracing.start({
    categories: ["toplevel", "blink.user_timing", "disabled-by-default-devtools.timeline"],
  });
  // Switching the recording on keeps the page busy itself.
  await pause(1500);
  await page.evaluate((name) => performance.mark(name), START);
  await work();
  const recorded = await page.tracing.stop();
  const { traceEvents } = JSON.parse(new TextDecoder().decode(recorded)) as { traceEvents: TraceEvent[] };
  const start = traceEvents.find(({ name }) => name === START);
  return traceEvents
    .filter(
      ({ name, ph, ts, pid, tid }) =>
        name === "RunTask" && ph === "X" && pid === start?.pid && tid === start.tid && ts > start.ts,
    )
    .map(({ tdur = 0 }) => tdur / 1000)
    .sort((a, b) => a - b);
}

/** "3 tasks above 50 ms (longest 70 ms)" */
export function longTasks(tasks: readonly number[], limit = 50): string {
  const long = tasks.filter((time) => time > limit);
  return `${long.length} tasks above ${limit} ms (longest ${(tasks.at(-1) ?? 0).toFixed(0)} ms)`;
}

/** How many pictures a second the page draws for so long. */
export const countFrames = (page: Page, ms: number): Promise<number> =>
  page.evaluate(
    (time) =>
      new Promise<number>((resolve) => {
        const start = performance.now();
        let frames = 0;
        const next = (now: number) => {
          frames += 1;
          if (now - start < time) requestAnimationFrame(next);
          else resolve((frames * 1000) / (now - start));
        };
        requestAnimationFrame(next);
      }),
    ms,
  );
