/*
 * Turns edits of a flow into changes that can be sent, picked apart and applied again. Live
 * editing uses it for what travels between editors, and the session calls diff and apply itself to
 * find unsaved work and lay it over a newer flow. A change holds graph operations, and a name only
 * if that differs.
 */
import { flowEdgeKey } from "../../../lib/design/flowGraph/graph.ts";
import {
  applyFlowOps,
  diffFlowGraph,
  type FlowOp,
  parseFlowGraph,
} from "../../../lib/design/flowGraph/ops.ts";
import type { FlowGraph } from "../../../lib/design/records.ts";
import { LIVE_ROOM, type LiveFormat } from "../../../lib/liveDocument.ts";
import { createMemberChanges } from "../../../lib/memberChanges.ts";

/** What is edited of a flow. */
export interface FlowContent {
  readonly graph: FlowGraph;
  readonly name: string;
}

export interface FlowChange {
  ops: FlowOp[];
  name?: string;
}

export const MAX_NAME = 120;

/** Neither ids nor the keys of links have spaces. */
const partOf = (op: FlowOp | null): string => {
  switch (op?.op) {
    case "node":
      return String(op.node?.id);
    case "link":
      return op.edge ? flowEdgeKey(op.edge) : "";
    case "unlink":
      return String(op.key);
    default:
      return String(op?.id);
  }
};

const members = createMemberChanges("node", "data");

/** How the edits of a flow go to others and come back; what comes may be anything. */
export const flowFormat: LiveFormat<FlowContent, FlowChange> = {
  diff(before, after) {
    const ops = members.mark(diffFlowGraph(before.graph, after.graph), before.graph.nodes);
    if (before.name !== after.name) return { ops, name: after.name };
    // Null means that nothing changed; a rename alone has already returned above, with empty ops.
    return ops.length > 0 ? { ops } : null;
  },
  apply({ graph, name }, change) {
    // The fields are read as unknown because the type says nothing about what really arrived.
    const { ops, name: newName } = change as { ops?: unknown; name?: unknown };
    return {
      graph: applyFlowOps(graph, members.fill(ops, graph.nodes), LIVE_ROOM),
      name: typeof newName === "string" ? newName.slice(0, MAX_NAME) : name,
    };
  },
  pick(change, isWanted) {
    const { ops, name } = change as { ops?: unknown; name?: unknown };
    // The space in front keeps this key apart from a node whose id is "name".
    return {
      ops: Array.isArray(ops) ? ops.flatMap((op) => members.pick(op, partOf(op), isWanted)) : [],
      ...(name !== undefined && isWanted(" name") && { name }),
    };
  },
  write: ({ graph, name }) => ({ graph, name }),
  read(message) {
    const { graph: value, name } = message as { graph?: unknown; name?: unknown };
    const graph = parseFlowGraph(value, LIVE_ROOM);
    // A graph that can't be parsed passes its null on. Otherwise apply is reused for its check and
    // cut of the name, so one that isn't a string becomes "".
    return graph && flowFormat.apply({ graph, name: "" }, { name });
  },
};
