/** Starts and ends the local service that runs the agents. */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import type { BuildSettings } from "../src/lib/buildSettings.ts";
import { DEFAULT_ORCHESTRATOR_URL } from "../src/lib/orchestratorApi.ts";
import { claimServiceAddress, type ServiceAddress } from "./serviceAddress.ts";
import { createServiceSupervisor, type ServiceLaunch, type ServiceSpec } from "./serviceSupervisor.ts";

/** Only a service on this machine is ours to start and replace. */
export const isManagedAddress = (base: string): boolean =>
  /^https?:\/\/(localhost|127\.0\.0\.1)(:|\/|$)/.test(base);

const isManaged = (base: string) => process.env.TARNWICK_NO_ORCH_SPAWN !== "1" && isManagedAddress(base);

export async function claimOrchestratorAddress(instance: string): Promise<ServiceAddress> {
  const named = process.env.TARNWICK_ORCHESTRATOR_URL;
  const base = named || DEFAULT_ORCHESTRATOR_URL;
  return isManaged(base)
    ? claimServiceAddress(base, { instance, named: Boolean(named) })
    : { base, port: null };
}

/** The value of a key in a file of KEY=value lines; null when it has none. */
export function envGet(file: string, key: string): string | null {
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch {
    return null;
  }
  for (const line of text.split(/\r?\n/)) {
    const match = /^\s*([A-Za-z_]\w*)=(.*)$/.exec(line);
    if (match?.[1] === key) return (match[2] ?? "").trim().replace(/^["']/, "").replace(/["']$/, "");
  }
  return null;
}

export interface ModelEnvSources {
  env: NodeJS.ProcessEnv;
  root: string;
  /** The gateway of a build that names none itself. */
  controlPlaneBase: string;
  token: string | null;
}

/**
 * Where the service gets its models from, with the token that belongs there: one that was named beside this address or
 * beside none, or the account's for the control plane.
 */
export function resolveModelEnv({ env, root, controlPlaneBase, token }: ModelEnvSources) {
  const files = [path.join(root, "tarnwick-control-plane", ".env"), path.join(root, ".env")];
  const read = [(key: string) => env[key], ...files.map((file) => (key: string) => envGet(file, key))];
  const named = read.map((get) => ({ url: get("OSTREL_MODELS_URL"), token: get("OSTREL_MODELS_TOKEN") }));
  const url = named.find((source) => source.url)?.url ?? controlPlaneBase;
  const own = named.find((source) => source.token && (!source.url || source.url === url))?.token;
  const isControlPlane = URL.parse(url)?.origin === URL.parse(controlPlaneBase)?.origin;
  return { OSTREL_MODELS_URL: url, OSTREL_MODELS_TOKEN: own ?? ((isControlPlane && token) || "") };
}

export function resolveLaunch(
  root: string,
  resourcesFolder: string,
  env: NodeJS.ProcessEnv,
): ServiceLaunch | null {
  const script = path.join(root, "tarnwick-orchestrator", "run-local.sh");
  if (existsSync(script)) return { cmd: "/bin/bash", args: [script], cwd: path.dirname(script) };
  const program = `tarnwick-orchestratord${process.platform === "win32" ? ".exe" : ""}`;
  const installed = path.join(resourcesFolder, "orchestrator", program);
  const found = [installed, env.TARNWICK_ORCH_BIN].find((file) => file && existsSync(file));
  return found ? { cmd: path.resolve(found), args: [], cwd: path.dirname(path.resolve(found)) } : null;
}

export interface OrchestratorOptions {
  address: ServiceAddress;
  instance: string;
  /** Folder of the application, or of the source checkout. */
  root: string;
  /** Folder of the packed services. */
  programs?: string | undefined;
  resourcesFolder: string;
  userDataFolder: string;
  homeFolder: string;
  /** Asked at every start: the user may have moved to another server. */
  settings: Pick<BuildSettings, "controlPlaneBase">;
  expectedBuild: string;
  onTrouble?: ServiceSpec["onTrouble"];
}

export interface Orchestrator {
  /** Waits until somebody is signed in: nobody else can use the service, and it would start again for their token. */
  startOrchestrator(): Promise<void>;
  stopOrchestrator(): Promise<void>;
  /** Takes the signed-in user's token, null after signing out. */
  setModelAuth(token: string | null): Promise<void>;
}

export function createOrchestrator(options: OrchestratorOptions): Orchestrator {
  const { address, instance, root, programs, expectedBuild, userDataFolder } = options;
  let modelAuthToken: string | null = null;
  let spawnedWithToken: string | null = null;
  const signedIn = Promise.withResolvers<void>();

  function environment(): Record<string, string> {
    spawnedWithToken = modelAuthToken;
    return {
      TARNWICK_ORCHESTRATOR_URL: address.base,
      TARNWICK_WORKSPACE_ROOT: process.env.TARNWICK_WORKSPACE_ROOT || options.homeFolder,
      TARNWICK_SECRETS_FILE: path.join(userDataFolder, "secrets.json"),
      ...(expectedBuild && { TARNWICK_ORCH_BUILD: expectedBuild }),
      ...(programs && { TARNWICK_ORCH_PROGRAM: path.join(programs, "tarnwick-orchestrator.js") }),
      TARNWICK_CLOUD_URL: options.settings.controlPlaneBase,
      TARNWICK_CLOUD_TOKEN: modelAuthToken ?? "",
      ...resolveModelEnv({
        env: process.env,
        root,
        controlPlaneBase: options.settings.controlPlaneBase,
        token: modelAuthToken,
      }),
    };
  }

  const supervisor = createServiceSupervisor({
    name: "orchestrator",
    address,
    instance,
    expectedBuild,
    resolveLaunch: () => resolveLaunch(root, options.resourcesFolder, process.env),
    environment,
    logFile: path.join(userDataFolder, "orchestrator.log"),
    onTrouble: options.onTrouble,
  });

  async function startOrchestrator(): Promise<void> {
    if (!isManaged(address.base)) return;
    await signedIn.promise;
    await supervisor.start();
  }

  async function setModelAuth(token: string | null): Promise<void> {
    const next = token?.trim() || null;
    if (next === modelAuthToken) return;
    modelAuthToken = next;
    signedIn.resolve();
    if (spawnedWithToken !== next) await supervisor.restart();
  }

  return { startOrchestrator, stopOrchestrator: supervisor.stop, setModelAuth };
}
