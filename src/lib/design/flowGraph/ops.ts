/** Edits as those who have the same flow open tell them to each other. What comes in is believed only as far as it holds. */
import { isRecord } from "../../isRecord.ts";
import type { FlowEdge, FlowGraph, FlowNode } from "../records.ts";
import { canLink, flowEdgeKey, MAX_FLOW_EDGES, MAX_FLOW_NODES } from "./graph.ts";

export type FlowOp =
  | { op: "node"; node: FlowNode }
  | { op: "del"; id: string }
  | { op: "link"; edge: FlowEdge }
  | { op: "unlink"; key: string };

export const MAX_FLOW_OPS = 200;

/**
 * What leads from one graph to the other. Removals come first: a full graph has no room for a new node, and a link
 * that changes its slot or is turned round isn't allowed beside the old one.
 */
export function diffFlowGraph(before: FlowGraph, after: FlowGraph): FlowOp[] {
  const oldNodes = new Map(before.nodes.map((node) => [node.id, node]));
  const nodeIds = new Set(after.nodes.map(({ id }) => id));
  const oldKeys = new Set(before.edges.map(flowEdgeKey));
  const keys = new Set(after.edges.map(flowEdgeKey));
  const isChanged = (node: FlowNode) => {
    const old = oldNodes.get(node.id);
    return old !== node && JSON.stringify(old) !== JSON.stringify(node);
  };
  return [
    ...before.nodes.filter(({ id }) => !nodeIds.has(id)).map(({ id }): FlowOp => ({ op: "del", id })),
    ...[...oldKeys].filter((key) => !keys.has(key)).map((key): FlowOp => ({ op: "unlink", key })),
    ...after.nodes.filter(isChanged).map((node): FlowOp => ({ op: "node", node })),
    ...after.edges
      .filter((edge) => !oldKeys.has(flowEdgeKey(edge)))
      .map((edge): FlowOp => ({ op: "link", edge })),
  ];
}

/** Gives the same graph when nothing changes. All limits count `room` times. */
export function applyFlowOps(graph: FlowGraph, ops: unknown, room = 1): FlowGraph {
  if (!Array.isArray(ops)) return graph;
  return ops.slice(0, MAX_FLOW_OPS * room).reduce<FlowGraph>((now, op) => applyFlowOp(now, op, room), graph);
}

function applyFlowOp(graph: FlowGraph, value: unknown, room: number): FlowGraph {
  if (!isRecord(value)) return graph;
  const { nodes, edges } = graph;
  const { id, key } = value;
  switch (value.op) {
    case "node": {
      const node = parseFlowNode(value.node);
      return node ? putNode(graph, node, room) : graph;
    }
    case "del":
      if (!nodes.some((node) => node.id === id)) return graph;
      return {
        nodes: nodes.filter((node) => node.id !== id),
        edges: edges.filter(({ from, to }) => from !== id && to !== id),
      };
    case "unlink": {
      const kept = edges.filter((edge) => flowEdgeKey(edge) !== key);
      return kept.length < edges.length ? { nodes, edges: kept } : graph;
    }
    case "link": {
      if (!isRecord(value.edge) || edges.length >= MAX_FLOW_EDGES * room) return graph;
      const from = String(value.edge.from);
      const to = String(value.edge.to);
      const slot = Math.max(0, Math.trunc(toFiniteNumber(value.edge.slot)));
      return canLink(graph, from, to) ? { nodes, edges: [...edges, { from, to, slot }] } : graph;
    }
    default:
      return graph;
  }
}

function putNode(graph: FlowGraph, node: FlowNode, room: number): FlowGraph {
  const { nodes, edges } = graph;
  if (nodes.some(({ id }) => id === node.id)) {
    return { nodes: nodes.map((old) => (old.id === node.id ? node : old)), edges };
  }
  return nodes.length < MAX_FLOW_NODES * room ? { nodes: [...nodes, node], edges } : graph;
}

const NODE_ID = /^[A-Za-z0-9_-]{1,40}$/;
const TEXT_SETTINGS = ["text", "label", "asset_id", "model", "aspect"];

export function parseFlowNode(value: unknown): FlowNode | null {
  if (!isRecord(value)) return null;
  const { id, type, x, y, data } = value;
  if (typeof id !== "string" || !NODE_ID.test(id) || typeof type !== "string") return null;
  return {
    id,
    type,
    x: toFiniteNumber(x),
    y: toFiniteNumber(y),
    data: isRecord(data) ? withoutWrongTypes(data) : {},
  };
}

/** Settings that this version doesn't know stay; a known one of the wrong type would break whoever shows it. */
const withoutWrongTypes = (data: Record<string, unknown>): FlowNode["data"] =>
  Object.fromEntries(
    Object.entries(data).filter(([name, value]) => {
      if (name === "params") return isRecord(value);
      return !TEXT_SETTINGS.includes(name) || typeof value === "string";
    }),
  );

/** Null for what isn't a graph at all; what isn't allowed in one is left out. */
export function parseFlowGraph(value: unknown, room = 1): FlowGraph | null {
  if (!isRecord(value) || !Array.isArray(value.nodes) || !Array.isArray(value.edges)) return null;
  const ops = [
    ...value.nodes.map((node) => ({ op: "node", node })),
    ...value.edges.map((edge) => ({ op: "link", edge })),
  ];
  return applyFlowOps({ nodes: [], edges: [] }, ops, room);
}

function toFiniteNumber(value: unknown): number {
  const number = typeof value === "string" || typeof value === "number" ? Number(value) : 0;
  return Number.isFinite(number) ? number : 0;
}
