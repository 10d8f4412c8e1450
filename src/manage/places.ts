import { createPlace } from "../services/places.ts";

/** Null: the dashboards. */
export const suitePlace = createPlace<string | null>(null);
export const dashboardPlace = createPlace<string | null>(null);
export const itProjectPlace = createPlace<string | null>(null);
export const issuePlace = createPlace<string | null>(null);
/** Opened above the board, each by its own button; the later ones belong to a project. */
export const IT_PANELS = { assets: "Assets", articles: "Knowledge base", desk: "Service desk" } as const;
export type ItPanelId = keyof typeof IT_PANELS;
export const itPanelsPlace = createPlace<readonly ItPanelId[]>([]);
export const salesViewPlace = createPlace<"pipeline" | "forecast" | "accounts">("pipeline");
export const dealPlace = createPlace<string | null>(null);
export const financeViewPlace = createPlace<"mine" | "to_approve" | "all" | "budgets">("mine");
export const hrViewPlace = createPlace<"people" | "leave" | "checklists">("people");
export const opsViewPlace = createPlace<"runs" | "processes">("runs");
export const processRunPlace = createPlace<string | null>(null);
export const obsViewPlace = createPlace<"incidents" | "explore" | "services" | "alerts" | "oncall" | "setup">(
  "incidents",
);
export const incidentPlace = createPlace<string | null>(null);
export const dataViewPlace = createPlace<"explore" | "approvals" | "setup">("explore");
export const dataTypePlace = createPlace("");
export const dataObjectPlace = createPlace<string | null>(null);
