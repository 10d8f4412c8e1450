/** What the user does to a flow: nodes of inputs and studio tools, with links that carry results from one to the next. */
import type { Flow, FlowEdge, FlowGraph, FlowNode } from "../records.ts";

export const MAX_FLOW_NODES = 40;
export const MAX_FLOW_EDGES = 80;

/** Nodes that start a flow: nothing leads into them. */
export const FLOW_INPUT_TYPES = ["image_input", "prompt"];

/** The types that aren't studio tools. */
export const FLOW_INPUT_LABELS: Readonly<Record<string, string>> = {
  image_input: "Image",
  prompt: "Prompt",
  output: "Output",
};

/** A flow that is being edited; without an id it was never saved. */
export type FlowDraft = Omit<Flow, "id"> & { id?: string };

export const newFlowDraft = (): FlowDraft => ({
  name: "Untitled flow",
  graph: { nodes: [], edges: [] },
  is_app: false,
  visibility: "private",
});

export const flowEdgeKey = ({ from, to, slot }: FlowEdge) => `${from}>${to}:${slot}`;

export function flowReaches({ edges }: FlowGraph, from: string, to: string): boolean {
  const open = [from];
  const seen = new Set<string>();
  for (let id = open.pop(); id !== undefined; id = open.pop()) {
    if (id === to) return true;
    if (seen.has(id)) continue;
    seen.add(id);
    for (const edge of edges) if (edge.from === id) open.push(edge.to);
  }
  return false;
}

/** Whether a link may be added: both ends are there, they aren't linked yet, and it closes no loop. */
export function canLink(graph: FlowGraph, from: string, to: string): boolean {
  const { nodes } = graph;
  return (
    nodes.some(({ id }) => id === from) &&
    nodes.some(({ id }) => id === to) &&
    !isLinked(graph, from, to) &&
    !flowReaches(graph, to, from)
  );
}

/** Links two nodes as the target's last input, where that is allowed. */
export function linkFlowNodes(graph: FlowGraph, from: string, to: string): FlowGraph {
  const target = graph.nodes.find(({ id }) => id === to);
  if (!target || FLOW_INPUT_TYPES.includes(target.type) || !canLink(graph, from, to)) return graph;
  const slot = graph.edges.filter((edge) => edge.to === to).length;
  return { ...graph, edges: [...graph.edges, { from, to, slot }] };
}

export const isLinked = ({ edges }: FlowGraph, from: string, to: string): boolean =>
  edges.some((edge) => edge.from === from && edge.to === to);

export const unlinkFlowNodes = ({ nodes, edges }: FlowGraph, from: string, to: string): FlowGraph => ({
  nodes,
  edges: closeGaps(edges.filter((edge) => edge.from !== from || edge.to !== to)),
});

/** Takes the node's links along. */
export const removeFlowNode = ({ nodes, edges }: FlowGraph, id: string): FlowGraph => ({
  nodes: nodes.filter((node) => node.id !== id),
  edges: closeGaps(edges.filter(({ from, to }) => from !== id && to !== id)),
});

/** Counts each node's inputs from 0 again. */
const closeGaps = (edges: readonly FlowEdge[]): FlowEdge[] =>
  [...new Set(edges.map(({ to }) => to))].flatMap((target) =>
    linksInto(edges, target).map((edge, slot) => (edge.slot === slot ? edge : { ...edge, slot })),
  );

export const linksInto = (edges: readonly FlowEdge[], target: string): FlowEdge[] =>
  edges.filter(({ to }) => to === target).sort((a, b) => a.slot - b.slot);

/** The suffix keeps ids apart that two people make at the same time. `former`: of nodes that are gone. */
export function nextFlowNodeId(
  { nodes }: FlowGraph,
  suffix = "",
  former: ReadonlySet<string> = new Set(),
): string {
  const used = new Set([...former, ...nodes.map(({ id }) => id)]);
  let number = nodes.length + 1;
  while (used.has(`n${number}${suffix}`)) number += 1;
  return `n${number}${suffix}`;
}

/** The fields of the flow's form, from left to right. */
export const flowFormInputs = ({ nodes }: FlowGraph): FlowNode[] =>
  nodes.filter(({ type }) => FLOW_INPUT_TYPES.includes(type)).sort((a, b) => a.x - b.x || a.y - b.y);
