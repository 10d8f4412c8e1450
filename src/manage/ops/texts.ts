import type { ProcessRun } from "../../lib/manage/ops.ts";

const HOUR_MS = 3600_000;

/** "due in 5h", "due in 3d", "3h overdue"; "" when nothing is due. */
export function runDueLabel({ due_at, status }: ProcessRun, now = Date.now()): string {
  if (!due_at || status !== "open") return "";
  const hours = Math.round((Date.parse(due_at) - now) / HOUR_MS);
  if (hours < 0) return `${-hours}h overdue`;
  return hours < 48 ? `due in ${hours}h` : `due in ${Math.round(hours / 24)}d`;
}

/** "2/5 steps · due in 5h" */
export const progressOf = (run: ProcessRun): string =>
  [`${run.steps_done}/${run.steps_total} steps`, runDueLabel(run)].filter(Boolean).join(" · ");

/** A typed or pasted list without its bullets and numbers; "3.5 hours on site" keeps its own. */
export const splitStepLines = (text: string): string[] =>
  text
    .split(/\r?\n/)
    .map((line) => line.replace(/^\s*(?:[-*•]|\d+\)|\d+\.(?!\d))?\s*/, "").trim())
    .filter(Boolean);
