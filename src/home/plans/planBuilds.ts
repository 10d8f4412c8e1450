/** Which session built which plan last, so that the plan can be built anew from where that one began. */

import type { SessionHead } from "../../agents/types.ts";
import { recordOf } from "../../lib/isRecord.ts";
import { createLocalStore } from "../../services/localStore.ts";
import { getWorkspaceRoot } from "../../services/workspace/index.ts";
import type { PlanRecord } from "./planFiles.ts";

const builds = createLocalStore<Record<string, string>>({
  key: "tarnwick.planBuilds",
  read: (stored) => recordOf(stored) as Record<string, string>,
});

/** A plan of the user and one of the project may have the same name. */
const keyOf = ({ id, scope }: PlanRecord) => (scope === "user" ? `user:${id}` : id);

export function rememberPlanBuild(plan: PlanRecord, sessionId: string): void {
  if (sessionId) builds.set((all) => ({ ...all, [keyOf(plan)]: sessionId }));
}

/**
 * The session whose changes a restart takes back. Another project may have a plan of the same name: its
 * sessions don't count.
 */
export function lastPlanBuild(plan: PlanRecord, sessions: readonly SessionHead[]): SessionHead | undefined {
  const id = Object.hasOwn(builds.get(), keyOf(plan)) ? builds.get()[keyOf(plan)] : undefined;
  return sessions.find(
    (session) =>
      session.id === id && session.workspaceRoot === getWorkspaceRoot() && Boolean(session.checkpoints?.[0]),
  );
}
