/**
 * Runs one local service for this shell: finds one that already answers, replaces one of another build,
 * starts one when none answers, starts it again when it dies, and ends the one it started.
 *
 * There is never more than one child at a time, and none once `stop` was called.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { closeSync, mkdirSync, openSync, readFileSync, writeSync } from "node:fs";
import { getCompileCacheDir } from "node:module";
import path from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { withoutProxyToSelf } from "../system/childEnv.ts";
import { splitEnvironment } from "../system/handedSecrets.ts";
import { holdPort } from "../system/heldPort.ts";
import { HOPELESS_EXIT } from "../system/hopeless.ts";
import type { ServiceAddress } from "./serviceAddress.ts";
import { probeHealth, probeIdentity } from "./serviceIdentity.ts";

export interface ServiceLaunch {
  cmd: string;
  args: string[];
  cwd: string;
}

export interface ServiceSpec {
  /** Names the service in messages, and its log. */
  name: string;
  address: ServiceAddress;
  /** The instance of the application that the service belongs to. */
  instance: string;
  /** "" when builds are not told apart. */
  expectedBuild: string;
  /** null when there is nothing to start. */
  resolveLaunch: () => ServiceLaunch | null;
  /** Asked right before the service starts; laid over the shell's own environment. */
  environment: () => Record<string, string>;
  logFile: string;
  /** Told why the service doesn't run, in its own last words; null once it does. */
  onTrouble?: ((words: string | null) => void) | undefined;
}

export interface ServiceSupervisor {
  /** Completes when the service answers, when waiting is given up, or when there is nothing to do. */
  start(): Promise<void>;
  /** Starts the running child afresh, with a new environment; a service that isn't ours stays as it is. */
  restart(): Promise<void>;
  /** Ends our child for good; resolves when it is gone. */
  stop(): Promise<void>;
}

const GOODBYE_ROUNDS = 20;
const GOODBYE_PAUSE_MS = 150;
const HEALTH_ROUNDS = 200;
const HEALTH_PAUSE_MS = 100;
const REUSE_RECHECK_MS = 4000;
const FIRST_RETRY_MS = 250;
/** The last retry comes half a minute after the first death. */
const MAX_RETRIES = 7;
/** A service that ran this long has proved that it can. */
const STEADY_MS = 60_000;

export function createServiceSupervisor(spec: ServiceSpec): ServiceSupervisor {
  const tag = `[${spec.name}]`;
  const { base } = spec.address;
  let { port } = spec.address;
  let child: ChildProcess | null = null;
  /** The child that has answered. */
  let healthy: ChildProcess | null = null;
  let stopped = false;
  let restarting: Promise<void> | null = null;
  let timer: NodeJS.Timeout | undefined;
  let retries = 0;
  let isInTrouble = false;

  function tellTrouble(words: string | null): void {
    if (words) console.error(`${tag} can't start: ${words}`);
    if (words || isInTrouble) spec.onTrouble?.(words);
    isInTrouble = words !== null;
  }

  async function start(): Promise<void> {
    if (stopped || child) return;
    if (!port) {
      if (await isServed()) return startLater(REUSE_RECHECK_MS);
      if (stopped || child) return;
      const { hostname, port: number } = new URL(base);
      port ??= holdPort(hostname, Number(number) || 80);
    }
    const launch = spec.resolveLaunch();
    if (!launch) {
      console.warn(`${tag} no launch script/binary found — leaving the manual hint in place`);
      return;
    }
    const started = spawnChild(launch);
    if (started) await waitUntilHealthy(started);
  }

  /** Whether a service answers that isn't ours to replace. */
  async function isServed(): Promise<boolean> {
    const found = await probeIdentity(base);
    if (!found.ok) return false;
    // The service was left over when its shell was killed.
    const isLeftOver = found.instance === spec.instance;
    const isStale =
      !found.instance && spec.expectedBuild && found.build && found.build !== spec.expectedBuild;
    if (!isLeftOver && !isStale) return true;
    console.warn(
      isLeftOver
        ? `${tag} ${base} is still served for an earlier start — restarting`
        : `${tag} stale ${spec.name} on ${base} (build ${found.build} != ${spec.expectedBuild}) — restarting`,
    );
    if (found.pid !== undefined && found.pid > 1) await dismiss(found.pid);
    return false;
  }

  function startLater(ms: number): void {
    clearTimeout(timer);
    if (!stopped) timer = setTimeout(() => void start(), ms).unref();
  }

  /** Answers whether the service is tried again. */
  function comeBack(ranMs: number, code: number | null): boolean {
    if (ranMs > STEADY_MS) retries = 0;
    if (retries < MAX_RETRIES && code !== HOPELESS_EXIT) {
      startLater(FIRST_RETRY_MS * 2 ** retries);
      retries += 1;
      return true;
    }
    console.error(`${tag} stays away; see ${spec.logFile}`);
    port?.refuse();
    return false;
  }

  async function dismiss(pid: number): Promise<void> {
    signal(() => process.kill(pid, "SIGTERM"));
    for (let round = 0; round < GOODBYE_ROUNDS && !stopped; round++) {
      if (!(await probeHealth(base))) return;
      await pause(GOODBYE_PAUSE_MS);
    }
  }

  function spawnChild(launch: ServiceLaunch): ChildProcess | null {
    let log: number | undefined;
    try {
      mkdirSync(path.dirname(spec.logFile), { recursive: true });
      log = openSync(spec.logFile, "a", 0o600);
      const begin = `--- ${new Date().toISOString()} starting ${spec.name} ---\n`;
      writeSync(log, `\n${begin}`);
      const { env, hand } = splitEnvironment({
        ...withoutProxyToSelf(process.env),
        ...compileCache(),
        ...port?.environment,
        ...spec.environment(),
        TARNWICK_INSTANCE: spec.instance,
        TARNWICK_PARENT_PID: String(process.pid),
      });
      const started = spawn(launch.cmd, launch.args, {
        cwd: launch.cwd,
        env,
        // The service writes straight to the file, so that it never depends on this process for its output.
        stdio: ["pipe", log, log, ...(port?.sockets ?? [])],
      });
      if (started.stdin) hand(started.stdin);
      child = started;
      const startedAt = Date.now();
      const forget = (code: number | null = null) => {
        // A service that was told to end is forgotten already, and its successor may have started.
        if (child !== started) return;
        child = null;
        const comesBack = comeBack(Date.now() - startedAt, code);
        if (healthy === started) return;
        const words = lastWords(spec.logFile, begin);
        tellTrouble(
          comesBack ? words : `${words.replace(/\.?$/, ".")} Once that is mended, start Tarnwick again.`,
        );
      };
      started.once("exit", (code, reason) => {
        if (child === started) console.warn(`${tag} ended unasked (${reason ?? `code ${code}`})`);
        forget(code);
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
      if (await probeHealth(base)) {
        if (child !== started) return;
        healthy = started;
        console.log(`${tag} healthy on ${base}`);
        return tellTrouble(null);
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
    const patience = setTimeout(
      () => signal(() => ending.kill("SIGKILL")),
      GOODBYE_ROUNDS * GOODBYE_PAUSE_MS,
    );
    await exited.catch(() => {});
    clearTimeout(patience);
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
    clearTimeout(timer);
    await Promise.all([endChild(), restarting]);
    port?.release();
  }

  return { start, restart, stop };
}

/** The reason for an end that came before the service ever answered: its own sentence, or the error that ended it. */
function lastWords(logFile: string, begin: string): string {
  const text = readFileSync(logFile, "utf8").split(begin).at(-1) ?? "";
  const lines = text.split("\n").filter((line) => line.trim());
  const own = lines.findLast((line) => /^\[[\w-]+\] /.test(line));
  const error = lines.find((line) => /^\s*(?:Uncaught )?\w*Error\b.*: /.test(line));
  return (own ?? error ?? lines.at(-1) ?? "It ended without a word.").replace(/^\[[\w-]+\] /, "").trim();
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
