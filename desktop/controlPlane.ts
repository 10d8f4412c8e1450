/** In a source checkout there is no cloud to sign in to, so the shell runs a stand-in on this machine. */
import { existsSync } from "node:fs";
import path from "node:path";
import { isLoopback } from "./security.ts";
import { claimServiceAddress, type ServiceAddress } from "./serviceAddress.ts";
import { createServiceSupervisor, type ServiceSupervisor } from "./serviceSupervisor.ts";

export interface ControlPlaneOptions {
  address: ServiceAddress;
  instance: string;
  root: string;
  userDataFolder: string;
  expectedBuild: string;
}

const programOf = (root: string) => path.join(root, "tarnwick-control-plane", "main.ts");

function isManaged(base: string, root: string): boolean {
  // Whoever runs one by hand and starts it again must find its port free.
  if (process.env.TARNWICK_NO_CLOUD_SPAWN === "1") return false;
  const url = new URL(base);
  return url.protocol === "http:" && isLoopback(url) && existsSync(programOf(root));
}

export async function claimControlPlaneAddress(
  base: string,
  root: string,
  instance: string,
): Promise<ServiceAddress> {
  if (!isManaged(base, root)) return { base, port: null };
  return claimServiceAddress(base, { instance, named: Boolean(process.env.TARNWICK_CONTROL_PLANE_URL) });
}

/** null where the cloud is elsewhere, or not part of this installation. */
export function createControlPlane(options: ControlPlaneOptions): ServiceSupervisor | null {
  const { address, instance, root, userDataFolder, expectedBuild } = options;
  if (!isManaged(address.base, root)) return null;
  const program = programOf(root);
  return createServiceSupervisor({
    name: "control-plane",
    address,
    instance,
    expectedBuild,
    resolveLaunch: () => ({ cmd: process.execPath, args: [program], cwd: path.dirname(program) }),
    environment: () => ({
      TARNWICK_CLOUD_PORT: new URL(address.base).port || "80",
      TARNWICK_CLOUD_DATA: path.join(userDataFolder, "cloud"),
      ...(expectedBuild && { TARNWICK_ORCH_BUILD: expectedBuild }),
    }),
    logFile: path.join(userDataFolder, "control-plane.log"),
  });
}
