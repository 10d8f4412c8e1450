/** `${…}` references in MCP definitions. The local service resolves them; the UI only needs a client's secret. */
import { pathOnHost } from "../../lib/folderAddress.ts";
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

const REFERENCE = /\$\{(secret:)?([A-Za-z_]\w*|\/)\}/g;

/** What can't be resolved stays as it is written. */
export async function expandMcpValue(text: string): Promise<string> {
  const values = new Map(
    Object.entries(await getMcpExpansionVariables()).map(([name, value]) => [`\${${name}}`, value]),
  );
  for (const [reference, isSecret, name = ""] of text.matchAll(REFERENCE)) {
    const value = isSecret && (await getDesktopBridge()?.secrets.get(name));
    if (value) values.set(reference, value);
  }
  // In one pass, so that a value that looks like a reference is taken as it is.
  return text.replaceAll(REFERENCE, (reference) => values.get(reference) ?? reference);
}

/** The secret to send with a sign-in; undefined when there is none or it isn't set on this computer. */
export async function resolveMcpClientSecret(name: string, root?: string): Promise<string | undefined> {
  const { mcpServers } = await loadMergedMcpConfig(root);
  const written = mcpServers[name]?.auth?.CLIENT_SECRET;
  if (!written) return undefined;
  const secret = await expandMcpValue(written);
  return /\$\{[^}]*\}/.test(secret) ? undefined : secret;
}
