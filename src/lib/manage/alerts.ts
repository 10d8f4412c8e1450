/** Alerts, on-call rotations and settings, as the application and the control plane exchange them. */
import type { Aggregation, LogLevel, Severity } from "./observability.ts";

export interface ObsSettings {
  retention_days: number;
  /** What all telemetry takes of the server's disk; left out by older servers. */
  stored_bytes?: number;
  /** Where incidents are filed as issues. */
  it_project_id: string | null;
  can_configure: boolean;
}

export type AlertSource = "log" | "metric" | "apm";
export const SERVICE_MEASURES = ["error_rate", "p95_ms", "avg_ms", "requests"] as const;
export type ServiceMeasure = (typeof SERVICE_MEASURES)[number];

/** Which members count depends on the source. */
export interface AlertQuery {
  service?: string;
  level?: LogLevel;
  contains?: string;
  name?: string;
  agg?: Aggregation;
  measure?: ServiceMeasure;
}

export const COMPARATORS = ["gt", "gte", "lt", "lte"] as const;

export interface AlertRule {
  name: string;
  source: AlertSource;
  query: AlertQuery;
  comparator: (typeof COMPARATORS)[number];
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
  /** In which shifts of whole days change at the same time of the day; null: the control plane's. */
  time_zone: string | null;
  /** Somebody stands in for whoever it would be. */
  overrides: { user_id: string; starts_at: string; ends_at: string }[];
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
