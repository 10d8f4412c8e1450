/*
 * Formats dollars, with ∞ for null or a missing amount.
 */
import { formatUsd } from "../../lib/format/money.ts";

export const formatUsdOrUnlimited = (amount: number | null | undefined): string =>
  amount === null || amount === undefined ? "∞" : formatUsd(amount);
