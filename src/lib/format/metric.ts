import { formatUsd } from "./money.ts";

/** Writes the value as short as a tile needs it: "$7.50", "$1,250", "1.2M", "15k", "9,999". Units other than "usd" aren't shown. */
export function formatMetricValue(value: number, unit: string): string {
  if (unit === "usd") return formatUsd(value, value < 10 ? 2 : 0);
  if (value >= 1_000_000) return `${(value / 1_000_000).toFixed(1)}M`;
  if (value >= 10_000) return `${Math.round(value / 1000)}k`;
  return value.toLocaleString("en-US");
}
