/** How much an agent may do without asking. */
import type { PermissionLevel } from "../../lib/orchestratorApi.ts";

export const APPROVAL_LEVEL_LABELS: Record<PermissionLevel, string> = {
  "default-approvals": "Default Approvals",
  "bypass-approvals": "Bypass Approvals",
  "full-auto": "Full Auto",
};

/**
 * Names outside the present levels that are still accepted, each mapped to a present one:
 * "auto-run" becomes "bypass-approvals".
 */
const EARLIER_NAMES: Record<string, PermissionLevel> = {
  "read-only": "default-approvals",
  "auto-edit": "default-approvals",
  "auto-run": "bypass-approvals",
};

/**
 * Looks at own keys only, so an inherited name such as "toString" is no level.
 */
const isLevel = (level: string): level is PermissionLevel => Object.hasOwn(APPROVAL_LEVEL_LABELS, level);

/** undefined for what is no level. */
export function normalizeApprovalLevel(level: unknown): PermissionLevel | undefined {
  if (typeof level !== "string") return undefined;
  if (isLevel(level)) return level;
  return Object.hasOwn(EARLIER_NAMES, level) ? EARLIER_NAMES[level] : undefined;
}

/**
 * A string that is no present level gets the label "Default Approvals".
 */
export const approvalLevelLabel = (level: string): string =>
  APPROVAL_LEVEL_LABELS[isLevel(level) ? level : "default-approvals"];
