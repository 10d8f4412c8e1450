/**
 * Where the user's account is: on a control plane that the shell runs on this machine, or on a team's server that the
 * user has chosen. With the latter, none is started here: it would be empty and look like the team's.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { readTeamAddress } from "../src/lib/teamLink.ts";
import { readPreference, writePreference } from "./preferenceFile.ts";
import { isLoopback } from "./security.ts";
import { claimServiceAddress, type ServiceAddress } from "./serviceAddress.ts";
import { createServiceSupervisor, type ServiceSpec, type ServiceSupervisor } from "./serviceSupervisor.ts";

export interface ControlPlanePlace extends ServiceAddress {
  /** The shell runs it, wherever its port is. */
  isOwn: boolean;
}

export interface ControlPlaneOptions {
  address: ControlPlanePlace;
  instance: string;
  root: string;
  /** Folder of the packed services. */
  programs: string | undefined;
  userDataFolder: string;
  expectedBuild: string;
  onTrouble?: ServiceSpec["onTrouble"];
}

const programOf = (root: string) => path.join(root, "tarnwick-control-plane", "main.ts");
const teamFileIn = (userDataFolder: string) => path.join(userDataFolder, "team-server.json");

function readTeamServer(userDataFolder: string): string | null {
  const stored = readPreference(teamFileIn(userDataFolder), "address");
  return typeof stored === "string" ? readTeamAddress(stored) : null;
}

/** null: back to this computer. */
export const keepTeamServer = (userDataFolder: string, address: string | null): Promise<void> =>
  writePreference(teamFileIn(userDataFolder), "address", address);

function isManaged(base: string, root: string): boolean {
  // Whoever runs one by hand and starts it again must find its port free.
  if (process.env.TARNWICK_NO_CLOUD_SPAWN === "1") return false;
  const url = new URL(base);
  return url.protocol === "http:" && isLoopback(url) && existsSync(programOf(root));
}

export interface ControlPlaneSearch {
  /** The address that the build or the environment names. */
  usual: string;
  root: string;
  instance: string;
  userDataFolder: string;
}

export async function findControlPlane(search: ControlPlaneSearch): Promise<ControlPlanePlace> {
  const { usual, root, instance, userDataFolder } = search;
  const team = readTeamServer(userDataFolder);
  if (team || !isManaged(usual, root)) return { base: team ?? usual, port: null, isOwn: false };
  const named = Boolean(process.env.TARNWICK_CONTROL_PLANE_URL);
  return { ...(await claimServiceAddress(usual, { instance, named })), isOwn: true };
}

/** null where it is elsewhere. */
export function createControlPlane(options: ControlPlaneOptions): ServiceSupervisor | null {
  const { address, instance, root, programs, userDataFolder, expectedBuild } = options;
  if (!address.isOwn) return null;
  const source = programOf(root);
  const program = programs ? path.join(programs, "tarnwick-control-plane.js") : source;
  return createServiceSupervisor({
    name: "control-plane",
    address,
    instance,
    expectedBuild,
    resolveLaunch: () => ({
      cmd: process.execPath,
      args: ["--use-system-ca", program],
      cwd: path.dirname(source),
    }),
    environment: () => ({
      TARNWICK_CLOUD_PORT: new URL(address.base).port || "80",
      TARNWICK_CLOUD_DATA: path.join(userDataFolder, "cloud"),
      ...(expectedBuild && { TARNWICK_ORCH_BUILD: expectedBuild }),
    }),
    logFile: path.join(userDataFolder, "control-plane.log"),
    onTrouble: options.onTrouble,
  });
}
