import type { Account } from "../accounts/accounts.ts";
import type { Services } from "../group.ts";
import { failure } from "../shared/errors.ts";

const GB = 1024 ** 3;

/** With all versions and the trash. An upload counts from its announcement on, so that several at once can't go over. */
export function readUsage({ db, settings }: Pick<Services, "db" | "settings">, { tenantId }: Account) {
  const used = db.get<{ used_bytes: number; trash_bytes: number }>(
    `SELECT coalesce(sum(f.size_bytes), 0) AS used_bytes,
       coalesce(sum(f.size_bytes) FILTER (WHERE t.id IS NOT NULL), 0) AS trash_bytes
     FROM files f JOIN drive_versions v ON v.file_id = f.id LEFT JOIN drive_trash t ON t.id = v.item_id
     WHERE f.tenant_id = ? AND f.status NOT IN ('infected', 'failed')
       AND NOT (f.status = 'pending' AND f.expires_at < ?)`,
    tenantId,
    Date.now(),
  );
  return { used_bytes: 0, trash_bytes: 0, ...used, quota_bytes: Math.floor(settings.drive_gb * GB) };
}

export function requireRoom(services: Pick<Services, "db" | "settings">, account: Account): void {
  const { used_bytes, quota_bytes } = readUsage(services, account);
  if (used_bytes <= quota_bytes) return;
  throw failure(
    413,
    "There isn't enough room in Drive for this file. Delete something for good in the trash first.",
  );
}
