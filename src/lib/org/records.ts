/** What the owner of a workspace decides for everybody in it. */

export interface OrgCloudSettings {
  /** Anybody in the workspace may send follow-ups to a teammate's run. */
  team_follow_ups: boolean;
  /** null: none was set. 0 is a limit. */
  cloud_spend_limit_usd: number | null;
}

export interface OrgMcpPolicy {
  mode: "open" | "allowlist";
  /** Ids of catalog items, like the next three. */
  allowed: string[];
  blocked: string[];
  /** Installed for everyone. */
  required: string[];
  /** Installed once for everyone, who may remove them. */
  default_on: string[];
  /** Whether servers outside the catalog may run. */
  allow_custom: boolean;
  /** Whether the application switches off and installs servers accordingly. */
  managed: boolean;
}
