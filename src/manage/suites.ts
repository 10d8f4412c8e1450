/** The business suites: which there are says the cloud, what draws them stands here. */
import { type ComponentType, lazy } from "react";
import type { IconName } from "../app/icons/Icon.tsx";
import { manageRequest } from "../services/controlPlane/manage.ts";

/**
 * One suite as the cloud lists it. Its id is also the key into SUITE_VIEWS, where an id without an
 * entry gives undefined.
 */
export interface Suite {
  id: string;
  name: string;
  summary: string;
  /** False: announced, but not served yet. */
  available: boolean;
}

export const listSuites = async (): Promise<Suite[]> =>
  (await manageRequest<{ suites: Suite[] }>("/suites")).suites;

/**
 * What this side adds to a suite. Page is optional, so whoever draws a suite must cope with an
 * entry that has only an icon.
 */
interface SuiteView {
  icon: IconName;
  /** Loaded when the suite is opened first. */
  Page?: ComponentType;
}

/**
 * lazy wants a module with a default export, but the pages are named exports, so the import is
 * wrapped as { default }. The lazy components must be made once at module level: made during a
 * render, each would be a new component type and lose its state.
 */
const ItSuitePage = lazy(async () => ({ default: (await import("./it/ItSuitePage.tsx")).ItSuitePage }));
const OperationsSuitePage = lazy(async () => ({
  default: (await import("./ops/OperationsSuitePage.tsx")).OperationsSuitePage,
}));
const DataSuitePage = lazy(async () => ({
  default: (await import("./data/DataSuitePage.tsx")).DataSuitePage,
}));
const HrSuitePage = lazy(async () => ({ default: (await import("./hr/HrSuitePage.tsx")).HrSuitePage }));
const SalesSuitePage = lazy(async () => ({
  default: (await import("./sales/SalesSuitePage.tsx")).SalesSuitePage,
}));

const FinanceSuitePage = lazy(async () => ({
  default: (await import("./finance/FinanceSuitePage.tsx")).FinanceSuitePage,
}));

const ObservabilityPage = lazy(async () => ({
  default: (await import("./observability/ObservabilityPage.tsx")).ObservabilityPage,
}));

/** By the suite's id. */
export const SUITE_VIEWS: Record<string, SuiteView | undefined> = {
  it: { icon: "monitor", Page: ItSuitePage },
  hr: { icon: "users", Page: HrSuitePage },
  data: { icon: "database", Page: DataSuitePage },
  observability: { icon: "activity", Page: ObservabilityPage },
  sales: { icon: "handshake", Page: SalesSuitePage },
  finance: { icon: "wallet", Page: FinanceSuitePage },
  ops: { icon: "list-checks", Page: OperationsSuitePage },
};
