/*
 * Holds the calls to the finance API that the views use. Reads go straight through
 * `manageRequest`, while changes go through `post`, which puts `/finance` before the path and
 * sends an empty object where there is no body to give.
 */
import type {
  Budget,
  FinanceSummary,
  NewSpendRequest,
  SpendList,
  SpendRequest,
  SpendScope,
} from "../../lib/manage/finance.ts";
import { queryString } from "../../services/controlPlane/client.ts";
import { manageRequest } from "../../services/controlPlane/manage.ts";

const post = <T>(path: string, body: unknown = {}) =>
  manageRequest<T>(`/finance${path}`, { method: "POST", body });
/**
 * Encoded so that an id stays one segment of the path: “a/b” becomes “a%2Fb”.
 */
const requestPath = (id: string) => `/requests/${encodeURIComponent(id)}`;

export const getFinanceSettings = () => manageRequest<{ is_finance: boolean }>("/finance/settings");
export const getFinanceSummary = () => manageRequest<FinanceSummary>("/finance/summary");

export const listSpendRequests = (scope: SpendScope, newest: number) =>
  manageRequest<SpendList>(`/finance/requests${queryString({ scope, newest })}`);
export const createSpendRequest = (request: NewSpendRequest) => post<SpendRequest>("/requests", request);
/**
 * Both decisions share one path and differ in the body. Approving gives no note, so an empty one
 * is sent.
 */
export const decideSpendRequest = (id: string, decision: "approve" | "reject", note = "") =>
  post(`${requestPath(id)}/decide`, { decision, note });
export const paySpendRequest = (id: string) => post(`${requestPath(id)}/pay`);
export const cancelSpendRequest = (id: string) => post(`${requestPath(id)}/cancel`);

/**
 * Unwraps the list from its envelope. `T` is the caller's word for what the rows hold and isn't
 * checked at run time: the budgets view asks for `BudgetUse`, the form makes do with `Budget`.
 */
export const listBudgets = async <T extends Budget>() =>
  (await manageRequest<{ budgets: T[] }>("/finance/budgets")).budgets;
/** `read`: the amount that it had before, if there was one. */
export const createBudget = (budget: { name: string; amount: number; read: { amount: number | null } }) =>
  post("/budgets", budget);
