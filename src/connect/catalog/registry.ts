/**
 * Servers that their vendors have published in the public MCP registry since the catalog was made. The
 * registry holds a great many entries: only current ones of recognisable vendors are kept.
 */

import { buildSettings } from "../../lib/buildSettings.ts";
import { capitalize } from "../../lib/format/capitalize.ts";
import { cpFetch } from "../../services/controlPlane/index.ts";
import { createLocalStore } from "../../services/localStore.ts";
import type { McpServerDef } from "../../services/mcp/index.ts";
import { categorizeRegistryServer, registryServerId } from "./registryNames.ts";

/** An entry of the registry's answer; every member may be missing. */
export interface RegistryEntry {
  server?: {
    name?: string;
    title?: string;
    description?: string;
    remotes?: { type?: string; url?: string }[];
    packages?: { registryType?: string; registry_type?: string; identifier?: string }[];
  };
  _meta?: Record<string, { status?: string; isLatest?: boolean } | undefined>;
}

export interface RegistryServer {
  id: string;
  registryName: string;
  name: string;
  description: string;
  category: string;
  mcp: McpServerDef;
}

interface RegistryCache {
  /** When the registry was last asked from the beginning. */
  syncedAt: string;
  servers: RegistryServer[];
  /** Where the next sync goes on, after one that found more than it reads at once. */
  rest?: { since: string; cursor: string };
}

const REGISTRY_SNAPSHOT_TIME = "2026-08-04T23:21:53.158Z";
const CACHE_MS = 24 * 60 * 60 * 1000;
const MAX_PAGES = 12;
const PAGE_SIZE = 100;
const PAGE_MS = 20_000;
const OFFICIAL_META = "io.modelcontextprotocol.registry/official";

const cache = createLocalStore<RegistryCache | null>({
  key: "tarnwick.mcp.registry.v2",
  read: (stored) => {
    const value = stored as RegistryCache | null;
    return Array.isArray(value?.servers) ? value : null;
  },
});

export const cachedRegistryServers = (): RegistryServer[] => cache.get()?.servers ?? [];

/** A package's name becomes an argument of a command: nothing else may. */
const isPackageName = (name: string) => /^@?[A-Za-z0-9][\w.-]*(\/[\w.-]+)?$/.test(name);

function launchOf({
  remotes = [],
  packages = [],
}: NonNullable<RegistryEntry["server"]>): McpServerDef | null {
  const remote = remotes.find(({ url }) => url?.trim().startsWith("https://"));
  if (remote?.url) return { type: remote.type === "sse" ? "sse" : "http", url: remote.url.trim() };
  for (const { identifier = "", registryType, registry_type } of packages) {
    const name = identifier.trim();
    const kind = (registryType ?? registry_type)?.toLowerCase();
    if (!isPackageName(name)) continue;
    if (kind === "npm") return { command: "npx", args: ["-y", name] };
    if (kind === "pypi") return { command: "uvx", args: [name] };
  }
  return null;
}

const titleOf = (id: string) => id.split("-").map(capitalize).join(" ");

/** null for an entry that isn't offered. */
function toRegistryServer({ server, _meta }: RegistryEntry): RegistryServer | null {
  const official = _meta?.[OFFICIAL_META];
  if (!server?.name || official?.isLatest === false || (official?.status ?? "active") !== "active")
    return null;
  const id = registryServerId(server.name);
  const mcp = launchOf(server);
  const description = server.description?.trim() ?? "";
  const category = categorizeRegistryServer(`${server.name} ${description}`);
  if (!id || !mcp || !category) return null;
  const name = server.title?.trim() || titleOf(id);
  const text = description || `${name} MCP server.`;
  return { id, registryName: server.name, name, description: text, category, mcp };
}

async function fetchRegistryPage(since: string, cursor?: string) {
  const url = new URL("/v0/servers", buildSettings.mcpRegistryUrl);
  url.search = new URLSearchParams({
    version: "latest",
    limit: String(PAGE_SIZE),
    updated_since: since,
    ...(cursor && { cursor }),
  }).toString();
  const reply = await cpFetch(url, { signal: AbortSignal.timeout(PAGE_MS) });
  if (!reply.ok) throw new Error(`registry ${reply.status}`);
  return (await reply.json()) as { servers?: RegistryEntry[]; metadata?: { nextCursor?: string } };
}

async function readChanges(before: RegistryCache | null): Promise<RegistryCache> {
  const startedAt = new Date().toISOString();
  const syncedAt = Date.parse(before?.syncedAt ?? "") ? (before?.syncedAt ?? "") : "";
  const since =
    before?.rest?.since ?? (syncedAt > REGISTRY_SNAPSHOT_TIME ? syncedAt : REGISTRY_SNAPSHOT_TIME);
  const servers = new Map(before?.servers.map((server) => [server.registryName, server]));
  let cursor = before?.rest?.cursor;
  for (let page = 0; page < MAX_PAGES; page += 1) {
    const reply = await fetchRegistryPage(since, cursor);
    for (const entry of reply.servers ?? []) {
      const server = toRegistryServer(entry);
      if (server) servers.set(server.registryName, server);
      else if (entry.server?.name) servers.delete(entry.server.name);
    }
    cursor = reply.metadata?.nextCursor;
    if (!cursor) break;
  }
  return {
    // What changes while pages are read counts as later.
    syncedAt: before?.rest ? syncedAt : startedAt,
    servers: [...servers.values()],
    ...(cursor && { rest: { since, cursor } }),
  };
}

let running: Promise<void> | null = null;

/** Asks the registry at most once a day, or goes on where the last sync had to stop. Never fails. */
export async function syncMcpRegistry(): Promise<RegistryServer[]> {
  const known = cache.get();
  const isFresh = known && !known.rest && Date.now() - Date.parse(known.syncedAt) < CACHE_MS;
  if (!isFresh) {
    running ??= readChanges(known)
      .then(cache.set, () => {
        // The registry may no longer know the place to go on from.
        if (known?.rest) cache.set({ syncedAt: known.rest.since, servers: known.servers });
      })
      .finally(() => {
        running = null;
      });
    await running;
  }
  return cachedRegistryServers();
}
