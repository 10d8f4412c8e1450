/*
 * Sums up deals month by month: won ones count in the month they were closed, open ones in the
 * month they are expected to close, and lost ones not at all.
 */
import type { SalesForecast } from "../../../src/lib/manage/sales.ts";
import { type Deal, isOpen, sum, weighted } from "./deals.ts";

/** From this month on, by the day on which a deal was won or is expected to be. Days are those of UTC. */
export function forecast(deals: readonly Deal[], months: number, now = new Date()): SalesForecast {
  const open = deals.filter(({ stage }) => isOpen(stage));
  const won = deals.filter(({ stage }) => stage === "won");
  // Dates are compared as text, which works for this form. A deal expected today isn't overdue
  // yet.
  const today = now.toISOString().slice(0, 10);
  return {
    months: Array.from({ length: months }, (_, index) => {
      // `Date.UTC` carries surplus months into the next year: from November, index 2 gives month
      // 12, which is January.
      const start = new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + index));
      const month = start.toISOString().slice(0, 7);
      // "2026-03-15" starts with "2026-03". Open deals without a date match no month and so count
      // nowhere.
      const expected = open.filter(({ close_date }) => close_date?.startsWith(month));
      const reached = won.filter(({ closed_at }) => closed_at?.startsWith(month));
      return {
        month: start.toLocaleString("en-US", { month: "short", year: "numeric", timeZone: "UTC" }),
        won: sum(reached.map(({ amount }) => amount)),
        weighted: sum(expected.map(weighted)),
        best_case: sum([...reached, ...expected].map(({ amount }) => amount)),
        deals: reached.length + expected.length,
      };
    }),
    overdue: open.filter(({ close_date }) => close_date !== null && close_date < today),
  };
}
