import type { FlowDraft } from "../../lib/design/flowGraph/graph.ts";
import type { DesignAsset, Flow, FlowGraph, Visibility } from "../../lib/design/records.ts";
import { designRequest } from "../client.ts";
import { rememberAssets } from "./assets.ts";

const pathOf = (id: string) => `/flows/${encodeURIComponent(id)}`;

export async function listFlows(): Promise<Flow[]> {
  const { flows, assets } = await designRequest<{ flows: Flow[]; assets: DesignAsset[] }>("/flows");
  rememberAssets(assets);
  return flows;
}

export const setFlowVisibility = (id: string, visibility: Visibility): Promise<{ visibility: Visibility }> =>
  designRequest(pathOf(id), { method: "PATCH", body: { visibility } });

/** Without an id, a new one. Only earlier servers still take over a stored flow's visibility from here. */
export function saveFlow({ id, heard: heard_spans, ...flow }: FlowDraft): Promise<Flow> {
  const body = { ...flow, heard_spans };
  return id
    ? designRequest(pathOf(id), { method: "PUT", body })
    : designRequest("/flows", { method: "POST", body });
}

export const deleteFlow = (id: string): Promise<void> => designRequest(pathOf(id), { method: "DELETE" });

/** What the model made of a sentence; `note` is for the user to read. */
export const buildFlowFromDescription = (
  description: string,
): Promise<{ name: string; graph: FlowGraph; note?: string }> =>
  designRequest("/flows/build", { method: "POST", body: { description } });

export const requestFlowTicket = (id: string): Promise<{ url: string }> =>
  designRequest(`${pathOf(id)}/live/ticket`, { method: "POST" });
