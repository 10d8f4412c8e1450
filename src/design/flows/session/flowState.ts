import type { State } from "../../../lib/createState.ts";
import { type FlowDraft, newFlowDraft } from "../../../lib/design/flowGraph/graph.ts";
import type { Flow, FlowGraph, FlowNode } from "../../../lib/design/records.ts";
import { type LivePeers, NO_PEERS } from "../../../lib/livePeers.ts";
import type { NodeStatus } from "./runFlow.ts";

export interface FlowState {
  flow: FlowDraft;
  /** How many flows were opened before this one: the canvas begins afresh with each. */
  openings: number;
  saved: readonly Flow[];
  view: "edit" | "app";
  /** What the user has filled into a flow that is an app, by node. */
  answers: ReadonlyMap<string, FlowNode["data"]>;
  selected: string | null;
  /** The node from which the next link starts. */
  source: string | null;
  /** Ids of assets by node, of the last run. */
  results: ReadonlyMap<string, readonly string[]>;
  statuses: ReadonlyMap<string, NodeStatus>;
  isRunning: boolean;
  error: string | null;
  notice: string | null;
  live: { isShared: boolean; isOpen: boolean; canEdit: boolean; peers: LivePeers };
}

export const NOT_LIVE = { isShared: false, isOpen: false, canEdit: true, peers: NO_PEERS };
export const NOTHING_RUN = {
  results: new Map<string, readonly string[]>(),
  statuses: new Map<string, NodeStatus>(),
  isRunning: false,
};
export const NOTHING_CHOSEN = {
  answers: new Map<string, FlowNode["data"]>(),
  selected: null,
  source: null,
};
export const NOTHING_SAID = { error: null, notice: null };

export const FIRST_STATE: FlowState = {
  flow: newFlowDraft(),
  openings: 0,
  saved: [],
  view: "edit",
  ...NOTHING_CHOSEN,
  ...NOTHING_RUN,
  ...NOTHING_SAID,
  live: NOT_LIVE,
};

export type FlowStore = State<FlowState>;

/** The flow as the user runs it from its form. */
export const filledGraph = ({ flow, answers }: Pick<FlowState, "flow" | "answers">): FlowGraph => ({
  ...flow.graph,
  nodes: flow.graph.nodes.map((node) => ({ ...node, data: { ...node.data, ...answers.get(node.id) } })),
});
