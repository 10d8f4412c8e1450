import { z } from "zod";
import type { OrgCloudSettings } from "../../src/lib/org/records.ts";
import { requireOwner } from "../rights/roles.ts";
import { audit } from "../shared/audit.ts";
import type { Group } from "../shared/group.ts";
import { valid } from "../shared/validation.ts";
import { tenantSetting, tenantSettingMigrations } from "./tenantSettings.ts";

const cloudSettings = z.object({
  team_follow_ups: z.boolean().default(false),
  /** Null: not decided, the application asks before the first cloud run. */
  cloud_spend_limit_usd: z.number().min(0).nullable().default(null),
}) satisfies z.ZodType<OrgCloudSettings>;
export const cloudSettingsOf = tenantSetting("cloud", cloudSettings);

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
