import { formatUsd } from "../../lib/format/money.ts";
import { readNumber } from "../../lib/format/readNumber.ts";

/** "$1,250", "$12.50": cents don't matter in large sums. */
export const formatUsdAmount = (amount: number): string => formatUsd(amount, Math.abs(amount) >= 100 ? 0 : 2);

/** "no limit", "$12.50" */
export const formatBudgetAmount = (amount: number | null | undefined): string =>
  amount == null ? "no limit" : formatUsd(amount);

/** Of a share between 0 and 1. */
export const formatPercent = (ratio: number | null | undefined): string =>
  ratio == null || !Number.isFinite(ratio) ? "—" : `${Math.round(ratio * 100)}%`;

/** Undefined for what is no amount of money: "ten". null for nothing: no limit. */
export function readAmount(text: string): number | null | undefined {
  if (!text.trim()) return null;
  const amount = readNumber(text, false);
  return amount !== undefined && amount >= 0 ? amount : undefined;
}
export const NO_AMOUNT = "Budget must be a positive number.";
