/*
 * Lets the owner of a workspace read and change its settings for cloud runs.
 */
import type { Group } from "../group.ts";
import { requireOwner } from "../rights/roles.ts";
import { audit } from "../shared/audit.ts";
import { joinChanges, withRead } from "../shared/joinChanges.ts";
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

    app.put("/v1/org/cloud-settings", valid("json", withRead(cloudSettings)), (c) => {
      // The result isn't used: it can refuse only by throwing, so it must come before the write.
      requireOwner(c.var.account);
      const { tenantId } = c.var.account;
      const { read, ...sent } = c.req.valid("json");
      // `read` is what the sender last saw. Together with what is stored now, it lets joinChanges
      // tell a change from a value that was merely sent along.
      cloudSettingsOf.write(db, tenantId, joinChanges(read, cloudSettingsOf.read(db, tenantId), sent));
      audit(db, c.var.account, "changed", "the settings for cloud runs");
      return c.json(cloudSettingsOf.read(db, tenantId));
    });
  },
};
