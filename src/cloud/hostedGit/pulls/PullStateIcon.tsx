/*
 * Maps the state of a pull request to its icon and a matching CSS class.
 */
import { Icon } from "../../../app/icons/Icon.tsx";
import type { CorePullRequest } from "../../../lib/hostedGit/records.ts";

/**
 * Indexed by state, so a new state needs an entry.
 */
const ICONS = {
  open: "git-pull-request",
  merged: "git-merge",
  closed: "git-pull-request-closed",
} as const;

export const PullStateIcon = ({ state, size = 15 }: { state: CorePullRequest["state"]; size?: number }) => (
  <Icon name={ICONS[state]} size={size} className={`pull-${state}`} />
);
