import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { z } from "zod";
import { parseJsonc } from "../../src/lib/jsonc.ts";
import { mcpTransport } from "../../src/lib/mcpLaunch.ts";

const texts = z.record(z.string(), z.string());
const serverDefinition = z.object({
  type: z.string().optional(),
  command: z.string().optional(),
  args: z.array(z.string()).optional(),
  env: texts.optional(),
  url: z.string().optional(),
  headers: texts.optional(),
  auth: z
    .object({
      CLIENT_ID: z.string().optional(),
      CLIENT_SECRET: z.string().optional(),
      scopes: z.array(z.string()).optional(),
    })
    .optional(),
  disabledTools: z.array(z.string()).optional(),
});
export type McpServerDef = z.infer<typeof serverDefinition>;

export interface ConfiguredServer {
  name: string;
  def: McpServerDef;
  /** Why the definition can't be used; "" when it can. */
  fault: string;
  /** Came with the folder, so perhaps from somebody else. */
  isFromProject: boolean;
}

const FILES = [".cursor/mcp.json", ".tarnwick/mcp.json"];

function faultOf(name: string, def: McpServerDef): string {
  if (name.includes("__")) return "A server's name can't hold \"__\".";
  if (mcpTransport(def) === "stdio") return def.command?.trim() ? "" : "command is required";
  return /^(https?:\/\/|\$\{)/.test(def.url ?? "")
    ? ""
    : "a valid http(s) url is required for remote servers";
}

async function readServers(file: string): Promise<[string, unknown][]> {
  try {
    const { mcpServers } = parseJsonc(await readFile(file, "utf8")) as { mcpServers?: unknown };
    return typeof mcpServers === "object" && mcpServers !== null ? Object.entries(mcpServers) : [];
  } catch {
    return [];
  }
}

/** The user's files, then the project's; a later definition replaces an earlier one of the same name whole. */
export async function loadServers(root: string): Promise<ConfiguredServer[]> {
  const servers = new Map<string, ConfiguredServer>();
  for (const folder of [homedir(), root]) {
    for (const file of FILES) {
      for (const [name, value] of await readServers(path.join(folder, file))) {
        const parsed = serverDefinition.safeParse(value);
        const def = parsed.data ?? {};
        const fault = parsed.success ? faultOf(name, def) : "The definition has members of the wrong type.";
        servers.set(name, { name, def, fault, isFromProject: folder !== homedir() });
      }
    }
  }
  return [...servers.values()];
}
