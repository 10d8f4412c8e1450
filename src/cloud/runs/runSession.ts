import type { AgentSession } from "../../agents/types.ts";
import type { CloudRunRecord, CloudRunStep } from "../../lib/cloudRuns/records.ts";
import {
  cloudRunTitle,
  isRunActive,
  repoNameFromUrl,
  taskWithoutConversation,
} from "../../services/cloudRuns/index.ts";
import { createRunReader, type ReadRunSteps } from "./runEvents.ts";

/** A cloud run as the session that the thread shows; `steps` may be further than the record. */
export function cloudRunToAgent(
  run: CloudRunRecord,
  steps: readonly CloudRunStep[],
  readSteps: ReadRunSteps = createRunReader(run.id),
): AgentSession {
  const goal = cloudRunTitle(run);
  const { events, followUps, turnStartedAt } = readSteps(steps);
  const createdAt = Date.parse(run.created_at ?? "") || Date.now();
  const finishedAt = Date.parse(run.finished_at ?? "");
  return {
    id: run.id,
    title: repoNameFromUrl(run) || goal,
    goal,
    displayGoal: taskWithoutConversation(goal),
    sessionId: null,
    status: statusOf(run),
    events,
    followUps,
    lanes: {},
    createdAt,
    turnStartedAt: Date.parse(turnStartedAt ?? "") || createdAt,
    ...(finishedAt && { finishedAt }),
    ...(run.repo_url && { workspaceRoot: run.repo_url }),
  };
}

function statusOf(run: CloudRunRecord): AgentSession["status"] {
  if (isRunActive(run)) return "running";
  // A run that the user has stopped didn't fail, as with agents on this computer.
  return ["succeeded", "completed", "cancelled"].includes(run.state) ? "completed" : "failed";
}
