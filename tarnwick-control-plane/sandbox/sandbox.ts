/**
 * A place for programs that nobody has looked at: they see a folder of their own and the system's programs, reach the
 * listed hosts only, and end with the sandbox, whatever they started.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, mkdtempSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import http, { type Server } from "node:http";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import path from "node:path";
import type { MachineSize } from "../../src/lib/cloudRuns/records.ts";
import { isAlive } from "../../system/processes.ts";
import { roomIn } from "../shared/disk.ts";
import { createEgressProxy, type EgressRules } from "./egress.ts";
import { CHANNEL_FD, DOORS_VARIABLE, MARK_VARIABLE } from "./keeperMessages.ts";
import { canLimit, limitCommand } from "./machine.ts";
import { ownPrograms } from "./ownPrograms.ts";
import { connectPrograms, type RunOptions, type RunResult } from "./programs.ts";
import { findToolchains, pathInside } from "./toolchains.ts";
import { canClose, compiledVariables, INSIDE, OWN_FOLDERS, wallArguments } from "./walls.ts";

export { canClose, canLimit };

export interface SandboxOptions {
  /** Outlives the sandbox: the next one finds what this one has left in it. */
  folder: string;
  egress: EgressRules;
  /** Services of the control plane for the programs inside, each at a port of its own. */
  doors?: Record<string, http.RequestListener>;
  /** Folders outside that may be read. */
  readable?: readonly string[];
  /** Folders that mustn't be seen, even if they lie among the system's programs. */
  hidden?: readonly string[];
  /** Held only where `canLimit` says so. */
  machine?: MachineSize;
  /** Of the processors, in percent of what any other program gets. */
  cpuShare?: number;
  /** Loaded by our own programs inside before they begin, where the sandbox is closed. */
  library?: string;
  /** Room on the disk, in bytes, that the programs leave to everything else. */
  keepFree?: number;
  /** Variables of every program. */
  environment?: Record<string, string>;
}

export interface Sandbox {
  /** False where the computer can't hold the limits: the programs then have the control plane's own rights. */
  isClosed: boolean;
  /** Folders as the programs inside name them. */
  home: string;
  work: string;
  tmp: string;
  /** Where the doors are inside, as "http://127.0.0.1:<port>". */
  doors: Record<string, string>;
  /** Variables with which our own programs start sooner. */
  compiled: Record<string, string>;
  run(program: string, args: readonly string[], options?: RunOptions): Promise<RunResult>;
  /** Ends all programs inside. */
  close(): Promise<void>;
}

const FETCH = path.join(import.meta.dirname, "fetchThroughProxy.cjs");
const END_MS = 1000;
const LOOK_AT_DISK_MS = 1000;
const KEEP_FREE = 2 * 1024 ** 3;
const NETWORK = "network";
const DOORS = "tarnwick-doors-";
/** At each door. This process can hold only so many, for everybody. */
const MOST_CONNECTIONS = 256;

/** Of processes that were killed. */
export async function removeLeftDoors(): Promise<void> {
  for (const name of await readdir(tmpdir())) {
    const pid = name.startsWith(DOORS) && Number.parseInt(name.slice(DOORS.length), 10);
    if (pid && !isAlive(pid)) await rm(path.join(tmpdir(), name), { recursive: true, force: true });
  }
}

const SYSTEM_CERTIFICATES = "/etc/ssl/certs/ca-certificates.crt";

/** Node.js brings a list of its own, on which a company's authority isn't. */
const companyCertificates = (): Record<string, string> =>
  existsSync(SYSTEM_CERTIFICATES) ? { NODE_EXTRA_CA_CERTS: SYSTEM_CERTIFICATES } : {};

export async function openSandbox(options: SandboxOptions): Promise<Sandbox> {
  const { folder, egress, doors = {}, readable = [], hidden = [], environment = {}, library } = options;
  const isClosed = canClose();
  const { keeper: entry } = await ownPrograms();
  for (const name of OWN_FOLDERS) mkdirSync(path.join(folder, name), { recursive: true, mode: 0o700 });
  const placeOf = (name: keyof typeof INSIDE, outside: string) => (isClosed ? INSIDE[name] : outside);
  const home = placeOf("home", path.join(folder, "home"));
  const work = placeOf("work", path.join(folder, "work"));
  const tmp = placeOf("tmp", path.join(folder, "tmp"));

  // Not below the folder: the name of a socket can't be long.
  const sockets = mkdtempSync(path.join(tmpdir(), `${DOORS}${process.pid}-`));
  const servers: Record<string, Server> = { ...(isClosed && { [NETWORK]: createEgressProxy(egress) }) };
  for (const [name, listener] of Object.entries(doors)) servers[name] = http.createServer(listener);
  for (const server of Object.values(servers)) server.maxConnections = MOST_CONNECTIONS;
  const names = Object.keys(servers);
  await Promise.all(
    names.map((name) => once((servers[name] as Server).listen(path.join(sockets, name)), "listening")),
  );

  const inside = placeOf("doors", sockets);
  const toolchains = isClosed ? findToolchains() : [];
  const base: Record<string, string> = {
    HOME: home,
    PATH: [
      path.join(home, ".local/bin"),
      ...(isClosed ? pathInside(toolchains) : [process.env.PATH ?? ""]),
      path.dirname(process.execPath),
    ].join(":"),
    LANG: "C.UTF-8",
    TMPDIR: tmp,
    USER: "agent",
    [MARK_VARIABLE]: path.basename(sockets),
  };
  const compiled = isClosed ? compiledVariables() : {};
  const command = [process.execPath, entry];
  const seen = [...readable, path.dirname(entry)];
  const toolParts = toolchains.flatMap(({ parts }) => parts);
  const walls = isClosed
    ? ["bwrap", ...wallArguments({ folder, doors: sockets, readable: seen, hidden, toolParts, library })]
    : [];
  const limited = limitCommand(options.machine, [...walls, ...command], options.cpuShare);
  const [program = "", ...args] = limited.command;
  const keeper = spawn(program, args, {
    cwd: isClosed ? "/" : path.join(folder, "work"),
    env: {
      ...base,
      ...compiled,
      [DOORS_VARIABLE]: JSON.stringify(
        Object.fromEntries(names.map((name) => [name, path.join(inside, name)])),
      ),
    },
    // Not Node's own channel: a program inside can get hold of it, and nonsense there would end this process.
    stdio: ["ignore", "ignore", "pipe", "pipe"],
  });
  const channel = keeper.stdio[CHANNEL_FD] as Socket;
  const ended = new Promise<void>((resolve) => {
    keeper.once("error", () => resolve());
    keeper.once("exit", () => resolve());
  });
  const end = async () => {
    // Its keeper ends everything. Killed at once, it would leave programs that live a moment longer.
    channel.destroy();
    const insist = setTimeout(() => keeper.kill("SIGKILL"), END_MS);
    for (const server of Object.values(servers)) {
      server.close();
      server.closeAllConnections();
    }
    await ended;
    clearTimeout(insist);
    await limited.remove();
    await rm(sockets, { recursive: true, force: true });
  };

  let ending: Promise<void> | undefined;
  const close = () => {
    ending ??= end();
    return ending;
  };

  try {
    const programs = connectPrograms(channel);
    const ports = await Promise.race([programs.ports, failureOf(keeper, ended)]);
    const keepFree = options.keepFree ?? KEEP_FREE;
    const watch = setInterval(() => {
      if (existsSync(folder) && roomIn(folder) < keepFree)
        programs.end("The computer's disk is almost full, so the run's programs were ended.");
    }, LOOK_AT_DISK_MS);
    void ended.then(() => clearInterval(watch));
    const addresses = Object.fromEntries(
      Object.entries(ports).map(([name, port]) => [name, `http://127.0.0.1:${port}`]),
    );
    const { [NETWORK]: proxy, ...inner } = addresses;
    const variables = {
      ...base,
      ...companyCertificates(),
      ...(proxy && proxyVariables(proxy)),
      ...environment,
    };
    const run: Sandbox["run"] = (program, args, { cwd = work, environment: own, ...others } = {}) =>
      programs.run(program, args, { ...others, cwd, environment: { ...variables, ...own } });
    const ownVariables = {
      ...compiled,
      ...(isClosed && library && { LD_PRELOAD: library }),
    };
    return { isClosed, home, work, tmp, doors: inner, compiled: ownVariables, run, close };
  } catch (error) {
    await close();
    throw error;
  }
}

/** Programs know them in small or capital letters. */
function proxyVariables(proxy: string): Record<string, string> {
  const values = { http_proxy: proxy, https_proxy: proxy, no_proxy: "localhost,127.0.0.1,::1" };
  const capitals = Object.entries(values).map(([name, value]) => [name.toUpperCase(), value]);
  const forNode = { NODE_USE_ENV_PROXY: "1", NODE_OPTIONS: `--require=${JSON.stringify(FETCH)}` };
  return { ...values, ...Object.fromEntries(capitals), ...forNode };
}

async function failureOf(keeper: ChildProcess, ended: Promise<void>): Promise<never> {
  let complaint = "";
  keeper.stderr?.on("data", (text: Buffer) => {
    if (complaint.length < 4000) complaint += text;
  });
  await ended;
  throw new Error(`The sandbox can't be opened. ${complaint.trim()}`.trim());
}
