/*
 * Runs a flow's graph one node at a time. runFlow puts the nodes in order, refuses to start while
 * an image_input node lacks its asset_id, then gives each remaining node the inputs gathered from
 * the results so far. runNode wraps a single tool call and reports how it goes. Ids of assets, not
 * the assets themselves, pass from node to node, and the first failure ends the run as a
 * FlowFailure.
 */
import { gatherNodeInputs, orderFlowNodes } from "../../../lib/design/flowGraph/order.ts";
import type { DesignAsset, FlowGraph, FlowNode } from "../../../lib/design/records.ts";
import { messageOf } from "../../../lib/messageOf.ts";

export type NodeStatus = "running" | "done" | "failed";

interface FlowRun {
  /** Uses one tool of the studio. */
  runTool(node: FlowNode, inputs: { text: string; assetIds: string[] }): Promise<DesignAsset[]>;
  labelOf(node: FlowNode): string;
  onStatus(nodeId: string, status: NodeStatus): void;
  onResult(nodeId: string, assetIds: readonly string[]): void;
  /** Ends the run after the tool that is at work. */
  signal: AbortSignal;
}

/** Why a flow stopped, and where. */
export class FlowFailure extends Error {
  override name = "FlowFailure";
  readonly nodeId: string;
  constructor(nodeId: string, message: string) {
    super(message);
    this.nodeId = nodeId;
  }
}

/** One node after another, each with what those before it made. */
export async function runFlow(graph: FlowGraph, run: FlowRun): Promise<void> {
  const order = orderFlowNodes(graph);
  // Looked for before the loop, so that a missing picture stops the flow before any tool has run.
  const empty = order.find(({ type, data }) => type === "image_input" && !data.asset_id);
  if (empty) throw new FlowFailure(empty.id, "Pick an image for every Image node first.");
  const results = new Map<string, readonly string[]>();
  for (const node of order) {
    // Checked between nodes only: a tool at work finishes and its result is still reported. The
    // promise then resolves just as after a full run.
    if (run.signal.aborted) return;
    const { id, type } = node;
    // These get no entry in results, no status and no onResult; what they hold is in the graph,
    // which gatherNodeInputs receives too.
    if (type === "prompt" || type === "image_input") continue;
    const inputs = gatherNodeInputs(graph, id, results);
    // An output node runs no tool: it passes on the ids that reached it and gets a result but no
    // status.
    const made = type === "output" ? inputs.assetIds : await runNode(node, inputs, run);
    results.set(id, made);
    run.onResult(id, made);
  }
}

async function runNode(
  node: FlowNode,
  inputs: { text: string; assetIds: string[] },
  { runTool, labelOf, onStatus }: FlowRun,
): Promise<string[]> {
  onStatus(node.id, "running");
  try {
    const assets = await runTool(node, inputs);
    onStatus(node.id, "done");
    return assets.map(({ id }) => id);
  } catch (error) {
    onStatus(node.id, "failed");
    throw new FlowFailure(node.id, `${labelOf(node)}: ${messageOf(error)}`);
  }
}
