import { manageRequest } from "../../services/controlPlane/manage.ts";

export const SPEND_KINDS = [
  ["expense", "Expense"],
  ["purchase", "Purchase"],
  ["bill", "Bill"],
] as const;
export type SpendKind = (typeof SPEND_KINDS)[number][0];

export interface SpendRequest {
  id: string;
  kind: SpendKind;
  title: string;
  vendor: string;
  amount: number;
  currency: string;
  /** "pending", "approved", or how it ended. */
  status: string;
  category?: string | null;
  due_on?: string | null;
  decision_note?: string;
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

export type SpendScope = "mine" | "to_approve" | "all";

const post = <T>(path: string, body: unknown = {}) =>
  manageRequest<T>(`/finance${path}`, { method: "POST", body });
const requestPath = (id: string) => `/requests/${encodeURIComponent(id)}`;

export const getFinanceSettings = () => manageRequest<{ is_finance: boolean }>("/finance/settings");
export const getFinanceSummary = () => manageRequest<FinanceSummary>("/finance/summary");

export const listSpendRequests = async (scope: SpendScope) =>
  (await manageRequest<{ requests: SpendRequest[] }>(`/finance/requests?scope=${scope}`)).requests;
export const createSpendRequest = (request: NewSpendRequest) =>
  post<SpendRequest & { over_budget: boolean }>("/requests", request);
export const decideSpendRequest = (id: string, decision: "approve" | "reject", note = "") =>
  post(`${requestPath(id)}/decide`, { decision, note });
export const paySpendRequest = (id: string) => post(`${requestPath(id)}/pay`);
export const cancelSpendRequest = (id: string) => post(`${requestPath(id)}/cancel`);

export const listBudgets = async <T extends Budget>() =>
  (await manageRequest<{ budgets: T[] }>("/finance/budgets")).budgets;
export const createBudget = (budget: { name: string; amount: number }) => post("/budgets", budget);
