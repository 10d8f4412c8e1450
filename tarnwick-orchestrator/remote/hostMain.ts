/**
 * The service's program on a computer that is reached over SSH. "start" leaves a running service behind and prints
 * where it is; the service itself is this program again.
 */
import { spawn } from "node:child_process";
import { mkdirSync, openSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { homedir } from "node:os";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { openGuardedPort } from "../../system/guardedPort.ts";
import { isOwnListener } from "../../system/tcpOwner.ts";

interface Running {
  pid: number;
  port: number;
}

const START_MS = 20_000;
const POLL_MS = 100;
/** The folder of this version; beside it lies what all versions share. */
const ownFolder = path.dirname(process.argv[1] ?? "");
const version = path.basename(ownFolder);
const shared = path.join(homedir(), ".tarnwick-server");
const record = path.join(shared, "server.json");
const logFile = path.join(ownFolder, "server.log");

/** The build that answers at the place; null when that isn't this user's service. */
async function buildAt({ pid, port }: Running): Promise<string | null> {
  try {
    const reply = await fetch(`http://127.0.0.1:${port}/health`, { signal: AbortSignal.timeout(2000) });
    const health = (await reply.json()) as { pid?: number; build?: string };
    return health.pid === pid && isOwnListener(port) ? (health.build ?? "") : null;
  } catch {
    return null;
  }
}

function readRecord(): Running | null {
  try {
    return JSON.parse(readFileSync(record, "utf8")) as Running;
  } catch {
    return null;
  }
}

async function freePort(preferred: number): Promise<number> {
  const tryPort = (port: number) =>
    new Promise<number>((resolve, reject) => {
      const server = createServer().once("error", reject);
      server.listen(port, "127.0.0.1", () => {
        const { port: free } = server.address() as AddressInfo;
        server.close(() => resolve(free));
      });
    });
  return tryPort(preferred).catch(() => tryPort(0));
}

/** Each takes some 170 MB. What is still being unpacked has a longer name. */
function removeOtherVersions(): void {
  for (const name of readdirSync(shared))
    if (/-[0-9a-f]{12}$/.test(name) && name !== version)
      rmSync(path.join(shared, name), { recursive: true, force: true });
}

/** One service a user: two would write the same files. */
async function start(preferredPort: number): Promise<Running> {
  const former = readRecord();
  const build = former && (await buildAt(former));
  if (former && build === version) return former;
  if (former && build !== null) {
    process.kill(former.pid, "SIGTERM");
    for (let tries = 0; tries < 50 && (await buildAt(former)) !== null; tries++) await pause(POLL_MS);
  }
  mkdirSync(shared, { recursive: true, mode: 0o700 });
  const port = await freePort(preferredPort);
  const log = openSync(logFile, "w", 0o600);
  const child = spawn(process.execPath, [process.argv[1] ?? "", "serve"], {
    cwd: homedir(),
    detached: true,
    stdio: ["ignore", log, log],
    env: { ...process.env, PORT: String(port), BIND_ADDR: "127.0.0.1" },
  });
  child.unref();
  const running = { pid: child.pid ?? 0, port };
  for (const deadline = Date.now() + START_MS; Date.now() < deadline; await pause(POLL_MS)) {
    if ((await buildAt(running)) !== null) {
      writeFileSync(record, JSON.stringify(running), { mode: 0o600 });
      removeOtherVersions();
      return running;
    }
    if (child.exitCode !== null) break;
  }
  throw new Error(readFileSync(logFile, "utf8").trim() || "It doesn't answer.");
}

async function serve(): Promise<void> {
  // The connected window brings the way to its models along; agents that outlive it wait for the next one.
  const models = await openGuardedPort(0, path.join(shared, "models.sock"));
  process.env.OSTREL_MODELS_URL = `http://127.0.0.1:${models.port}`;
  process.env.TARNWICK_CLOUD_URL = process.env.OSTREL_MODELS_URL;
  process.env.TARNWICK_CLOUD_TOKEN = "added by the window's computer";
  process.env.TARNWICK_ORCH_BUILD = version;
  process.env.TARNWICK_ORCH_DATA = path.join(shared, "data");
  await import("../main.ts");
}

if (process.argv[2] === "start") {
  try {
    console.log(`__tw_up__ ${JSON.stringify(await start(Number(process.argv[3]) || 0))}`);
    process.exit(0);
  } catch (error) {
    console.error((error as Error).message);
    process.exit(1);
  }
} else await serve();
