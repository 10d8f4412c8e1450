/*
 * Draws the links of a flow as curves behind its cards, from the right edge of one node to the
 * left edge of the next. The width and port height here must agree with the cards' styles, or
 * curves miss the dots.
 */
import { flowEdgeKey } from "../../../lib/design/flowGraph/graph.ts";
import type { FlowGraph } from "../../../lib/design/records.ts";

export const FLOW_NODE_WIDTH = 230;
/** From the card's top to its dots. */
export const FLOW_PORT_Y = 30;

/** Leaves and arrives level, however the two nodes lie. */
export function flowLinkPath(x1: number, y1: number, x2: number, y2: number): string {
  // Nodes 300 apart get handles of 150; at 20 apart the minimum of 40 still bends the curve.
  const handle = Math.max(40, Math.abs(x2 - x1) / 2);
  return `M ${x1} ${y1} C ${x1 + handle} ${y1}, ${x2 - handle} ${y2}, ${x2} ${y2}`;
}

export function FlowLinks({ graph: { nodes, edges } }: { graph: FlowGraph }) {
  const byId = new Map(nodes.map((node) => [node.id, node]));
  return (
    <svg className="flow-links" aria-hidden="true">
      {edges.map((edge) => {
        const [from, to] = [byId.get(edge.from), byId.get(edge.to)];
        // A link to a node that isn't in the graph is skipped.
        if (!from || !to) return null;
        const start = [from.x + FLOW_NODE_WIDTH, from.y + FLOW_PORT_Y] as const;
        return <path key={flowEdgeKey(edge)} d={flowLinkPath(...start, to.x, to.y + FLOW_PORT_Y)} />;
      })}
    </svg>
  );
}
