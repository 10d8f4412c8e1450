/** Fills the types from their sources, once when asked and every day by itself. */
import type { UploadResult } from "../../../../src/lib/manage/data.ts";
import { messageOf } from "../../../../src/lib/messageOf.ts";
import { findOwner } from "../../../accounts/accounts.ts";
import type { Services } from "../../../group.ts";
import { notifyRole } from "../../../notifications/notifications.ts";
import type { Database } from "../../../shared/database.ts";
import { failure } from "../../../shared/errors.ts";
import { requireType } from "../types.ts";
import { readEndpoint } from "./endpoint.ts";
import { type DataFile, importObjects } from "./imports.ts";
import { type DataSource, requireSource } from "./sources.ts";

/**
 * sources.ts imports this name while this module imports requireSource from there. The circle
 * holds only because both are used inside functions, not while the modules load.
 */
export const SYNC_TIME = "data-sync";
const SYNC_JOB = "data-sync";

/**
 * Takes a function rather than the file, so that a failure while reading is also written to the
 * source's status.
 */
export async function importFile(
  db: Database,
  tenantId: string,
  source: DataSource,
  read: () => DataFile | Promise<DataFile>,
): Promise<UploadResult> {
  const end = (status: NonNullable<DataSource["last_status"]>, error: string | null) =>
    db.run("UPDATE data_sources SET last_status = ?, last_error = ? WHERE id = ?", status, error, source.id);
  try {
    const type = requireType(db, tenantId, source.type_id);
    const result = await importObjects(db, type, await read(), source);
    // Three records that were all skipped make a failure, with the first error as its reason. A
    // file without any records skips nothing and counts as synced.
    const isUseless = result.skipped > 0 && result.created + result.updated === 0;
    end(isUseless ? "failed" : "synced", isUseless ? (result.errors[0] ?? null) : null);
    return result;
  } catch (error) {
    // Noted for the list of sources, then thrown on for whoever asked.
    end("failed", messageOf(error));
    throw error;
  }
}

export async function syncSource(
  { db, vault }: Services,
  tenantId: string,
  id: string,
): Promise<UploadResult> {
  const source = requireSource(db, tenantId, id);
  const { url } = source;
  if (!url) throw failure(409, "This source is filled by uploading a file.");
  // The header isn't part of DataSource, so it is fetched here. It is opened inside the callback
  // below, where a failure is noted like any other.
  const header = db.get<{ name: string; value: string }>(
    "SELECT header_name AS name, header_value AS value FROM data_sources WHERE id = ? AND header_name IS NOT NULL",
    id,
  );
  const result = await importFile(db, tenantId, source, () =>
    readEndpoint(url, header ? { name: header.name, value: vault.open(header.value) } : null),
  );
  // importFile noted this case as failed but returned normally; throwing lets the daily job tell
  // the managers about it.
  if (result.created + result.updated === 0 && result.errors[0]) {
    throw failure(422, `Nothing could be used. ${result.errors[0]}.`);
  }
  return result;
}

export function defineSyncs(services: Services): void {
  const { db, jobs, clock } = services;
  jobs.define<{ id: string }>(
    SYNC_JOB,
    async ({ tenantId, input: { id } }) => {
      // The source may have been deleted meanwhile.
      const before = db.get<DataSource>(
        "SELECT name, last_status FROM data_sources WHERE id = ? AND deleted_at IS NULL",
        id,
      );
      // Without a row there is nothing to sync and nobody to tell. The status has to be read
      // before the sync, which overwrites it, or a first failure would look like a repeated one.
      if (!before) return;
      try {
        await syncSource(services, tenantId, id);
      } catch (error) {
        // Once, not every day anew.
        if (before.last_status !== "failed")
          notifyRole(db, tenantId, "manager", {
            title: `“${before.name}” couldn't be synced`,
            body: messageOf(error),
            target: { module: "manage", kind: "data-source", id },
          });
      }
    },
    { atOnce: 2 },
  );
  // Only starts the job, in the name of the tenant's owner, since nobody is signed in when the
  // clock strikes. A tenant without an owner is passed over.
  clock.define(SYNC_TIME, ({ key: id }) => {
    const source = db.get<{ tenant_id: string }>("SELECT tenant_id FROM data_sources WHERE id = ?", id);
    const owner = source && findOwner(db, source.tenant_id);
    if (owner) jobs.start(SYNC_JOB, { accountId: owner.id, tenantId: owner.tenantId, input: { id } });
  });
}
