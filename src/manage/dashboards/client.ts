/*
 * Wraps the dashboard endpoints in typed functions that share one request helper with a common
 * path prefix. Ids are encoded into paths by one function, and two of the list answers are
 * unwrapped to the bare array. Edits send the earlier values along with the new ones, so that the
 * server can tell when somebody else changed them in between.
 */
import type {
  Cadence,
  CatalogMetric,
  Dashboard,
  DashboardDraft,
  DashboardVersion,
  NewWidget,
  WidgetData,
} from "../../lib/manage/dashboards.ts";
import { moduleRequest } from "../../services/controlPlane/client.ts";

/**
 * Upper limit for the range in `getDashboardData`; `queryMetricSeries` passes its days on as
 * given.
 */
const MOST_DAYS = 366;
const LONGEST_REQUEST = 1000;

const request = moduleRequest("/v1/manage", {
  always: { 401: "Sign in again to use MANAGE.", 404: "That dashboard isn't available to you." },
});
/**
 * Encoding keeps an id with a slash or question mark inside one path segment.
 */
const pathOf = (id: string) => `/dashboards/${encodeURIComponent(id)}`;

/** The server gives the ids. */
export const stripWidgetIds = (widgets: readonly (NewWidget & { id?: string })[]): NewWidget[] =>
  widgets.map(({ id: _id, ...widget }) => widget);

export const getManageCatalog = () => request<{ metrics: CatalogMetric[] }>("/catalog");
export const listDashboards = async () =>
  (await request<{ dashboards: Dashboard[] }>("/dashboards")).dashboards;
export const createDashboard = (
  body: { title: string } & ({ widgets: NewWidget[] } | { template: "overview" }),
) => request<Dashboard>("/dashboards", { method: "POST", body });

/**
 * Fields that are left out aren't part of the change. Widgets go without ids, as `stripWidgetIds`
 * leaves them.
 */
export type DashboardChange = Partial<Pick<Dashboard, "title" | "shared"> & { widgets: NewWidget[] }>;
/** `read`: the same fields as they were before. */
export const updateDashboard = (id: string, changes: DashboardChange, read: DashboardChange) =>
  request<Dashboard>(pathOf(id), { method: "PATCH", body: { ...changes, read } });
export const deleteDashboard = (id: string) => request(pathOf(id), { method: "DELETE" });
/**
 * The counterpart of `deleteDashboard`: it takes the same id, so the caller must keep that after
 * deleting.
 */
export const takeBackDashboard = (id: string) => request(`${pathOf(id)}/restore`, { method: "POST" });

export function getDashboardData(id: string, days: number) {
  // Rounds down first and then clamps to 1 to 366: 0.5 becomes 0 and then 1, 30.9 becomes 30, and
  // 400 becomes 366.
  const whole = Math.min(MOST_DAYS, Math.max(1, Math.floor(days)));
  return request<{ widgets: Record<string, WidgetData> }>(`${pathOf(id)}/data?days=${whole}`);
}
/**
 * The cadence is sent even when it is null, so null reaches the server as a value of its own.
 */
export const setDashboardReport = (id: string, cadence: Cadence | null) =>
  request(`${pathOf(id)}/report`, { method: "PUT", body: { cadence } });
/** One item of a breakdown, day by day. */
export const queryMetricSeries = (metric: string, dimension: string, key: string, days: number) =>
  request<WidgetData>("/query", { method: "POST", body: { metric, kind: "series", dimension, key, days } });
/**
 * A longer wish is cut without a message; the limit counts UTF-16 units, as `slice` does.
 */
export const designDashboard = (wish: string) =>
  request<DashboardDraft>("/design", { method: "POST", body: { request: wish.slice(0, LONGEST_REQUEST) } });

export const listDashboardHistory = async (id: string) =>
  (await request<{ versions: DashboardVersion[] }>(`${pathOf(id)}/history`)).versions;
export const restoreDashboardVersion = (id: string, version: number) =>
  request<Dashboard>(`${pathOf(id)}/history/${Math.floor(version)}/restore`, { method: "POST" });
