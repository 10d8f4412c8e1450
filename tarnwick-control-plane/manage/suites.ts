/*
 * Serves the fixed list of business suites as JSON at one GET route, without reading the database
 * or the caller's account.
 */
import type { Group } from "../group.ts";

/** The business suites in the order of the sidebar. One that isn't available is announced only. */
const SUITES = [
  {
    id: "it",
    name: "IT",
    summary: "Projects, issues and sprints, the service desk, and who holds which device.",
    available: true,
  },
  {
    id: "hr",
    name: "People",
    summary: "The directory, time off, and checklists for those who come and go.",
    available: true,
  },
  {
    id: "observability",
    name: "Observability",
    summary: "Logs, traces and metrics of your systems, and who is called when something breaks.",
    available: true,
  },
  {
    id: "data",
    name: "Data",
    summary: "Your business records from many sources, in one place that everybody can search.",
    available: true,
  },
  {
    id: "sales",
    name: "Sales",
    summary: "Deals on their way, the forecast, and the companies behind them.",
    available: true,
  },
  {
    id: "finance",
    name: "Finance",
    summary: "Expenses, purchases and bills with their approvals, and budgets.",
    available: true,
  },
  {
    id: "ops",
    name: "Operations",
    summary: "Processes that repeat, step by step and on time.",
    available: true,
  },
] as const;

/**
 * Nothing is filtered here: an entry whose available is false would still be sent, and telling the
 * two apart is left to the reader of the list. The void drops what app.get returns, so mount
 * itself returns nothing.
 */
export const suitesGroup: Group = {
  mount: (app) => void app.get("/v1/manage/suites", (c) => c.json({ suites: SUITES })),
};
