/** The user's own marks on cloud runs, by run; the cloud knows nothing of them. */

import type { AgentSession } from "../../agents/types.ts";
import { recordOf } from "../../lib/isRecord.ts";
import { createLocalStore } from "../../services/localStore.ts";

export type CloudRunMarks = Pick<AgentSession, "name" | "pinned" | "done" | "archived">;

const store = createLocalStore<Record<string, CloudRunMarks>>({
  key: "tarnwick.cloud.rowPrefs",
  // The cast checks no fields: what was stored under a run is taken as its marks.
  read: (stored) => recordOf(stored) as Record<string, CloudRunMarks>,
});

export const getCloudRunMarks = store.get;
export const onCloudRunMarksChange = store.subscribe;

/**
 * Merges, so setting done on a pinned run keeps the pin. Other runs keep their very same marks
 * object, which the entry cache in useCloudRuns.ts compares by identity.
 */
export const setCloudRunMarks = (runId: string, marks: CloudRunMarks): void =>
  store.set((all) => ({ ...all, [runId]: { ...all[runId], ...marks } }));

export function removeCloudRunMarks(runId: string): void {
  const { [runId]: removed, ...others } = store.get();
  if (removed) store.set(others);
}
