/*
 * Drives the flow routes as Ada and Bob: sharing, refused graphs, live messages, pictures and
 * flows built from a sentence. Small helpers send the requests, and content() gives a body that
 * the server accepts, of which a test changes the part it is about. A live connection starts with
 * a ticket fetched for one flow, and its messages are then read one by one with next(). The tests
 * share one team, except the last, which starts a control plane and a model server of its own.
 */
import { expect, onTestFinished, test } from "vitest";
import { orderFlowNodes } from "../../../src/lib/design/flowGraph/order.ts";
import type { Flow, FlowGraph } from "../../../src/lib/design/records.ts";
import { openLive } from "../../testing/liveClient.ts";
import { startModelServer, streamText } from "../../testing/modelServer.ts";
import { startTeam } from "../../testing/team.ts";
import { startTestControlPlane, type TestAccount } from "../../testing/testControlPlane.ts";
import { addAsset } from "../library/assets.ts";

/**
 * Flows stay from one test to the next. The first test compares whole lists, so it has to run
 * before others make flows; later ones look for the id of their own flow.
 */
const { cloud, ada, bob } = await startTeam("Ada", "Bob");

const FLOWS = "/v1/design/flows";
const nodes = (count: number) =>
  Array.from({ length: count }, (_, index) => ({ id: `n${index}`, type: "edit", x: 0, y: 0, data: {} }));
/**
 * The indexes aren't checked, which lets link(0, 7) point from n0 to an n7 that nodes(2) doesn't
 * have.
 */
const link = (from: number, to: number) => ({ from: `n${from}`, to: `n${to}`, slot: 0 });
const content = (change: Partial<Flow> = {}) => ({
  name: "Posters",
  graph: { nodes: nodes(2), edges: [link(0, 1)] },
  is_app: false,
  visibility: "private",
  ...change,
});
const create = (who: TestAccount, change?: Partial<Flow>) => who.json<Flow>(FLOWS, content(change));
const save = (who: TestAccount, { id }: Flow, change?: Partial<Flow>) =>
  who.request(`${FLOWS}/${id}`, content(change), "PUT");
const share = (who: TestAccount, { id }: Flow, visibility: string) =>
  who.request(`${FLOWS}/${id}`, { visibility }, "PATCH");
const idsOf = async (who: TestAccount) =>
  (await who.json<{ flows: Flow[] }>(FLOWS)).flows.map(({ id }) => id);

test("teammates see and change a flow once it is shared; only its owner decides about that and deletes it", async () => {
  const flow = await create(ada);
  expect(flow).toMatchObject({ ...content(), is_own: true });
  expect([await idsOf(ada), await idsOf(bob)]).toEqual([[flow.id], []]);
  await share(ada, flow, "workspace");
  const changed = await save(bob, flow, { visibility: "workspace", name: "Bob's", is_app: true });
  expect(await changed.json()).toMatchObject({ name: "Bob's", is_app: true, is_own: false });
  // Bob has just saved this flow as an editor, so the 403 shows that the right to edit isn't
  // enough here.
  expect((await share(bob, flow, "private")).status).toBe(403);
  expect((await bob.request(`${FLOWS}/${flow.id}`, undefined, "DELETE")).status).toBe(403);
  expect(await ada.json(FLOWS)).toMatchObject({ flows: [{ name: "Bob's", visibility: "workspace" }] });
});

test("a flow that was taken back isn't opened again by an editor that was away and saves", async () => {
  const flow = await create(ada, { visibility: "workspace" });
  await share(ada, flow, "private");
  // The body still says "workspace", as an editor would that missed the change. The schema for
  // saving has no visibility, so that key is dropped while the new name is stored.
  const saved = await save(ada, flow, { visibility: "workspace", name: "Renamed" });
  expect(await saved.json()).toMatchObject({ name: "Renamed", visibility: "private" });
  expect(await idsOf(bob)).not.toContain(flow.id);
});

// Each graph fails at another step of checkGraph: 41 nodes at the count, n0 to n1 and back at the
// order, and the link to n7 at the comparison after parsing.
test.each<[string, FlowGraph, RegExp]>([
  ["more nodes than others keep", { nodes: nodes(41), edges: [] }, /at most 40 nodes/],
  ["a loop", { nodes: nodes(2), edges: [link(0, 1), link(1, 0)] }, /loops back/],
  ["a link into nowhere", { nodes: nodes(2), edges: [link(0, 7)] }, /aren't valid/],
])("%s is refused with a sentence, and the flow stays as it was", async (_, graph, sentence) => {
  const flow = await create(ada);
  const reply = await save(ada, flow, { graph });
  expect([reply.status, (await reply.json()).detail]).toEqual([422, expect.stringMatching(sentence)]);
  const { flows } = await ada.json<{ flows: Flow[] }>(FLOWS);
  // The refusal comes while the body is validated, before anything is written, so the graph from
  // create is still there.
  expect(flows.find(({ id }) => id === flow.id)?.graph).toEqual(content().graph);
});

test("whoever has the flow open hears of saves, and is sent away when it isn't theirs to see any more", async () => {
  const flow = await create(ada, { visibility: "workspace" });
  const open = async (who: TestAccount) =>
    openLive((await who.json<{ url: string }>(`${FLOWS}/${flow.id}/live/ticket`, {})).url);
  const [mine, theirs] = [await open(ada), await open(bob)];
  // The greeting is the first message on a connection. It has to be read here, or the next() after
  // the save would return it instead.
  expect(await theirs.next()).toMatchObject({ type: "hello", can_edit: true });
  // Ada's request comes from the session she signed in with, and that session is left out when the
  // save is announced. Bob's connection is the one to listen on.
  await save(ada, flow, { visibility: "workspace", is_app: true });
  expect(await theirs.next()).toEqual({ type: "saved", visibility: "workspace", is_app: true });
  await ada.json(`${FLOWS}/${flow.id}/comments`, { body: "Nice", anchor: "n1" });
  expect(await theirs.next()).toEqual({ type: "comments" });
  // Both connections end with 4403, but for different reasons: Bob's because the recheck finds no
  // level for him any more, Ada's because the flow itself is deleted.
  await share(ada, flow, "private");
  expect(await theirs.closed).toBe(4403);
  await ada.request(`${FLOWS}/${flow.id}`, undefined, "DELETE");
  expect(await mine.closed).toBe(4403);
  expect(await idsOf(ada)).not.toContain(flow.id);
});

test("a shared flow brings along the pictures that were chosen for it, but opens none by its id alone", async () => {
  const file = { name: "a.txt", contentType: "text/plain", module: "design", visibility: "private" } as const;
  const { id: file_id } = await cloud.services.files.store(ada.account, file, Buffer.from("text"));
  const asset = addAsset(cloud.services.db, ada.account, { file_id, size: "1x1" });
  const graph = {
    nodes: [{ id: "a", type: "image_input", x: 0, y: 0, data: { asset_id: asset.id } }],
    edges: [],
  };
  const shownTo = async (who: TestAccount) =>
    (await who.json<{ assets: { id: string }[] }>(FLOWS)).assets.map(({ id }) => id);
  await create(bob, { graph, visibility: "workspace" });
  // Bob's flow names a picture that is private to Ada. Both can open the flow, yet the picture is
  // listed for Ada alone, since findAssets asks for each file whether the account may read it.
  expect([await shownTo(ada), await shownTo(bob)]).toEqual([[asset.id], []]);
  // Nor when it gets into Ada's flow by Bob's hand, and her editor saves it.
  const hidden = { type: "state", receipt: 1, doc: {}, graph };
  // The same node reaches the server in two ways, inside a whole state and as a single op, and
  // neither may count as Ada's choice.
  const sent = { type: "ops", receipt: 1, ops: [{ op: "node", node: graph.nodes[0] }] };
  for (const message of [hidden, sent]) {
    const hers = await create(ada, { visibility: "workspace" });
    const live = await openLive((await bob.json<{ url: string }>(`${FLOWS}/${hers.id}/live/ticket`, {})).url);
    live.send(message);
    // Each poll takes one message off the connection, so the greeting is passed over. Waiting for
    // the receipt makes sure that Bob's message was handled before Ada saves.
    await expect.poll(async () => (await live.next()).type).toBe("receipt");
    await save(ada, hers, { graph, visibility: "workspace" });
    expect(await shownTo(bob)).toEqual([]);
    if (message === hidden) continue;
    // But when she chooses it herself.
    const nodes = graph.nodes.flatMap((node) => [node, { ...node, id: "b" }]);
    // Node b holds the same picture as a, but it was in no message of Bob's. It first appears in
    // Ada's own save, and that opens the picture to him.
    await save(ada, hers, { graph: { ...graph, nodes }, visibility: "workspace" });
    expect(await shownTo(bob)).toEqual([asset.id]);
  }
});

test.each([
  ["take a product photo, put it in a kitchen scene, enlarge it", ["image_input", "enlarge", "output"]],
  ["a poster of a fox, then an outline of it", ["prompt", "generate", "outline", "output"]],
])("“%s” becomes a flow that can run", async (description, types) => {
  const { graph, name } = await ada.json<{ graph: FlowGraph; name: string }>(`${FLOWS}/build`, {
    description,
  });
  expect(graph.nodes.map(({ type }) => type)).toEqual(expect.arrayContaining(types));
  // Ordering throws on a loop, so this line checks two things: that the graph can be ordered and
  // that the order ends in an output.
  expect(orderFlowNodes(graph).at(-1)?.type).toBe("output");
  // Storing the built graph sends it through checkGraph, so a flow that the server itself would
  // refuse fails here.
  expect(await create(ada, { graph, name })).toMatchObject({ graph });
});

test("a model's flow that couldn't run goes back to it once", async () => {
  const steps = (inputs: string[]) =>
    JSON.stringify({
      name: "Fox",
      steps: [
        { id: "a", type: "prompt", text: "a fox" },
        { id: "b", type: "outline", inputs },
        { id: "c", type: "generate", inputs: ["a"] },
      ],
    });
  // In the first answer b takes its input from c, which stands after it in the list. In the second
  // it takes the prompt a, which is expected to fail too. The third must stay unused.
  const answers = [steps(["c"]), steps(["a"]), steps(["c"])];
  const model = await startModelServer((_request, reply) => streamText(reply, answers.shift() ?? ""));
  // This cloud hides the one of the team inside this test, so it has to be closed here along with
  // the model server.
  const cloud = await startTestControlPlane({ models: { url: model.url } });
  onTestFinished(async () => void (await Promise.all([cloud.close(), model.close()])));
  const eve = await cloud.signUp("Eve");
  const reply = await eve.request(`${FLOWS}/build`, { description: "outline a fox" });
  // One answer left of three means that the model was asked twice: the first try and a single
  // repeat.
  expect([reply.status, answers.length]).toEqual([502, 1]);
  // The second request carries the reason for the refusal, so the model can mend its answer
  // instead of guessing.
  expect(JSON.stringify(model.requests[1]?.body.messages.at(-1))).toContain("doesn't come before it");
});
