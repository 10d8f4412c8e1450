import type { MetricPoint } from "../../lib/manage/observability.ts";

/** Points of a line through a series; a gap in it is spanned. Empty when nothing was measured. */
export function sparklinePoints(points: readonly MetricPoint[], width = 240, height = 40): string {
  const values = measuredValues(points);
  const min = Math.min(...values);
  const range = Math.max(...values) - min;
  const step = points.length > 1 ? width / (points.length - 1) : 0;
  return points
    .flatMap(({ v }, index) => {
      if (v === null) return [];
      const y = range === 0 ? height / 2 : height - ((v - min) / range) * height;
      return [`${(index * step).toFixed(1)},${y.toFixed(1)}`];
    })
    .join(" ");
}

export const measuredValues = (points: readonly MetricPoint[]): number[] =>
  points.flatMap(({ v }) => (v === null ? [] : [v]));

const MAX_POINTS = 120;

/** Seconds that one point stands for, so that a long range doesn't bring too many. */
export const metricStep = (minutes: number): number => Math.max(60, (minutes * 60) / MAX_POINTS);
