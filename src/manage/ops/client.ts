/*
 * Requests for processes and their runs, all below /ops of the management service. Reads call
 * manageRequest directly, while changes go through `post`.
 */
import type { NewProcess, OpsOverview, ProcessDefinition, ProcessRun } from "../../lib/manage/ops.ts";
import { manageRequest } from "../../services/controlPlane/manage.ts";

/**
 * Ids become one segment of a path, so a slash within an id mustn't split it.
 */
const part = encodeURIComponent;
/**
 * Adds /ops itself, so its callers pass the path without it. Calls that have nothing to send get
 * an empty object as their body.
 */
const post = <T>(path: string, body: unknown = {}) =>
  manageRequest<T>(`/ops${path}`, { method: "POST", body });

export const getOpsOverview = () => manageRequest<OpsOverview>("/ops/overview");
/**
 * The list comes wrapped in an object; callers get the bare array.
 */
export const listOpsProcesses = async () =>
  (await manageRequest<{ processes: ProcessDefinition[] }>("/ops/processes")).processes;
export const createOpsProcess = (process: NewProcess) => post("/processes", process);
export const stopOpsProcess = (id: string) => post(`/processes/${part(id)}/stop`);
export const startOpsRun = (id: string, title = "") =>
  post<ProcessRun>(`/processes/${part(id)}/runs`, { title });

/**
 * `mine` is left out of the query when false instead of being sent as false.
 */
export const listOpsRuns = async (status = "open", mine = false) =>
  (await manageRequest<{ runs: ProcessRun[] }>(`/ops/runs?status=${status}${mine ? "&mine=true" : ""}`)).runs;
export const getOpsRun = (id: string) => manageRequest<ProcessRun>(`/ops/runs/${part(id)}`);
export const toggleOpsRunStep = (id: string, step: string, done: boolean) =>
  post<ProcessRun>(`/runs/${part(id)}/steps/${step}/toggle?done=${done}`);
export const cancelOpsRun = (id: string) => post(`/runs/${part(id)}/cancel`);
