/** Where the services of a source checkout are: at their usual ports, unless somebody else is there. */
import { once } from "node:events";
import { createServer } from "node:net";
import { isOwnListener } from "../system/tcpOwner.ts";
import { probeIdentity } from "./serviceSupervisor.ts";

/** Leaves room for what a service opens beside itself. */
const STEP = 10;
const TRIES = 20;

/**
 * The given address, or one with a higher port when another program or another user's service has that one:
 * commands and the user's sign-in must not go there.
 */
export async function findServiceAddress(usual: string): Promise<string> {
  const url = new URL(usual);
  const port = Number(url.port);
  for (let i = 0; i < TRIES; i++) {
    url.port = String(port + i * STEP);
    if (!((await isFree(url)) || (await isOurService(url)))) continue;
    if (i > 0) console.log(`[shell] port ${port} is taken by somebody else; using ${url.port}`);
    return url.origin;
  }
  return usual;
}

async function isFree({ hostname, port }: URL): Promise<boolean> {
  // Browsers resolve "localhost" to either address.
  const hosts = hostname === "localhost" ? ["127.0.0.1", "::1"] : [hostname];
  const free = await Promise.all(hosts.map((host) => canListen(host, Number(port))));
  return free.every(Boolean);
}

async function canListen(host: string, port: number): Promise<boolean> {
  const server = createServer();
  try {
    await once(server.listen(port, host), "listening");
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "EADDRINUSE";
  } finally {
    server.close();
  }
}

/** Services of this application tell their process. */
async function isOurService({ origin, port }: URL): Promise<boolean> {
  const { pid } = await probeIdentity(origin);
  if (pid === undefined || !isOwnListener(Number(port))) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "EPERM";
  }
}
