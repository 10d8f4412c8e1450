/** Dashboards and what their widgets show, as the application and the control plane exchange them. */

export interface CatalogMetric {
  id: string;
  label: string;
  /** The user may add it. */
  allowed: boolean;
  /** What it can be broken down by. */
  dimensions: { id: string; label: string; allowed: boolean }[];
}

export const WIDGET_KINDS = ["number", "series", "breakdown"] as const;
export const CADENCES = ["daily", "weekly"] as const;
export type Cadence = (typeof CADENCES)[number];

export interface NewWidget {
  title: string;
  metric: string;
  kind: (typeof WIDGET_KINDS)[number];
  /** Of a breakdown. */
  dimension?: string | undefined;
}
export interface DashboardWidget extends NewWidget {
  /** The server's; never sent back. */
  id: string;
}

export interface Dashboard {
  id: string;
  title: string;
  widgets: DashboardWidget[];
  /** Visible to the whole workspace. */
  shared: boolean;
  can_edit: boolean;
  can_share: boolean;
  /** How often the user gets it by mail. */
  report: Cadence | null;
}

export interface Point {
  date: string;
  value: number;
}
export interface BreakdownItem {
  /** Without it, nothing more is known about the item. */
  key?: string;
  label: string;
  value: number;
}
export type WidgetData =
  | { locked: true; reason: string }
  | { error: string }
  | { value: number; unit: string }
  | { points: Point[]; unit: string }
  | { items: BreakdownItem[]; unit: string };

export interface DashboardDraft {
  title: string;
  widgets: NewWidget[];
  note?: string | undefined;
}

export interface DashboardVersion {
  version: number;
  snapshot: { title: string; widgets: NewWidget[] };
  author: string | null;
  created_at: string | null;
  note: string | null;
}

export const DASHBOARD_RANGES = [7, 30, 90] as const;
