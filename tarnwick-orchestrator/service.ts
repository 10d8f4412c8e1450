import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import { createAdaptorServer } from "@hono/node-server";
import { type WebSocket, WebSocketServer } from "ws";
import { clearUnfinishedWrites } from "../system/atomicFile.ts";
import { isMissingAddress } from "../system/heldPort.ts";
import { KEEP_ALIVE_MS } from "../system/keepAlive.ts";
import { createSafeStorage } from "../system/safeStorage.ts";
import { ServicePackage } from "../system/servicePackage.ts";
import { refuseOtherUsers } from "../system/tcpOwner.ts";
import { PageProxy } from "./browser/pageProxy.ts";
import { ChangeRecorder } from "./changes/changeRecorder.ts";
import { KeptFiles } from "./changes/keptFiles.ts";
import { CodeIndexes } from "./codeIndex/codeIndexes.ts";
import { createApp } from "./http/app.ts";
import { SIGN_IN_PATH } from "./http/mcpRoutes.ts";
import { LanguageServers } from "./languages/languageServers.ts";
import { McpRuntime } from "./mcp/runtime.ts";
import { MemoryStore } from "./memory/memoryStore.ts";
import { ModelClient } from "./model/modelClient.ts";
import { AllowedCommands } from "./permissions/allowedCommands.ts";
import { HostLinks } from "./remote/hostLinks.ts";
import { Hider } from "./secretForms.ts";
import { SessionStore } from "./sessions/sessionStore.ts";
import type { ListenAddress, ServiceSettings } from "./settings.ts";
import { keepLooksIn } from "./workspace/gitLooks.ts";
import { killAllGroups } from "./workspace/processGroups.ts";
import { ProjectPrograms } from "./workspace/projectPrograms.ts";
import { WorkspaceRoots } from "./workspace/roots.ts";

/** Tests run on a faster clock. */
export interface ServiceClock {
  keepAliveMs: number;
  firstRetryMs: number;
}

const CLOCK: ServiceClock = { keepAliveMs: 30_000, firstRetryMs: 1000 };

const DAY_MS = 24 * 60 * 60_000;

export interface Service {
  port: number;
  /** Since somebody has asked it for anything, or an agent was at work. */
  unusedMs: () => number;
  /** Takes no more requests at once, then ends what runs. */
  stop: () => Promise<void>;
}

/** False on a computer without that one of the two loopback addresses. */
function listen(server: Server, address: ListenAddress): Promise<boolean> {
  return new Promise((resolve, reject) => {
    server.once("error", (error) => (isMissingAddress(error) ? resolve(false) : reject(error)));
    server.listen(address, () => resolve(true));
  });
}

export async function startService(settings: ServiceSettings, clock: ServiceClock = CLOCK): Promise<Service> {
  const { dataDir, firstRoot, modelsUrl, modelsToken, cloud, origins, build, instance } = settings;
  await clearUnfinishedWrites(path.join(dataDir, "unfinished"));
  keepLooksIn(path.join(dataDir, "looks"));
  const roots = await WorkspaceRoots.load(firstRoot, path.join(dataDir, "roots.json"));
  const memory = new MemoryStore(path.join(dataDir, "memory"));
  let port = 0;
  const mcp = new McpRuntime({
    dataDir,
    secretsFile: settings.secretsFile,
    userStorage: createSafeStorage("Tarnwick"),
    ownStorage: createSafeStorage("Tarnwick agent service"),
    redirectUrl: () => `http://127.0.0.1:${port}${SIGN_IN_PATH}`,
    lastShown: (folder) => roots.lastShown(folder),
  });
  const languages = new LanguageServers(path.join(dataDir, "languages"));
  const pages = new PageProxy({ origins, preferredPort: () => port + 1 });
  const hostLinks = new HostLinks({ url: modelsUrl, token: modelsToken }, cloud);
  const codeIndexes = new CodeIndexes(cloud);
  const kept = new KeptFiles(path.join(dataDir, "kept-files"));
  const changes = new ChangeRecorder(kept, path.join(dataDir, "indexes"));
  const services = {
    model: new ModelClient(modelsUrl, modelsToken),
    memory,
    changes,
    allowedCommands: new AllowedCommands(path.join(dataDir, "allowed-commands.json")),
    mcp,
    hider: new Hider(),
    firstRetryMs: clock.firstRetryMs,
  };
  const sessions = new SessionStore(path.join(dataDir, "sessions"), services, roots);
  const app = createApp({
    origins,
    build,
    instance,
    roots,
    memory,
    kept,
    changes,
    mcp,
    languages,
    pages,
    hostLinks,
    servicePackage: new ServicePackage(path.join(dataDir, "package")),
    dataDir,
    sessions,
    codeIndexes,
    projectPrograms: new ProjectPrograms(path.join(dataDir, "project-programs")),
    keepAliveMs: clock.keepAliveMs,
  });
  const sockets = new WebSocketServer({ noServer: true });
  const servers: Server[] = [];
  let usedAt = Date.now();
  for (const address of settings.addresses) {
    const server = createAdaptorServer({ fetch: app.fetch, websocket: { server: sockets } }) as Server;
    server.on("connection", refuseOtherUsers);
    server.on("request", () => {
      usedAt = Date.now();
    });
    server.keepAliveTimeout = KEEP_ALIVE_MS;
    const place = "fd" in address ? address : { ...address, port: address.port || port };
    if (!(await listen(server, place))) continue;
    servers.push(server);
    port = (server.address() as AddressInfo).port;
  }
  if (servers.length === 0) throw new Error("None of the addresses to listen on exists on this computer.");
  const removeOldFiles = () =>
    changes.removeOld().catch((error: unknown) => console.warn("Old files could not be removed.", error));
  void removeOldFiles();
  // Some computers are never switched off.
  const cleaning = setInterval(removeOldFiles, DAY_MS).unref();
  sessions.removeOld().catch((error: unknown) => console.warn("Old sessions could not be removed.", error));

  const stop = async () => {
    clearInterval(cleaning);
    for (const server of servers) server.close();
    codeIndexes.stopAll();
    await Promise.all([
      sessions.stop(),
      mcp.stopAll(),
      languages.stopAll(),
      pages.stopAll(),
      hostLinks.closeAll(),
    ]);
    for (const socket of sockets.clients as Set<WebSocket>) socket.close(1001);
    killAllGroups();
    for (const server of servers) server.closeAllConnections();
  };
  const unusedMs = () => {
    if (!sessions.areAtRest) usedAt = Date.now();
    return Date.now() - usedAt;
  };
  return { port, unusedMs, stop };
}
