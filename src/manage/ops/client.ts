import { manageRequest } from "../../services/controlPlane/manage.ts";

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

export interface ProcessRun {
  id: string;
  title: string;
  /** "open" while it runs, "cancelled", or how else it ended. */
  status: string;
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

const part = encodeURIComponent;
const post = <T>(path: string, body: unknown = {}) =>
  manageRequest<T>(`/ops${path}`, { method: "POST", body });

export const getOpsOverview = () => manageRequest<OpsOverview>("/ops/overview");
export const listOpsProcesses = async () =>
  (await manageRequest<{ processes: ProcessDefinition[] }>("/ops/processes")).processes;
export const createOpsProcess = (process: NewProcess) => post("/processes", process);
export const startOpsRun = (id: string, title = "") =>
  post<ProcessRun>(`/processes/${part(id)}/runs`, { title });

export const listOpsRuns = async (status = "open", mine = false) =>
  (await manageRequest<{ runs: ProcessRun[] }>(`/ops/runs?status=${status}${mine ? "&mine=true" : ""}`)).runs;
export const getOpsRun = (id: string) => manageRequest<ProcessRun>(`/ops/runs/${part(id)}`);
export const toggleOpsRunStep = (id: string, step: string) =>
  post<ProcessRun>(`/runs/${part(id)}/steps/${step}/toggle`);
export const cancelOpsRun = (id: string) => post(`/runs/${part(id)}/cancel`);
