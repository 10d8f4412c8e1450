import { homedir } from "node:os";
import path from "node:path";
import { DEFAULT_ORCHESTRATOR_URL } from "../src/lib/orchestratorApi.ts";
import { uiOrigins } from "../src/lib/uiOrigins.ts";
import { HELD_SOCKETS_VARIABLE, heldSockets, loopbackHosts } from "../system/heldPort.ts";
import type { CloudPlace } from "./codeIndex/indexCalls.ts";

/** A socket that whoever started the service holds, or a place of its own. */
export type ListenAddress = { fd: number } | { host: string; port: number };

/** What the environment tells the service; read once at the start. */
export interface ServiceSettings {
  addresses: ListenAddress[];
  /** Stamp of the application build that started the service; "" when none was given. */
  build: string;
  /** The application's instance that started the service; "" when it was started by hand. */
  instance: string;
  /** Folder used when a request names no root. */
  firstRoot: string;
  dataDir: string;
  modelsUrl: string;
  modelsToken: string;
  /** The control plane, which keeps the search index of the user's code. */
  cloud: CloudPlace;
  /** File with the application's encrypted secrets; "" when there is none. */
  secretsFile: string;
  /** Pages that may talk to the service. */
  origins: string[];
  /** The service ends when this process is gone. */
  parentPid: number | null;
  /** The service also ends when nobody has asked for anything for so long and no agent is at work; null: never. */
  restMs: number | null;
}

/** Set where the whole environment was made for the agent's commands, keys among it, as in a cloud run. */
export const MADE_ENVIRONMENT_VARIABLE = "TARNWICK_MADE_ENVIRONMENT";

/** Known to the service only: never handed on to commands, language servers or MCP servers. */
export const PRIVATE_VARIABLES = [
  "OSTREL_MODELS_URL",
  "OSTREL_MODELS_TOKEN",
  "TARNWICK_CLOUD_URL",
  "TARNWICK_CLOUD_TOKEN",
  "TARNWICK_MODELS_KEY",
  "TARNWICK_SECRETS_FILE",
  "TARNWICK_PARENT_PID",
  MADE_ENVIRONMENT_VARIABLE,
  "TARNWICK_INSTANCE",
  HELD_SOCKETS_VARIABLE,
  "TARNWICK_ORCH_BUILD",
  "TARNWICK_ORCH_DATA",
  "TARNWICK_ORCH_ORIGINS",
  "TARNWICK_ORCH_PROGRAM",
  "TARNWICK_ORCH_REST_MS",
  "NODE_COMPILE_CACHE",
];

const DEFAULT_MODELS_URL = "http://localhost:8200";
export const LOOPBACK_HOSTS = new Set(["localhost", "127.0.0.1", "::1"]);

type Environment = Record<string, string | undefined>;

function loopbackAddresses(host: string, port: number): ListenAddress[] {
  if (!LOOPBACK_HOSTS.has(host)) {
    throw new Error(
      `The service runs commands without a login, so it listens on this computer only, not on ${host}.`,
    );
  }
  if (!Number.isInteger(port) || port < 0 || port > 65535) throw new Error(`${port} is no port number.`);
  return loopbackHosts(host).map((address) => ({ host: address, port }));
}

/** A lone PORT is ignored: many people have one in their shell for their own servers. */
function readAddresses(env: Environment): ListenAddress[] {
  const held = heldSockets(env);
  if (held.length > 0) return held;
  if (env.PORT && env.BIND_ADDR) return loopbackAddresses(env.BIND_ADDR, Number(env.PORT));
  const url = new URL(env.TARNWICK_ORCHESTRATOR_URL || DEFAULT_ORCHESTRATOR_URL);
  return loopbackAddresses(url.hostname.replace(/^\[|\]$/g, ""), Number(url.port || 80));
}

export function readSettings(env: Environment): ServiceSettings {
  const extraOrigins = (env.TARNWICK_ORCH_ORIGINS ?? "").split(/[\s,]+/).filter(Boolean);
  return {
    addresses: readAddresses(env),
    build: env.TARNWICK_ORCH_BUILD ?? "",
    instance: env.TARNWICK_INSTANCE ?? "",
    firstRoot: path.resolve(env.TARNWICK_WORKSPACE_ROOT || homedir()),
    dataDir: path.resolve(env.TARNWICK_ORCH_DATA || path.join(homedir(), ".tarnwick", "orchestrator")),
    modelsUrl: (env.OSTREL_MODELS_URL || DEFAULT_MODELS_URL).replace(/\/+$/, ""),
    modelsToken: env.OSTREL_MODELS_TOKEN ?? "",
    cloud: {
      url: (env.TARNWICK_CLOUD_URL ?? "").replace(/\/+$/, ""),
      token: env.TARNWICK_CLOUD_TOKEN ?? "",
    },
    secretsFile: env.TARNWICK_SECRETS_FILE ?? "",
    origins: [...uiOrigins(env), ...extraOrigins],
    parentPid: Number(env.TARNWICK_PARENT_PID) || null,
    restMs: Number(env.TARNWICK_ORCH_REST_MS) || null,
  };
}
