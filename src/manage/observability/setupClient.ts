/** What decides who is called when something breaks, and who may send telemetry. */
import { manageRequest } from "../../services/controlPlane/manage.ts";
import type { Aggregation, LogLevel, Severity } from "./client.ts";

export interface ObsSettings {
  retention_days: number;
  /** Where incidents are filed as issues. */
  it_project_id: string | null;
  can_configure: boolean;
}

export type AlertSource = "log" | "metric" | "apm";
export type ServiceMeasure = "error_rate" | "p95_ms" | "avg_ms" | "requests";

/** Which members count depends on the source. */
export interface AlertQuery {
  service?: string;
  level?: LogLevel;
  contains?: string;
  name?: string;
  agg?: Aggregation;
  measure?: ServiceMeasure;
}

export interface AlertRule {
  name: string;
  source: AlertSource;
  query: AlertQuery;
  comparator: "gt" | "gte" | "lt" | "lte";
  threshold: number;
  window_minutes: number;
  severity: Severity;
  /** The rotation to call; null calls whoever made the rule. */
  schedule_id: string | null;
  notify_user_ids: string[];
  enabled: boolean;
}

export interface ListedAlertRule extends AlertRule {
  id: string;
  description: string;
  /** "firing", or how else the last check ended. */
  state: string;
  last_value: number | null;
}

export interface NewRotation {
  name: string;
  /** In the order of their shifts. */
  member_ids: string[];
  rotation_hours: number;
  escalate_after_minutes: number;
  /** When the first one's first shift begins. */
  handoff_at: string;
  /** In which shifts of whole days change at the same time of the day. */
  time_zone: string;
  overrides: unknown[];
}

export interface OnCallSchedule extends NewRotation {
  id: string;
  on_call: string | null;
  names: Record<string, string>;
}

export interface OnCallShift {
  starts_at: string;
  user_id: string;
}

export interface IngestKey {
  id: string;
  name: string;
  prefix: string;
  last_used_at: string | null;
  revoked: boolean;
}

const part = encodeURIComponent;
const read = <T>(path: string) => manageRequest<T>(`/observability${path}`);
const send = <T>(method: "POST" | "PUT" | "DELETE", path: string, body?: unknown) =>
  manageRequest<T>(`/observability${path}`, { method, body });

export const getObsSettings = () => read<ObsSettings>("/settings");
export const saveObsSettings = (
  change: { retention_days: number } | { it_project_id: string } | { clear_it_project: true },
) => send("PUT", "/settings", change);

/** Who can be on call. */
export const listObsMembers = async () =>
  (await read<{ members: { id: string; name: string }[] }>("/members")).members;

export const listAlertRules = async () => (await read<{ alerts: ListedAlertRule[] }>("/alerts")).alerts;
export const createAlertRule = (rule: AlertRule) => send("POST", "/alerts", rule);
/** `read`: as it was before the changes. */
export const updateAlertRule = (id: string, rule: AlertRule, read: AlertRule) =>
  send("PUT", `/alerts/${part(id)}`, { ...rule, read });
export const deleteAlertRule = (id: string) => send("DELETE", `/alerts/${part(id)}`);
export const testAlertRule = (id: string) =>
  send<{ value: number | null; would_fire: boolean }>("POST", `/alerts/${part(id)}/test`);

export const listOnCallSchedules = async () =>
  (await read<{ schedules: OnCallSchedule[] }>("/schedules")).schedules;
export const createOnCallSchedule = (rotation: NewRotation) => send("POST", "/schedules", rotation);
export const deleteOnCallSchedule = (id: string) => send("DELETE", `/schedules/${part(id)}`);
export const listShifts = async (id: string, days = 14) =>
  (await read<{ shifts: OnCallShift[] }>(`/schedules/${part(id)}/shifts?days=${days}`)).shifts;

export const listIngestKeys = async () => (await read<{ keys: IngestKey[] }>("/keys")).keys;
/** The whole key is answered here and never again. */
export const createIngestKey = async (name: string) =>
  (await send<{ key: string }>("POST", "/keys", { name })).key;
export const revokeIngestKey = (id: string) => send("DELETE", `/keys/${part(id)}`);
