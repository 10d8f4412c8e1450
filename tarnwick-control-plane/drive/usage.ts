/*
 * Measures how much of Drive a workspace has filled and holds that against one quota from the
 * settings. Usage is summed over the whole tenant, so an account sees and uses up the room it
 * shares with its teammates. The report and the refusal work from the same sum and the same quota,
 * so they can't disagree.
 */
import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";

const GB = 1024 ** 3;

/** With all versions and the trash. An upload counts from its announcement on, so that several at once can't go over. */
const usedBytes = (db: Database, { tenantId }: Account): number =>
  db.get<{ bytes: number }>(
    `SELECT coalesce(sum(size_bytes), 0) AS bytes FROM files
     WHERE tenant_id = ? AND module = 'drive' AND status NOT IN ('infected', 'failed')
       AND NOT (status = 'pending' AND expires_at < ?)`,
    tenantId,
    Date.now(),
  )?.bytes ?? 0;

const trashBytes = (db: Database, { tenantId }: Account): number =>
  db.get<{ bytes: number }>(
    `SELECT coalesce(sum(total_bytes), 0) AS bytes FROM drive_trash
     WHERE owner_id IN (SELECT id FROM accounts WHERE tenant_id = ?)`,
    tenantId,
  )?.bytes ?? 0;

/**
 * The setting may be a fraction: 0.5 gives 536870912 bytes.
 */
const quotaOf = ({ drive_gb }: Services["settings"]): number => Math.floor(drive_gb * GB);

export const readUsage = ({ db, settings }: Pick<Services, "db" | "settings">, account: Account) => ({
  used_bytes: usedBytes(db, account),
  trash_bytes: trashBytes(db, account),
  quota_bytes: quotaOf(settings),
});

/**
 * It is given no size, so a new file is weighed only if its row is already in the table when this
 * is called. A Drive that is filled exactly to the quota still passes.
 */
export function requireRoom({ db, settings }: Pick<Services, "db" | "settings">, account: Account): void {
  if (usedBytes(db, account) <= quotaOf(settings)) return;
  throw failure(
    413,
    "There isn't enough room in Drive for this file. Delete something for good in the trash first.",
  );
}
