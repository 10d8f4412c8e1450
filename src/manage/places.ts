/*
 * Holds which view and which entry are chosen in the pages of the management area. Each place is
 * created once for the module, so whoever imports it shares the same one, and one page can set
 * what another shows. Places for ids start at null, those for views at a fixed first view.
 */
import { createPlace } from "../services/places.ts";

/** Null: the dashboards. */
export const suitePlace = createPlace<string | null>(null);
export const dashboardPlace = createPlace<string | null>(null);
export const itProjectPlace = createPlace<string | null>(null);
export const issuePlace = createPlace<string | null>(null);
export const itViewPlace = createPlace<"board" | "desk" | "articles" | "assets">("board");
export const salesViewPlace = createPlace<"pipeline" | "forecast" | "accounts">("pipeline");
/**
 * The deal whose drawer the pipeline shows; null for none.
 */
export const dealPlace = createPlace<string | null>(null);
export const financeViewPlace = createPlace<"mine" | "to_approve" | "all" | "budgets">("mine");
export const hrViewPlace = createPlace<"people" | "leave" | "checklists">("people");
export const opsViewPlace = createPlace<"runs" | "processes">("runs");
/**
 * The run's drawer is drawn only while opsViewPlace is "runs", so opening a run from elsewhere
 * means setting both.
 */
export const processRunPlace = createPlace<string | null>(null);
export const obsViewPlace = createPlace<"incidents" | "explore" | "services" | "alerts" | "oncall" | "setup">(
  "incidents",
);
export const incidentPlace = createPlace<string | null>(null);
export const dataViewPlace = createPlace<"explore" | "approvals" | "setup">("explore");
export const dataTypePlace = createPlace("");
export const dataObjectPlace = createPlace<string | null>(null);
