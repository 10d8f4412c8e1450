import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";
import { z } from "zod";
import { PUBLIC_GITHUB_HOST } from "../src/lib/githubAddresses.ts";
import { heldSockets } from "../system/heldPort.ts";
import type { SandboxOptions } from "./sandbox/sandbox.ts";
import { PAUSES, type Pauses } from "./shared/outlast.ts";
import { PASSWORD_COST } from "./shared/passwordHash.ts";

export const price = z.object({
  input_per_m: z.number().min(0),
  output_per_m: z.number().min(0),
  /** For input that the server still knows; left out: as all input. */
  cached_per_m: z.number().min(0).optional(),
});

/** The port says how the connection is encrypted, unless `secure` does. */
const mailServer = (port: number) =>
  z
    .object({ host: z.string().min(1), port: z.int().default(port), secure: z.boolean().optional() })
    .transform((server) => ({ ...server, secure: server.secure ?? server.port === port }));

const mailAccount = z.object({
  address: z.email(),
  /** Shown as the sender. */
  name: z.string().default("Tarnwick"),
  /** Empty: the address. */
  user: z.string().default(""),
  password: z.string(),
  smtp: mailServer(465),
  imap: mailServer(993),
});
export type MailSettings = z.output<typeof mailAccount>;

/** `settings.json` in the data folder; every member may be missing. */
const settingsFile = z.object({
  models: z
    .object({
      /** Any server with an OpenAI-compatible interface; "practice": the built-in practice model. */
      url: z.string().default(""),
      key: z.string().default(""),
      /** From a catalog id, model class or "default" to a model of the server. */
      map: z.record(z.string(), z.string()).default({}),
      /** US dollars per million tokens, by the server's model id. */
      prices: z.record(z.string(), price).default({}),
      /** Makes pictures and reads aloud, by the same interface. */
      media: z
        .object({
          /** Empty: the server above, if it has such models. */
          url: z.string().default(""),
          key: z.string().default(""),
          /** Empty: what the server lists. */
          image_model: z.string().default(""),
          voice_model: z.string().default(""),
          /**
           * US dollars by the server's model id: for a picture, or for a million characters read aloud. "image" and
           * "voice" count for all others.
           */
          prices: z.record(z.string(), z.number().min(0)).default({}),
        })
        .prefault({}),
    })
    .prefault({}),
  /** The account that the team modules send and receive mail with. */
  mail: mailAccount.nullable().default(null),
  /**
   * Where the hosted repositories are reached over SSH. Without a host, as everything else; without a port, two above
   * the control plane's own. Null: not at all.
   */
  ssh: z
    .object({ host: z.string().optional(), port: z.int().min(0).max(65_535).optional() })
    .nullable()
    .prefault({}),
  /** Where repositories on GitHub are, and the owner's own GitHub App, which gives runs access to chosen ones. */
  github: z
    .object({
      host: z.string().min(1).default(PUBLIC_GITHUB_HOST),
      app: z
        .object({
          id: z.union([z.string(), z.number()]).transform(String),
          /** The app's name in GitHub's addresses. */
          slug: z.string().regex(/^[\w-]+$/),
          private_key: z.string().startsWith("-----BEGIN"),
          /** GitHub signs the events with it that it sends to "/hooks/github". Empty: they are asked for. */
          webhook_secret: z.string().default(""),
        })
        .nullable()
        .default(null),
    })
    .prefault({}),
  /** The owner's own Slack app, through which automations hear and answer. */
  slack: z
    .object({
      client_id: z.string().min(1),
      client_secret: z.string().min(1),
      signing_secret: z.string().min(1),
      site: z.string().default("https://slack.com"),
      api: z.string().default("https://slack.com/api"),
    })
    .nullable()
    .default(null),
  /** Model use per workspace and month that needs no credits, in US dollars; null: no ceiling. */
  included_usd: z.number().min(0).nullable().default(null),
  /** Room for each workspace's files in Drive, in gigabytes. */
  drive_gb: z.number().min(0).default(50),
  /** "first": only the first account signs up by itself, others are invited. "open": everybody may. */
  sign_up: z.enum(["first", "open"]).default("first"),
});

export interface Settings extends z.output<typeof settingsFile> {
  host: string;
  port: number;
  /** Where whoever started the server holds its port: listened on in place of host and port. */
  sockets: { fd: number }[];
  /** Null: everything is kept in memory. */
  dataFolder: string | null;
  /** Address under which browsers reach this server; null: the one that it listens on. */
  publicUrl: string | null;
  /** Echoed by /health, so that whoever started the server knows its own. */
  build: string | null;
  /** The application's instance that started the server; likewise. */
  instance: string | null;
  /** scrypt's N for new passwords. */
  passwordCost: number;
  /** How long other services may be busy, or gone, before work gives up. */
  pauses: Pauses;
  /** What the programs in sandboxes get of this computer. */
  sandboxes: Pick<SandboxOptions, "cpuShare" | "library">;
}

export function makeSettings(
  file: z.input<typeof settingsFile> = {},
  process: Partial<Settings> = {},
): Settings {
  return {
    host: "127.0.0.1",
    port: 0,
    sockets: [],
    dataFolder: null,
    publicUrl: null,
    build: null,
    instance: null,
    passwordCost: PASSWORD_COST,
    pauses: PAUSES,
    sandboxes: {},
    ...settingsFile.parse(file),
    ...process,
  };
}

export const isLocalName = (name: string): boolean =>
  /^(localhost|127\.0\.0\.1|\[?::1\]?|.+\.localhost)$/.test(name);

/** A team is served at an address of its own, if only through a program in front of this one. */
export const servesOneUser = ({ host, publicUrl }: Settings): boolean =>
  isLocalName(host) && (!publicUrl || isLocalName(new URL(publicUrl).hostname));

/** Whether other services can send anything here: they don't know this computer by its own names. */
export const isReachable = ({ publicUrl }: Settings): boolean =>
  publicUrl !== null && !isLocalName(new URL(publicUrl).hostname);

export function readSettings(env: NodeJS.ProcessEnv): Settings {
  const dataFolder = env.TARNWICK_CLOUD_DATA || path.join(homedir(), ".tarnwick", "control-plane");
  const settings = makeSettings(readSettingsFile(path.join(dataFolder, "settings.json")), {
    host: env.TARNWICK_CLOUD_HOST || "127.0.0.1",
    port: Number(env.TARNWICK_CLOUD_PORT || 8200),
    sockets: heldSockets(env),
    dataFolder,
    publicUrl: readPublicUrl(env.TARNWICK_CLOUD_PUBLIC_URL),
    build: env.TARNWICK_ORCH_BUILD || null,
    instance: env.TARNWICK_INSTANCE || null,
  });
  const { TARNWICK_MODELS_URL: url, TARNWICK_MODELS_KEY: key } = env;
  // A key belongs to the address that it came with.
  if (url) settings.models = { ...settings.models, url, key: key ?? "" };
  else if (key) settings.models = { ...settings.models, key };
  return settings;
}

function readPublicUrl(text: string | undefined): string | null {
  if (!text) return null;
  if (!/^https?:$/.test(URL.parse(text)?.protocol ?? ""))
    throw new Error(`“${text}” can't be the public address. It looks like https://tarnwick.example.com.`);
  return text.replace(/\/+$/, "");
}

function readSettingsFile(file: string): z.input<typeof settingsFile> {
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return {};
    throw error;
  }
  try {
    return settingsFile.parse(JSON.parse(text));
  } catch (error) {
    throw new Error(`${file} can't be used: ${error instanceof z.ZodError ? z.prettifyError(error) : error}`);
  }
}
