/** One running instance for each user-data folder. Later launches hand it their arguments and end. */
import { createHash } from "node:crypto";
import { chmodSync, mkdirSync, rmSync } from "node:fs";
import net from "node:net";
import os from "node:os";
import path from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as delay } from "node:timers/promises";

const HAND_OVER_MS = 10_000;
/** Longer socket paths are cut by the system. */
const MAX_SOCKET_PATH = 100;

export interface InstanceLock {
  /** On the way out: later launches wait for the end and then take over, instead of handing this one arguments. */
  retire(): void;
  release(): void;
}

function socketPath(folder: string): string {
  const inFolder = path.join(folder, "instance.sock");
  const name = `tarnwick-${createHash("sha256").update(folder).digest("hex").slice(0, 16)}`;
  if (process.platform === "win32") return `\\\\.\\pipe\\${name}`;
  if (Buffer.byteLength(inFolder) <= MAX_SOCKET_PATH) return inFolder;
  return path.join(process.env.XDG_RUNTIME_DIR ?? os.tmpdir(), `${name}.sock`);
}

/** A database's write lock: only one process gets it, and the system takes it back however that one ends. */
function takeLock(file: string): DatabaseSync | null {
  const database = new DatabaseSync(file);
  try {
    database.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
    return database;
  } catch (error) {
    database.close();
    const SQLITE_BUSY = 5;
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return null;
    throw error;
  }
}

function sendArguments(socket: string, args: readonly string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const connection = net.connect(socket);
    connection.on("error", reject);
    connection.on("connect", () => connection.end(JSON.stringify(args)));
    // The other side closes once it has read them.
    connection.on("close", (hadError) => !hadError && resolve());
    connection.resume();
  });
}

function listen(socket: string, onArguments: (args: string[]) => void): net.Server {
  const server = net.createServer({ allowHalfOpen: true }, async (connection) => {
    try {
      const chunks: Buffer[] = [];
      for await (const chunk of connection) chunks.push(chunk as Buffer);
      const args: unknown = JSON.parse(Buffer.concat(chunks).toString());
      connection.end();
      if (Array.isArray(args)) onArguments(args.map(String));
    } catch {
      connection.destroy();
    }
  });
  // Whoever holds the lock owns the address: what lies there is left over from a killed instance.
  if (process.platform !== "win32") rmSync(socket, { force: true });
  server.on("error", (error) => console.error("[shell] later launches can't reach this one:", error.message));
  server.listen(socket, () => {
    if (process.platform !== "win32") chmodSync(socket, 0o600);
  });
  server.unref();
  return server;
}

/** null when another instance runs; that one got the arguments. */
export async function acquireInstance(
  folder: string,
  args: readonly string[],
  onArguments: (args: string[]) => void,
): Promise<InstanceLock | null> {
  // Conversations are kept here.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const socket = socketPath(folder);
  // The holder may still be on its way to listening, or on its way out.
  for (const deadline = Date.now() + HAND_OVER_MS; ; await delay(50)) {
    const lock = takeLock(path.join(folder, "instance.lock"));
    if (lock) {
      const server = listen(socket, onArguments);
      const retire = () => void server.close();
      return {
        retire,
        release() {
          retire();
          lock.close();
        },
      };
    }
    try {
      await sendArguments(socket, args);
      return null;
    } catch (error) {
      if (Date.now() < deadline) continue;
      console.error(`Tarnwick is running already, but does not answer: ${(error as Error).message}`);
      return null;
    }
  }
}
