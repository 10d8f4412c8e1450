/** The workspace's settings for cloud runs, and the question for a monthly limit before the first run. */
import type { OrgCloudSettings } from "../../lib/org/records.ts";
import { CloudError, type CloudRequest, cloudCall } from "../controlPlane/client.ts";
import { writeStorage } from "../localStore.ts";

const settingsRequest = (operation: string, request?: CloudRequest) =>
  cloudCall<OrgCloudSettings>(operation, "/v1/org/cloud-settings", request);

/** null when they aren't this user's to see. */
export async function getOrgCloudSettings(): Promise<OrgCloudSettings | null> {
  try {
    return await settingsRequest("load workspace settings");
  } catch (error) {
    if (error instanceof CloudError && [401, 403].includes(error.status)) return null;
    throw error;
  }
}

/** `read`: as they were before the changes. */
export const saveOrgCloudSettings = (
  settings: OrgCloudSettings,
  read: OrgCloudSettings,
): Promise<OrgCloudSettings> =>
  settingsRequest("save workspace settings", { method: "PUT", body: { ...settings, read } });

/** Sets the limit, null for none, after which the user is no longer asked for one. */
export async function setCloudSpendLimit(limit: number | null): Promise<void> {
  const read = (await getOrgCloudSettings()) ?? { team_follow_ups: false, cloud_spend_limit_usd: null };
  await saveOrgCloudSettings({ ...read, cloud_spend_limit_usd: limit }, read);
  acknowledgeSpendLimit();
}

const ACKNOWLEDGED = "tarnwick.cloud.spendLimitAcknowledged";

/** The question isn't asked again on this computer. */
export const acknowledgeSpendLimit = (): void => void writeStorage(ACKNOWLEDGED, "1");

function isAcknowledged(): boolean {
  try {
    return localStorage.getItem(ACKNOWLEDGED) === "1";
  } catch {
    // Nothing could be remembered, so the question would come at every run.
    return true;
  }
}

export class SpendLimitRequired extends Error {
  override name = "SpendLimitRequired";
  constructor() {
    super("Set a monthly cloud spend limit to start cloud runs.");
  }
}

type SpendLimitPrompt = () => Promise<boolean>;
let prompt: SpendLimitPrompt | null = null;

/** Registers who asks the user; the answer tells whether the run may start. */
export function setSpendLimitPrompt(handler: SpendLimitPrompt): () => void {
  prompt = handler;
  return () => {
    if (prompt === handler) prompt = null;
  };
}

/** Whether a run may start. The service holds the limit itself; this only has the question asked once. */
export async function checkSpendLimitGate(): Promise<boolean> {
  if (isAcknowledged()) return true;
  const settings = await getOrgCloudSettings().catch(() => null);
  if (settings && typeof settings.cloud_spend_limit_usd !== "number") return (await prompt?.()) ?? true;
  acknowledgeSpendLimit();
  return true;
}
