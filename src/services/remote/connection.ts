/** The window's connection to another computer. */
import { createState } from "../../lib/createState.ts";
import { folderAddress } from "../../lib/folderAddress.ts";
import { messageOf } from "../../lib/messageOf.ts";
import { quoteShellArg } from "../../lib/quoteShellArg.ts";
import { wait } from "../../lib/wait.ts";
import { createLocalStore } from "../localStore.ts";
import {
  checkOrchestratorHealth,
  getHostRoot,
  getOrchestratorOverride,
  onOrchestratorOverrideChanged,
  setOrchestratorOverride,
} from "../orchestrator/baseUrl.ts";
import { selectRepo } from "../repos/selection.ts";
import { parseSshTarget, type SshTarget } from "../ssh.ts";
import { isPtyAvailable } from "../terminals.ts";
import { leaveWorkspaceWithout } from "../workspace/folders.ts";
import { getWorkspaceRoot } from "../workspace/root.ts";
import { closeLink, type HostServer, openTunnel, type ReportProgress, type Tunnel } from "./provision.ts";
import { runSshCommand } from "./thisComputer.ts";

export interface RemoteConnection {
  target: SshTarget;
  /** The folder's address. */
  folder: string;
  /** Null while it is being brought back. */
  tunnel: Tunnel | null;
  /** Why the last try failed. */
  trouble?: string;
}

const CHECK_MS = 3000;
const LONGEST_REST_MS = 30_000;

const state = createState<{ connection: RemoteConnection | null }>({ connection: null });
export const getRemoteConnection = (): RemoteConnection | null => state.get().connection;
export const onRemoteConnectionChanged = state.subscribe;

/** What it takes to have a connection back that broke, or that the page before this one had. */
interface Former {
  host: string;
  link: string;
  server?: HostServer;
}
const stored = createLocalStore<Former | null>({
  key: "tarnwick.remote",
  read: (value) => value as Former | null,
  storage: () => sessionStorage,
  followOtherWindows: false,
});

/** For the next start of the application, which begins where this one has ended. */
const lastPlace = createLocalStore<{ host: string; folder: string } | null>({
  key: "tarnwick.remote.last",
  read: (value) => value as { host: string; folder: string } | null,
});
/** Until there is a tunnel nobody must get what is meant for the host. */
const NOWHERE = "http://127.0.0.1:1";

/** Opens the folder of the host as the window's workspace. */
export async function connectRemoteSsh(
  target: SshTarget,
  folder: string,
  onProgress: ReportProgress,
): Promise<RemoteConnection> {
  if (!isPtyAvailable())
    throw new Error("Remote-SSH requires the desktop app (PTY tunnel unavailable in the web build).");
  disconnectRemoteSsh();
  const tunnel = await openTunnel(target, onProgress);
  const path = await absoluteFolder(target, folder).catch((error: Error) => {
    closeTunnel(tunnel);
    onProgress({ phase: "error", message: error.message });
    throw error;
  });
  const address = folderAddress(target.label, path);
  leaveWorkspaceWithout(address);
  const connection = { target, folder: address, tunnel };
  use(connection);
  selectRepo(address);
  void watch(connection);
  onProgress({ phase: "ready", message: `Connected to ${target.label}` });
  return connection;
}

/** The server goes on, and so do the agents at work there. */
export function disconnectRemoteSsh(): void {
  if (getOrchestratorOverride()) selectRepo(null);
}

/** Whether the page or the application before this one worked on another computer: then this one goes on there. */
export function resumeRemoteSsh(): boolean {
  const former = stored.get();
  const last = lastPlace.get();
  const target = parseSshTarget(former?.host ?? last?.host ?? "");
  const folder = getHostRoot() || last?.folder;
  if (!target || !folder) return false;
  if (former) void closeLink(former.link);
  if (!getHostRoot()) setOrchestratorOverride(NOWHERE, folder);
  const connection = { target, folder, tunnel: null };
  state.set({ connection });
  selectRepo(folder);
  void watch(connection);
  return true;
}

async function absoluteFolder(target: SshTarget, folder: string): Promise<string> {
  const [, inHome, rest = ""] = /^(~)(?:\/(.*))?$/.exec(folder) ?? [];
  const place = inHome ? `"$HOME"/${quoteShellArg(rest)}` : quoteShellArg(folder);
  const output = await runSshCommand(target, `sh -c ${quoteShellArg(`cd ${place} && echo "folder:$(pwd)"`)}`);
  const path = /^folder:(\/.*)$/m.exec(output)?.[1];
  if (!path) throw new Error(`There is no folder ${folder} on ${target.label}.`);
  return path;
}

function use(connection: RemoteConnection & { tunnel: Tunnel }): void {
  const { target, folder, tunnel } = connection;
  stored.set({ host: target.raw, link: tunnel.link, server: tunnel.server });
  lastPlace.set({ host: target.raw, folder });
  state.set({ connection });
  setOrchestratorOverride(`http://127.0.0.1:${tunnel.localPort}`, folder);
}

function closeTunnel({ session, link }: Tunnel): void {
  session.kill();
  void closeLink(link);
}

let resting = new AbortController();
/** Whoever has mended what was in the way needn't wait. */
export const reconnectNow = (): void => resting.abort();

function restUntilOnline(ms: number): Promise<unknown> {
  const rest = new AbortController();
  resting = rest;
  window.addEventListener("online", () => rest.abort(), { signal: rest.signal });
  return wait(ms, rest.signal).finally(() => rest.abort());
}

/** Brings the tunnel back as often as it breaks, until the window leaves the host. */
async function watch({ target, folder, tunnel }: RemoteConnection): Promise<void> {
  const isOver = () => {
    const now = getRemoteConnection();
    return now?.target !== target || now.folder !== folder;
  };
  let rest = 1000;
  let current = tunnel;
  while (!isOver()) {
    if (current) {
      await Promise.race([current.ended, wait(CHECK_MS)]);
      if (isOver() || (await checkOrchestratorHealth()) || (await checkOrchestratorHealth())) continue;
      if (isOver()) return;
      closeTunnel(current);
      current = null;
      state.set({ connection: { target, folder, tunnel: null } });
    }
    current = await openTunnel(target, () => {}, stored.get()?.server).catch((error: unknown) => {
      if (!isOver()) state.set({ connection: { target, folder, tunnel: null, trouble: messageOf(error) } });
      return null;
    });
    if (isOver()) {
      if (current) closeTunnel(current);
      return;
    }
    if (current) {
      rest = 1000;
      use({ target, folder, tunnel: current });
      if (getWorkspaceRoot()) selectRepo(getWorkspaceRoot());
    } else {
      await restUntilOnline(rest);
      rest = Math.min(rest * 2, LONGEST_REST_MS);
    }
  }
}

// Whatever brings the window back to this computer ends the connection.
onOrchestratorOverrideChanged((override) => {
  const { connection } = state.get();
  if (override || !connection) return;
  if (connection.tunnel) closeTunnel(connection.tunnel);
  stored.set(null);
  lastPlace.set(null);
  state.set({ connection: null });
});
