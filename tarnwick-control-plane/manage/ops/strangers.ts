/** Rows for strangers.test.ts. */
import { type Ids, type Subject, secretOf } from "../../testing/strangers.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";

/**
 * Adds a process as the given account, through the same route that clients use, and keeps only its
 * id. Both subjects below start from it.
 */
async function makeProcess(who: TestAccount): Promise<Ids> {
  // One step is enough: a run of this process then has a step whose id can fill `:step` in the
  // toggle route.
  const process = { name: secretOf(who), steps: ["Look"], sla_hours: null, schedule: "none" };
  return { id: (await who.json<{ id: string }>("/v1/manage/ops/processes", process)).id };
}

export const opsSubjects: Record<string, Subject> = {
  processes: {
    make: makeProcess,
    routes: {
      "GET /v1/manage/ops/processes": { forTeammates: true },
      "POST /v1/manage/ops/processes/:id/runs": { forTeammates: true, body: {} },
      "POST /v1/manage/ops/processes/:id/stop": { forTeammates: true },
    },
  },
  "runs of processes": {
    // A run can't exist without a process, so this makes one of its own first and doesn't depend
    // on the entry above.
    async make(who) {
      const { id: process } = await makeProcess(who);
      const { id, steps } = await who.json<{ id: string; steps: { id: string }[] }>(
        `/v1/manage/ops/processes/${process}/runs`,
        {},
      );
      return { id, step: steps[0]?.id ?? "" };
    },
    routes: {
      "GET /v1/manage/ops/runs": { forTeammates: true },
      "GET /v1/manage/ops/runs/:id": { forTeammates: true },
      "POST /v1/manage/ops/runs/:id/steps/:step/toggle": { forTeammates: true },
      "POST /v1/manage/ops/runs/:id/cancel": { forTeammates: true },
    },
  },
};
