import { z } from "zod";
import type { OrgCloudSettings } from "../../src/lib/org/records.ts";
import { tenantSetting } from "../shared/tenantSettings.ts";

export const cloudSettings = z.object({
  team_follow_ups: z.boolean().default(false),
  /** Null: not decided, the application asks before the first cloud run. */
  cloud_spend_limit_usd: z.number().min(0).nullable().default(null),
}) satisfies z.ZodType<OrgCloudSettings>;
export const cloudSettingsOf = tenantSetting("cloud", cloudSettings);
