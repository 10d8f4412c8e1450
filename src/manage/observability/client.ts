/** What the systems of the workspace report, and the incidents that come of it. */
import type {
  Aggregation,
  ApmService,
  Incident,
  LogLevel,
  LogRecord,
  MetricPoint,
  ObsOverview,
  Severity,
  Trace,
  TraceSummary,
} from "../../lib/manage/observability.ts";
import { queryString } from "../../services/controlPlane/client.ts";
import { manageRequest } from "../../services/controlPlane/manage.ts";

/**
 * Ids go into paths through this, so that a slash or question mark in one can't change the route:
 * "a/b" becomes "a%2Fb".
 */
const part = encodeURIComponent;
/**
 * The type is the caller's word for what the server answers; nothing checks it at run time.
 */
const read = <T>(path: string) => manageRequest<T>(`/observability${path}`);
/**
 * Actions that need nothing but the id, such as acknowledging, leave the body undefined.
 */
const post = <T>(path: string, body?: unknown) =>
  manageRequest<T>(`/observability${path}`, { method: "POST", body });

export const getObsOverview = () => read<ObsOverview>("/overview");

/** With the number of data points of the last day. */
export const listMetrics = async () =>
  (await read<{ metrics: { name: string; points: number }[] }>("/metrics")).metrics;
/**
 * The server wraps the list in an object, which is taken off here, so callers get the bare array.
 * The other list requests do the same.
 */
export const queryMetric = async (query: {
  name: string;
  agg: Aggregation;
  minutes: number;
  service: string;
  step_s: number;
}) => (await read<{ points: MetricPoint[] }>(`/metrics/query${queryString(query)}`)).points;

/** Of this level and above. */
export const searchLogs = async (query: {
  minutes: number;
  service: string;
  /**
   * The empty string means any level, as in the dropdown of the log search.
   */
  level: LogLevel | "";
  q: string;
}) => (await read<{ logs: LogRecord[] }>(`/logs${queryString(query)}`)).logs;

/**
 * The query goes into the address as it is, so its members carry the server's names; renaming
 * errors_only here would change the request.
 */
export const listTraces = async (query: { minutes: number; service: string; errors_only: boolean }) =>
  (await read<{ traces: TraceSummary[] }>(`/traces${queryString(query)}`)).traces;
export const getTrace = (id: string) => read<Trace>(`/traces/${part(id)}`);

/**
 * A number needs no encoding in the address, unlike the ids.
 */
export const getApmServices = async (minutes = 60) =>
  (await read<{ services: ApmService[] }>(`/apm?minutes=${minutes}`)).services;

/**
 * Asks for the open ones unless told otherwise. The status can only be one of three plain words,
 * so it goes in unencoded.
 */
export const listIncidents = async (status: "open" | "resolved" | "all" = "open") =>
  (await read<{ incidents: Incident[] }>(`/incidents?status=${status}`)).incidents;
export const getIncident = (id: string) => read<Incident>(`/incidents/${part(id)}`);
export const declareIncident = (incident: { title: string; severity: Severity }) =>
  post<Incident>("/incidents", incident);
export const acknowledgeIncident = (id: string) => post<Incident>(`/incidents/${part(id)}/ack`);
/**
 * The note is sent even when nobody wrote one, as an empty string.
 */
export const resolveIncident = (id: string, note = "") =>
  post<Incident>(`/incidents/${part(id)}/resolve`, { note });
export const addIncidentNote = (id: string, text: string) =>
  post<Incident>(`/incidents/${part(id)}/notes`, { text });
export const triageIncident = (id: string) => post<Incident>(`/incidents/${part(id)}/triage`);
/**
 * The answer is left unknown, so a caller can't read an incident from it as it can after the other
 * incident actions.
 */
export const fileIncidentIssue = (id: string) => post<unknown>(`/incidents/${part(id)}/issue`);
