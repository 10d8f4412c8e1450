/*
 * Reduces samples to a single number, or to null if there are none. Single readings and
 * distributions share one path: a reading counts as one value in a bucket without width, a
 * distribution as many values around its mean. Only for p95 do they part, into a sorted list for
 * readings alone and a search over buckets as soon as one distribution is among them.
 */
import type { Aggregation } from "../../../../src/lib/manage/observability.ts";
import type { Amount, Bucket } from "./readings.ts";

export interface Sample {
  /** Of a distribution the mean. */
  value: number;
  spread: Amount["spread"];
}

/** `sorted` ascending and not empty. */
export const percentile = (sorted: Float64Array, share: number): number =>
  sorted[Math.max(0, Math.ceil(sorted.length * share) - 1)] ?? 0;

const countOf = ({ spread }: Sample) => spread?.count ?? 1;
/**
 * A distribution without buckets is treated as if all its values lay at the mean.
 */
const bucketsOf = ({ value, spread }: Sample): Bucket[] =>
  spread?.buckets.length ? spread.buckets : [[value, value, spread?.count ?? 1]];
const total = <T>(items: T[], read: (item: T) => number) => items.reduce((sum, item) => sum + read(item), 0);

export function aggregate(samples: Sample[], how: Aggregation): number | null {
  if (samples.length === 0) return null;
  // Mean times count restores the total. A distribution of 5 values with mean 20 and a reading of
  // 80 give 180, and an average of 180 / 6 = 30.
  const sum = () => total(samples, (sample) => sample.value * countOf(sample));
  const edges = (side: 0 | 1) => samples.flatMap(bucketsOf).map((bucket) => bucket[side]);
  switch (how) {
    case "avg":
      return sum() / total(samples, countOf);
    case "sum":
      return sum();
    case "min":
      // For a distribution this is the lower edge of its lowest bucket, so a bound rather than a
      // value that was measured.
      return edges(0).reduce((a, b) => Math.min(a, b));
    case "max":
      return edges(1).reduce((a, b) => Math.max(a, b));
    case "count":
      return total(samples, countOf);
    case "p95":
      return samples.some(({ spread }) => spread)
        ? spreadPercentile(samples.flatMap(bucketsOf), 0.95)
        : percentile(Float64Array.from(samples, ({ value }) => value).sort(), 0.95);
    // Relies on the caller's order, oldest first.
    case "last":
      return samples.at(-1)?.value ?? null;
  }
}

/** Most distributions of a metric have the same edges. */
function joinAlike(buckets: Bucket[]): Bucket[] {
  const joined = new Map<string, Bucket>();
  for (const [from, to, count] of buckets) {
    const found = joined.get(`${from} ${to}`);
    // The map holds tuples of its own, so adding up here leaves the samples' buckets unchanged.
    if (found) found[2] += count;
    else joined.set(`${from} ${to}`, [from, to, count]);
  }
  return [...joined.values()];
}

/** Buckets of several senders may overlap; within one, values are taken to lie evenly. */
function spreadPercentile(all: Bucket[], share: number): number {
  const buckets = joinAlike(all);
  const wanted = total(buckets, ([, , count]) => count) * share;
  // Estimates how many values lie at or below this one: 25 in a bucket from 0 to 100 with 10
  // values gives 2.5. Buckets without width are caught by the two comparisons and never reach the
  // division.
  const countUpTo = (value: number) =>
    total(buckets, ([from, to, count]) =>
      value >= to ? count : value <= from ? 0 : (count * (value - from)) / (to - from),
    );
  let low = buckets.reduce((low, [from]) => Math.min(low, from), Number.POSITIVE_INFINITY);
  let high = buckets.reduce((high, [, to]) => Math.max(high, to), Number.NEGATIVE_INFINITY);
  // Each step halves the range, keeping high where enough values are covered. One bucket from 0 to
  // 100 with 10 values wants 9.5 and ends at 95.
  for (let step = 0; step < 40; step++) {
    const middle = (low + high) / 2;
    if (countUpTo(middle) < wanted) low = middle;
    else high = middle;
  }
  // Without the last digits, which the search leaves inexact.
  return Number(high.toPrecision(9));
}
