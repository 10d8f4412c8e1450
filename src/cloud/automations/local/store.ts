/** Agent tasks that the user has saved, with what starts them and how their latest starts went. */
import { createLocalStore } from "../../../services/localStore.ts";

/**
 * The form's choices and the schema for proposed automations repeat these names; a new trigger has
 * to be added there too.
 */
export type LocalTrigger = "manual" | "onSave" | "schedule";

export interface AutomationRun {
  id: string;
  /** Epoch milliseconds. */
  at: number;
  /**
   * "running" is recorded before the launch, "ok" or "fail" after it. None of them follows the
   * agent's later work.
   */
  status: "running" | "ok" | "fail";
  summary?: string | undefined;
}

export interface LocalAutomation {
  id: string;
  name: string;
  prompt: string;
  trigger: LocalTrigger;
  /** In the user's words: "every day at 9am". */
  schedule?: string | undefined;
  /** Folder that it belongs to; without one it shows in every folder. */
  root?: string | undefined;
  createdAt: number;
  /** Newest first. */
  runs: AutomationRun[];
}

const MAX_RUNS = 20;
const WEEK_MS = 7 * 24 * 60 * 60_000;

/**
 * Checks only id and prompt, so a stored entry may still lack other fields despite the type.
 */
const isAutomation = (entry: Partial<LocalAutomation> | null): entry is LocalAutomation =>
  typeof entry?.id === "string" && typeof entry.prompt === "string";

const automations = createLocalStore<LocalAutomation[]>({
  key: "tarnwick.automations",
  // Anything but an array reads as an empty list. Missing runs become an empty array, because
  // callers index and flatten them without a check.
  read: (stored) =>
    Array.isArray(stored)
      ? stored.filter(isAutomation).map((entry) => ({ ...entry, runs: entry.runs ?? [] }))
      : [],
});
export const loadLocalAutomations = automations.get;
export const saveLocalAutomations = (list: LocalAutomation[]): void => automations.set(list);
export const onLocalAutomationsChange = automations.subscribe;

let lastNumber = 0;
/**
 * The counter keeps ids apart when several are made within one millisecond.
 */
export const newLocalAutomationId = (kind: "auto" | "run"): string =>
  `${kind}-${Date.now().toString(36)}-${++lastNumber}`;

/**
 * Sorting in place is harmless here, since filter has already made a new array.
 */
export const listLocalAutomations = (root: string): LocalAutomation[] =>
  automations
    .get()
    .filter((automation) => !automation.root || automation.root === root)
    .sort((a, b) => b.createdAt - a.createdAt);

export type NewAutomation = Pick<LocalAutomation, "name" | "prompt" | "trigger" | "schedule" | "root">;

export function createLocalAutomation({ name, prompt, trigger, schedule, root }: NewAutomation) {
  const automation: LocalAutomation = {
    id: newLocalAutomationId("auto"),
    name: name.trim() || "Untitled automation",
    prompt: prompt.trim(),
    trigger,
    schedule: schedule?.trim() || undefined,
    root,
    createdAt: Date.now(),
    runs: [],
  };
  automations.set((list) => [...list, automation]);
  return automation;
}

/**
 * An unknown id changes no entry, so a run recorded after its automation was deleted simply
 * disappears.
 */
const change = (id: string, update: (automation: LocalAutomation) => LocalAutomation) =>
  automations.set((list) =>
    list.map((automation) => (automation.id === id ? update(automation) : automation)),
  );

/**
 * Only an automation without a folder gets one; an existing folder stays.
 */
export const bindLocalAutomationRoot = (id: string, root: string): void =>
  change(id, (automation) => ({ ...automation, root: automation.root || root }));

export const deleteLocalAutomation = (id: string): void =>
  automations.set((list) => list.filter((automation) => automation.id !== id));
/**
 * Removes any entry with the same id first, so restoring twice leaves no duplicate. Its place in
 * the stored list doesn't matter to listLocalAutomations, which sorts by creation time.
 */
export const restoreLocalAutomation = (deleted: LocalAutomation): void =>
  automations.set((list) => [deleted, ...list.filter(({ id }) => id !== deleted.id)]);

/**
 * Adds an entry and never alters an earlier one. Passing `at` lets the outcome of a start carry
 * the time at which it began.
 */
export function recordLocalAutomationRun(
  id: string,
  { status, summary, at = Date.now() }: Pick<AutomationRun, "status" | "summary"> & { at?: number },
): AutomationRun {
  const run = { id: newLocalAutomationId("run"), at, status, summary };
  // New entries go in front whatever their `at` says, and past twenty the oldest recorded one
  // falls out.
  change(id, (automation) => ({ ...automation, runs: [run, ...automation.runs].slice(0, MAX_RUNS) }));
  return run;
}

export interface AutomationStats {
  total: number;
  ok7d: number;
  fail7d: number;
  totalRuns: number;
}

/**
 * "running" entries count in totalRuns but in neither weekly figure. totalRuns has no time limit,
 * yet covers at most the twenty entries kept for each automation.
 */
export function automationStats(list: readonly LocalAutomation[]): AutomationStats {
  const runs = list.flatMap((automation) => automation.runs);
  const since = Date.now() - WEEK_MS;
  const inLastWeek = (status: AutomationRun["status"]) =>
    runs.filter((run) => run.status === status && run.at >= since).length;
  return {
    total: list.length,
    ok7d: inLastWeek("ok"),
    fail7d: inLastWeek("fail"),
    totalRuns: runs.length,
  };
}
