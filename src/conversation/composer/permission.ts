/** How much agents may do without asking: the user's standing choice for new ones. */
import { APPROVAL_LEVEL_LABELS, normalizeApprovalLevel } from "../../agents/permissions/levels.ts";
import type { PermissionLevel } from "../../lib/orchestratorApi.ts";
import { createLocalStore } from "../../services/localStore.ts";

/**
 * The keys double as the list of choices below, in this order, and the Record type makes the
 * compiler demand a hint for each level.
 */
const HINTS: Record<PermissionLevel, string> = {
  "default-approvals":
    "Asks for confirmation before running terminal commands and other sensitive actions; edits are applied automatically and the agent asks clarifying questions when unsure.",
  "bypass-approvals":
    "Auto-approves all tool calls without asking; the agent still asks clarifying questions when it needs your input.",
  "full-auto": "Full autonomy — auto-approves every tool call and never pauses to ask questions.",
};

export const COMPOSER_PERMISSION_OPTIONS = (Object.keys(HINTS) as PermissionLevel[]).map((id) => ({
  id,
  label: APPROVAL_LEVEL_LABELS[id],
  hint: HINTS[id],
}));

const permission = createLocalStore<PermissionLevel>({
  key: "tw.composer.permission",
  // A stored value for which normalizeApprovalLevel returns null or undefined becomes
  // "default-approvals", the level that still asks before sensitive actions.
  read: (stored) => normalizeApprovalLevel(stored) ?? "default-approvals",
  encode: (level) => level,
  // The level is kept as a bare string rather than as JSON, so the text is handed on unchanged and
  // the check is left to read.
  decode: (text) => text,
});
export const loadComposerPermission = permission.get;
export const saveComposerPermission = (level: PermissionLevel): void => permission.set(level);
