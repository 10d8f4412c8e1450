export interface CloudAutomation {
  id: string;
  name: string;
  prompt: string;
  trigger: string;
  /** Five fields, in UTC; null for other triggers than a schedule. */
  cron: string | null;
  enabled: boolean;
  next_run_at?: string;
  run_count: number;
  last_run_at?: string;
  /** Why it doesn't hear what it waits for. */
  problem?: string;
}

export interface CloudAutomationFilters {
  /** "ask" changes nothing. */
  agent_mode?: "agent" | "ask";
  contains?: string;
  branch?: string;
  /** Without colons. */
  emoji?: string;
  deliver?: { slack_channel: string };
}

export interface CloudAutomationRequest {
  name: string;
  prompt: string;
  trigger: string;
  cron: string | null;
  repo_url: string | null;
  filters: CloudAutomationFilters;
}

export interface SlackInstallation {
  team_id: string;
  team_name: string;
}
