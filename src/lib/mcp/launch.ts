/** What an MCP server is, as far as its definition decides what runs and what it is given. */
export interface Launch {
  type?: string | undefined;
  command?: string | undefined;
  args?: string[] | undefined;
  env?: Record<string, string> | undefined;
  url?: string | undefined;
  headers?: Record<string, string> | undefined;
  auth?: { CLIENT_ID?: string | undefined; CLIENT_SECRET?: string | undefined } | undefined;
}

/** "stdio", "sse", "http", or whatever else the definition says: a remote server's stray `command` never runs. */
export function mcpTransport({ type, url }: Pick<Launch, "type" | "url">): string {
  // "local" and "remote" are in use as well.
  if (type === "local") return "stdio";
  if (type && type !== "remote") return type;
  if (!url) return type ? "http" : "stdio";
  return url.includes("/sse") ? "sse" : "http";
}

/**
 * For the user to agree to, and for the local service to know what they have agreed to. Nothing is left out: a
 * variable, header or secret can matter as much as the program.
 */
export function mcpLaunchText(launch: Launch): string {
  const { command = "", args = [], env = {}, url = "", headers = {}, auth = {} } = launch;
  const named = (values: Record<string, string | undefined>, sign: string) =>
    Object.entries(values).flatMap(([name, value]) => (value ? [`${name}${sign}${value}`] : []));
  const { CLIENT_ID, CLIENT_SECRET } = auth;
  return (
    mcpTransport(launch) === "stdio"
      ? [...named(env, "="), [command, ...args].join(" ")]
      : [url, ...named(headers, ": "), ...named({ CLIENT_ID, CLIENT_SECRET }, ": ")]
  ).join("\n");
}

/** Names of the secrets in the user's keychain that the server asks for. */
export const mcpSecretNames = (launch: Launch): string[] => [
  ...new Set(
    [...JSON.stringify(launch).matchAll(/\$\{secret:([A-Za-z_]\w*)\}/g)].map(([, name]) => name as string),
  ),
];
