/** Automations that the control plane starts by itself, and the Slack that they listen to. */
import { cloudCall, cloudRemoval } from "../../../services/controlPlane/client.ts";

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

const AUTOMATIONS = "/v1/automations";

export const listCloudAutomations = (signal?: AbortSignal) =>
  cloudCall<CloudAutomation[]>("list automations", AUTOMATIONS, { signal });
export const createCloudAutomation = (body: CloudAutomationRequest) =>
  cloudCall("create automation", AUTOMATIONS, { method: "POST", body });
export const updateCloudAutomation = (id: string, body: { enabled: boolean }) =>
  cloudCall("update automation", `${AUTOMATIONS}/${id}`, { method: "PATCH", body });
export const runCloudAutomation = (id: string) =>
  cloudCall("run automation", `${AUTOMATIONS}/${id}/run`, { method: "POST" });
export const deleteCloudAutomation = (id: string) =>
  cloudRemoval("delete automation", `${AUTOMATIONS}/${id}`);

export interface SlackInstallation {
  team_id: string;
  team_name?: string;
}

export async function listSlackInstallations(): Promise<SlackInstallation[]> {
  const { installations = [] } = await cloudCall<{ installations?: SlackInstallation[] }>(
    "read Slack connection",
    "/v1/slack/installation",
  );
  return installations;
}
export const getSlackInstallUrl = async () =>
  (await cloudCall<{ url: string }>("start Slack install", "/v1/slack/install-url")).url;
