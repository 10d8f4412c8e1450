/*
 * Turns the sales actions into requests to the control plane and gives callers typed answers. The
 * pipeline goes through boardRequest, the other calls through manageRequest, directly or by way of
 * post. Answers that wrap a list in an object are unwrapped here, so callers get the bare array.
 */
import type {
  ActivityKind,
  Deal,
  DealChange,
  DealRead,
  PipelineColumn,
  SalesAccount,
  SalesAccountDetails,
  SalesForecast,
} from "../../lib/manage/sales.ts";
import type { ColumnPart } from "../../lib/newest.ts";
import type { Spot } from "../../lib/ranks.ts";
import { queryString } from "../../services/controlPlane/client.ts";
import { boardRequest, manageRequest } from "../../services/controlPlane/manage.ts";

const part = encodeURIComponent;
/**
 * Adds /sales itself, so its callers pass the path without it. dealPath already contains the
 * prefix and goes straight to manageRequest.
 */
const post = (path: string, body: unknown) => manageRequest(`/sales${path}`, { method: "POST", body });
const dealPath = (id: string) => `/sales/deals/${part(id)}`;

/**
 * One closed count serves both closed columns, so the larger is sent: newest 20 and 50 give 50. It
 * stays undefined unless both parts are given.
 */
export const getSalesPipeline = async (mine: boolean, won?: ColumnPart, lost?: ColumnPart) =>
  (
    await boardRequest<{ columns: PipelineColumn[] }>(
      `/sales/pipeline${queryString({
        mine: mine ? "true" : undefined,
        closed: won && lost && Math.max(won.newest, lost.newest),
        won_since: won?.since,
        lost_since: lost?.since,
      })}`,
    )
  ).columns;
export const getSalesForecast = (months = 3) =>
  manageRequest<SalesForecast>(`/sales/forecast?months=${months}`);

export const createDeal = (body: { title: string }) =>
  manageRequest<Deal>("/sales/deals", { method: "POST", body });
export const getDeal = (id: string) => manageRequest<Deal>(dealPath(id));
export const updateDeal = (id: string, change: DealChange, read: DealRead) =>
  manageRequest(dealPath(id), { method: "PATCH", body: { ...change, read } });
/**
 * The fields of spot lie flat beside stage in the body, not under a key of their own.
 */
export const moveDeal = (id: string, stage: string, spot: Spot, lost_reason = "") =>
  post(`/deals/${part(id)}/move`, { stage, ...spot, lost_reason });
export const deleteDeal = (id: string) => manageRequest(dealPath(id), { method: "DELETE" });
/** Nothing asked: the next step is wanted. */
export const askAgentAboutDeal = (id: string, agent_id: string, ask = "") =>
  post(`/deals/${part(id)}/agent`, { agent_id, ask });

export const logDealActivity = (fields: { kind: ActivityKind; body: string; deal_id: string }) =>
  post("/activities", fields);
export const completeDealTask = (id: string) => post(`/activities/${id}/done`, {});

/**
 * An empty search adds no query at all, while "a&b" becomes ?q=a%26b.
 */
export const listSalesAccounts = async (search = "") =>
  (await manageRequest<{ accounts: SalesAccount[] }>(`/sales/accounts${search && `?q=${part(search)}`}`))
    .accounts;
export const createSalesAccount = (fields: Omit<SalesAccount, "id">) => post("/accounts", fields);
export const getSalesAccount = (id: string) =>
  manageRequest<SalesAccountDetails>(`/sales/accounts/${part(id)}`);
export const createSalesContact = (fields: { name: string; email: string; account_id: string }) =>
  post("/contacts", fields);
