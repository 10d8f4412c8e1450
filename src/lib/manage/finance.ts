/** Spend requests and budgets, as the application and the control plane exchange them. */

export const SPEND_KINDS = ["expense", "purchase", "bill"] as const;
export type SpendKind = (typeof SPEND_KINDS)[number];

export interface SpendRequest {
  id: string;
  kind: SpendKind;
  title: string;
  vendor: string;
  amount: number;
  currency: string;
  status: "pending" | "approved" | "rejected" | "paid" | "cancelled";
  /** The name of its budget. */
  category: string | null;
  due_on: string | null;
  decision_note: string;
  /** Who asks; null when they have left. */
  requester: string | null;
  /** The budget is too small once all that is waiting is approved. */
  over_budget: boolean;
}

/** A bill has a due date, what was bought the day on which it was. */
export type NewSpendRequest = Pick<SpendRequest, "title" | "amount" | "vendor"> & {
  budget_id: string | null;
} & ({ kind: "bill"; due_on: string | null } | { kind: "expense" | "purchase"; spent_on: string | null });

export interface Budget {
  id: string;
  name: string;
}

/** What finance users see of a budget besides its name. */
export interface BudgetUse extends Budget {
  amount: number;
  period: string;
  currency: string;
  spent?: number;
  pending?: number;
  remaining?: number;
  used_pct?: number | null;
}

export interface FinanceSummary {
  month: string;
  spent_this_month: number;
  pending_approvals: number;
  to_pay: { overdue: boolean }[];
  /** The largest first. */
  by_category: { category: string; amount: number }[];
}

export interface SpendList {
  requests: SpendRequest[];
  /** How many earlier ones there are, all of them settled. */
  earlier: number;
}

export const SPEND_SCOPES = ["mine", "to_approve", "all"] as const;
export type SpendScope = (typeof SPEND_SCOPES)[number];
