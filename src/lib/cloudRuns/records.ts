/** Runs of agents in the cloud and the environments they run in, as the application and the control plane exchange them. */

/** Of these a run is still to go on; every other state is its end. */
export const ACTIVE_RUN_STATES = ["queued", "starting", "running"] as const;
export type CloudRunState =
  (typeof ACTIVE_RUN_STATES)[number] | "succeeded" | "completed" | "failed" | "error" | "cancelled";

export type RunOrigin = "mobileApp" | "desktop" | "web" | "cli" | "slack";

export interface CloudRunStep {
  /** The kind; the first of the three that is there counts. */
  step?: string;
  name?: string;
  role?: string;
  content?: string | Record<string, unknown>;
  payload?: Record<string, unknown>;
  at?: string;
}

export interface CloudRunRecord {
  id: string;
  state: string;
  /** Of an automation's run: the automation's name. */
  title?: string;
  mode?: string;
  created_at?: string;
  finished_at?: string;
  repo_url?: string;
  branch?: string;
  pr_url?: string;
  cost_usd?: number;
  mine?: boolean;
  /** The agent has heard more than the user's own words, such as a comment or a task, which others may have written. */
  caused?: boolean;
  /** The run was stopped, and its work is still on the way to its branch. */
  ending?: boolean;
  steps?: CloudRunStep[];
  artifacts?: {
    video_url?: string;
    screenshots?: string[];
    demo_url?: string;
    source?: string;
    snapshot?: { branch?: string };
  };
}

/** What the application asks for to have a run started. */
export interface CloudLaunchRequest {
  prompt: string;
  mode: "remote";
  /** "<host>/<owner>/<name>", a whole address, or what the user typed. */
  repo_url?: string;
  branch?: string;
  environment_id?: string;
  model_class?: string;
  model_override?: string;
  record: boolean;
  subscribe: boolean;
  source: string;
}

export interface CloudChangedFile {
  filename: string;
  additions: number;
  deletions: number;
  patch: string;
  truncated: boolean;
}

export interface CloudRunChanges {
  files: CloudChangedFile[];
  additions: number;
  deletions: number;
  source: string;
  base: string;
}

export interface CloudCanvas {
  id: string;
  title: string;
  shared: boolean;
  share_url?: string;
  /** Under the control plane's address; opens without a sign-in. */
  view_path: string;
}

export const MACHINE_SIZES = ["small", "medium", "large", "xlarge"] as const;
export type MachineSize = (typeof MACHINE_SIZES)[number];

export interface EnvironmentSpec {
  /** The agent commits to the first; the others lie beside it. */
  repos: { url: string; branch: string; path: string }[];
  setup_commands: string[];
  test_command?: string;
  start_command?: string;
  preview_url?: string;
  rebuild_every_hours?: number | null;
  rebuild_on_push?: boolean;
  machine?: MachineSize;
  env: Record<string, string>;
  /** Hosts that runs may reach beside those that all may. */
  egress_allowlist: string[];
}

/** Characters of a value. Shorter ones stand in everything: "1", "test". So they are neither hidden nor searched for. */
export const SHORTEST_SECRET = 6;

export interface EnvironmentSecret {
  name: string;
  hint?: string;
  /** Taken away before the agent starts. */
  build_only: boolean;
}

export interface CloudEnvironment {
  id: string;
  name: string;
  description: string;
  version: number;
  is_default: boolean;
  archived: boolean;
  /** False: only whoever made it and the workspace's owner may; others copy it. */
  can_change?: boolean;
  spec: EnvironmentSpec;
  secrets: EnvironmentSecret[];
  build_state?: string;
  built_version?: number;
  snapshot_at?: string;
}
