/** What lists and heads say of a cloud run. */
import { ACTIVE_RUN_STATES, type CloudRunRecord, type RunOrigin } from "../../lib/cloudRuns/records.ts";
import { normalizeCloudStep, valueToText } from "./steps.ts";

export const isRunActive = ({ state }: Pick<CloudRunRecord, "state">): boolean =>
  (ACTIVE_RUN_STATES as readonly string[]).includes(state);

/** In the list of all runs, one that still waits for a machine counts as well. */
export const isListedActive = (run: Pick<CloudRunRecord, "state">): boolean =>
  run.state === "pending" || isRunActive(run);

export const isRunFailed = ({ state }: Pick<CloudRunRecord, "state">): boolean =>
  ["failed", "error", "cancelled"].includes(state);

const DELIVERY = ["follow_up", "pushed", "kept_unpushed"];

/** What of a run's work isn't on its branch, in words; "" if nothing is missing there. */
export function missingOnBranch(run: Pick<CloudRunRecord, "state" | "steps">): string {
  if (isRunActive(run)) return "The agent is still at work. What it has so far comes along once you stop it.";
  const last = run.steps?.map(normalizeCloudStep).findLast(({ kind }) => DELIVERY.includes(kind));
  return last?.kind === "kept_unpushed" ? `Not pushed, and so not here: ${last.text}` : "";
}

/** The task, as the run's first steps tell it. */
export function cloudRunTitle({ title, steps = [] }: CloudRunRecord): string {
  if (title) return title;
  for (const step of steps) {
    const { kind, payload, text } = normalizeCloudStep(step);
    const task = kind === "plan_start" ? valueToText(payload.task) : kind === "user" ? text : "";
    if (task) return task;
  }
  return "Cloud run";
}

export const repoNameFromUrl = ({ repo_url = "" }: Pick<CloudRunRecord, "repo_url">): string =>
  repo_url
    .replace(/\.git$/, "")
    .split("/")
    .at(-1) ?? "";

/** How long the run took for what it was told last, or takes by now: "42s", "3m 5s", "1h 20m". */
export function formatRunDuration(run: CloudRunRecord, now = Date.now()): string {
  const { created_at, finished_at, steps } = run;
  const followUp = steps?.findLast((step) => normalizeCloudStep(step).kind === "follow_up");
  const start = Date.parse(followUp?.at ?? created_at ?? "");
  if (Number.isNaN(start)) return "";
  const seconds = Math.max(0, Math.round(((Date.parse(finished_at ?? "") || now) - start) / 1000));
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds}s`;
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}

const ORIGINS: Record<RunOrigin, string> = {
  mobileApp: "Mobile",
  desktop: "Desktop",
  web: "Web",
  cli: "CLI",
  slack: "Slack",
};

/** Where the run was started; "" when that isn't known. */
export const cloudRunOrigin = ({ artifacts }: CloudRunRecord): string =>
  ORIGINS[artifacts?.source as RunOrigin] ?? "";

const monthOf = (time: number) => new Date(time).toISOString().slice(0, 7);

/** What the runs that began in this month, by UTC, have cost. */
export const monthSpendUsd = (runs: readonly CloudRunRecord[], now = Date.now()): number =>
  runs
    .filter(({ created_at }) => created_at && monthOf(Date.parse(created_at)) === monthOf(now))
    .reduce((sum, { cost_usd = 0 }) => sum + cost_usd, 0);
