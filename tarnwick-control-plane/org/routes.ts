import type { Group } from "../group.ts";
import { requireOwner } from "../rights/roles.ts";
import { audit } from "../shared/audit.ts";
import { tenantSettingMigrations } from "../shared/tenantSettings.ts";
import { valid } from "../shared/validation.ts";
import { cloudSettings, cloudSettingsOf } from "./cloudSettings.ts";

export const orgGroup: Group = {
  migrations: [tenantSettingMigrations],
  mount(app, { db }) {
    app.get("/v1/org/cloud-settings", (c) => {
      requireOwner(c.var.account);
      return c.json(cloudSettingsOf.read(db, c.var.account.tenantId));
    });

    app.put("/v1/org/cloud-settings", valid("json", cloudSettings), (c) => {
      requireOwner(c.var.account);
      cloudSettingsOf.write(db, c.var.account.tenantId, c.req.valid("json"));
      audit(db, c.var.account, "changed", "the settings for cloud runs");
      return c.json(cloudSettingsOf.read(db, c.var.account.tenantId));
    });
  },
};
