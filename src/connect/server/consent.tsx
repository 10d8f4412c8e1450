/** What the user sees before something from outside may run or be called. */
import { isTrustedRoot } from "../../agents/folderTrust.ts";
import type { McpServer } from "../../app/mcp/useMcpServers.ts";
import { confirmAction } from "../../app/notices/notices.ts";
import { getMcpTransport, type McpServerDef, setMcpServerEnabled } from "../../services/mcp/index.ts";
import "./consent.css";

const entriesOf = (values: Record<string, string> = {}, sign: string) =>
  Object.entries(values).map(([name, value]) => `${name}${sign}${value}`);

/** Nothing left out: a variable or header can matter as much as the program. */
function LaunchSummary({ def }: { def: McpServerDef }) {
  const isLocal = getMcpTransport(def) === "stdio";
  const lines = isLocal
    ? [...entriesOf(def.env, "="), [def.command, ...(def.args ?? [])].join(" ")]
    : [def.url ?? "", ...entriesOf(def.headers, ": ")];
  return (
    <>
      <p>{isLocal ? "It runs this on your computer, with your rights:" : "It connects to this address:"}</p>
      <pre className="consent-code selectable">{lines.join("\n")}</pre>
      <p>It will be able to provide tools to your agent. Each tool call is confirmed separately.</p>
    </>
  );
}

export const confirmServer = (title: string, def: McpServerDef, confirmLabel: string): Promise<boolean> =>
  confirmAction({ title, message: <LaunchSummary def={def} />, confirmLabel });

export const confirmCommand = (title: string, occasion: string, command: string): Promise<boolean> =>
  confirmAction({
    title,
    message: (
      <>
        <p>{occasion}</p>
        <pre className="consent-code selectable">{command}</pre>
      </>
    ),
    confirmLabel: "Install",
  });

/** A program that came with a folder of somebody else's is shown before it runs. */
export async function switchServer(
  { name, def, source }: McpServer,
  on: boolean,
  root: string,
): Promise<void> {
  const isStrange = source.startsWith("project") && !isTrustedRoot(root) && getMcpTransport(def) === "stdio";
  if (on && isStrange && !(await confirmServer(`Start the MCP server “${name}”?`, def, "Start"))) return;
  await setMcpServerEnabled(name, on, root);
}
