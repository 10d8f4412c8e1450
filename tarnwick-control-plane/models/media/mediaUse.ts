import type { Account } from "../../accounts/accounts.ts";
import { recordModelUse } from "../../billing/modelUse.ts";
import { type PoolId, recordUsage, requireBudget } from "../../billing/usage.ts";
import type { Services } from "../../group.ts";
import type { Settings } from "../../settings.ts";

export type MediaKind = "image" | "voice";

/** US dollars for a picture or a million characters; null: nobody has said what it costs. */
export const mediaPrice = ({ models }: Settings, model: string, kind: MediaKind): number | null =>
  models.media.prices[model] ?? models.media.prices[kind] ?? null;

interface MediaUse {
  model: string;
  kind: MediaKind;
  /** The user left the choice of the model to us: counted apart, as with chats. */
  isAuto: boolean;
}

/**
 * Fails when the workspace has used up its budget. What it answers books so many pictures or characters; call it in
 * the transaction that keeps the result.
 */
export function openMediaMeter(
  { db, settings }: Services,
  account: Account,
  { model, kind, isAuto }: MediaUse,
): (count: number) => void {
  const pool: PoolId = isAuto ? "auto" : "api";
  const price = mediaPrice(settings, model, kind) ?? 0;
  if (price > 0) requireBudget(db, settings, account.tenantId, pool);
  return (count) => {
    const usd = kind === "voice" ? (price * count) / 1e6 : price * count;
    db.transaction(() => {
      recordModelUse(db, account, model, { input_tokens: 0, output_tokens: 0 }, usd);
      recordUsage(db, settings, account.tenantId, pool, usd);
    });
  };
}
