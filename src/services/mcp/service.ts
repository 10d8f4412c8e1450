/** The MCP servers that the local service runs: their state, sign-in and prompts. */

import { mcpLaunchText } from "../../lib/mcp/launch.ts";
import type { McpManualClient, McpServerStatus } from "../../lib/orchestratorApi.ts";
import { wait } from "../../lib/wait.ts";
import { serviceFor } from "../orchestrator/baseUrl.ts";
import { sendJson } from "../orchestrator/http.ts";
import { foldersKnown } from "../orchestrator/workspace.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import type { McpServerDef } from "./config.ts";
import { resolveMcpClientSecret } from "./references.ts";
import { recordMcpToolTitles } from "./toolNames.ts";

const MCP = "/v1/mcp";
const rootQuery = (root: string) => (root ? `?root=${encodeURIComponent(root)}` : "");
/** No root means the open folder's computer, and the servers that serve every folder there. */
const serviceOf = (root: string | undefined) => {
  const { base, root: path } = serviceFor(root ?? getWorkspaceRoot());
  return { base, root: root === undefined ? "" : path };
};

function record(reply: { servers?: McpServerStatus[] }): McpServerStatus[] {
  const servers = reply.servers ?? [];
  recordMcpToolTitles(servers);
  return servers;
}

export async function fetchMcpServers(root?: string): Promise<McpServerStatus[]> {
  await foldersKnown();
  const service = serviceOf(root);
  const reply = await fetch(`${service.base}${MCP}/servers${rootQuery(service.root)}`);
  if (!reply.ok) throw new Error(reply.statusText || `HTTP ${reply.status}`);
  return record((await reply.json()) as { servers?: McpServerStatus[] });
}

/** For lists on screen: a service that doesn't answer runs no servers. */
export const listMcpServers = (root?: string): Promise<McpServerStatus[]> =>
  fetchMcpServers(root).catch(() => []);

const errorOf = async (reply: Response) => new Error((await reply.text()) || reply.statusText);

type FolderRequest = { root?: string | undefined; [field: string]: unknown };

function send(path: string, body: FolderRequest): Promise<Response> {
  const { base, root } = serviceOf(body.root);
  return sendJson("POST", MCP + path, { ...body, ...(body.root !== undefined && { root }) }, undefined, base);
}

/** A refusal is thrown in the service's own words. */
export async function postMcpCommand<T>(path: string, body: FolderRequest): Promise<T> {
  const reply = await send(path, body);
  if (!reply.ok) throw await errorOf(reply);
  return (reply.status === 204 ? undefined : await reply.json()) as T;
}

/** `agreed`: the definition that the user has written or agreed to. Without it a server of the folder stays off. */
export const setMcpServerEnabled = async (
  name: string,
  enabled: boolean,
  root?: string,
  agreed?: McpServerDef,
): Promise<McpServerStatus[]> =>
  record(
    await postMcpCommand(enabled ? "/enable" : "/disable", {
      name,
      root,
      ...(agreed && { agreed: mcpLaunchText(agreed) }),
    }),
  );

/** Puts a server that the organisation wants among the user's own, on the folder's computer; null takes it away. */
export const setOrganizationServer = (name: string, def: McpServerDef | null, root: string): Promise<void> =>
  postMcpCommand("/organization", { name, def, root });

export const signOutMcpServer = async (name: string, root?: string): Promise<McpServerStatus[]> =>
  record(await postMcpCommand("/signout", { name, root }));

/** The prompt as the server words it with these arguments. */
export const getMcpPrompt = (
  server: string,
  name: string,
  args: Record<string, string>,
  root?: string,
): Promise<{ text: string }> => postMcpCommand("/prompt", { server, name, arguments: args, root });

export const resolveMcpElicitation = (
  id: string,
  action: "accept" | "decline" | "cancel",
  content: Record<string, unknown> = {},
): Promise<void> =>
  postMcpCommand("/elicit/resolve", { id, action, ...(action === "accept" && { content }) });

/** The provider doesn't let applications register themselves: the user has to do it there by hand. */
export class McpManualClientRequired extends Error {
  override name = "McpManualClientRequired";
  readonly authorizationServer: string;
  /** The address to register with the provider. */
  readonly redirectUri: string;
  readonly scopes: string[];
  readonly detail: string;

  constructor(reply: McpManualClient) {
    super(reply.message);
    this.authorizationServer = reply.authorization_server;
    this.redirectUri = reply.redirect_uri;
    this.scopes = reply.scopes ?? [];
    this.detail = reply.detail;
  }
}

function manualClientIn(text: string): McpManualClient | null {
  try {
    const reply = JSON.parse(text) as McpManualClient | null;
    return reply?.error === "manual_client_required" ? reply : null;
  } catch {
    return null;
  }
}

/** The address at which the user signs the server in. */
export async function startMcpAuthorization(name: string, root?: string): Promise<string> {
  const client_secret = await resolveMcpClientSecret(name, root).catch(() => undefined);
  const reply = await send("/authorize", { name, root, client_secret });
  if (reply.ok) return ((await reply.json()) as { authorize_url: string }).authorize_url;
  const text = await reply.text();
  const manual = reply.status === 409 ? manualClientIn(text) : null;
  throw manual ? new McpManualClientRequired(manual) : new Error(text || reply.statusText);
}

/** Waits a moment for a new server. Answers a sign-in address when it wants one. */
export async function awaitMcpReadyOrAuthorize(
  name: string,
  root?: string,
  attempts = 8,
): Promise<string | null> {
  for (let attempt = 0; attempt < attempts; attempt++) {
    const server = (await listMcpServers(root)).find((other) => other.name === name);
    if (server && server.state !== "connecting")
      return server.state === "needs_auth" ? startMcpAuthorization(name, root) : null;
    await wait(1000);
  }
  return null;
}
