/**
 * A place for programs that nobody has looked at: they see a folder of their own and the system's programs, reach the
 * listed hosts only, and end with the sandbox, whatever they started.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import http, { type Server } from "node:http";
import { tmpdir } from "node:os";
import path from "node:path";
import type { MachineSize } from "../../src/lib/cloudRuns/records.ts";
import { createEgressProxy, type EgressRules } from "./egress.ts";
import { DOORS_VARIABLE, type FromKeeper, MARK_VARIABLE, type ToKeeper } from "./keeperMessages.ts";
import { canLimit, limitCommand } from "./machine.ts";
import { canClose, INSIDE, OWN_FOLDERS, ownNodeFolder, wallArguments } from "./walls.ts";

export { canClose, canLimit };

export interface SandboxOptions {
  /** Outlives the sandbox: the next one finds what this one has left in it. */
  folder: string;
  egress: EgressRules;
  /** Services of the control plane for the programs inside, each at a port of its own. */
  doors?: Record<string, http.RequestListener>;
  /** Folders outside that may be read. */
  readable?: readonly string[];
  /** Held only where `canLimit` says so. */
  machine?: MachineSize;
  /** Variables of every program. */
  environment?: Record<string, string>;
}

export interface RunOptions {
  cwd?: string;
  environment?: Record<string, string>;
  signal?: AbortSignal;
  onOutput?(text: string, stream: "stdout" | "stderr"): void;
  /** Handed the way to the program's standard input, which is closed without this. */
  onStart?(write: (text: string | null) => void): void;
}

export interface RunResult {
  code: number;
  /** Both streams as they came; only the last megabytes of much. */
  output: string;
  stdout: string;
}

export interface Sandbox {
  /** False where the computer can't hold the limits: the programs then have the control plane's own rights. */
  isClosed: boolean;
  /** Folders as the programs inside name them. */
  home: string;
  work: string;
  /** Where the doors are inside, as "http://127.0.0.1:<port>". */
  doors: Record<string, string>;
  run(program: string, args: readonly string[], options?: RunOptions): Promise<RunResult>;
  /** Ends all programs inside. */
  close(): Promise<void>;
}

const KEEPER = path.join(import.meta.dirname, "keeper.ts");
const ENDED_EARLY = "The run's machine ended unexpectedly. It may have had too little memory.";
const END_MS = 1000;
const NETWORK = "network";
const MOST_OUTPUT = 8 * 1024 * 1024;

export async function openSandbox(options: SandboxOptions): Promise<Sandbox> {
  const { folder, egress, doors = {}, readable = [], environment = {} } = options;
  const isClosed = canClose();
  for (const name of OWN_FOLDERS) mkdirSync(path.join(folder, name), { recursive: true, mode: 0o700 });
  const placeOf = (name: keyof typeof INSIDE, outside: string) => (isClosed ? INSIDE[name] : outside);
  const home = placeOf("home", path.join(folder, "home"));
  const work = placeOf("work", path.join(folder, "work"));

  // Not below the folder: the name of a socket can't be long.
  const sockets = mkdtempSync(path.join(tmpdir(), "tarnwick-doors-"));
  const servers: Record<string, Server> = { ...(isClosed && { [NETWORK]: createEgressProxy(egress) }) };
  for (const [name, listener] of Object.entries(doors)) servers[name] = http.createServer(listener);
  const names = Object.keys(servers);
  await Promise.all(
    names.map((name) => once((servers[name] as Server).listen(path.join(sockets, name)), "listening")),
  );

  const inside = placeOf("doors", sockets);
  const ownNode = isClosed && ownNodeFolder();
  const base: Record<string, string> = {
    HOME: home,
    PATH: [
      path.join(home, ".local/bin"),
      ...(ownNode ? [path.join(ownNode, "bin")] : []),
      isClosed ? "/usr/local/sbin:/usr/local/bin:/usr/sbin:/usr/bin:/sbin:/bin" : (process.env.PATH ?? ""),
      path.dirname(process.execPath),
    ].join(":"),
    LANG: "C.UTF-8",
    TMPDIR: placeOf("tmp", path.join(folder, "tmp")),
    USER: "agent",
    [MARK_VARIABLE]: path.basename(sockets),
  };
  const command = [process.execPath, KEEPER];
  const walls = isClosed ? ["bwrap", ...wallArguments({ folder, doors: sockets, readable })] : [];
  const limited = limitCommand(options.machine, [...walls, ...command]);
  const [program = "", ...args] = limited.command;
  const keeper = spawn(program, args, {
    cwd: isClosed ? "/" : path.join(folder, "work"),
    env: {
      ...base,
      [DOORS_VARIABLE]: JSON.stringify(
        Object.fromEntries(names.map((name) => [name, path.join(inside, name)])),
      ),
    },
    stdio: ["ignore", "ignore", "pipe", "ipc"],
  });
  const ended = new Promise<void>((resolve) => {
    keeper.once("error", () => resolve());
    keeper.once("exit", () => resolve());
  });
  const end = async () => {
    // Its keeper ends everything. Killed at once, it would leave programs that live a moment longer.
    if (keeper.connected) keeper.disconnect();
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
    const ports = await portsOf(keeper, ended);
    const addresses = Object.fromEntries(
      Object.entries(ports).map(([name, port]) => [name, `http://127.0.0.1:${port}`]),
    );
    const { [NETWORK]: proxy, ...own } = addresses;
    const variables = { ...base, ...(proxy && proxyVariables(proxy)), ...environment };
    return { isClosed, home, work, doors: own, run: runner(keeper, work, variables), close };
  } catch (error) {
    await close();
    throw error;
  }
}

/** Programs know them in small or capital letters. */
function proxyVariables(proxy: string): Record<string, string> {
  const values = { http_proxy: proxy, https_proxy: proxy, no_proxy: "localhost,127.0.0.1,::1" };
  const capitals = Object.entries(values).map(([name, value]) => [name.toUpperCase(), value]);
  return { ...values, ...Object.fromEntries(capitals), NODE_USE_ENV_PROXY: "1" };
}

function portsOf(keeper: ChildProcess, ended: Promise<void>): Promise<Record<string, number>> {
  let complaint = "";
  keeper.stderr?.on("data", (text: Buffer) => {
    if (complaint.length < 4000) complaint += text;
  });
  return new Promise((resolve, reject) => {
    keeper.once("message", (message: FromKeeper) => {
      if ("ports" in message) resolve(message.ports);
    });
    void ended.then(() => reject(new Error(`The sandbox can't be opened. ${complaint.trim()}`.trim())));
  });
}

function runner(keeper: ChildProcess, work: string, variables: Record<string, string>): Sandbox["run"] {
  const listeners = new Map<number, (message: FromKeeper | null) => void>();
  let count = 0;
  keeper.on("message", (message: FromKeeper) => {
    if ("id" in message) listeners.get(message.id)?.(message);
  });
  keeper.once("exit", () => {
    for (const listen of [...listeners.values()]) listen(null);
  });
  const send = (message: ToKeeper) => {
    if (keeper.connected) keeper.send(message, () => {});
  };
  return (program, args, { cwd = work, environment = {}, signal, onOutput, onStart } = {}) =>
    new Promise((resolve, reject) => {
      signal?.throwIfAborted();
      if (!keeper.connected) throw new Error("The sandbox is closed.");
      count += 1;
      const id = count;
      let output = "";
      let stdout = "";
      const end = () => send({ id, end: true });
      const settle = () => {
        listeners.delete(id);
        signal?.removeEventListener("abort", end);
      };
      listeners.set(id, (message) => {
        if (message && "text" in message) {
          output = (output + message.text).slice(-MOST_OUTPUT);
          if (message.stream === "stdout") stdout = (stdout + message.text).slice(-MOST_OUTPUT);
          return onOutput?.(message.text, message.stream);
        }
        settle();
        if (signal?.aborted) reject(signal.reason);
        else if (!message || !("code" in message)) reject(new Error(ENDED_EARLY));
        else resolve({ code: message.code, output: output + (message.reason ?? ""), stdout });
      });
      signal?.addEventListener("abort", end, { once: true });
      send({ id, program, args, cwd, environment: { ...variables, ...environment } });
      if (onStart) onStart((text) => send({ id, input: text }));
      else send({ id, input: null });
    });
}
