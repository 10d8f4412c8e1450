/** Deals, companies and contacts, as the application and the control plane exchange them. */

import type { EarlierCards } from "../newest.ts";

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
  lost_reason?: string;
}

export interface SalesContact {
  id: string;
  name: string;
  title?: string;
  email?: string;
}

export interface DealActivity {
  id: string;
  /** "agent": the answer of a team member who was asked. */
  kind: ActivityKind | "agent";
  body: string;
  /** Of a task. */
  done: boolean;
  agent_id: string | null;
  created_at: string;
}

export interface Deal extends DealSummary {
  /** Percent. */
  probability: number;
  stage: DealStage;
  contact?: Omit<SalesContact, "id"> | null;
  /** Newest first. */
  activity: DealActivity[];
}

export interface PipelineColumn {
  stage: string;
  deals: DealSummary[];
  amount: number;
  /** The sum of what the deals are probably worth. */
  weighted: number;
  /** Only the last closed deals come at first. */
  earlier?: EarlierCards;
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

export type DealRead = Partial<Pick<Deal, "stage" | "lost_reason" | "amount" | "close_date">>;

export interface CapturedEmail {
  email: string;
  name: string;
  subject: string;
  excerpt: string;
  direction: "sent" | "received";
}

export interface CaptureResult {
  contact: { name: string };
  /** The company; null when it isn't known. */
  account: { name: string } | null;
  created_contact: boolean;
  created_account: boolean;
}
