/** Rows for strangers.test.ts. */
import { randomInt } from "node:crypto";
import { type Ids, type Subject, secretOf } from "../../testing/strangers.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";

async function makeProject(who: TestAccount): Promise<Ids> {
  const project = { key: `P${randomInt(1e9)}`, name: secretOf(who) };
  return { id: (await who.json<{ id: string }>("/v1/manage/it/projects", project)).id };
}

async function makeSprint(who: TestAccount): Promise<Ids> {
  const { id: project } = await makeProject(who);
  const path = `/v1/manage/it/projects/${project}/sprints`;
  return { id: (await who.json<{ id: string }>(path, { name: secretOf(who) })).id };
}

async function makeIssue(who: TestAccount): Promise<Ids> {
  const { id: project_id } = await makeProject(who);
  const issue = { project_id, title: secretOf(who) };
  return { id: (await who.json<{ id: string }>("/v1/manage/it/issues", issue)).id };
}

export const itSubjects: Record<string, Subject> = {
  "IT projects": {
    make: makeProject,
    routes: {
      "GET /v1/manage/it/projects": { forTeammates: true },
      "GET /v1/manage/it/projects/:id/board": { forTeammates: true },
      "GET /v1/manage/it/projects/:id/sprints": { forTeammates: true },
      "POST /v1/manage/it/projects/:id/sprints": { body: { name: "Sprint" } },
    },
  },
  sprints: { make: makeSprint, routes: { "POST /v1/manage/it/sprints/:id/start": {} } },
  "running sprints": {
    async make(who) {
      const ids = await makeSprint(who);
      await who.json(`/v1/manage/it/sprints/${ids.id}/start`, {});
      return ids;
    },
    routes: { "POST /v1/manage/it/sprints/:id/complete": { body: { move_to: null } } },
  },
  "IT issues": {
    make: makeIssue,
    routes: {
      "GET /v1/manage/it/issues/:id": { forTeammates: true },
      "PATCH /v1/manage/it/issues/:id": { forTeammates: true, body: { status: "done" } },
      "POST /v1/manage/it/issues/:id/move": { forTeammates: true, body: { status: "done", rank: 1 } },
      "POST /v1/manage/it/issues/:id/comments": { forTeammates: true, body: { body: "Hello" } },
    },
  },
};
