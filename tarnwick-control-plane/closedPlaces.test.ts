/**
 * What is written in a closed place stays there: a word of its own lies in each, agents and the assistant are asked
 * about it, by a model that repeats all that it was told, and then everything that can be read is read by others.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { commitFiles } from "./testing/commitFiles.ts";
import { updateWith, uploadToDrive } from "./testing/drive.ts";
import { startModelServer, streamText } from "./testing/modelServer.ts";
import { hire, listTasksOf } from "./testing/team.ts";
import {
  startTestControlPlane,
  type TestAccount,
  type TestControlPlane,
} from "./testing/testControlPlane.ts";

/**
 * Kept in alphabetical order, since the test compares Cy's sorted findings with this list.
 */
const PLACES = "board channel dashboard direct document file flow folder repository".split(" ");
const wordsIn = (text: string) => PLACES.map((place) => `qx${place}`).filter((word) => text.includes(word));

let models: Awaited<ReturnType<typeof startModelServer>>;
let cloud: TestControlPlane;
let others: Record<string, TestAccount>;
let cy: TestAccount;
/**
 * Takes part in the direct messages and may read them, so she isn't among the others.
 */
let friend: TestAccount;
beforeAll(async () => {
  // Repeats each word found anywhere in the request, so whatever reaches the model's context also
  // shows up in its answer, where the readers can find it.
  models = await startModelServer(({ body }, reply) =>
    streamText(reply, `It says ${wordsIn(JSON.stringify(body)).join(" ")} [1]`),
  );
  cloud = await startTestControlPlane({ models: { url: models.url } });
  const owner = await cloud.signUp("Ada");
  const manager = await cloud.signUp("Max", owner);
  cy = await cloud.signUp("Cy", owner);
  friend = await cloud.signUp("Eve", owner);
  others = { owner, manager, colleague: await cloud.signUp("Bob", owner) };
  await owner.page("/dashboard/roles", { manager: manager.account.id });
});
afterAll(() => Promise.all([cloud.close(), models.close()]));

/** Answers the ids of all that was made. */
async function writeEverywhere(): Promise<string[]> {
  const ids: string[] = [];
  // Collects every id as text, because the ids are later put into the paths of routes.
  const make = async (path: string, body: object) => {
    const made = await cy.json<{ id?: string | number }>(path, body);
    ids.push(String(made.id));
    return String(made.id);
  };
  await hire(cy, "Walt");
  // Says the word plainly, to the agent and to the assistant, so that it also reaches the places
  // where their work is kept.
  const talk = async (channel: string, word: string) => {
    for (const body of [`The launch is ${word}`, `@Walt sum up ${word}`, `@VARO what is ${word}?`])
      await make(`/v1/spaces/channels/${channel}/messages`, { body });
  };
  await talk(await make("/v1/spaces/channels", { name: "plans", private: true }), "qxchannel");
  await talk(await make("/v1/spaces/dms", { user_ids: [friend.account.id] }), "qxdirect");

  const document = await make("/v1/docs", { title: "qxdocument" });
  await cy.json(`/v1/docs/${document}/updates`, { update: updateWith("The launch is qxdocument") });
  await make(`/v1/docs/${document}/comments`, { body: "@Bob @Max qxdocument" });
  const folder = await make("/v1/drive/folders", { name: "qxfolder" });
  const file = { name: "qxfile.txt", folder_id: folder };
  // The upload doesn't go through make, so its id is added by hand.
  ids.push((await uploadToDrive(cy, file, "The launch is qxfile")).id);
  const board = await make("/v1/design/boards", { template_id: "blank" });
  await make(`/v1/design/boards/${board}/comments`, { body: "@Bob @Max qxboard" });
  const graph = { nodes: [], edges: [] };
  await make("/v1/design/flows", { name: "qxflow", graph, is_app: false, visibility: "private" });
  await make("/v1/manage/dashboards", { title: "qxdashboard", widgets: [] });
  // A deleted dashboard must stay closed as well; its id remains in the list and is asked for like
  // the rest.
  const removed = await make("/v1/manage/dashboards", { title: "qxdashboard", widgets: [] });
  await cy.json(`/v1/manage/dashboards/${removed}`, undefined, "DELETE");

  const repository = await make("/v1/core/repos", { name: "qxrepository" });
  const contents = cloud.services.git.folderOf(repository);
  await commitFiles(contents, "main", { "a.txt": "qxrepository" });
  // A second branch that starts from main gives the pull request something to merge, and puts the
  // word into a file there too.
  await commitFiles(contents, "other", { "b.txt": "qxrepository" }, "main");
  await cy.json(`/v1/core/repos/${repository}`);
  const pull = { title: "qxrepository", source_branch: "other", target_branch: "main" };
  await make(`/v1/core/repos/${repository}/pulls`, pull);

  // Asked where everybody reads the answer.
  const open = await make("/v1/spaces/channels", { name: "all" });
  for (const body of ["@VARO what is the launch?", "@Walt what is the launch?"])
    await make(`/v1/spaces/channels/${open}/messages`, { body });
  await expect
    .poll(async () => (await listTasksOf(cy)).map(({ status }) => status), { timeout: 60_000 })
    .toEqual(["done", "done", "done"]);
  return [...ids, ...(await listTasksOf(cy)).map(({ id }) => id)];
}

/** With what the lists and searches need to answer. */
const QUERY =
  "q=qx&days=30&poll=1&include_archived=true&path=a.txt&start=2030-01-01T00:00:00Z&end=2030-02-01T00:00:00Z";

async function readAll(who: TestAccount, ids: readonly string[]): Promise<Map<string, string>> {
  const found = new Map<string, string>();
  // Taken from the app itself, so a new GET route is covered without a change here. Paths with a
  // wildcard or a pattern are left out, as is /live.
  const routes = cloud.app.routes.filter(
    ({ method, path }) => method === "GET" && !/[*{]|^\/live$/.test(path),
  );
  // The first parameter takes each id in turn, whatever kind of thing it belongs to, and further
  // ones become 1. With 30 ids, a path with two parameters gives 30 requests.
  const paths = [...new Set(routes.map(({ path }) => path))].flatMap((path) =>
    path.includes(":") ? ids.map((id) => path.replace(/:\w+/, id).replace(/:\w+/g, "1")) : [path],
  );
  const read = async (path: string) => {
    // The query searches for qx, with which all the words begin, but holds none of them whole, so
    // a page that repeats the query isn't a finding.
    const reply = await (path.startsWith("/v1/")
      ? who.request(`${path}?${QUERY}`)
      : who.page(`${path}?${QUERY}`));
    // The status isn't looked at: a refusal that names the word counts as well. For each word the
    // path read last is kept, which a failing test then shows.
    for (const word of wordsIn(await reply.text())) found.set(word, path);
  };
  // Sixteen at a time; splice takes them out of the list, which ends the loop.
  while (paths.length > 0) await Promise.all(paths.splice(0, 16).map(read));
  return found;
}

test("others read nothing of what lies in closed places, wherever it was copied to", async () => {
  const ids = await writeEverywhere();
  // Shows that the sweep finds every word when the reader may see it. Without this, the empty
  // results of the others would prove nothing.
  expect([...(await readAll(cy, ids)).keys()].sort(), "what Cy reads").toEqual(
    wordsIn(`qx${PLACES.join(" qx")}`),
  );
  for (const [role, who] of Object.entries(others))
    expect(Object.fromEntries(await readAll(who, ids)), role).toEqual({});
});
