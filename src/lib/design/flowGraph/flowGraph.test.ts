/*
 * Builds small flows from short link texts and checks three things on them: the order in which
 * nodes run and collect their inputs, the edits that a user makes, and the ops that carry those
 * edits to others. For the ops, applying the difference of two graphs to the first must give the
 * second, while ops that break a limit or a rule must leave the graph as it was.
 */
import { expect, test } from "vitest";
import type { FlowEdge, FlowGraph, FlowNode } from "../records.ts";
import { linkFlowNodes, nextFlowNodeId, removeFlowNode } from "./graph.ts";
import { applyFlowOps, diffFlowGraph, parseFlowGraph } from "./ops.ts";
import { gatherNodeInputs, orderFlowNodes, tidyFlowLayout } from "./order.ts";

const node = (id: string, type = "generate", data: FlowNode["data"] = {}): FlowNode => ({
  id,
  type,
  x: 0,
  y: 0,
  data,
});
/** Links written as "from>to:slot". */
const graphOf = (nodes: FlowNode[], ...links: string[]): FlowGraph => ({
  nodes,
  edges: links.map((link) => {
    // "a>t:0" splits into a, t and 0. Without the slot, Number(undefined) would make it NaN, so
    // each link has to name one.
    const [from = "", to = "", slot] = link.split(/[>:]/);
    return { from, to, slot: Number(slot) };
  }),
});
const many = (count: number) => Array.from({ length: count }, (_, index) => node(`n${index}`));

test("a tool gets the prompts and pictures in the order of their links, and then its own words", () => {
  const graph = graphOf(
    [
      node("a", "prompt", { text: " a cat " }),
      node("b", "prompt", { text: "at night" }),
      node("blank", "prompt", { text: "  " }),
      node("photo", "image_input", { asset_id: "p1" }),
      node("tool"),
      node("t", "edit", { text: "in oil" }),
    ],
    "b>t:1",
    "a>t:0",
    "blank>t:2",
    "tool>t:3",
    "photo>t:4",
  );
  // The slots decide, not the order in the list: "a cat" has slot 0 though its link is written
  // second. The blank prompt adds nothing, the tool passes on only the first of its two results,
  // and the node's own text comes last.
  expect(gatherNodeInputs(graph, "t", new Map([["tool", ["r1", "r2"]]]))).toEqual({
    text: "a cat. at night. in oil",
    assetIds: ["r1", "p1"],
  });
});

test("nodes run after what feeds them, and are lined up so; a loop is said to be one", () => {
  // "c" is listed first but has to run last: its direct link from "a" doesn't let it pass "b",
  // which feeds it too.
  const graph = graphOf([node("c"), node("a"), node("b")], "a>b:0", "b>c:0", "a>c:1");
  expect(orderFlowNodes(graph).map(({ id }) => id)).toEqual(["a", "b", "c"]);
  expect(tidyFlowLayout(graph).nodes.map(({ x, y }) => [x, y])).toEqual([
    [30, 30],
    [340, 30],
    [650, 30],
  ]);
  const loop = graphOf([node("a"), node("b")], "a>b:0", "b>a:0");
  expect(() => orderFlowNodes(loop)).toThrow("This flow loops back on itself.");
  expect(tidyFlowLayout(loop)).toBe(loop);
});

test("a link is made only where it makes sense", () => {
  const graph = graphOf([node("a"), node("b"), node("p", "prompt")], "a>b:0");
  // In turn: a node to itself, a link that exists, one that would close a loop, one into a prompt,
  // which takes no inputs, and one to a node that isn't there. Each must give back the very same
  // graph object.
  for (const [from, to] of [
    ["a", "a"],
    ["a", "b"],
    ["b", "a"],
    ["a", "p"],
    ["a", "gone"],
  ] as const) {
    expect(linkFlowNodes(graph, from, to)).toBe(graph);
  }
  expect(linkFlowNodes(graph, "p", "b").edges.at(-1)).toEqual({ from: "p", to: "b", slot: 1 });
});

// Each case depends on removals coming first. In the first, b>t:1 becomes b>t:0, and canLink
// refuses a second link between the same two nodes while the old one stands. In the second, the
// old link would make the new one a loop. In the third, 40 nodes leave no room until one is
// deleted.
test.each<[string, FlowGraph, FlowGraph]>([
  [
    "inputs that move up when a node is deleted",
    graphOf([node("a"), node("b"), node("c"), node("t")], "a>t:0", "b>t:1", "c>t:2"),
    removeFlowNode(graphOf([node("a"), node("b"), node("c"), node("t")], "a>t:0", "b>t:1", "c>t:2"), "a"),
  ],
  ["a link that is turned round", graphOf(many(2), "n0>n1:0"), graphOf(many(2), "n1>n0:0")],
  ["a node in place of another in a full flow", graphOf(many(40)), graphOf([...many(39), node("new")])],
])("others get %s", (_, before, after) => {
  expect(applyFlowOps(before, diffFlowGraph(before, after))).toEqual(after);
  // The clone shares no objects with the original, so nodes must be compared by content here.
  expect(diffFlowGraph(after, structuredClone(after))).toEqual([]);
});

test("what comes in can't break the limits or make a loop", () => {
  const link = (from: string, to: string, slot: unknown = 0) => ({ op: "link", edge: { from, to, slot } });
  const full = graphOf(many(40), "n0>n1:0");
  const refused = [
    { op: "node", node: node("more") },
    { op: "node", node: { ...node("bad id") } },
    { op: "node", node: { id: "x".repeat(41), type: "edit" } },
    link("n1", "n0"),
    link("n0", "n0"),
    link("n0", "n1", 3),
    link("n0", "gone"),
    null,
    { op: "drop" },
  ];
  expect(applyFlowOps(full, refused)).toEqual(full);
  expect(applyFlowOps(full, "no list")).toBe(full);
  // Links each of 12 nodes to all with a higher number, which gives 0 + 1 + ... + 11 = 66 links
  // and no loop.
  const edges = Array.from({ length: 12 }, (_, to) =>
    Array.from({ length: to }, (_, from) => link(`n${from}`, `n${to}`)),
  ).flat();
  // The list sent twice makes 132 ops, below the limit of 200, so it is the check for linked pairs
  // that refuses the second half.
  expect(applyFlowOps(graphOf(many(40)), [...edges, ...edges]).edges).toHaveLength(66);
  // 66 + 11 + 11 = 88 links that are all allowed by themselves; only the limit of 80 stops the
  // last eight.
  const wide = [
    ...edges,
    ...many(11).map(({ id }) => link(id, "n20")),
    ...many(11).map(({ id }) => link(id, "n21")),
  ];
  expect(applyFlowOps(graphOf(many(40)), wide).edges).toHaveLength(80);
});

test.each([
  [2.7, 2],
  ["2.7", 2],
  [-3, 0],
  [undefined, 0],
  ["x", 0],
])("slot %s is taken as %s", (slot, taken) => {
  const edge = { from: "n0", to: "n1", slot } as FlowEdge;
  expect(parseFlowGraph({ nodes: many(2), edges: [edge] })?.edges[0]?.slot).toBe(taken);
});

test("settings of the wrong type are left out, unknown ones stay", () => {
  const data = { text: {}, label: "Photo", params: "none", later: 1 };
  const graph = parseFlowGraph({ nodes: [{ id: "a", type: "edit", x: "12", y: "wide", data }], edges: [] });
  // A numeric string is read as a number, while "wide" falls back to 0. The data loses its faulty
  // text and params but keeps "later", which isn't a known setting.
  expect(graph?.nodes[0]).toEqual({ id: "a", type: "edit", x: 12, y: 0, data: { label: "Photo", later: 1 } });
  expect(parseFlowGraph({ nodes: [] })).toBeNull();
});

test("new nodes get ids of their own", () => {
  // The search starts at the count of nodes plus one: n3 is taken, so it goes on to n4 and never
  // looks at the free n2.
  expect(nextFlowNodeId(graphOf([node("n1"), node("n3")]))).toBe("n4");
  expect(nextFlowNodeId(graphOf([]), "abc")).toBe("n1abc");
});
