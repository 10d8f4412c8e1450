/** `${…}` references in MCP definitions. The local service resolves them; the UI only needs a client's secret. */
import { hostOfFolder, pathOnHost } from "../../lib/folderAddress.ts";
import { expandMcpText } from "../../lib/mcp/config.ts";
import { mcpSecretNames } from "../../lib/mcp/launch.ts";
import { baseName } from "../../lib/paths.ts";
import { getDesktopBridge } from "../desktopBridge.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { loadMergedMcpConfig } from "./config.ts";

export async function getMcpExpansionVariables(): Promise<Record<string, string>> {
  const root = getWorkspaceRoot();
  const userHome = await getDesktopBridge()
    ?.userFs.home()
    .catch(() => "");
  return {
    userHome: userHome ?? "",
    workspaceFolder: pathOnHost(root),
    workspaceFolderBasename: root && baseName(root),
    pathSeparator: "/",
    "/": "/",
  };
}

/** What can't be resolved here, such as a variable of the service's, stays as it is written. */
export async function expandMcpValue(text: string): Promise<string> {
  const plain = await getMcpExpansionVariables();
  const secrets = new Map<string, string>();
  for (const name of mcpSecretNames({ command: text })) {
    const value = await getDesktopBridge()?.secrets.get(name);
    if (value) secrets.set(name, value);
  }
  return expandMcpText(text, ({ kind, name }) => {
    if (kind === "plain") return plain[name];
    return kind === "secret" ? secrets.get(name) : undefined;
  });
}

/**
 * The secret to send with a sign-in; undefined when there is none or it isn't set on this computer. No other computer
 * gets one: a file there may name any that the user keeps.
 */
export async function resolveMcpClientSecret(
  name: string,
  root = getWorkspaceRoot(),
): Promise<string | undefined> {
  if (hostOfFolder(root)) return undefined;
  const { mcpServers } = await loadMergedMcpConfig(root);
  const written = mcpServers[name]?.auth?.CLIENT_SECRET;
  if (!written) return undefined;
  const secret = await expandMcpValue(written);
  return /\$\{[^}]*\}/.test(secret) ? undefined : secret;
}
