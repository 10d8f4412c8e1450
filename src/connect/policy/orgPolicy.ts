/** Which MCP servers the organisation lets its members run. */
import { recordOf } from "../../lib/isRecord.ts";
import type { OrgMcpPolicy } from "../../lib/org/records.ts";
import { controlPlaneToken } from "../../services/account.ts";
import { cloudRequest } from "../../services/controlPlane/index.ts";
import { createLocalStore } from "../../services/localStore.ts";

export type McpPolicyVerdict = "allowed" | "blocked" | "required";

const textsOf = (value: unknown): string[] => (Array.isArray(value) ? value.map(String) : []);

function readPolicy(value: unknown): OrgMcpPolicy {
  const policy = recordOf(value);
  return {
    mode: policy.mode === "allowlist" ? "allowlist" : "open",
    allowed: textsOf(policy.allowed),
    blocked: textsOf(policy.blocked),
    required: textsOf(policy.required),
    default_on: textsOf(policy.default_on),
    allow_custom: policy.allow_custom !== false,
    managed: policy.managed === true,
  };
}

const store = createLocalStore({ key: "tarnwick.mcp.orgPolicy", read: readPolicy });
export const getOrgMcpPolicy = store.get;
export const subscribeOrgMcpPolicy = store.subscribe;

/** Keeps the last known policy when the control plane can't be asked. Never fails. */
export async function refreshOrgMcpPolicy(signal?: AbortSignal): Promise<OrgMcpPolicy> {
  if (!controlPlaneToken()) return store.get();
  try {
    // The page's own fetch: it can be called off.
    const next = readPolicy(await cloudRequest("/v1/mcp/policy", { signal, transport: fetch }));
    if (JSON.stringify(next) !== JSON.stringify(store.get())) store.set(next);
  } catch {
    // Asked again at the next round.
  }
  return store.get();
}

/** `id` of a catalog item; none for a server that isn't in the catalog. */
export function mcpPolicyVerdict(policy: OrgMcpPolicy, id?: string): McpPolicyVerdict {
  if (!id) return policy.allow_custom ? "allowed" : "blocked";
  if (policy.required.includes(id)) return "required";
  const isBlocked =
    policy.blocked.includes(id) || (policy.mode === "allowlist" && !policy.allowed.includes(id));
  return isBlocked ? "blocked" : "allowed";
}
