/** Web servers on the host, such as one under development, for the browser on this computer. */
import { FRAMED_PAGE_REFUSAL } from "../../lib/framedPage.ts";
import type { HostPort } from "../../lib/orchestratorApi.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { isLocalServerUrl } from "../browser/localServerUrl.ts";
import { getRemoteConnection } from "./connection.ts";
import type { Tunnel } from "./provision.ts";
import { askThisComputer, execHere, outputOf } from "./thisComputer.ts";

/** By the tunnel and the host's port. */
const ports = new WeakMap<Tunnel, Map<number, Promise<number>>>();

/** Where this computer's browser finds a page: a "localhost" of the host gets a port here, the same if it is free. */
export async function reachableUrl(address: string): Promise<string> {
  const tunnel = getRemoteConnection()?.tunnel;
  const url = URL.parse(address);
  if (!tunnel || !url || !isLocalServerUrl(address)) return address;
  const known = ports.get(tunnel) ?? new Map<number, Promise<number>>();
  ports.set(tunnel, known);
  const port = Number(url.port) || (url.protocol === "https:" ? 443 : 80);
  if (port === tunnel.server.port) throw new Error(FRAMED_PAGE_REFUSAL);
  // A page's own address here leads back to the same place.
  const opened = await Promise.all(known.values().map((open) => open.catch(() => 0)));
  if (opened.includes(port) && !known.has(port)) return address;
  const open = known.get(port) ?? forward(tunnel, port);
  known.set(port, open);
  open.catch(() => known.delete(port));
  url.port = String(await open);
  return url.href;
}

async function forward({ link, target }: Tunnel, port: number): Promise<number> {
  const socket = `page-${port}`;
  const args = ["-S", `${link}/control`, "-O", "forward", "-L", `${link}/${socket}:localhost:${port}`];
  const result = await execHere(["ssh", ...args, "--", target.host].map(quoteShellArg).join(" "));
  if (result.code !== 0) throw new Error(`The host's port ${port} can't be reached: ${outputOf(result)}`);
  return (await askThisComputer<HostPort>("/v1/remote/ports", { folder: link, socket, port })).port;
}
