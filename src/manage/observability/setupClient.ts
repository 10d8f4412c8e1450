/** What decides who is called when something breaks, and who may send telemetry. */
import type {
  AlertRule,
  IngestKey,
  ListedAlertRule,
  NewRotation,
  ObsSettings,
  OnCallSchedule,
  OnCallShift,
} from "../../lib/manage/alerts.ts";
import { CloudError, conflictIn } from "../../services/controlPlane/client.ts";
import { manageRequest } from "../../services/controlPlane/manage.ts";

/**
 * Ids pass through this on their way into a path, so that a slash or question mark in one can't
 * change the route.
 */
const part = encodeURIComponent;
const read = <T>(path: string) => manageRequest<T>(`/observability${path}`);
const send = <T>(method: "POST" | "PUT" | "DELETE", path: string, body?: unknown) =>
  manageRequest<T>(`/observability${path}`, { method, body });

export const getObsSettings = () => read<ObsSettings>("/settings");
/**
 * A change takes one of three shapes; unlinking the project has a flag of its own instead of an
 * empty id.
 */
export const saveObsSettings = (
  change: { retention_days: number } | { it_project_id: string } | { clear_it_project: true },
) => send("PUT", "/settings", change);

/** Who can be on call. */
export const listObsMembers = async () =>
  (await read<{ members: { id: string; name: string }[] }>("/members")).members;

/**
 * The list comes wrapped in an object, as in the other list calls here, and is unwrapped for the
 * caller.
 */
export const listAlertRules = async () => (await read<{ alerts: ListedAlertRule[] }>("/alerts")).alerts;
export const createAlertRule = (rule: AlertRule) => send("POST", "/alerts", rule);

/** The control plane keeps the source with the question. */
type StoredRule = Omit<AlertRule, "source"> & { query: Pick<AlertRule, "source"> };
/**
 * Moves the source from the question up to the rule: { name, query: { source, x } } becomes {
 * name, source, query: { x } }. The order of the spreads is harmless, as source has been taken out
 * of query before.
 */
const toRule = ({ query: { source, ...query }, ...rule }: StoredRule): AlertRule => ({
  ...rule,
  source,
  query,
});
/** `read`: as it was before the changes. */
export const updateAlertRule = (id: string, rule: AlertRule, read: AlertRule) =>
  send("PUT", `/alerts/${part(id)}`, { ...rule, read }).catch((error) => {
    // Errors that aren't conflicts are thrown on unchanged.
    const conflict = conflictIn<StoredRule>(error);
    if (!conflict) throw error;
    // A conflict brings both versions in the stored shape. They are converted here, so that the
    // caller can compare them with the rule it sent; the other fields of the conflict are kept.
    const detail = { ...conflict, now: toRule(conflict.now), yours: toRule(conflict.yours) };
    // Thrown again as a CloudError with status 409, so callers still meet a failure and not an
    // answer.
    throw new CloudError(conflict.detail, 409, detail);
  });
export const deleteAlertRule = (id: string) => send("DELETE", `/alerts/${part(id)}`);
/**
 * Takes the same id as the deletion, which is what lets a caller undo one.
 */
export const restoreAlertRule = (id: string) => send("POST", `/alerts/${part(id)}/restore`);
export const testAlertRule = (id: string) =>
  send<{ value: number | null; would_fire: boolean }>("POST", `/alerts/${part(id)}/test`);

export const listOnCallSchedules = async () =>
  (await read<{ schedules: OnCallSchedule[] }>("/schedules")).schedules;
export const createOnCallSchedule = (rotation: NewRotation) => send("POST", "/schedules", rotation);
export const deleteOnCallSchedule = (id: string) => send("DELETE", `/schedules/${part(id)}`);
export const restoreOnCallSchedule = (id: string) => send("POST", `/schedules/${part(id)}/restore`);
/**
 * OnCallView passes only the id and labels the result as two weeks, so it relies on this default
 * of 14 days.
 */
export const listShifts = async (id: string, days = 14) =>
  (await read<{ shifts: OnCallShift[] }>(`/schedules/${part(id)}/shifts?days=${days}`)).shifts;

export const listIngestKeys = async () => (await read<{ keys: IngestKey[] }>("/keys")).keys;
/** The whole key is answered here and never again. */
export const createIngestKey = async (name: string) =>
  (await send<{ key: string }>("POST", "/keys", { name })).key;
/**
 * Goes by the key's id, not by the key itself, which only createIngestKey hands out.
 */
export const revokeIngestKey = (id: string) => send("DELETE", `/keys/${part(id)}`);
export const restoreIngestKey = (id: string) => send("POST", `/keys/${part(id)}/restore`);
