/** Round trips between page and shell. */
import { startTarnwick } from "../e2e/harness.ts";
import type { TarnwickBridge } from "../src/lib/bridge.ts";

declare const tarnwick: TarnwickBridge;

const app = await startTarnwick();
try {
  const figures = await app.page.evaluate(async () => {
    const CALLS = 500;
    // Sorts the array in place and takes index 250 of 500, the upper of the two middle values.
    const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1] ?? 0;
    const single: number[] = [];
    for (let call = 0; call < CALLS; call++) {
      const start = performance.now();
      await tarnwick.appVersion();
      single.push(performance.now() - start);
    }
    const start = performance.now();
    // These requests overlap, so the total divided by 500 is what each adds to the whole, not how
    // long one waits for its answer.
    await Promise.all(Array.from({ length: CALLS }, () => tarnwick.appVersion()));
    return { single: median(single), together: (performance.now() - start) / CALLS };
  });
  console.log(`one request after another: ${figures.single.toFixed(2)} ms each`);
  console.log(`500 requests at once:      ${figures.together.toFixed(2)} ms each`);
} finally {
  await app.stop();
}
