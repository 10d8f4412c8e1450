import { once } from "node:events";
import type { AddressInfo } from "node:net";
import path from "node:path";
import ssh2, {
  type AuthContext,
  type Connection,
  type PublicKeyAuthContext,
  type ServerChannel,
  type Session,
} from "ssh2";
import { messageOf } from "../../../src/lib/messageOf.ts";
import { findAccount } from "../../accounts/accounts.ts";
import { isLocalName, type Settings, servesOneUser } from "../../settings.ts";
import { failure } from "../../shared/errors.ts";
import { keepSecret } from "../../shared/secretFile.ts";
import type { GitServices } from "../hostedGit.ts";
import { findKeyOwner, noteKeyUse } from "./sshKeys.ts";
import { requireTransfer, startTransfer, type Transfer } from "./transfer.ts";

export interface SshDoor {
  port: number;
  close(): void;
}

/** Who hasn't signed in by then only takes room. */
const SIGN_IN_MS = 30_000;

/** An SSH server that knows the registered keys and git's two commands, and nothing else of SSH. */
export async function openSshDoor(
  { db, settings }: GitServices,
  folderOf: (id: string) => string,
): Promise<SshDoor | null> {
  const place = placeOf(settings);
  if (!place) return null;
  const connections = new Set<Connection>();

  const welcome = (connection: Connection) => {
    connections.add(connection);
    const tooLate = setTimeout(() => connection.end(), SIGN_IN_MS);
    let key: Buffer = Buffer.alloc(0);
    connection
      .on("authentication", (context) => {
        if (!isOwnerOfKey(context) || !findKeyOwner(db, context.key.data))
          return context.reject(["publickey"]);
        if (context.signature) key = context.key.data;
        context.accept();
      })
      .on("ready", () => clearTimeout(tooLate))
      .on("session", (accept) => serveSession(accept(), key))
      // Connections break, and programs look for open ports.
      .on("error", () => {})
      .on("close", () => {
        clearTimeout(tooLate);
        connections.delete(connection);
      });
  };

  const serveSession = (session: Session, key: Buffer) => {
    let protocol: string | undefined;
    session
      .on("env", (accept, _reject, { key: name, val }) => {
        if (name === "GIT_PROTOCOL") protocol = val;
        accept?.();
      })
      .on("exec", (accept, _reject, { command }) => void serveCommand(accept(), key, command, protocol))
      .on("shell", (accept) => {
        const owner = findKeyOwner(db, key);
        const name = owner && findAccount(db, owner.accountId)?.name;
        refuse(accept(), `Hello ${name}! Your key works. There is no shell here, only git.`);
      });
  };

  const serveCommand = async (
    channel: ServerChannel,
    key: Buffer,
    command: string,
    protocol: string | undefined,
  ) => {
    try {
      const [, transfer, tenant, name] = COMMAND.exec(command) ?? [];
      if (!transfer || !tenant || !name) throw new Error("Only repositories can be had here, by git.");
      // A connection may last longer than its key.
      const open = () => {
        const owner = findKeyOwner(db, key);
        const account = owner && findAccount(db, owner.accountId);
        if (!account) throw failure(401, "This key isn't registered any more.");
        return requireTransfer(db, account, [tenant, name], transfer as Transfer);
      };
      const { child, ended } = startTransfer(db, folderOf, open, transfer as Transfer, { protocol });
      noteKeyUse(db, key);
      child.stdin.on("error", () => {});
      channel.pipe(child.stdin);
      child.stdout.pipe(channel, { end: false });
      child.stderr.pipe(channel.stderr, { end: false });
      channel.on("close", () => {
        child.stdin.end();
        // Nobody reads any more: git ends when it notices.
        child.stdout.destroy();
        child.stderr.destroy();
      });
      leave(channel, await ended);
    } catch (error) {
      refuse(channel, messageOf(error));
    }
  };

  const server = new ssh2.Server({ hostKeys: [hostKey(settings.dataFolder)] }, welcome);
  await once(server.listen(place.port, place.host), "listening");
  // Such as too many open files: those who are there go on.
  server.on("error", (error: Error) => console.error("[control-plane] SSH:", error.message));
  return {
    port: (server.address() as AddressInfo).port,
    close() {
      server.close();
      for (const connection of connections) connection.end();
    },
  };
}

/** git puts the address in quotes. */
const COMMAND = /^git[- ](upload-pack|receive-pack) '\/?([\w-]+)\/([\w.-]+)\/?'$/;

/** A client first asks whether a key would do, without a signature. */
function isOwnerOfKey(context: AuthContext): context is PublicKeyAuthContext {
  if (context.method !== "publickey") return false;
  if (!context.signature || !context.blob) return true;
  const key = ssh2.utils.parseKey(context.key.data);
  return !(key instanceof Error) && key.verify(context.blob, context.signature, context.hashAlgo) === true;
}

function refuse(channel: ServerChannel, reason: string): void {
  channel.stderr.write(`${reason}\n`);
  leave(channel, 1);
}

function leave(channel: ServerChannel, code: number): void {
  channel.exit(code);
  channel.end();
}

/** Beside the control plane's own port, where the application leaves room. */
const STEP_UP = 2;

function placeOf(settings: Settings): { host: string; port: number } | null {
  const { ssh, host, port } = settings;
  if (!ssh) return null;
  // The proxy that makes this computer's own address public knows nothing of SSH.
  if (!ssh.host && isLocalName(host) && !servesOneUser(settings)) return null;
  return { host: ssh.host ?? host, port: ssh.port ?? (port && port + STEP_UP) };
}

/** Clients remember it: with another one they would refuse to come. */
function hostKey(folder: string | null): Buffer | string {
  const make = () => makeKeyPair().private;
  return folder ? keepSecret(path.join(folder, "ssh_host_key"), make) : make();
}

/** The library writes one key in 256 without its leading zero, and then nobody can read it. */
export function makeKeyPair(): { public: string; private: string } {
  for (;;) {
    const pair = ssh2.utils.generateKeyPairSync("ed25519");
    if (!(ssh2.utils.parseKey(pair.private) instanceof Error)) return pair;
  }
}
