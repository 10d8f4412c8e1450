/**
 * Runs one local service for this shell: finds one that already answers, replaces one of another build,
 * starts one when none answers, and ends the one it started.
 *
 * There is never more than one child at a time, and none once `stop` was called.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, mkdirSync, openSync, writeSync } from "node:fs";
import http from "node:http";
import https from "node:https";
import { getCompileCacheDir } from "node:module";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";

export interface ServiceLaunch {
  cmd: string;
  args: string[];
  cwd: string;
}

export interface ServiceSpec {
  /** Names the service in messages, and its log. */
  name: string;
  base: string;
  /** "" when builds are not told apart. */
  expectedBuild: string;
  /** null when there is nothing to start. */
  resolveLaunch: () => ServiceLaunch | null;
  /** Asked right before the service starts; laid over the shell's own environment. */
  environment: () => Record<string, string>;
  logFile: string;
}

export interface ServiceSupervisor {
  /** Completes when the service answers, when waiting is given up, or when there is nothing to do. */
  start(): Promise<void>;
  /** Starts the running child afresh, with a new environment; a service that isn't ours stays as it is. */
  restart(): Promise<void>;
  /** Ends our child for good; resolves when it is gone. */
  stop(): Promise<void>;
}

export interface ServiceIdentity {
  ok: boolean;
  build?: string;
  pid?: number;
}

const PROBE_TIMEOUT_MS = 1500;
const MAX_IDENTITY_LENGTH = 4096;
const GOODBYE_ROUNDS = 20;
const GOODBYE_PAUSE_MS = 150;
const HEALTH_ROUNDS = 200;
const HEALTH_PAUSE_MS = 100;
/** A service whose shell was killed ends by itself, but may still answer for a moment. */
const REUSE_RECHECK_MS = 4000;

export function createServiceSupervisor(spec: ServiceSpec): ServiceSupervisor {
  const tag = `[${spec.name}]`;
  let child: ChildProcess | null = null;
  let stopped = false;
  let restarting: Promise<void> | null = null;
  let recheck: NodeJS.Timeout | undefined;

  async function start(): Promise<void> {
    if (stopped || child) return;
    const found = await probeIdentity(spec.base);
    if (found.ok) {
      const isStale = spec.expectedBuild && found.build && found.build !== spec.expectedBuild;
      if (!isStale) return reuse();
      console.warn(
        `${tag} stale ${spec.name} on ${spec.base} (build ${found.build} != ${spec.expectedBuild}) — restarting`,
      );
      if (found.pid !== undefined && found.pid > 1) await dismiss(found.pid);
    }
    if (stopped || child) return;
    const launch = spec.resolveLaunch();
    if (!launch) {
      console.warn(`${tag} no launch script/binary found — leaving the manual hint in place`);
      return;
    }
    const started = spawnChild(launch);
    if (started) await waitUntilHealthy(started);
  }

  function reuse(): void {
    clearTimeout(recheck);
    recheck = setTimeout(async () => {
      if (!(await probeHealth(spec.base))) await start();
    }, REUSE_RECHECK_MS);
    recheck.unref();
  }

  async function dismiss(pid: number): Promise<void> {
    signal(() => process.kill(pid, "SIGTERM"));
    for (let round = 0; round < GOODBYE_ROUNDS && !stopped; round++) {
      if (!(await probeHealth(spec.base))) return;
      await pause(GOODBYE_PAUSE_MS);
    }
  }

  function spawnChild(launch: ServiceLaunch): ChildProcess | null {
    let log: number | undefined;
    try {
      mkdirSync(path.dirname(spec.logFile), { recursive: true });
      log = openSync(spec.logFile, "a", 0o600);
      writeSync(log, `\n--- ${new Date().toISOString()} starting ${spec.name} ---\n`);
      const started = spawn(launch.cmd, launch.args, {
        cwd: launch.cwd,
        env: {
          ...process.env,
          ...compileCache(),
          ...spec.environment(),
          TARNWICK_PARENT_PID: String(process.pid),
        },
        // The service writes straight to the file, so that it never depends on this process for its output.
        stdio: ["ignore", log, log],
      });
      child = started;
      // A predecessor may end after its successor has started.
      const forget = () => {
        if (child === started) child = null;
      };
      started.once("exit", (code, reason) => {
        console.warn(`${tag} exited (code=${code ?? "?"} signal=${reason ?? "?"})`);
        forget();
      });
      started.once("error", (error) => {
        console.error(`${tag} failed to spawn:`, error);
        forget();
      });
      return started;
    } catch (error) {
      console.error(`${tag} spawn error:`, error);
      return null;
    } finally {
      if (log !== undefined) closeSync(log);
    }
  }

  async function waitUntilHealthy(started: ChildProcess): Promise<void> {
    for (let round = 0; round < HEALTH_ROUNDS && child === started; round++) {
      if (await probeHealth(spec.base)) {
        if (child === started) console.log(`${tag} healthy on ${spec.base}`);
        return;
      }
      await pause(HEALTH_PAUSE_MS);
    }
  }

  /** Resolves when the child is gone, killed if it must be. */
  async function endChild(): Promise<void> {
    const ending = child;
    child = null;
    if (!ending || !isRunning(ending)) return;
    const exited = once(ending, "exit");
    signal(() => ending.kill("SIGTERM"));
    const timer = setTimeout(() => signal(() => ending.kill("SIGKILL")), GOODBYE_ROUNDS * GOODBYE_PAUSE_MS);
    await exited.catch(() => {});
    clearTimeout(timer);
  }

  function restart(): Promise<void> {
    if (restarting || !child) return restarting ?? Promise.resolve();
    restarting = endChild().then(() => {
      // From here on the next child is an ordinary one, which may itself be restarted.
      restarting = null;
      return start();
    });
    return restarting;
  }

  async function stop(): Promise<void> {
    stopped = true;
    clearTimeout(recheck);
    await Promise.all([endChild(), restarting]);
  }

  return { start, restart, stop };
}

/** The service keeps its compiled code where this process keeps its own, below a folder for the version. */
function compileCache(): Record<string, string> {
  const folder = getCompileCacheDir();
  return folder ? { NODE_COMPILE_CACHE: path.dirname(folder) } : {};
}

const isRunning = (child: ChildProcess) =>
  child.pid !== undefined && child.exitCode === null && child.signalCode === null;

/** The process may be gone already, or not ours to signal. */
function signal(send: () => void): void {
  try {
    send();
  } catch {}
}

export const probeHealth = async (base: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<boolean> =>
  (await probeIdentity(base, timeoutMs)).ok;

/** Asks the service who it is. Each probe has a connection of its own: a kept one outlives the listener. */
export function probeIdentity(base: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<ServiceIdentity> {
  return new Promise((resolve) => {
    const failed = () => resolve({ ok: false });
    const { get } = base.startsWith("https:") ? https : http;
    const request = get(`${base}/health`, { agent: false, timeout: timeoutMs }, (response) => {
      const status = response.statusCode ?? 500;
      let text = "";
      response.setEncoding("utf8");
      response.on("data", (chunk: string) => {
        if (text.length < MAX_IDENTITY_LENGTH) text += chunk;
      });
      response.on("end", () => resolve(status >= 200 && status < 300 ? parseIdentity(text) : { ok: false }));
      response.on("error", failed);
    });
    request.on("timeout", () => request.destroy());
    request.on("error", failed);
    request.on("close", failed);
  });
}

function parseIdentity(text: string): ServiceIdentity {
  try {
    const { build, pid } = JSON.parse(text);
    return {
      ok: true,
      ...(typeof build === "string" && { build }),
      ...(typeof pid === "number" && { pid }),
    };
  } catch {
    return { ok: true };
  }
}
