/** Rows for strangers.test.ts. */
import { randomInt } from "node:crypto";
import { type Ids, type Subject, secretOf } from "../../testing/strangers.ts";
import { hire } from "../../testing/team.ts";
import type { TestAccount } from "../../testing/testControlPlane.ts";

/**
 * Makes a project whose name holds the account's secret, so a reply that contains it can be
 * recognised.
 */
async function makeProject(who: TestAccount): Promise<Ids> {
  // The key has to be new in the workspace, or a second call would end in a 409. P and at most
  // nine digits also keep within the ten characters a key may have.
  const project = { key: `P${randomInt(1e9)}`, name: secretOf(who) };
  return { id: (await who.json<{ id: string }>("/v1/manage/it/projects", project)).id };
}

/**
 * Each sprint gets a project of its own, so no other running sprint can stand in the way when it
 * is started or resumed.
 */
async function makeSprint(who: TestAccount): Promise<Ids> {
  const { id: project } = await makeProject(who);
  const path = `/v1/manage/it/projects/${project}/sprints`;
  return { id: (await who.json<{ id: string }>(path, { name: secretOf(who) })).id };
}

async function makeIssue(who: TestAccount): Promise<Ids> {
  const { id: project_id } = await makeProject(who);
  const issue = { project_id, title: secretOf(who) };
  // The agent belongs to the same account as the issue. Its id is handed on for the route that
  // gives the issue to an agent.
  const { id: agent } = await hire(who, "Mira");
  return { id: (await who.json<{ id: string }>("/v1/manage/it/issues", issue)).id, agent };
}

async function makeAsset(who: TestAccount): Promise<string> {
  const tag = `A${randomInt(1e9)}`;
  await who.json("/v1/manage/it/assets", { tag, name: secretOf(who) });
  // The id is looked up by searching for the random tag, which picks out the asset just made among
  // others of the account.
  const { assets } = await who.json<{ assets: { id: string }[] }>(`/v1/manage/it/assets?q=${tag}`);
  return assets[0]?.id ?? "";
}

/**
 * A complete set of desk settings for the PUT route, with the desk itself switched off.
 */
const deskSettings = {
  enabled: false,
  allowed_domains: [],
  first_responder_agent_id: null,
  sla: { urgent: [1, 2], high: [1, 2], medium: [1, 2], low: [1, 2] },
  hours: null,
  portal: false,
};

/**
 * Names for each kind of row how to make one and which routes to try on it, with a body where the
 * route needs one. Creating, starting, completing and resuming a sprint aren't marked
 * `forTeammates`, in line with the manager role those routes require.
 */
export const itSubjects: Record<string, Subject> = {
  "IT projects": {
    make: makeProject,
    routes: {
      "GET /v1/manage/it/projects": { forTeammates: true },
      "GET /v1/manage/it/projects/:id/board": { forTeammates: true },
      "GET /v1/manage/it/projects/:id/sprints": { forTeammates: true },
      "POST /v1/manage/it/projects/:id/sprints": { body: { name: "Sprint" } },
      "GET /v1/manage/it/projects/:id/desk": { forTeammates: true },
      "PUT /v1/manage/it/projects/:id/desk": { body: deskSettings },
      "GET /v1/manage/it/projects/:id/articles": { forTeammates: true },
      "POST /v1/manage/it/projects/:id/articles": { forTeammates: true, body: { title: "a", body: "" } },
    },
  },
  sprints: { make: makeSprint, routes: { "POST /v1/manage/it/sprints/:id/start": {} } },
  "running sprints": {
    // Completing is refused with a 409 unless the sprint is active, so the row has to be started
    // first.
    async make(who) {
      const ids = await makeSprint(who);
      await who.json(`/v1/manage/it/sprints/${ids.id}/start`, {});
      return ids;
    },
    routes: { "POST /v1/manage/it/sprints/:id/complete": { body: { move_to: null } } },
  },
  "completed sprints": {
    // Resuming accepts only a closed sprint, so this one goes through start and completion. With
    // `move_to` null no second sprint is needed.
    async make(who) {
      const ids = await makeSprint(who);
      await who.json(`/v1/manage/it/sprints/${ids.id}/start`, {});
      await who.json(`/v1/manage/it/sprints/${ids.id}/complete`, { move_to: null });
      return ids;
    },
    routes: { "POST /v1/manage/it/sprints/:id/resume": {} },
  },
  "IT issues": {
    make: makeIssue,
    routes: {
      "GET /v1/manage/it/issues/:id": { forTeammates: true },
      "PATCH /v1/manage/it/issues/:id": { forTeammates: true, body: { status: "done" } },
      "POST /v1/manage/it/issues/:id/move": { forTeammates: true, body: { status: "done", rank: 1 } },
      "POST /v1/manage/it/issues/:id/agent": {
        forTeammates: true,
        // A function, because the agent's id is known only after `makeIssue` has run.
        body: ({ agent }) => ({ agent_id: agent }),
      },
      "POST /v1/manage/it/issues/:id/comments": { forTeammates: true, body: { body: "Hello" } },
    },
  },
  articles: {
    async make(who) {
      const { id: project } = await makeProject(who);
      const path = `/v1/manage/it/projects/${project}/articles`;
      await who.json(path, { title: secretOf(who), body: "" });
      // The new article is the only one in its fresh project, so the first in the list is the
      // right one.
      return { id: (await who.json<{ articles: { id: string }[] }>(path)).articles[0]?.id ?? "" };
    },
    routes: { "PATCH /v1/manage/it/articles/:id": { body: { published: true } } },
  },
  assets: {
    async make(who) {
      // A link needs two ends, so two assets are made. The second is also the target when the POST
      // route is tried.
      const [id = "", to = ""] = [await makeAsset(who), await makeAsset(who)];
      await who.json(`/v1/manage/it/assets/${id}/links`, { to_asset_id: to, kind: "depends_on" });
      // The link's id is read from the asset it starts at, for the DELETE route that names both
      // asset and link.
      const { links } = await who.json<{ links: { id: string }[] }>(`/v1/manage/it/assets/${id}`);
      return { id, to, link: links[0]?.id ?? "" };
    },
    routes: {
      "GET /v1/manage/it/assets": {},
      "GET /v1/manage/it/assets/:id": {},
      "PATCH /v1/manage/it/assets/:id": { body: { status: "repair" } },
      "POST /v1/manage/it/assets/:id/links": {
        // Another kind than the `depends_on` link made above, so the request doesn't repeat a link
        // that is already there.
        body: ({ to }) => ({ to_asset_id: to, kind: "runs_on" }),
      },
      "DELETE /v1/manage/it/assets/:id/links/:link": {},
    },
  },
};
