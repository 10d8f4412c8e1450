/** What the systems of the workspace report, as the application and the control plane exchange it. */

export const SEVERITIES = ["critical", "high", "medium", "low"] as const;
export type Severity = (typeof SEVERITIES)[number];

export interface ObsOverview {
  open_incidents: number;
  alerts_firing: number;
  last_hour: { logs: number; spans: number; metric_points: number; error_logs: number; error_spans: number };
  /** Who each rotation calls now. */
  on_call: { name: string; person: string | null }[];
  /** False: nothing can have been sent yet. */
  has_keys: boolean;
}

export const INCIDENT_FILTERS = ["open", "resolved", "all"] as const;
export type IncidentFilter = (typeof INCIDENT_FILTERS)[number];

export interface Incident {
  id: string;
  title: string;
  severity: Severity;
  status: "triggered" | "acknowledged" | "resolved";
  opened_at: string;
  assignee_user_id: string | null;
  /** Of the people whom it mentions, by id. */
  names: Record<string, string>;
  /** What the alert measured. */
  value: number | null;
  /** Written by the triage. */
  summary: string;
  it_issue_id: string | null;
  /** Oldest first. */
  timeline: { at: string; kind: "opened" | "page" | "status" | "note"; by: string | null; text: string }[];
}

export const LOG_LEVELS = ["debug", "info", "warn", "error", "fatal"] as const;
export type LogLevel = (typeof LOG_LEVELS)[number];

export interface LogRecord {
  id: string;
  ts: string;
  level: LogLevel;
  service: string;
  message: string;
  /** "" when it belongs to none. */
  trace_id: string;
}

export interface TraceSummary {
  trace_id: string;
  start_at: string;
  service: string;
  name: string;
  spans: number;
  errors: number;
  duration_ms: number;
}

export interface TraceSpan {
  span_id: string;
  parent_span_id: string | null;
  start_at: string;
  duration_ms: number;
  service: string;
  name: string;
  error: boolean;
  status_message: string;
}

export interface Trace {
  spans: TraceSpan[];
  logs: LogRecord[];
}

export interface ApmService {
  service: string;
  /** Requests per minute. */
  rpm: number;
  /** In per cent. */
  error_rate: number;
  p50_ms: number | null;
  p95_ms: number | null;
  p99_ms: number | null;
  operations: { name: string; requests: number; errors: number; p95_ms: number | null }[];
}

export const AGGREGATIONS = ["avg", "sum", "min", "max", "count", "p95", "last"] as const;
export type Aggregation = (typeof AGGREGATIONS)[number];

/** Null for a step in which nothing was measured. */
export interface MetricPoint {
  v: number | null;
}
