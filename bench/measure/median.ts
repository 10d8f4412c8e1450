import { performance } from "node:perf_hooks";

const RUNS = 15;

/** Tells how long the work takes. A median above the goal makes the benchmark end with a failure. */
export async function measureMedian(
  name: string,
  goalMs: number,
  work: () => Promise<unknown>,
): Promise<void> {
  const times: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    const before = performance.now();
    await work();
    times.push(performance.now() - before);
  }
  times.sort((a, b) => a - b);
  const median = times[RUNS >> 1] ?? Number.POSITIVE_INFINITY;
  console.log(`${name}: median ${median.toFixed(1)} ms, slowest ${times.at(-1)?.toFixed(1)} ms`);
  if (median > goalMs) process.exitCode = 1;
}
