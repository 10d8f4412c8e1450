import type { WorkflowRun, WorkflowRunStep } from "../../../lib/agentTeam/records.ts";
/** Runs are looked at again after so long while one goes on. */
export const WORKFLOW_RUN_POLL_MS = 5000;

const FINAL_RUN_STATES = ["succeeded", "failed", "canceled"];
export const isFinal = ({ status }: Pick<WorkflowRun, "status">): boolean =>
  FINAL_RUN_STATES.includes(status);

export const runStateLook = ({ status }: Pick<WorkflowRun, "status">) =>
  status === "succeeded" ? "ok" : status === "failed" ? "fail" : status === "canceled" ? "plain" : "accent";

/** The step that waits for a person to decide. */
export const pendingApprovalStep = (run: WorkflowRun): WorkflowRunStep | undefined =>
  run.status === "waiting"
    ? run.steps.find(({ id, type }) => id === run.current_step && type === "approval")
    : undefined;

/** "v2", or that nothing is published yet. */
export const versionText = ({ published_version }: { published_version?: number }): string =>
  published_version === undefined ? "draft" : `v${published_version}`;
