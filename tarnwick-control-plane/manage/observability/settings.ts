/*
 * Keeps one row of observability settings per tenant and prunes telemetry that has outlived its
 * retention. A tenant without a row reads as having the defaults, and saving lays the changes over
 * what is read, then writes the whole row. The hourly job reads the same settings anew for each
 * tenant, so a changed retention takes effect with its next run.
 */
import type { ObsSettings } from "../../../src/lib/manage/alerts.ts";
import type { Account } from "../../accounts/accounts.ts";
import type { Services } from "../../group.ts";
import { can } from "../../rights/roles.ts";
import type { Database, Migrations } from "../../shared/database.ts";
import { requireProject } from "../it/projects.ts";
import { telemetrySize } from "./telemetry/telemetry.ts";

export const settingsMigrations: Migrations = {
  group: "observability-settings",
  steps: [
    `CREATE TABLE obs_settings (
       tenant_id TEXT PRIMARY KEY REFERENCES tenants (id) ON DELETE CASCADE,
       retention_days INTEGER NOT NULL DEFAULT 7,
       it_project_id TEXT REFERENCES it_projects (id) ON DELETE SET NULL
     );`,
  ],
};

interface ObservabilitySettings {
  retention_days: number;
  /** Where incidents are filed. */
  it_project_id: string | null;
}

/**
 * The fallback repeats the column default of 7 days, so both must be changed together.
 */
export const readSettings = (db: Database, tenantId: string): ObservabilitySettings =>
  db.get<ObservabilitySettings>(
    "SELECT retention_days, it_project_id FROM obs_settings WHERE tenant_id = ?",
    tenantId,
  ) ?? { retention_days: 7, it_project_id: null };

export const describeSettings = ({ db, settings }: Services, account: Account): ObsSettings => ({
  ...readSettings(db, account.tenantId),
  stored_bytes: telemetrySize(settings.dataFolder),
  can_configure: can(db, account, "manager"),
});

export function saveSettings(db: Database, account: Account, changes: Partial<ObservabilitySettings>): void {
  // Null skips this check, which is how a project is unset.
  if (changes.it_project_id) requireProject(db, account, changes.it_project_id);
  // The statement below replaces the whole row, so fields that aren't being changed must be
  // carried over. Its values follow the column order of the table.
  const { retention_days, it_project_id } = { ...readSettings(db, account.tenantId), ...changes };
  db.run(
    "INSERT OR REPLACE INTO obs_settings VALUES (?, ?, ?)",
    account.tenantId,
    retention_days,
    it_project_id,
  );
}

const RETENTION = "observability-retention";
const HOUR = 60 * 60 * 1000;
/** An alert over a whole day looks back further, to what a nightly job did the night before. */
const LOOK_BACK = 2 * HOUR;

/** Each slice is an order of its own, so that what arrives meanwhile is stored in between. */
export function defineRetention({ db, clock, telemetry }: Services): void {
  clock.define(RETENTION, async () => {
    // Tenants come from the ingest keys, not from the settings, as a tenant with the defaults may
    // have no settings row.
    const tenants = db.all<{ tenant_id: string }>("SELECT DISTINCT tenant_id FROM obs_keys");
    for (const { tenant_id } of tenants) {
      const { retention_days } = readSettings(db, tenant_id);
      // With 7 days the limit lies 170 hours back: 168 for the retention and 2 for the look back.
      const before = Date.now() - retention_days * 24 * HOUR - LOOK_BACK;
      // Asks again until the answer is falsy, then goes on to the next tenant.
      while (await telemetry.ask("prune", tenant_id, before));
    }
  });
  // Runs at 17 minutes past every hour.
  clock.every(RETENTION, "all", "17 * * * *");
}
