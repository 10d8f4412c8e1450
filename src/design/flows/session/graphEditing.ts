import {
  isLinked,
  linkFlowNodes,
  MAX_FLOW_EDGES,
  MAX_FLOW_NODES,
  nextFlowNodeId,
  removeFlowNode,
  unlinkFlowNodes,
} from "../../../lib/design/flowGraph/graph.ts";
import type { FlowGraph, FlowNode } from "../../../lib/design/records.ts";
import type { FlowStore } from "./flowState.ts";

interface GraphEditingOptions {
  state: FlowStore;
  change(graph: FlowGraph): void;
  report(problem: string): void;
  onSelect(id: string | null): void;
  /** Goes into the ids of new nodes. */
  ownSuffix(): string;
  /** Of all nodes that were there when the user changed something. */
  formerIds(): Set<string>;
}

/** What the user does on the canvas. */
export function createGraphEditing({
  state,
  change,
  report,
  onSelect,
  ownSuffix,
  formerIds,
}: GraphEditingOptions) {
  const { get, set } = state;

  /** Refuses what couldn't be saved. */
  function edit(update: (graph: FlowGraph) => FlowGraph): boolean {
    const { graph } = get().flow;
    const next = update(graph);
    if (next.nodes.length > Math.max(MAX_FLOW_NODES, graph.nodes.length)) {
      report(`A flow holds at most ${MAX_FLOW_NODES} nodes.`);
    } else if (next.edges.length > Math.max(MAX_FLOW_EDGES, graph.edges.length)) {
      report(`A flow holds at most ${MAX_FLOW_EDGES} links.`);
    } else {
      for (const { id } of graph.nodes) formerIds().add(id);
      if (next !== graph) change(next);
      return true;
    }
    return false;
  }

  const changeNode = (id: string, update: (node: FlowNode) => FlowNode) =>
    edit(({ nodes, edges }) => ({
      nodes: nodes.map((node) => (node.id === id ? update(node) : node)),
      edges,
    }));

  function select(selected: string | null): void {
    if (selected === get().selected) return;
    set({ selected });
    onSelect(selected);
  }

  return {
    edit,
    select,
    addNode(type: string) {
      const { graph } = get().flow;
      const count = graph.nodes.length;
      const id = nextFlowNodeId(graph, ownSuffix(), formerIds());
      const place = { x: 40 + (count % 4) * 290, y: 40 + Math.floor(count / 4) * 170 };
      const node: FlowNode = { id, type, ...place, data: {} };
      if (edit(({ nodes, edges }) => ({ nodes: [...nodes, node], edges }))) select(id);
    },
    moveNode: (id: string, x: number, y: number) =>
      changeNode(id, (node) => ({ ...node, x: Math.max(0, x), y: Math.max(0, y) })),
    setData: (id: string, data: FlowNode["data"]) =>
      changeNode(id, (node) => ({ ...node, data: { ...node.data, ...data } })),
    removeNode(id: string) {
      edit((graph) => removeFlowNode(graph, id));
      select(null);
    },
    /** A press on the dot from which a node's results leave. */
    pressOut: (id: string) => set(({ source }) => ({ source: source === id ? null : id })),
    /** A press where links arrive: links the node with the pressed source, or parts the two when they are linked. */
    pressIn(id: string) {
      const { source } = get();
      if (!source) return;
      edit((graph) => (isLinked(graph, source, id) ? unlinkFlowNodes : linkFlowNodes)(graph, source, id));
      set({ source: null });
    },
    dropSource: () => set({ source: null }),
  };
}
