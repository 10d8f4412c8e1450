import { z } from "zod";
import type { Database } from "../shared/database.ts";
import { failure } from "../shared/errors.ts";
import { tenantSetting } from "../shared/tenantSettings.ts";

/** Whether VARO answers with a model on people's own computers, with what the owner reads about it. */
export const DEVICE_POLICIES = {
  allowed: "Everybody may choose",
  off: "Never",
  required: "Always: no question leaves the computer",
} as const;
const POLICIES = Object.keys(DEVICE_POLICIES) as (keyof typeof DEVICE_POLICIES)[];

export const devicePolicy = z.object({ device: z.enum(POLICIES).default("allowed") });
export const devicePolicyOf = tenantSetting("varo", devicePolicy);

export function requireCloudAnswers(db: Database, tenantId: string): void {
  if (devicePolicyOf.read(db, tenantId).device !== "required") return;
  throw failure(403, "Your workspace has VARO answer on people's own computers only.");
}
