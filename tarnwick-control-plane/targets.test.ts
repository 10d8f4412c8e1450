/*
 * Has Ada make one thing of each of four kinds, then asks the targets route where it lies, once as
 * Ada and once as Bob. Each maker answers the new id together with the place that the route should
 * give, so a row of the table only adds whether Bob may see the thing. The rows share both
 * accounts.
 */
import { expect, test } from "vitest";
import { startTeam } from "./testing/team.ts";

const { ada, bob } = await startTeam("Ada", "Bob");

const make = async (path: string, body: object) => String((await ada.json(path, body)).id);
async function makeMessage(): Promise<[string, object]> {
  const channel = await make("/v1/spaces/channels", { name: "plans", private: true });
  const post = (message: object) => make(`/v1/spaces/channels/${channel}/messages`, message);
  const thread = await post({ body: "Lunch?" });
  // Asks about the reply, not the root: `thread` must come back as the root's id, as a string
  // although it was sent as a number.
  return [await post({ body: "Yes", thread_root_id: Number(thread) }), { within: channel, thread }];
}
async function makeIssue(): Promise<[string, object]> {
  const within = await make("/v1/manage/it/projects", { key: "OPS", name: "Operations" });
  return [await make("/v1/manage/it/issues", { project_id: within, title: "Printer" }), { within }];
}

test.each([
  ["message", makeMessage, false],
  ["document", async () => [await make("/v1/docs", { title: "Plan" }), {}], false],
  ["issue", makeIssue, true],
  [
    "board",
    async () => [await make("/v1/design/boards", { name: "Poster", template_id: "blank" }), {}],
    false,
  ],
] as [string, () => Promise<[string, object]>, boolean][])(
  "tells where a %s lies, and nothing to whom it isn't shared with",
  async (kind, made, isForAll) => {
    const [id, place] = await made();
    expect(await ada.json(`/v1/targets?kind=${kind}&id=${id}`)).toEqual(place);
    expect((await bob.request(`/v1/targets?kind=${kind}&id=${id}`)).status).toBe(isForAll ? 200 : 404);
    expect((await ada.request(`/v1/targets?kind=${kind}&id=gone`)).status).toBe(404);
  },
);
