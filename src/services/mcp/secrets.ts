/** Secrets that a server's definition names as `${secret:NAME}`. Their values are kept by the system's keychain. */
import { mcpSecretNames, mcpTransport } from "../../lib/mcp/launch.ts";
import { getDesktopBridge } from "../desktopBridge.ts";
import { loadMergedMcpConfig, type McpServerDef } from "./config.ts";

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

const plainName = (text: string) => text.replace(/[^A-Za-z0-9]+/g, "_").toUpperCase();

/** Stores the value and answers how a definition names it. */
async function storeForServer(server: string, what: string, value: string, root?: string): Promise<string> {
  const { mcpServers } = await loadMergedMcpConfig(root);
  const others = Object.entries(mcpServers).filter(([name]) => name !== server);
  const taken = new Set(others.flatMap(([, def]) => mcpSecretNames(def)));
  const wanted = `MCP_${plainName(server)}_${plainName(what)}`;
  let name = wanted;
  // "my-server" and "my.server" would share one.
  for (let number = 2; taken.has(name); number += 1) name = `${wanted}_${number}`;
  await saveSecret(name, value);
  return `$\{secret:${name}}`;
}

/** The secret of an OAuth client that the user has registered. */
export const storeClientSecret = (server: string, value: string, root?: string): Promise<string> =>
  storeForServer(server, "CLIENT_SECRET", value, root);

const SOUNDS_SECRET = /key|token|secret|pass|credential|auth|cookie|session/i;
/** Options, words, small numbers, places of files, and packages by their makers' names. */
const PLAIN = /^(-{0,2}[a-z][a-z/_-]{0,30}|\d{1,6}|[~./].*|@[\w-]+\/[\w.-]+(@[\w.]{1,12})?|[\w.-]+@latest)$/i;
const PLAIN_PART = /^(v?\d{1,3}|[a-z][a-z._-]{0,20})?$/;

function isPlainAddress(value: string): boolean {
  const url = URL.parse(value);
  if (!url || url.username || url.password || url.search || url.hash) return false;
  return url.pathname.split("/").every((part) => PLAIN_PART.test(part));
}

/** Only what is known to say nothing may stand where others read it. `name`: what the value is for. */
const isWrittenOut = (name: string, value: string): boolean =>
  value.trim() !== "" &&
  !value.includes("${") &&
  (SOUNDS_SECRET.test(name) || !(PLAIN.test(value) || isPlainAddress(value)));

/**
 * A definition of the user's own file on its way into the project's, which others get to see: keys that are written
 * out in it go into the keychain.
 */
export async function withoutWrittenSecrets(
  server: string,
  def: McpServerDef,
  root?: string,
): Promise<McpServerDef> {
  const store = async (values: Record<string, string>) => {
    const stored = { ...values };
    for (const [name, value] of Object.entries(values))
      if (isWrittenOut(name, value)) stored[name] = await storeForServer(server, name, value, root);
    return stored;
  };
  const { args, url, env, headers, auth } = def;
  const secret = auth?.CLIENT_SECRET;
  const storedArgs = [...(args ?? [])];
  for (const [index, arg] of (args ?? []).entries()) {
    const option = args?.[index - 1]?.startsWith("-") ? args[index - 1] : "";
    if (isWrittenOut(option ?? "", arg))
      storedArgs[index] = await storeForServer(server, `ARG_${index + 1}`, arg, root);
  }
  return {
    ...def,
    ...(args && { args: storedArgs }),
    // What the address tells of the server's kind can't be read from a reference.
    ...(url &&
      isWrittenOut("", url) && {
        type: mcpTransport(def),
        url: await storeForServer(server, "URL", url, root),
      }),
    ...(env && { env: await store(env) }),
    ...(headers && { headers: await store(headers) }),
    ...(secret && { auth: { ...auth, ...(await store({ CLIENT_SECRET: secret })) } }),
  };
}
