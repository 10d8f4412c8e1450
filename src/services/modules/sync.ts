import { controlPlaneToken } from "../account.ts";
import { cloudRequest } from "../controlPlane/client.ts";
import { saveModuleAccess } from "./access.ts";
import { MODULE_IDS, type ModuleId } from "./catalog.ts";

interface ModuleAccessReply {
  staff?: boolean;
  modules: { id: string; org_enabled?: boolean; role_allowed?: boolean }[];
}

/** Asks the cloud which modules the organisation and the user's role allow. A failure keeps the last answer. */
export async function syncModuleAccess(signal?: AbortSignal): Promise<void> {
  if (!controlPlaneToken()) return;
  try {
    const reply = await cloudRequest<ModuleAccessReply>("/v1/modules", { signal });
    if (signal?.aborted) return;
    const orgDisabled = reply.modules
      .filter((module) => !module.org_enabled || module.role_allowed === false)
      .map((module) => module.id as ModuleId)
      .filter((id) => MODULE_IDS.includes(id));
    saveModuleAccess({ staff: reply.staff === true, orgDisabled });
  } catch {
    // Asked again soon.
  }
}
