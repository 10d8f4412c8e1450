/** In which order a flow's nodes run, and what each of them gets. */
import type { FlowGraph, FlowNode } from "../records.ts";
import { linksInto } from "./graph.ts";

/** Every node after those that feed it. */
export function orderFlowNodes({ nodes, edges }: FlowGraph): FlowNode[] {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const waitsFor = new Map(nodes.map(({ id }) => [id, 0]));
  for (const { to } of edges) waitsFor.set(to, (waitsFor.get(to) ?? 0) + 1);
  const order = nodes.filter(({ id }) => waitsFor.get(id) === 0);
  // Grows while it is gone through.
  for (const node of order) {
    for (const { from, to } of edges) {
      if (from !== node.id) continue;
      const left = (waitsFor.get(to) ?? 0) - 1;
      waitsFor.set(to, left);
      const target = byId.get(to);
      if (left === 0 && target) order.push(target);
    }
  }
  if (order.length < nodes.length) throw new Error("This flow loops back on itself.");
  return order;
}

/** A tool hands on only the first of its results. */
export function gatherNodeInputs(
  { nodes, edges }: FlowGraph,
  nodeId: string,
  results: ReadonlyMap<string, readonly string[]>,
): { text: string; assetIds: string[] } {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  const sources = linksInto(edges, nodeId).flatMap(({ from }) => byId.get(from) ?? []);
  const prompts = sources.filter(({ type }) => type === "prompt");
  const texts = [...prompts, byId.get(nodeId)].map((node) => node?.data.text?.trim());
  const assets = sources.map(({ id, type, data }) => {
    if (type === "prompt") return undefined;
    return type === "image_input" ? data.asset_id : results.get(id)?.[0];
  });
  return {
    text: texts.filter(Boolean).join(". "),
    assetIds: assets.filter((id): id is string => Boolean(id)),
  };
}

const NODE_WIDTH = 230;
const COLUMN_GAP = 80;
const ROW_HEIGHT = 190;
const MARGIN = 30;

/** Lines the nodes up from left to right, each one right of what feeds it. */
export function tidyFlowLayout(graph: FlowGraph): FlowGraph {
  let order: FlowNode[];
  try {
    order = orderFlowNodes(graph);
  } catch {
    return graph;
  }
  const columns = new Map<string, number>();
  const rows: number[] = [];
  const nodes = order.map((node) => {
    const sources = graph.edges.filter(({ to }) => to === node.id);
    const column = Math.max(0, ...sources.map(({ from }) => (columns.get(from) ?? 0) + 1));
    columns.set(node.id, column);
    const row = rows[column] ?? 0;
    rows[column] = row + 1;
    return { ...node, x: MARGIN + column * (NODE_WIDTH + COLUMN_GAP), y: MARGIN + row * ROW_HEIGHT };
  });
  return { nodes, edges: graph.edges };
}
