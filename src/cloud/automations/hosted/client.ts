/** Automations that the control plane starts by itself, and the Slack that they listen to. */
import {
  type CloudRequest,
  cloudRequest,
  moduleErrorText,
  sendCloudRequest,
} from "../../../services/cloud/client.ts";

export interface CloudAutomation {
  id: string;
  name: string;
  prompt: string;
  trigger: string;
  /** Five fields, in UTC; null for other triggers than a schedule. */
  cron: string | null;
  enabled: boolean;
  next_run_at?: string;
  run_count: number;
  last_run_at?: string;
}

export interface CloudAutomationFilters {
  /** "ask" changes nothing. */
  agent_mode?: "agent" | "ask";
  contains?: string;
  branch?: string;
  /** Without colons. */
  emoji?: string;
  deliver?: { slack_channel: string };
}

export interface CloudAutomationRequest {
  name: string;
  prompt: string;
  trigger: string;
  cron: string | null;
  repo_url: string | null;
  filters: CloudAutomationFilters;
}

const call = <T>(operation: string, path: string, request?: CloudRequest) =>
  cloudRequest<T>(path, {
    ...request,
    errorText: moduleErrorText({ unknown: (status) => `${operation} failed: ${status}` }),
  });

const AUTOMATIONS = "/v1/automations";

export const listCloudAutomations = (signal?: AbortSignal) =>
  call<CloudAutomation[]>("list automations", AUTOMATIONS, { signal });
export const createCloudAutomation = (body: CloudAutomationRequest) =>
  call("create automation", AUTOMATIONS, { method: "POST", body });
export const updateCloudAutomation = (id: string, body: { enabled: boolean }) =>
  call("update automation", `${AUTOMATIONS}/${id}`, { method: "PATCH", body });
export const runCloudAutomation = (id: string) =>
  call("run automation", `${AUTOMATIONS}/${id}/run`, { method: "POST" });
export const deleteCloudAutomation = async (id: string) =>
  void (await sendCloudRequest(`${AUTOMATIONS}/${id}`, {
    method: "DELETE",
    errorText: (status) => `delete automation failed: ${status}`,
  }));

export interface SlackInstallation {
  team_id: string;
  team_name?: string;
}

export async function listSlackInstallations(): Promise<SlackInstallation[]> {
  const { installations = [] } = await call<{ installations?: SlackInstallation[] }>(
    "read Slack connection",
    "/v1/slack/installation",
  );
  return installations;
}
export const getSlackInstallUrl = async () =>
  (await call<{ url: string }>("start Slack install", "/v1/slack/install-url")).url;
