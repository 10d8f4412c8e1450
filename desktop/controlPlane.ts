/** In a source checkout there is no cloud to sign in to, so the shell runs a stand-in on this machine. */
import { existsSync } from "node:fs";
import path from "node:path";
import { isLoopback } from "./security.ts";
import { createServiceSupervisor, type ServiceSupervisor } from "./serviceSupervisor.ts";

export interface ControlPlaneOptions {
  root: string;
  userDataFolder: string;
  controlPlaneBase: string;
  expectedBuild: string;
}

/** null where the cloud is elsewhere, or not part of this installation. */
export function createControlPlane(options: ControlPlaneOptions): ServiceSupervisor | null {
  const url = new URL(options.controlPlaneBase);
  const program = path.join(options.root, "tarnwick-control-plane", "main.ts");
  if (url.protocol !== "http:" || !isLoopback(url) || !existsSync(program)) return null;
  return createServiceSupervisor({
    name: "control-plane",
    base: options.controlPlaneBase,
    expectedBuild: options.expectedBuild,
    resolveLaunch: () => ({ cmd: process.execPath, args: [program], cwd: path.dirname(program) }),
    environment: () => ({
      TARNWICK_CLOUD_PORT: url.port || "80",
      TARNWICK_CLOUD_DATA: path.join(options.userDataFolder, "cloud"),
      ...(options.expectedBuild && { TARNWICK_ORCH_BUILD: options.expectedBuild }),
    }),
    logFile: path.join(options.userDataFolder, "control-plane.log"),
  });
}
