/**
 * The service's program on a computer that is reached over SSH. Each computer that connects has a service of its own
 * here, under the id that it keeps: own conversations, port and way to its models. "start <id> <port>" leaves a running
 * service behind and prints where it is; the service itself is this program again.
 */
import { spawn } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { openGuardedPort } from "../../system/guardedPort.ts";
import { type HeldPort, holdPort } from "../../system/heldPort.ts";
import { isOwnListener } from "../../system/tcpOwner.ts";

interface Running {
  pid: number;
  port: number;
}
interface ServiceRecord extends Running {
  /** The name of its folder of programs. */
  version: string;
}

const START_MS = 20_000;
const POLL_MS = 100;
const DAY_MS = 24 * 60 * 60_000;
const [task, id = "", preferredPort] = process.argv.slice(2);
if (!/^\w+$/.test(id)) throw new Error("Name the computer that connects.");

/** The programs of this version, for all computers that have the same. */
const version = path.basename(path.dirname(process.argv[1] ?? ""));
const shared = path.join(homedir(), ".tarnwick-server");
const computers = path.join(shared, "computers");
const own = path.join(computers, id);
const models = path.join(own, "models.sock");
const recordIn = (folder: string) => path.join(folder, "server.json");

interface Health {
  pid: number;
  build?: string;
  isAtWork?: boolean;
}

/** What answers at the place; null when that isn't this user's service. */
async function healthAt({ pid, port }: Running): Promise<Health | null> {
  try {
    const reply = await fetch(`http://127.0.0.1:${port}/health`, { signal: AbortSignal.timeout(2000) });
    const health = (await reply.json()) as Health;
    return health.pid === pid && isOwnListener(port) ? health : null;
  } catch {
    return null;
  }
}

function readRecord(folder: string): ServiceRecord | null {
  try {
    return JSON.parse(readFileSync(recordIn(folder), "utf8")) as ServiceRecord;
  } catch {
    return null;
  }
}

/** Written by the computer before it sends anything, so that nobody removes what it is about to start. */
function readWanted(folder: string): string | null {
  try {
    return readFileSync(path.join(folder, "version"), "utf8").trim();
  } catch {
    return null;
  }
}

/** Another computer may start a service at this very moment, and would like the same port. */
async function holdFreePort(preferred: number): Promise<HeldPort> {
  const wanted = holdPort("127.0.0.1", preferred);
  if (wanted && (await wanted.isSafe)) return wanted;
  wanted?.release();
  const other = holdPort("127.0.0.1", 0);
  if (!other) throw new Error("There is no free port.");
  return other;
}

/** Each takes some 170 MB. One stays as long as any computer uses or wants it; what is being unpacked is named longer. */
function removeUnusedVersions(): void {
  const folders = readdirSync(computers).map((name) => path.join(computers, name));
  const used = folders.flatMap((folder) => [readRecord(folder)?.version, readWanted(folder)]);
  for (const name of readdirSync(shared))
    if (/-[0-9a-f]{12}$/.test(name) && name !== version && !used.includes(name))
      rmSync(path.join(shared, name), { recursive: true, force: true });
}

async function end(former: Running): Promise<void> {
  process.kill(former.pid, "SIGTERM");
  for (let tries = 0; tries < 50 && (await healthAt(former)); tries++) await pause(POLL_MS);
}

/** Earlier versions had one service for all computers: the first that comes takes over what it has left. */
async function takeOverShared(): Promise<void> {
  const former = readRecord(shared);
  if (!former || existsSync(path.join(own, "data"))) return;
  if (await healthAt(former)) await end(former);
  mkdirSync(own, { recursive: true, mode: 0o700 });
  renameSync(path.join(shared, "data"), path.join(own, "data"));
  rmSync(recordIn(shared));
}

async function start(): Promise<ServiceRecord> {
  await takeOverShared();
  mkdirSync(own, { recursive: true, mode: 0o700 });
  const former = readRecord(own);
  const health = former && (await healthAt(former));
  if (former && health) {
    // This computer may have another version now, but two services would write the same files: that has to wait until
    // a connection finds no agent at work.
    if (health.build === version || health.isAtWork) return former;
    await end(former);
  }
  const { port, sockets, environment } = await holdFreePort(Number(preferredPort) || 0);
  const logFile = path.join(own, "server.log");
  const log = openSync(logFile, "w", 0o600);
  const child = spawn(process.execPath, [process.argv[1] ?? "", "serve", id], {
    cwd: homedir(),
    detached: true,
    stdio: ["ignore", log, log, ...sockets],
    env: { ...process.env, ...environment },
  });
  child.unref();
  const running = { pid: child.pid ?? 0, port, version };
  for (const deadline = Date.now() + START_MS; Date.now() < deadline; await pause(POLL_MS)) {
    if (await healthAt(running)) {
      writeFileSync(recordIn(own), JSON.stringify(running), { mode: 0o600 });
      removeUnusedVersions();
      return running;
    }
    if (child.exitCode !== null) break;
  }
  throw new Error(readFileSync(logFile, "utf8").trim() || "It doesn't answer.");
}

async function serve(): Promise<void> {
  // The connected window brings the way to its models along; agents that outlive it wait for the next one.
  const door = await openGuardedPort(0, models);
  process.env.OSTREL_MODELS_URL = `http://127.0.0.1:${door.port}`;
  process.env.TARNWICK_CLOUD_URL = process.env.OSTREL_MODELS_URL;
  process.env.TARNWICK_CLOUD_TOKEN = "added by the window's computer";
  process.env.TARNWICK_ORCH_BUILD = version;
  process.env.TARNWICK_ORCH_DATA = path.join(own, "data");
  process.env.TARNWICK_ORCH_REST_MS ??= String(DAY_MS);
  await import("../main.ts");
}

if (task === "start") {
  try {
    console.log(`__tw_up__ ${JSON.stringify({ ...(await start()), models })}`);
    process.exit(0);
  } catch (error) {
    console.error((error as Error).message);
    process.exit(1);
  }
} else await serve();
