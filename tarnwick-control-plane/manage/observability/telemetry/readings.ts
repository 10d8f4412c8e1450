/** Metrics as they are sent: levels, counts since the last delivery, or totals since a program's start. */
import { createHash } from "node:crypto";
import { type Attribute, keyOf, toMs, toNumber, type Whole } from "./values.ts";

/** Number of values between two edges, which are alike when the value is known. */
export type Bucket = [from: number, to: number, count: number];

export interface Amount {
  sum: number;
  /** Of a distribution; null: a single number. */
  spread: { count: number; buckets: Bucket[] } | null;
}
export interface Reading extends Amount {
  at: number;
  name: string;
  service: string;
  /** Only of totals: what they continue, and since when they count. `isOffset`: they began at an unknown time before. */
  total: { sender: string; series: string; since: number; isOffset: boolean } | null;
}

interface Point {
  attributes?: Attribute[];
  startTimeUnixNano?: Whole;
  timeUnixNano?: Whole;
  flags?: number;
  asDouble?: number | null;
  asInt?: Whole;
  count?: Whole;
  sum?: number | null;
  min?: number | null;
  max?: number | null;
  explicitBounds?: number[];
  bucketCounts?: Whole[];
  scale?: number;
  zeroCount?: Whole;
  zeroThreshold?: number;
  positive?: Side | null;
  negative?: Side | null;
}
interface Side {
  offset?: number;
  bucketCounts?: Whole[];
}
interface Points {
  dataPoints?: Point[];
  aggregationTemporality?: number | string;
  isMonotonic?: boolean;
}
export interface Metric {
  name: string;
  gauge?: Points | null;
  sum?: Points | null;
  histogram?: Points | null;
  exponentialHistogram?: Points | null;
  summary?: Points | null;
}
interface Origin {
  service: string;
  sender: string;
  scope: string;
  /** A collector fetched it from a program's page of numbers. */
  isScraped: boolean;
}

const CUMULATIVE = 2;
const NO_VALUE = 1;

export function toReadings(metric: Metric, { service, sender, scope, isScraped }: Origin): Reading[] {
  const { name, gauge, sum, histogram, exponentialHistogram, summary } = metric;
  const read = (points: Points | null | undefined, isTotal: boolean, toAmount: (point: Point) => Amount) =>
    (points?.dataPoints ?? [])
      .filter(({ flags = 0 }) => (flags & NO_VALUE) === 0)
      .map((point) => ({
        ...toAmount(point),
        at: toMs(point.timeUnixNano) || Date.now(),
        name,
        service,
        total: isTotal
          ? {
              sender: digest(sender),
              series: digest(JSON.stringify([scope, name, keyOf(point.attributes)])),
              since: toMs(point.startTimeUnixNano),
              // Programs that count and end at once date both alike as well, but know when they began.
              isOffset: isScraped && toMs(point.startTimeUnixNano) >= toMs(point.timeUnixNano),
            }
          : null,
      }));
  const isTotal = (points: Points | null | undefined) => points?.aggregationTemporality === CUMULATIVE;
  return [
    ...read(gauge, false, toNumberAmount),
    // What also goes down, such as the length of a queue, is sent as its level.
    ...read(sum, isTotal(sum) && sum?.isMonotonic === true, toNumberAmount),
    ...read(histogram, isTotal(histogram), (point) => toSpread(point, explicitBuckets(point))),
    ...read(exponentialHistogram, isTotal(exponentialHistogram), (point) =>
      toSpread(point, exponentialBuckets(point)),
    ),
    ...read(summary, true, (point) => toSpread(point, [])),
  ].filter((reading) => Number.isFinite(reading.sum) && reading.spread?.count !== 0);
}

const digest = (text: string) => createHash("sha256").update(text).digest("base64url").slice(0, 22);

const toNumberAmount = ({ asDouble, asInt }: Point): Amount => ({
  sum: asDouble ?? toNumber(asInt),
  spread: null,
});

function toSpread({ count, sum, min, max }: Point, all: Bucket[]): Amount {
  const buckets = all
    .filter(([, , count]) => count > 0)
    .map(([from, to, count]): Bucket => [Math.max(from, min ?? from), Math.min(to, max ?? to), count]);
  return { sum: sum ?? sumOf(buckets), spread: { count: toNumber(count), buckets } };
}
/** Senders leave the sum out where values may be negative. */
const sumOf = (buckets: Bucket[]) =>
  buckets.reduce((sum, [from, to, count]) => sum + ((from + to) / 2) * count, 0);

/** The first and the last one are open: they end at the smallest and the largest value, where these are known. */
function explicitBuckets({ explicitBounds: bounds = [], bucketCounts = [], min, max }: Point): Bucket[] {
  if (bounds.length === 0) return [];
  return bucketCounts.map((count, index) => {
    const first = bounds[0] ?? 0;
    const last = bounds.at(-1) ?? 0;
    return [
      bounds[index - 1] ?? min ?? Math.min(0, first),
      bounds[index] ?? Math.max(last, max ?? last),
      toNumber(count),
    ];
  });
}

function exponentialBuckets({ scale = 0, zeroCount, zeroThreshold = 0, positive, negative }: Point) {
  const edge = (index: number) => Math.min(Number.MAX_VALUE, 2 ** (index * 2 ** -scale));
  const side = ({ offset = 0, bucketCounts = [] }: Side): Bucket[] =>
    bucketCounts.map((count, index) => [edge(offset + index), edge(offset + index + 1), toNumber(count)]);
  return [
    ...side(negative ?? {})
      .map(([from, to, count]): Bucket => [-to, -from, count])
      .reverse(),
    [-zeroThreshold, zeroThreshold, toNumber(zeroCount)] satisfies Bucket,
    ...side(positive ?? {}),
  ] as Bucket[];
}

/**
 * What came since an earlier total; null where the count began anew. The edges may have moved: distributions get
 * coarser as they grow, so an earlier bucket lies within one of today's.
 */
export function difference(now: Amount, before: Amount): Amount | null {
  const sum = now.sum - before.sum;
  if (!now.spread || !before.spread) return sum < 0 ? null : { sum, spread: null };
  const count = now.spread.count - before.spread.count;
  const buckets = now.spread.buckets.map((bucket): Bucket => [...bucket]);
  for (const [from, to, count] of before.spread.buckets) {
    const middle = (from + to) / 2;
    // The last one may have no width, and then lies at the edge of its neighbour as well.
    const within =
      buckets.find((bucket) => bucket[0] === from && bucket[1] === to) ??
      buckets.find((bucket) => bucket[0] <= middle && middle <= bucket[1]);
    if (!within) return null;
    within[2] -= count;
  }
  if (count < 0 || buckets.some(([, , count]) => count < 0)) return null;
  return { sum, spread: { count, buckets: buckets.filter(([, , count]) => count > 0) } };
}

/** One of so many equal parts. */
export const partOf = ({ sum, spread }: Amount, parts: number): Amount => ({
  sum: sum / parts,
  spread: spread && {
    count: spread.count / parts,
    buckets: spread.buckets.map(([from, to, count]) => [from, to, count / parts]),
  },
});
