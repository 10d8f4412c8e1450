import { z } from "zod";
import { tenantSetting } from "../shared/tenantSettings.ts";

export const runSettings = z.object({
  /** For all agents together; null: no cap. */
  monthly_budget_usd: z.number().min(0).nullable().default(null),
  /** What an hour of a person's work is worth. */
  hourly_rate_usd: z.number().min(0).default(50),
  /** How long a person would need for a typical task. */
  minutes_per_task: z.int().min(0).default(30),
  /** Subscriptions that the team made superfluous. */
  replaced_tools: z
    .array(z.object({ name: z.string().max(200), monthly_usd: z.number().min(0).nullable() }))
    .max(100)
    .default([]),
});

export const runSettingsOf = tenantSetting("run", runSettings);
