/*
 * Checks the two pure functions of the finance views, the summary line and the tone of a budget,
 * without rendering anything.
 */
import { expect, test } from "vitest";
import { budgetTone } from "./BudgetsView.tsx";
import { summaryText } from "./SpendView.tsx";

test("the summary names what is overdue and the four largest categories", () => {
  const summary = { month: "May 2026", spent_this_month: 1500, pending_approvals: 2 };
  // One more than is shown, so “Books” has to be missing. The amounts are equal, so the order
  // alone decides which stay.
  const categories = ["Travel", "Tools", "Food", "Rent", "Books"];
  expect(
    summaryText({
      ...summary,
      to_pay: [{ overdue: false }, { overdue: true }],
      by_category: categories.map((category) => ({ category, amount: 300 })),
    }),
  ).toBe(
    "May 2026: $1,500 spent · 2 waiting for approval · 2 to pay (some overdue) · Travel $300, Tools $300, Food $300, Rent $300",
  );
  expect(summaryText({ ...summary, to_pay: [], by_category: [] })).toBe(
    "May 2026: $1,500 spent · 2 waiting for approval · 0 to pay",
  );
});

test("a budget stands out from 80 percent on", () => {
  // Takes the values on both sides of each limit, 79 and 80 as well as 100 and 101, and null for a
  // budget without a share.
  const used = [null, 79, 80, 100, 101];
  expect(used.map((used_pct) => budgetTone({ used_pct }))).toEqual(["ok", "ok", "warn", "warn", "over"]);
});
