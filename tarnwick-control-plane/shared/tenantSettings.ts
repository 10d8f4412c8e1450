import type { ZodType } from "zod";
import type { Database, Migrations } from "./database.ts";

/** What a workspace decides for all its members: one JSON record per subject. */
export const tenantSettingMigrations: Migrations = {
  group: "tenant-settings",
  steps: [
    `CREATE TABLE tenant_settings (
       tenant_id TEXT NOT NULL REFERENCES tenants (id) ON DELETE CASCADE,
       name TEXT NOT NULL,
       value TEXT NOT NULL,
       PRIMARY KEY (tenant_id, name)
     );`,
  ],
};

export interface TenantSetting<T> {
  read(db: Database, tenantId: string): T;
  write(db: Database, tenantId: string, value: T): void;
}

/** The schema has a default for every member: a workspace that decided nothing gets them. */
export const tenantSetting = <T>(name: string, schema: ZodType<T>): TenantSetting<T> => ({
  read(db, tenantId) {
    const row = db.get<{ value: string }>(
      "SELECT value FROM tenant_settings WHERE tenant_id = ? AND name = ?",
      tenantId,
      name,
    );
    return schema.parse(row ? JSON.parse(row.value) : {});
  },
  write(db, tenantId, value) {
    db.run(
      "INSERT INTO tenant_settings VALUES (?, ?, ?) ON CONFLICT DO UPDATE SET value = excluded.value",
      tenantId,
      name,
      JSON.stringify(value),
    );
  },
});
