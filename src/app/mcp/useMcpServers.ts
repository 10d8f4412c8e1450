import { useCallback, useEffect, useState } from "react";
import { messageOf } from "../../lib/messageOf.ts";
import type { McpServerStatus } from "../../lib/orchestratorApi.ts";
import {
  fetchMcpServers,
  loadMergedMcpConfig,
  type McpConfigSource,
  type McpServerDef,
} from "../../services/mcp/index.ts";
import { getWorkspaceRoot, onWorkspaceRootChanged } from "../../services/workspace/index.ts";
import { useStored } from "../useStored.ts";

export interface McpServer {
  name: string;
  def: McpServerDef;
  source: McpConfigSource;
  /** Absent while the service doesn't know it. */
  status: McpServerStatus | undefined;
}

export interface McpServers {
  root: string;
  /** null until they are read. */
  servers: McpServer[] | null;
  problem: string;
  load(): Promise<void>;
}

const STILL_CONNECTING_MS = 1500;

/** Without a word, one wrong comma would look as if all servers were gone. */
const brokenText = (files: readonly string[]) =>
  files.length > 0
    ? `${files.join(" and ")} ${files.length === 1 ? "isn't" : "aren't"} valid, so the servers in it can't be read. Mend it, then open this again.`
    : "";

/** The configured servers of the open folder, with what the local service makes of them. */
export function useMcpServers(): McpServers {
  const root = useStored(onWorkspaceRootChanged, getWorkspaceRoot);
  const [servers, setServers] = useState<McpServer[] | null>(null);
  const [problem, setProblem] = useState("");
  const [broken, setBroken] = useState<readonly string[]>([]);
  const load = useCallback(async () => {
    const [{ mcpServers, sources, broken }, statuses] = await Promise.all([
      loadMergedMcpConfig(root),
      fetchMcpServers(root).catch((error: Error) => error),
    ]);
    const known = statuses instanceof Error ? [] : statuses;
    setProblem(statuses instanceof Error ? `The local service doesn't answer: ${messageOf(statuses)}` : "");
    setBroken(broken);
    setServers(
      Object.entries(mcpServers).map(([name, def]) => ({
        name,
        def,
        source: sources[name] ?? "project",
        status: known.find((status) => status.name === name),
      })),
    );
  }, [root]);
  useEffect(() => void load(), [load]);

  const isConnecting = servers?.some(({ status }) => status?.state === "connecting") ?? false;
  // A service that is still starting answers soon.
  const isWaiting = isConnecting || problem !== "";
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setInterval(() => void load(), STILL_CONNECTING_MS);
    return () => clearInterval(timer);
  }, [isWaiting, load]);
  return { root, servers, problem: [problem, brokenText(broken)].filter(Boolean).join(" "), load };
}
