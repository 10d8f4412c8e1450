/** MCP servers and tools that may be used without a question. */
import { createLocalStore } from "../../services/localStore.ts";

const stored = createLocalStore<string[]>({
  key: "tarnwick.mcp.allowlist",
  read: (value) => (Array.isArray(value) ? value.filter((name) => typeof name === "string") : []),
});
/** Allowed until the window closes. */
const thisSession = new Set<string>();

export const listMcpAllowlist = (): string[] => [...stored.get()].sort();
export const onMcpAllowlistChanged = stored.subscribe;

/** Takes a qualified tool name, `<server>__<tool>`, or a server's. */
export function isMcpToolAllowlisted(name: string): boolean {
  if (!name) return false;
  const names = [name, name.split("__", 1)[0] as string];
  return names.some((n) => thisSession.has(n) || stored.get().includes(n));
}

export function allowMcpTool(name: string, scope: "always" | "session" = "always"): void {
  const entry = name.trim();
  if (!entry) return;
  if (scope === "session") thisSession.add(entry);
  else if (!stored.get().includes(entry)) stored.set((names) => [...names, entry]);
}

export function removeMcpAllowlistEntry(name: string): void {
  thisSession.delete(name);
  stored.set((names) => names.filter((other) => other !== name));
}
