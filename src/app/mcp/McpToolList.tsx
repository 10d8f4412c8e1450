/*
 * Lists a server's tools, each with a switch. toolsOf merges the tools named as off in the
 * definition with those the service reports, and the list turns one on or off, then has its parent
 * read everything anew.
 */
import { getToolDisplayName, humanizeToolName, setMcpToolEnabled } from "../../services/mcp/index.ts";
import { SettingsToggleRow } from "../controls/SettingsRows.tsx";
import { showError } from "../notices/notices.ts";
import { useAction } from "../useAction.ts";
import type { McpServer } from "./useMcpServers.ts";
import "./mcpToolList.css";

interface McpTool {
  /** The server's own name for the tool. */
  name: string;
  title: string;
}

/** The service leaves out tools that are off: they come from the definition. */
export function toolsOf({ def, status }: Pick<McpServer, "def" | "status">): McpTool[] {
  // Keyed by the server's own name, so a tool that is both off and still reported gets one row,
  // and the reported title replaces the one made from its name.
  const tools = new Map((def.disabledTools ?? []).map((name) => [name, humanizeToolName(name)]));
  for (const qualified of status?.tools ?? []) {
    const name = status?.tool_remote[qualified] ?? qualified;
    // The humanized name is only a fallback: a title in tool_titles for the same key is spread
    // later and wins.
    tools.set(
      name,
      getToolDisplayName(qualified, { [qualified]: humanizeToolName(name), ...status?.tool_titles }),
    );
  }
  return [...tools].map(([name, title]) => ({ name, title })).sort((a, b) => a.name.localeCompare(b.name));
}

interface McpToolListProps {
  server: McpServer;
  tools: readonly McpTool[];
  onChanged(): Promise<void>;
}

export function McpToolList({ server, tools, onChanged }: McpToolListProps) {
  const { busy, run } = useAction();
  const off = server.def.disabledTools ?? [];
  const turn = async (tool: string, on: boolean) => {
    try {
      await setMcpToolEnabled(server.name, tool, on);
    } catch (error) {
      showError(error);
    }
    // Runs after a failure too. The switches show the definition, not a state of their own, so
    // they follow what was really stored.
    await onChanged();
  };
  return (
    <div className="mcp-tools">
      {tools.map(({ name, title }) => (
        <SettingsToggleRow
          key={name}
          label={title}
          description={<code>{name}</code>}
          checked={!off.includes(name)}
          disabled={busy}
          onChange={(on) => void run(() => turn(name, on))}
        />
      ))}
    </div>
  );
}
