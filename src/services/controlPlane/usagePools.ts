/** What the account has used and may still use, and the switches that change it. */
import { cloudRequest } from "./client.ts";

export interface UsagePool {
  /** "auto" serves automatic routing; any other id stands for API usage. */
  pool: string;
  /** null: unlimited. */
  included_usd: number | null;
  used_usd?: number;
  remaining_usd: number;
}
export interface UsagePools {
  seats: number;
  pools: UsagePool[];
  on_demand_enabled: boolean;
  credit_balance_usd?: number;
  /** Sizes offered; absent means 10, 25 and 50. */
  credit_packs_usd?: number[];
  auto_topup_enabled?: boolean;
  auto_topup_threshold_usd?: number | null;
  auto_topup_amount_usd?: number | null;
  auto_topup_last_error?: string;
}

export function fetchUsagePools(signal?: AbortSignal): Promise<UsagePools | null> {
  return cloudRequest<UsagePools>("/v1/billing/pools", { signal }).catch(() => null);
}

/** Answers the new state; so does `setAutoTopup`. */
export function setOnDemand(enabled: boolean, limitUsd: number | null = null): Promise<UsagePools> {
  return cloudRequest("/v1/billing/on-demand", {
    method: "POST",
    body: { enabled, limit_usd: limitUsd },
    errorText: (status, body) => body || `on-demand toggle failed (${status})`,
  });
}

/** Answers the address of the checkout page, to be opened in the system browser. */
export async function buyCredits(amountUsd: number): Promise<string> {
  const reply = await cloudRequest<{ url: string }>("/v1/billing/credits/checkout", {
    method: "POST",
    body: { amount_usd: amountUsd },
    operation: "credit checkout",
  });
  return reply.url;
}

export function setAutoTopup(
  enabled: boolean,
  thresholdUsd: number | null = null,
  amountUsd: number | null = null,
): Promise<UsagePools> {
  return cloudRequest("/v1/billing/credits/auto-topup", {
    method: "PUT",
    body: { enabled, threshold_usd: thresholdUsd, amount_usd: amountUsd },
    operation: "auto top-up update",
  });
}
