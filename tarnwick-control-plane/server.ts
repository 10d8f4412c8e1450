/*
 * Starts the control plane and shuts it down again. The ports are listened on first, behind a door
 * that answers 503; then the database is opened and its lease taken, the services are built on it,
 * and at last the finished app is put behind the door. The services share one `base` with the
 * database, settings, jobs and vault. Closing ends connections and background work before the
 * database, which they may still be using.
 */
import { once } from "node:events";
import type { Server } from "node:http";
import type { ListenOptions } from "node:net";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { createAdaptorServer } from "@hono/node-server";
import { tryGetContext } from "hono/context-storage";
import { WebSocketServer } from "ws";
import { messageOf } from "../src/lib/messageOf.ts";
import type { Target } from "../src/lib/target.ts";
import { KEEP_ALIVE_MS } from "../system/keepAlive.ts";
import { refuseOtherUsers } from "../system/tcpOwner.ts";
import type { Account } from "./accounts/accounts.ts";
import { createApp, groups } from "./app.ts";
import { clockMigrations, createClock } from "./clock/clock.ts";
import { createCloudRuns } from "./cloud-runs/cloudRuns.ts";
import { createFileStore } from "./files/fileStore.ts";
import type { App, Services } from "./group.ts";
import { createHostedGit } from "./hosted-git/hostedGit.ts";
import { createJobs, jobMigrations } from "./jobs/jobs.ts";
import { createLiveHub } from "./live/hub.ts";
import { MAX_FRAME } from "./live/room.ts";
import { mailMigrations } from "./mail/incoming.ts";
import { createMail } from "./mail/mail.ts";
import { createTelemetry } from "./manage/observability/telemetry/telemetry.ts";
import { createModelGateway } from "./models/gateway.ts";
import { createKeptKeys, sealWrittenKeys } from "./models/keptKeys.ts";
import { createMediaGateway } from "./models/media/mediaGateway.ts";
import { createPracticeModel } from "./practice-model/practiceModel.ts";
import { itemMigrations } from "./rights/items.ts";
import { roleMigrations } from "./rights/roles.ts";
import { createSearcher } from "./search/searcher.ts";
import { type Settings, servesOneUser } from "./settings.ts";
import { answerMigrations } from "./shared/answerOnce.ts";
import { auditMigrations } from "./shared/audit.ts";
import { type Database, DataInUseError, type Migrations, openDatabase } from "./shared/database.ts";
import { DISK_FULL, isDiskFull } from "./shared/disk.ts";
import { newHumanCode, newId } from "./shared/ids.ts";
import { holdLease, leaseMigrations, takeLease } from "./shared/lease.ts";
import { openVault } from "./shared/vault.ts";
import { versionMigrations } from "./shared/versions.ts";
import { mayOpen } from "./targets.ts";

export interface ControlPlane {
  url: string;
  services: Services;
  app: App;
  /** Ends running replies as well. */
  close(): Promise<void>;
}

/** Tables that belong to no single group. */
const sharedTables = [
  answerMigrations,
  leaseMigrations,
  jobMigrations,
  clockMigrations,
  roleMigrations,
  itemMigrations,
  auditMigrations,
  mailMigrations,
  versionMigrations,
];

/**
 * Bounds the wait for another process to let go of the data, at most about 50 tries of 200 ms. A
 * full disk isn't bound by it.
 */
const LONGEST_ENDING_MS = 10_000;
const LOOK_AGAIN_MS = 200;
const LOOK_FOR_ROOM_MS = 2000;

/**
 * Node.js would break off whatever takes longer than five minutes to arrive, such as a large file. All but files and
 * what git sends has a limit of its own, in `receiveBody`. Without the one for all, Node.js sets none for headers.
 */
export const arrivalLimits = (headersMs = 60_000) => ({
  requestTimeout: 0,
  headersTimeout: headersMs,
  connectionsCheckingInterval: headersMs / 2,
});

/** `refreshSettings` takes over what the owner changed in the settings file since. */
export async function startControlPlane(
  settings: Settings,
  refreshSettings: () => void = () => {},
): Promise<ControlPlane> {
  const file = settings.dataFolder && path.join(settings.dataFolder, "control-plane.sqlite");
  const groupTables = groups.flatMap(({ migrations = [] }) => migrations);
  const { host, port, sockets } = settings;
  const places = sockets.length > 0 ? sockets : [{ host, port }];
  // A server's handler is fixed when it is created, long before there is an app, so the servers
  // get the door's.
  const door = createDoor();
  // Whoever can't have the port must not convert the data of the one that has it.
  const servers = await Promise.all(places.map((place) => listen(door.fetch, place, settings)));
  const me = newId("proc");
  // If the data can't be opened, the ports are given back before the error goes on; servers left
  // listening would also keep the process alive.
  const db = await openOnceFree(file, [...sharedTables, ...groupTables], me, door.say).catch((error) => {
    for (const server of servers) server.close();
    throw error;
  });
  const vault = openVault(settings.dataFolder);
  const modelKeys = createKeptKeys(settings, vault);
  // Not waited for: the start goes on meanwhile, and a failure is only logged.
  if (settings.dataFolder)
    sealWrittenKeys(settings.dataFolder, modelKeys).catch((error: Error) =>
      console.error(`[control-plane] A key in settings.json isn't in the keychain yet: ${error.message}`),
    );
  const models = createModelGateway(settings, modelKeys, createPracticeModel(), refreshSettings);
  // Known only once a port is. `address` and `ownAddress` read it when called, so a service that
  // called them while being built could get an empty string.
  let url = "";
  const base = {
    db,
    settings,
    jobs: createJobs(db),
    vault,
    firstAccountCode: newHumanCode(),
    mayOpen: (account: Account, target: Target) => mayOpen(db, account, target),
    address() {
      const request = tryGetContext()?.req;
      return settings.publicUrl ?? (request ? new URL(request.url).origin : url);
    },
    ownAddress: () => url,
  };
  const shared: Omit<Services, "runs"> = {
    ...base,
    models,
    modelKeys,
    media: createMediaGateway(settings, modelKeys),
    clock: createClock(db),
    live: createLiveHub(base),
    files: createFileStore(base),
    mail: createMail(base, refreshSettings),
    git: createHostedGit(base),
    telemetry: createTelemetry(settings.dataFolder),
    search: createSearcher(db, file),
  };
  const services: Services = { ...shared, runs: createCloudRuns(shared) };
  const app = createApp(services);
  const { jobs, clock, files, mail, git } = services;
  const endBackground = holdLease(db, me, [jobs, clock, files, mail, git, services.runs]);
  // With port 0 the system picks a free one, so the real one is asked of the first server. `typeof
  // null` is "object" too, hence the `?.` below.
  const address = servers[0]?.address();
  const openPort = typeof address === "object" ? address?.port : port;
  url = `http://${host.includes(":") ? `[${host}]` : host}:${openPort}`;
  door.open(app);
  return {
    url,
    services,
    app,
    async close() {
      const closed = servers.map((server) => once(server.close(), "close"));
      services.live.close();
      // Node.js leaves upgraded connections, such as WebSockets, out of this, and a server emits
      // "close" only when no connection remains.
      for (const server of servers) server.closeAllConnections();
      await Promise.all([endBackground(), ...closed]);
      await Promise.all([services.telemetry.close(), services.search.close()]);
      db.close();
    },
  };
}

/**
 * The process before this one may still be ending. Two at a time would not hear of each other's live documents and
 * messages. A full disk is waited out.
 */
async function openOnceFree(
  file: string | null,
  migrations: readonly Migrations[],
  holder: string,
  say: (words: string) => void,
): Promise<Database> {
  // Once set it stays set: retries slow down to one in 2 s, and the console gets one line instead
  // of one per try.
  let isFull = false;
  // The pause stands in the loop's last clause, so it comes before each new try, also after
  // `continue`. The deadline is fixed at the first try: if a full disk took longer than 10 s, data
  // found in use after that fails at once.
  for (
    const deadline = Date.now() + LONGEST_ENDING_MS;
    ;
    await pause(isFull ? LOOK_FOR_ROOM_MS : LOOK_AGAIN_MS)
  ) {
    try {
      const db = openDatabase(file, migrations, { holder });
      const other = takeLease(db, holder);
      // A lease held within this same process, though under another holder's name, doesn't stand
      // in the way.
      if (!other || other.pid === process.pid) return db;
      // Each try opens the database anew, so this one is closed first. The error thrown next lands
      // in the `catch` below, which decides between another try and giving up.
      db.close();
      throw new DataInUseError(
        `Tarnwick already runs with this data (process ${other.pid}). Use that one, or end it first.`,
      );
    } catch (error) {
      if (isDiskFull(error)) {
        // Whoever asks meanwhile reads this reason in the door's 503.
        say(DISK_FULL);
        if (!isFull) console.error(`[control-plane] ${messageOf(error)} It starts once there is room.`);
        isFull = true;
        continue;
      }
      if (!(error instanceof DataInUseError) || Date.now() > deadline) throw error;
    }
  }
}

/** Stands at the port from the first moment; what lies behind opens when it is ready. */
function createDoor() {
  // Looked up anew for each request, so that `open` switches all servers at once, without a
  // restart.
  let app: App | null = null;
  let words = "The server is starting.";
  return {
    say(reason: string) {
      words = reason;
    },
    open(ready: App) {
      app = ready;
    },
    fetch: ((...request) =>
      app?.fetch(...request) ?? Response.json({ detail: words }, { status: 503 })) satisfies App["fetch"],
  };
}

async function listen(
  fetch: App["fetch"],
  place: ListenOptions & { fd?: number },
  settings: Settings,
): Promise<Server> {
  // With `noServer`, the WebSocket server opens no port of its own and takes upgrades from this
  // HTTP server. `maxPayload` makes it end a connection that sends a larger message.
  const server = createAdaptorServer({
    fetch,
    serverOptions: { ...arrivalLimits(), keepAliveTimeout: KEEP_ALIVE_MS },
    websocket: { server: new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME }) },
  }) as Server;
  // Attached before listening begins, so that no connection arrives ahead of it.
  if (servesOneUser(settings)) server.on("connection", refuseOtherUsers);
  // `once` rejects on "error", so a port already in use makes the start fail here instead of
  // waiting forever.
  await once(server.listen(place), "listening");
  return server;
}
