/** Processes and their runs, as the application and the control plane exchange them. */

export const SCHEDULES = ["none", "daily", "weekly", "monthly"] as const;

export interface NewProcess {
  name: string;
  steps: string[];
  /** How long a run may take. */
  sla_hours: number | null;
  schedule: (typeof SCHEDULES)[number];
}
export interface ProcessDefinition extends NewProcess {
  id: string;
  next_run_at: string | null;
}

export const RUN_STATUSES = ["open", "done", "cancelled"] as const;
export type RunStatus = (typeof RUN_STATUSES)[number];

export interface ProcessRun {
  id: string;
  title: string;
  status: RunStatus;
  due_at: string | null;
  steps_done: number;
  steps_total: number;
  steps: { id: string; title: string; done: boolean }[];
}

export interface OpsOverview {
  open: number;
  overdue: number;
  done_30d: number;
  on_time_pct: number | null;
}
