/** Where the services of a source checkout are: at their usual ports, unless somebody else is there. */
import { createHash } from "node:crypto";
import { type HeldPort, holdPort } from "../system/heldPort.ts";
import { probeIdentity, type ServiceIdentity } from "./serviceIdentity.ts";

/** Leaves room for what a service opens beside itself. */
const STEP = 10;
const TRIES = 20;

export interface ServiceAddress {
  base: string;
  /** null when something answers there already, or nothing is to be started there. */
  port: HeldPort | null;
}

/** Services belong to a data folder: with another one come other accounts and secrets. */
export const instanceOf = (userDataFolder: string): string =>
  createHash("sha256").update(userDataFolder).digest("hex").slice(0, 16);

/**
 * The given address, or one with a higher port when another program, another user's service or that of another
 * instance is there: commands and the user's sign-in must not go there. An address that the user `named` is left
 * to another instance only.
 */
export async function claimServiceAddress(
  usual: string,
  { instance, named }: { instance: string; named: boolean },
): Promise<ServiceAddress> {
  const url = new URL(usual);
  const first = Number(url.port) || 80;
  for (let i = 0; i < TRIES; i++) {
    url.port = String(first + i * STEP);
    const base = i === 0 ? usual : url.origin;
    const port = holdPort(url.hostname, first + i * STEP);
    if (port && i > 0) console.log(`[shell] port ${first} is taken by somebody else; using ${url.port}`);
    if (port) return { base, port };
    const found = await probeIdentity(url.origin);
    const isOthers = found.instance !== undefined && found.instance !== instance;
    if (!isOthers && ((named && i === 0) || isService(found))) return { base, port: null };
  }
  return { base: usual, port: null };
}

/** Services of this application tell their process. */
function isService({ pid }: ServiceIdentity): boolean {
  if (pid === undefined) return false;
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code !== "EPERM";
  }
}
