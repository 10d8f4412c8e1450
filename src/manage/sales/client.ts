import { manageRequest } from "../../services/controlPlane/manage.ts";

/** In the order of the pipeline; the last two are closed. */
export const DEAL_STAGES = [
  ["lead", "Lead"],
  ["qualified", "Qualified"],
  ["proposal", "Proposal"],
  ["negotiation", "Negotiation"],
  ["won", "Won"],
  ["lost", "Lost"],
] as const;
export type DealStage = (typeof DEAL_STAGES)[number][0];

export const ACTIVITY_KINDS = ["note", "call", "email", "meeting", "task"] as const;
export type ActivityKind = (typeof ACTIVITY_KINDS)[number];

export interface DealSummary {
  id: string;
  title: string;
  amount: number;
  currency: string;
  rank: number;
  close_date?: string | null;
  account_name?: string | null;
}

export interface SalesContact {
  id: string;
  name: string;
  title?: string;
  email?: string;
}

export interface Deal extends DealSummary {
  /** Percent. */
  probability: number;
  stage: DealStage;
  contact?: Omit<SalesContact, "id"> | null;
  lost_reason?: string;
  activity: {
    id: string;
    kind: ActivityKind | "agent";
    body: string;
    /** Of a task. */
    done: boolean;
    agent_id: string | null;
    created_at?: string | null;
  }[];
}

export interface PipelineColumn {
  stage: string;
  deals: DealSummary[];
  amount: number;
  /** The sum of what the deals are probably worth. */
  weighted: number;
}

export interface SalesForecast {
  months: { month: string; won: number; weighted: number; best_case: number; deals: number }[];
  /** Open deals past their close date. */
  overdue: { title: string }[];
}

/** A company. */
export interface SalesAccount {
  id: string;
  name: string;
  domain: string;
}

export interface SalesAccountDetails extends SalesAccount {
  contacts: SalesContact[];
  deals: (Pick<DealSummary, "id" | "title" | "amount" | "currency"> & { stage: string })[];
}

export type DealChange =
  { stage: DealStage; lost_reason?: string } | { amount: number } | { close_date: string | null };

const part = encodeURIComponent;
const post = (path: string, body: unknown) => manageRequest(`/sales${path}`, { method: "POST", body });
const dealPath = (id: string) => `/sales/deals/${part(id)}`;

export const getSalesPipeline = async (mine = false) =>
  (await manageRequest<{ columns: PipelineColumn[] }>(`/sales/pipeline${mine ? "?mine=true" : ""}`)).columns;
export const getSalesForecast = (months = 3) =>
  manageRequest<SalesForecast>(`/sales/forecast?months=${months}`);

export const createDeal = (fields: { title: string }) => post("/deals", fields);
export const getDeal = (id: string) => manageRequest<Deal>(dealPath(id));
export const updateDeal = (id: string, change: DealChange) =>
  manageRequest(dealPath(id), { method: "PATCH", body: change });
export const moveDeal = (id: string, stage: string, rank: number, lost_reason = "") =>
  post(`/deals/${part(id)}/move`, { stage, rank, lost_reason });
export const deleteDeal = (id: string) => manageRequest(dealPath(id), { method: "DELETE" });
/** Nothing asked: the next step is wanted. */
export const askAgentAboutDeal = (id: string, agent_id: string, ask = "") =>
  post(`/deals/${part(id)}/agent`, { agent_id, ask });

export const logDealActivity = (fields: { kind: ActivityKind; body: string; deal_id: string }) =>
  post("/activities", fields);
export const completeDealTask = (id: string) => post(`/activities/${id}/done`, {});

export const listSalesAccounts = async (search = "") =>
  (await manageRequest<{ accounts: SalesAccount[] }>(`/sales/accounts${search && `?q=${part(search)}`}`))
    .accounts;
export const createSalesAccount = (fields: Omit<SalesAccount, "id">) => post("/accounts", fields);
export const getSalesAccount = (id: string) =>
  manageRequest<SalesAccountDetails>(`/sales/accounts/${part(id)}`);
export const createSalesContact = (fields: { name: string; email: string; account_id: string }) =>
  post("/contacts", fields);
