/*
 * Drives flow sessions as two people and checks that their edits converge, outlast broken
 * connections and are stored as expected. The helpers open an editor, share a flow from it and let
 * somebody else join; both sharing and joining wait until the live connection is open. Requests go
 * out as whoever signed in last, so a test signs in again before it acts for the other person.
 * What travels between editors or through the server arrives later, hence the many waits.
 */
import { afterEach, expect, test, vi } from "vitest";
import { WebSocket as NodeSocket } from "ws";
import { dice, RUN_SEED, SEEDED } from "../../../../system/testing/dice.ts";
import type { TestAccount } from "../../../../tarnwick-control-plane/testing/testControlPlane.ts";
import { flowEdgeKey } from "../../../lib/design/flowGraph/graph.ts";
import type { DesignAsset, FlowGraph } from "../../../lib/design/records.ts";
import { signIn, sockets, startPeople } from "../../testing/people.ts";
import { listFlows } from "../client.ts";
import { createFlowSession, type FlowSession, type FlowTools } from "./flowSession.ts";

const { ada, bob } = await startPeople();

const sessions: FlowSession[] = [];
afterEach(() => {
  // The splice empties the list while handing over its sessions, so none is closed again after the
  // next test.
  for (const session of sessions.splice(0)) session.close();
});
/**
 * The defaults make runs yield nothing and label a node by its type; tools passed in replace them.
 */
function openEditor(who: TestAccount, tools: Partial<FlowTools> = {}): FlowSession {
  signIn(who);
  const session = createFlowSession({ runTool: async () => [], labelOf: ({ type }) => type, ...tools });
  sessions.push(session);
  return session;
}
/**
 * The same two steps as clicking the dots of two cards.
 */
function link({ graph }: FlowSession, from: string, to: string): void {
  graph.pressOut(from);
  graph.pressIn(to);
}
/**
 * Before the first save the flow has no id, so setShared makes no request; the save stores it as
 * shared and then connects. The flow starts with one "generate" node, which later counts of nodes
 * include.
 */
async function shareFlow(): Promise<{ id: string; mine: FlowSession }> {
  const mine = openEditor(ada);
  mine.graph.addNode("generate");
  mine.setShared(true);
  await mine.save();
  const { id = "" } = mine.get().flow;
  await vi.waitFor(() => expect(mine.get().live.isOpen).toBe(true));
  return { id, mine };
}
async function join(who: TestAccount, id: string): Promise<FlowSession> {
  const session = openEditor(who);
  // This only starts the reading, so the wait below covers both the fetch and the connection.
  session.openSaved(id);
  await vi.waitFor(() => expect(session.get().live.isOpen).toBe(true));
  return session;
}
/** Which of two unrelated nodes comes first in the list says nothing. */
const sorted = ({ nodes, edges }: FlowGraph) => ({
  nodes: [...nodes].sort((a, b) => (a.id < b.id ? -1 : 1)),
  links: edges.map(flowEdgeKey).sort(),
});
const graphOf = (session: FlowSession) => sorted(session.get().flow.graph);
const storedFlow = async (id: string) => (await listFlows()).find((flow) => flow.id === id);

test(`two who edit at random while their connections break end up with the same flow, and with all their work ${SEEDED}`, async () => {
  // The seed governs the choices; how the messages interleave still depends on timing.
  const random = dice(RUN_SEED);
  const { id, mine } = await shareFlow();
  const editors = [mine, await join(bob, id)].map((session, index) => ({
    session,
    own: new Set<string>(),
    /** What this one writes in any node, while the other writes something else there. */
    setting: (["text", "label"] as const)[index] ?? "text",
    written: new Map<string, string>(),
  }));

  for (let step = 0; step < 600; step++) {
    const { session, own, setting, written } = random.pick(editors) as (typeof editors)[number];
    const { graph } = session;
    const { nodes } = session.get().flow.graph;
    const any = () => random.pick(nodes)?.id ?? "";
    const chance = random.next();
    // One draw picks the action: 15% add, 5% remove, 35% link, 35% move and write, 10% rename. At
    // 35 nodes or more the first band falls through to removal.
    if (chance < 0.15 && nodes.length < 35) {
      const before = new Set(nodes.map((node) => node.id));
      graph.addNode("generate");
      // The new id is found by comparing the nodes before and after.
      for (const node of session.get().flow.graph.nodes) if (!before.has(node.id)) own.add(node.id);
    } else if (chance < 0.2) {
      // Editors remove only nodes that they added themselves, so whatever is left in own must
      // still exist at the end.
      const one = random.pick([...own]);
      if (one) {
        own.delete(one);
        // Both records go, as what the other wrote in this node goes with it.
        for (const editor of editors) editor.written.delete(one);
        graph.removeNode(one);
      }
    } else if (chance < 0.55) {
      graph.pressOut(any());
      graph.pressIn(any());
      // Clears the source, so that no half-made link carries over into a later step.
      graph.dropSource();
    } else if (chance < 0.9) {
      const id = any();
      // Both editors move any node, so positions do conflict, unlike the data, where each writes a
      // key of its own.
      graph.moveNode(id, step, 0);
      graph.setData(id, { [setting]: `${step}` });
      written.set(id, `${step}`);
    } else session.rename(`Flow ${step}`);
    // Cuts the newest open connection at steps 100, 250, 400 and 550; step 300 cuts all of them.
    if (step % 150 === 100) sockets.findLast(({ readyState }) => readyState === NodeSocket.OPEN)?.terminate();
    if (step === 300) for (const socket of sockets) socket.terminate();
    await new Promise((resolve) => setTimeout(resolve, random.next() * 12));
  }

  const [first, second] = editors.map(({ session }) => session) as [FlowSession, FlowSession];
  await vi.waitFor(() => {
    expect([first.get().live.isOpen, second.get().live.isOpen]).toEqual([true, true]);
    expect(graphOf(first)).toEqual(graphOf(second));
    expect(first.get().flow.name).toBe(second.get().flow.name);
    const { nodes } = first.get().flow.graph;
    const ids = nodes.map((node) => node.id);
    for (const { setting, written } of editors)
      for (const { id, data } of nodes)
        expect([id, data[setting]]).toEqual([id, written.get(id) ?? data[setting]]);
    for (const { own } of editors) expect(ids).toEqual(expect.arrayContaining([...own]));
  });
  // Together, they may have made more than can be stored.
  const isTooMuch = ({ nodes, edges }: FlowGraph) => nodes.length > 40 || edges.length > 80;
  // Removes from the front until at most 40 nodes and 80 links are left, so that the save can
  // succeed.
  while (isTooMuch(second.get().flow.graph))
    second.graph.removeNode(second.get().flow.graph.nodes[0]?.id ?? "");
  await second.save();
  const stored = await storedFlow(id);
  // The removals were made in the second editor and reach the first by its connection, so equality
  // has to be awaited again.
  await vi.waitFor(() => expect(graphOf(first)).toEqual(graphOf(second)));
  expect(sorted(stored?.graph as FlowGraph)).toEqual(graphOf(first));
});

test("a node that was deleted by a slip comes back with its text and links, and what was done since stays", () => {
  // Replaced at each removal by the function that undoes that one.
  let bringBack = () => {};
  const session = openEditor(ada, { onNodeRemoved: (_, back) => (bringBack = back) });
  const { graph } = session;
  // The nodes get the ids n1, n2 and n3, in this order.
  for (const type of ["prompt", "generate", "output"]) graph.addNode(type);
  link(session, "n1", "n2");
  link(session, "n2", "n3");
  graph.setData("n2", { text: "A lighthouse" });
  const { links } = graphOf(session);
  graph.removeNode("n2");
  graph.setData("n1", { text: "Calm sea" });
  graph.addNode("prompt");
  graph.setData("n4", { text: "A storm" });
  bringBack();
  // The node returns to its old place in the list, before n3, and the later edits of n1 and n4
  // remain.
  expect(graphOf(session)).toMatchObject({
    nodes: [
      { data: { text: "Calm sea" } },
      { data: { text: "A lighthouse" } },
      { id: "n3" },
      { data: { text: "A storm" } },
    ],
    links,
  });

  graph.removeNode("n2");
  // Starting a new flow ends the one before, so its undo must leave the new, empty flow alone.
  session.start();
  bringBack();
  expect(graphOf(session).nodes).toEqual([]);
});

test("what others deleted or wrote anew stays so when all connections break at once, before anybody saved", async () => {
  const { id, mine } = await shareFlow();
  const theirs = await join(bob, id);
  const isOpen = () => [mine, theirs].map((one) => one.get().live.isOpen);
  for (const text of ["one", "two", "three"]) {
    for (const type of ["prompt", "output"]) theirs.graph.addNode(type);
    // The node from sharing plus the two just added. Each round removes two again, so the count
    // holds for all three rounds.
    await vi.waitFor(() => expect(mine.get().flow.graph.nodes).toHaveLength(3));
    const [first, second, third] = mine.get().flow.graph.nodes.map((node) => node.id) as [
      string,
      string,
      string,
    ];
    theirs.graph.setData(first, { text: "old" });
    theirs.graph.setData(second, { text: "old" });
    // The deletion below must come after this text has arrived, or the round wouldn't test
    // deleting something already edited.
    await vi.waitFor(() => expect(mine.get().flow.graph.nodes[1]?.data.text).toBe("old"));
    mine.graph.setData(first, { text });
    mine.graph.removeNode(second);
    mine.graph.removeNode(third);
    await vi.waitFor(() => expect(graphOf(theirs)).toEqual(graphOf(mine)));
    const before = graphOf(mine);
    for (const socket of sockets) socket.terminate();
    // The loss has to be seen first; otherwise the next wait could pass on the old connections.
    await vi.waitFor(() => expect(isOpen()).toEqual([false, false]));
    await vi.waitFor(() => expect(isOpen()).toEqual([true, true]));
    // Their next changes come after all that their connections brought back.
    for (const one of [mine, theirs]) {
      one.rename(`${text} ${one === mine}`);
      await vi.waitFor(() => expect(mine.get().flow.name).toBe(theirs.get().flow.name));
    }
    // Neither the deleted nodes nor the "old" text may have come back in either editor.
    expect([graphOf(mine), graphOf(theirs)]).toEqual([before, before]);
  }
});

test("what two add without a connection is all kept, also where it is more than a flow may hold", async () => {
  const { id, mine } = await shareFlow();
  const people = [mine, await join(bob, id)] as const;
  for (const socket of sockets) socket.terminate();
  await vi.waitFor(() => expect(people.map((one) => one.get().live.isOpen)).toEqual([false, false]));
  // Each adds 39 nodes, which with the first one makes 1 + 39 + 39 = 79.
  for (const { graph } of people) for (let count = 1; count < 40; count++) graph.addNode("generate");
  for (const one of people) {
    await vi.waitFor(() => expect(one.get().flow.graph.nodes).toHaveLength(79));
  }
  await mine.save();
  // The merge keeps them all; only the save is refused, and it reports that in the state instead
  // of throwing.
  expect(mine.get().error).toContain("at most 40 nodes");
});

test("a flow is opened as it is stored now, and saving keeps what was typed meanwhile", async () => {
  const mine = openEditor(ada);
  mine.setShared(true);
  mine.rename("First");
  // Without an id or a connection, save runs up to its request before it returns, so "First" is
  // sent before the rename below.
  const saving = mine.save();
  mine.rename("Second");
  await saving;
  const { id = "", name } = mine.get().flow;
  expect([name, (await storedFlow(id))?.name]).toEqual(["Second", "First"]);
  const theirs = openEditor(bob);
  theirs.list();
  await vi.waitFor(() => expect(theirs.get().saved.map((flow) => flow.id)).toContain(id));
  // The other editor's list was read before this save, so it doesn't have the name "Second" yet.
  signIn(ada);
  await mine.save();
  // With this editor closed, the new name can't come from its live connection.
  mine.close();
  signIn(bob);
  theirs.openSaved(id);
  await vi.waitFor(() => expect(theirs.get().flow.name).toBe("Second"));
});

test("saving without a connection keeps what others have stored since", async () => {
  const first = openEditor(ada);
  first.graph.addNode("prompt");
  await first.save();
  const { id = "" } = first.get().flow;
  const second = openEditor(ada);
  second.openSaved(id);
  await vi.waitFor(() => expect(second.get().flow.id).toBe(id));
  second.graph.addNode("generate");
  await second.save();
  // This editor still has only its own node, so saving must first fetch what the second one
  // stored.
  first.rename("Mine");
  await first.save();
  // The empty object stands for any node; the array still demands exactly two.
  expect(await storedFlow(id)).toMatchObject({ name: "Mine", graph: { nodes: [{}, { type: "generate" }] } });
});

test("a flow that its owner deletes or takes back stays on the screen, to be saved as one's own", async () => {
  for (const end of ["remove", "unshare"] as const) {
    const { id, mine } = await shareFlow();
    const theirs = await join(bob, id);
    signIn(ada);
    if (end === "remove") await mine.remove();
    else await mine.setShared(false);
    // Losing its id is what detaches the flow: the next save creates a new one instead of writing
    // to the owner's.
    await vi.waitFor(() => expect(theirs.get().flow.id).toBeUndefined());
    signIn(bob);
    await theirs.save();
    expect(await storedFlow(theirs.get().flow.id ?? "")).toMatchObject({
      is_own: true,
      visibility: "private",
    });
  }
});

test("an editor that was away learns that the flow was taken back", async () => {
  const { id, mine } = await shareFlow();
  const away = openEditor(ada);
  away.openSaved(id);
  await vi.waitFor(() => expect(away.get().flow.id).toBe(id));
  // The editor that is away can thus miss the message about the change, and has to learn of it
  // from what is stored.
  for (const socket of sockets) socket.terminate();
  await mine.setShared(false);
  away.rename("Renamed elsewhere");
  await away.save();
  expect(away.get().flow.visibility).toBe("private");
  expect(await storedFlow(id)).toMatchObject({ name: "Renamed elsewhere", visibility: "private" });
});

test("a run hands on results from node to node, and stops where a tool fails", async () => {
  const asked: unknown[] = [];
  const session = openEditor(ada, {
    async runTool({ type }, inputs) {
      asked.push([type, inputs]);
      // The message returns as "edit: No." because the default label of a node is its type.
      if (type === "edit") throw new Error("No.");
      return [{ id: "made" } as DesignAsset, { id: "second" } as DesignAsset];
    },
  });
  const { graph } = session;
  for (const type of ["prompt", "generate", "output", "edit", "output"]) graph.addNode(type);
  // The result of n2 goes two ways, to the output n3 and to n4, whose failure leaves n3 its
  // result.
  const links = [
    ["n1", "n2"],
    ["n2", "n3"],
    ["n2", "n4"],
    ["n4", "n5"],
  ] as const;
  for (const [from, to] of links) link(session, from, to);
  graph.setData("n1", { text: "a cat" });
  await session.run();
  // Prompt and output nodes never reach the tool, and of the two assets made only the first is
  // handed on.
  expect(asked).toEqual([
    ["generate", { text: "a cat", assetIds: [] }],
    ["edit", { text: "", assetIds: ["made"] }],
  ]);
  const { results, statuses, error, selected } = session.get();
  expect(results.get("n3")).toEqual(["made"]);
  expect([statuses.get("n2"), statuses.get("n4"), error, selected]).toEqual([
    "done",
    "failed",
    "edit: No.",
    "n4",
  ]);

  // This image node, n6, has no asset. The failure names its node, so the session selects it in
  // place of n4.
  graph.addNode("image_input");
  await session.run();
  expect(session.get()).toMatchObject({ selected: "n6", error: "Pick an image for every Image node first." });
});
