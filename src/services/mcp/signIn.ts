import type { McpServerStatus } from "../../lib/orchestratorApi.ts";
import { wait } from "../../lib/wait.ts";
import { openExternalUrl } from "../openExternal.ts";
import { listMcpServers, startMcpAuthorization } from "./service.ts";

const POLL_MS = 2000;
const POLLS = 60;

/**
 * Opens the provider's page in the browser and waits up to two minutes for the user to come back. Fails with
 * `McpManualClientRequired` when the provider wants a client that the user registers there first.
 */
export async function signInToMcpServer(
  name: string,
  root?: string,
  signal?: AbortSignal,
): Promise<McpServerStatus | null> {
  await openExternalUrl(await startMcpAuthorization(name, root));
  for (let poll = 0; poll < POLLS; poll += 1) {
    if (!(await wait(POLL_MS, signal))) return null;
    const server = (await listMcpServers(root)).find((other) => other.name === name);
    if (server && server.state !== "needs_auth") return server;
  }
  return null;
}
