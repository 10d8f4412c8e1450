import {
  applyFlowOps,
  diffFlowGraph,
  type FlowOp,
  parseFlowGraph,
} from "../../../lib/design/flowGraph/ops.ts";
import type { FlowGraph } from "../../../lib/design/records.ts";
import { LIVE_ROOM, type LiveFormat } from "../../../lib/liveDocument.ts";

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

/** How the edits of a flow go to others and come back; what comes may be anything. */
export const flowFormat: LiveFormat<FlowContent, FlowChange> = {
  diff(before, after) {
    const ops = diffFlowGraph(before.graph, after.graph);
    if (before.name !== after.name) return { ops, name: after.name };
    return ops.length > 0 ? { ops } : null;
  },
  apply({ graph, name }, change) {
    const { ops, name: newName } = change as { ops?: unknown; name?: unknown };
    return {
      graph: applyFlowOps(graph, ops, LIVE_ROOM),
      name: typeof newName === "string" ? newName.slice(0, MAX_NAME) : name,
    };
  },
  write: ({ graph, name }) => ({ graph, name }),
  read(message) {
    const { graph: value, name } = message as { graph?: unknown; name?: unknown };
    const graph = parseFlowGraph(value, LIVE_ROOM);
    return graph && flowFormat.apply({ graph, name: "" }, { name });
  },
};
