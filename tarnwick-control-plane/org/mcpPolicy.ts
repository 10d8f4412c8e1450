/*
 * Describes a workspace's rules for MCP servers and hands them to its members. They are kept as
 * one tenant setting, read by the tenant of whoever asks.
 */
import { z } from "zod";
import type { OrgMcpPolicy } from "../../src/lib/org/records.ts";
import type { Group } from "../group.ts";
import { tenantSetting } from "../shared/tenantSettings.ts";

/**
 * Shared by four fields, each of which is an empty list when it is left out.
 */
const catalogIds = z.array(z.string()).default([]);

/** Which MCP servers the members of a workspace run. The application enforces it only when `managed`. */
export const mcpPolicy = z.object({
  mode: z.enum(["open", "allowlist"]).default("open"),
  allowed: catalogIds,
  blocked: catalogIds,
  required: catalogIds,
  default_on: catalogIds,
  allow_custom: z.boolean().default(true),
  managed: z.boolean().default(false),
}) satisfies z.ZodType<OrgMcpPolicy>;
export const mcpPolicyOf = tenantSetting("mcp-policy", mcpPolicy);

export const mcpPolicyGroup: Group = {
  mount(app, { db }) {
    app.get("/v1/mcp/policy", (c) => c.json(mcpPolicyOf.read(db, c.var.account.tenantId)));
  },
};
