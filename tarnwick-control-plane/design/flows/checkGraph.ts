/*
 * Lets a flow graph through as the parsed copy, or refuses it with a 422 and a sentence for the
 * user. The cheap limits on counts and on JSON length come before the parse. Only when parsing
 * didn't keep the graph whole is the order of its nodes tried, to choose between two messages.
 */
import { MAX_FLOW_EDGES, MAX_FLOW_NODES } from "../../../src/lib/design/flowGraph/graph.ts";
import { parseFlowGraph } from "../../../src/lib/design/flowGraph/ops.ts";
import { orderFlowNodes } from "../../../src/lib/design/flowGraph/order.ts";
import type { FlowGraph } from "../../../src/lib/design/records.ts";
import { failure } from "../../shared/errors.ts";

/** Far above what forty nodes with full texts need. */
const MAX_LENGTH = 1_000_000;

/** Refuses what others couldn't open as it is, rather than store a part of it. */
export function checkGraph(graph: FlowGraph): FlowGraph {
  const { nodes, edges } = graph;
  if (nodes.length > MAX_FLOW_NODES || edges.length > MAX_FLOW_EDGES) {
    throw failure(
      422,
      `A flow holds at most ${MAX_FLOW_NODES} nodes and ${MAX_FLOW_EDGES} links. Split it into two.`,
    );
  }
  if (JSON.stringify(graph).length > MAX_LENGTH) throw failure(422, "The texts in this flow are too long.");
  const checked = parseFlowGraph(graph);
  // When checked is null the first comparison is already false, because undefined never equals a
  // count.
  if (checked?.nodes.length === nodes.length && checked.edges.length === edges.length) return checked;
  if (hasLoop(graph)) throw failure(422, "This flow loops back on itself.");
  throw failure(422, "Some nodes or links of this flow aren't valid.");
}

function hasLoop(graph: FlowGraph): boolean {
  try {
    orderFlowNodes(graph);
    return false;
  } catch {
    return true;
  }
}
