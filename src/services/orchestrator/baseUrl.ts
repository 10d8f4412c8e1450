import { hostOfFolder, pathOnHost } from "../../lib/folderAddress.ts";
import { DEFAULT_ORCHESTRATOR_URL } from "../../lib/orchestratorApi.ts";
import { wait } from "../../lib/wait.ts";
import { getDesktopBridge, isDesktopApp } from "../desktopBridge.ts";
import { readStorage, writeStorage } from "../localStore.ts";

const OVERRIDE_KEY = "tarnwick.orchestrator.override";
const HOST_ROOT_KEY = "tarnwick.orchestrator.hostRoot";
const HEALTH_TIMEOUT_MS = 2500;
const START_PATIENCE_MS = 10_000;
const START_POLL_MS = 200;
const sessionStore = () => sessionStorage;
const withoutSlash = (url: string) => url.replace(/\/$/, "");

let defaultUrl = DEFAULT_ORCHESTRATOR_URL;
let override = readStorage(OVERRIDE_KEY, sessionStore) || null;
const listeners = new Set<(override: string | null) => void>();

/** Takes over the address at which the shell runs the service. Awaited once, before the first request. */
export async function initOrchestratorBaseUrl(): Promise<void> {
  try {
    defaultUrl = (await getDesktopBridge()?.orchestratorUrl()) || DEFAULT_ORCHESTRATOR_URL;
  } catch {
    defaultUrl = DEFAULT_ORCHESTRATOR_URL;
  }
}

/** Read it at every request: the override may change at any moment. */
export function getOrchestratorBaseUrl(): string {
  return withoutSlash(override ?? defaultUrl);
}

/** The service on this computer, also while the window works on another one. */
export const getOwnOrchestratorUrl = (): string =>
  getHostRoot() ? withoutSlash(defaultUrl) : getOrchestratorBaseUrl();

export function getOrchestratorOverride(): string | null {
  return override;
}

/**
 * Points this window at another service, such as a tunnel to a remote host. With a folder of that host, opening a
 * folder elsewhere brings the window back to this computer.
 */
export function setOrchestratorOverride(url: string | null, hostRoot = ""): void {
  override = withoutSlash(url ?? "") || null;
  writeStorage(OVERRIDE_KEY, override, sessionStore);
  writeStorage(HOST_ROOT_KEY, (override && hostRoot) || null, sessionStore);
  for (const listener of [...listeners]) listener(override);
}

/** Address of the folder on another computer that this window works in; "" on this one. */
export const getHostRoot = (): string => readStorage(HOST_ROOT_KEY, sessionStore) ?? "";

/** The other computer that this window is connected with; "" for none. */
export const getHost = (): string => hostOfFolder(getHostRoot());

/** The service that works in a folder, and the folder's path there. Throws when its computer isn't connected. */
export function serviceFor(root: string): { base: string; root: string } {
  const host = hostOfFolder(root);
  expectConnected(host);
  return { base: host ? getOrchestratorBaseUrl() : getOwnOrchestratorUrl(), root: pathOnHost(root) };
}

/** Nobody answered: the request did nothing, and may do better later. */
export class UnreachableError extends Error {}

export function expectConnected(host: string): void {
  if (host && host !== getHost())
    throw new UnreachableError(
      `This is on ${host}, which Tarnwick isn't connected to now. Connect to it, then try again.`,
    );
}

export function onOrchestratorOverrideChanged(listener: (override: string | null) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export async function checkOrchestratorHealth(): Promise<boolean> {
  try {
    const reply = await fetch(`${getOrchestratorBaseUrl()}/health`, {
      signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS),
    });
    return reply.ok;
  } catch {
    return false;
  }
}

/**
 * Sends a request again that found nobody: the desktop application starts its service beside the window, and
 * anew after a sign-in. Gives up after a while.
 */
export async function onceStarted<T>(send: () => Promise<T>): Promise<T> {
  try {
    return await send();
  } catch (error) {
    if (!isDesktopApp()) throw error;
    const deadline = Date.now() + START_PATIENCE_MS;
    while (!(await checkOrchestratorHealth()) && Date.now() < deadline) await wait(START_POLL_MS);
    return send();
  }
}
