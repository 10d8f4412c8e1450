/*
 * Holds the wording, tones and polling rule that the task views share. Stages describe a task's
 * history and statuses its present state, so each has its own table.
 */
import type { RunTask } from "../../../lib/agentTeam/records.ts";
/** Tasks are looked at again after so long while one is at work. */
export const TASK_POLL_MS = 5000;

export const TASK_STAGE_LABELS: Record<string, string> = {
  started: "Started",
  writing: "Writing",
  waiting: "Waiting to try again",
  delegated: "Handed parts to the team",
  synthesis: "Combining the team's work",
  building: "Coding in the cloud",
  in_review: "Waiting for review",
  revision: "Changes requested",
  anew: "Written anew, without what was closed",
  approved: "Approved",
  rejected: "Rejected",
  done: "Done",
  failed: "Failed",
};

/**
 * Keyed by the status type, so a status without words fails type checking; the stage table takes
 * any string.
 */
export const TASK_STATUS_WORDS: Record<RunTask["status"], string> = {
  queued: "queued",
  running: "working",
  delegated: "with the team",
  building: "coding in the cloud",
  in_review: "needs review",
  done: "done",
  failed: "failed",
  rejected: "rejected",
};

export const taskStateLook = ({ status }: Pick<RunTask, "status">) =>
  status === "done" ? "ok" : status === "failed" || status === "rejected" ? "fail" : "accent";

/**
 * in_review is left out because such a task waits for a person: a list with nothing else
 * unfinished counts 0 and isn't polled.
 */
const ACTIVE: readonly RunTask["status"][] = ["queued", "running", "delegated", "building"];

export const countActiveTasks = (tasks: readonly Pick<RunTask, "status">[]): number =>
  tasks.filter(({ status }) => ACTIVE.includes(status)).length;
