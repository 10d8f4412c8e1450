/** What is told of environments and of the way to GitHub, beside the environments themselves. */

export interface EnvironmentVersion {
  version: number;
  note: string;
}

export interface EnvironmentBuild {
  id: string;
  kind: "image" | "snapshot";
  state: string;
  environment_version: number;
  commit_sha?: string;
  finished_at?: string;
  error?: string;
  logs_url?: string;
}

export interface ValidationFinding {
  level: "info" | "warning" | "error";
  field: string;
  message: string;
}

export interface EnvironmentAuditEntry {
  action: string;
  /** "" for the cloud itself. */
  actor: string;
  at: string;
}

export interface SetupAgentProposal {
  setup_commands: string[];
  test_command?: string;
  start_command?: string;
  preview_url?: string;
  /** Names of variables with credentials that the setup can't do without. */
  missing_secrets: string[];
  /** Setup and tests ran well. */
  verified: boolean;
  notes: string;
}

export interface SetupAgentRun {
  /** Absent: it never ran. */
  state?: string;
  proposal?: SetupAgentProposal;
}

export interface GitHubAppInstallation {
  installation_id: number;
  account_login: string;
  suspended: boolean;
  /** "all", or only `repositories`. */
  repository_selection: string;
  /** Names, when only some were selected. */
  repositories: string[];
}

export interface GitHubAppStatus {
  /** The cloud has a GitHub App. */
  configured: boolean;
  install_url: string;
  installations: GitHubAppInstallation[];
}

export interface CloudGitHubAccount {
  /** The GitHub that the cloud works with. */
  host: string;
  /** null: the user gave the cloud no access of their own. */
  login: string | null;
  /** Why GitHub doesn't let them in any more. */
  problem?: string;
}
