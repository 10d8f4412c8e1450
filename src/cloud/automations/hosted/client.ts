/** Automations that the control plane starts by itself, and the Slack that they listen to. */
export * from "../../../lib/automations/records.ts";

import type {
  CloudAutomation,
  CloudAutomationRequest,
  SlackInstallation,
} from "../../../lib/automations/records.ts";
import { cloudCall, cloudRemoval } from "../../../services/controlPlane/client.ts";

const AUTOMATIONS = "/v1/automations";

/**
 * The signal goes on to cloudCall, so a caller can hand in its own way of giving up the request.
 */
export const listCloudAutomations = (signal?: AbortSignal) =>
  cloudCall<CloudAutomation[]>("list automations", AUTOMATIONS, { signal });
export const createCloudAutomation = (body: CloudAutomationRequest) =>
  cloudCall("create automation", AUTOMATIONS, { method: "POST", body });
/**
 * Takes no more than the enabled flag: pausing and resuming are the same PATCH, with false or
 * true.
 */
export const updateCloudAutomation = (id: string, body: { enabled: boolean }) =>
  cloudCall("update automation", `${AUTOMATIONS}/${id}`, { method: "PATCH", body });
export const runCloudAutomation = (id: string) =>
  cloudCall("run automation", `${AUTOMATIONS}/${id}/run`, { method: "POST" });
/**
 * Goes through cloudRemoval, unlike its neighbours. Undoing it with restoreCloudAutomation needs
 * the same id, so a caller that offers this has to keep the id.
 */
export const deleteCloudAutomation = (id: string) =>
  cloudRemoval("delete automation", `${AUTOMATIONS}/${id}`);
export const restoreCloudAutomation = (id: string) =>
  cloudCall("restore automation", `${AUTOMATIONS}/${id}/restore`, { method: "POST" });

export async function listSlackInstallations(): Promise<SlackInstallation[]> {
  // An answer without the installations field counts as an empty list, so callers can loop over
  // the result without a check.
  const { installations = [] } = await cloudCall<{ installations?: SlackInstallation[] }>(
    "read Slack connection",
    "/v1/slack/installation",
  );
  return installations;
}
export const getSlackInstallUrl = async () =>
  (await cloudCall<{ url: string }>("start Slack install", "/v1/slack/install-url")).url;
