/** Secrets that a server's definition names as `${secret:NAME}`. Their values are kept by the system's keychain. */
import { getDesktopBridge } from "../../services/desktopBridge.ts";

export const listSecretNames = async (): Promise<string[]> =>
  (await getDesktopBridge()
    ?.secrets.list()
    .catch(() => [])) ?? [];

export async function saveSecret(name: string, value: string): Promise<void> {
  const secrets = getDesktopBridge()?.secrets;
  if (!secrets) throw new Error("secret storage is unavailable");
  if (!(await secrets.set(name, value)))
    throw new Error("This computer's keychain could not store the value.");
}

/** Where the secret of an OAuth client is kept. */
export const mcpClientSecretName = (server: string): string =>
  `MCP_${server.replace(/[^A-Za-z0-9]+/g, "_").toUpperCase()}_CLIENT_SECRET`;
