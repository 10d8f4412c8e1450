/**
 * A port that one process holds for the services which it starts one after another. Nobody else can take it while
 * one service has ended and the next hasn't begun, and connections of that time wait for the next one.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { BoundSocket, createServer } from "node:net";

/** Numbers of the inherited sockets, for the service. */
export const HELD_SOCKETS_VARIABLE = "TARNWICK_LISTEN_FDS";
const FIRST_INHERITED = 3;

export interface HeldPort {
  port: number;
  /** Open files for the service, behind its three usual ones. */
  sockets: number[];
  environment: Record<string, string>;
  /** Whether the port was still free a moment later: from then on nobody else gets it. */
  isSafe: Promise<boolean>;
  /** No service will come any more: whoever connects is turned away at once. */
  refuse(): void;
  release(): void;
}

/** Only a socket that listens keeps others off its port. A process that listens would also accept, so a short one does. */
const LISTEN = `
  const { createServer } = require("node:net");
  const listen = (fd) => new Promise((resolve) => createServer().listen({ fd }, resolve));
  Promise.all(process.argv.slice(1).map((fd) => listen(Number(fd)))).then(() => process.exit());`;

/** A service listens on both: browsers resolve "localhost" to either. */
export const loopbackHosts = (hostname: string): string[] =>
  hostname === "localhost" ? ["127.0.0.1", "::1"] : [hostname.replace(/^\[|\]$/g, "")];

/** The numbers that they have in a program which is started with them. */
const inheritedAs = (sockets: number[]) => sockets.map((_, index) => String(FIRST_INHERITED + index));

/** null when it can't be had: mostly because somebody else has it. */
export function holdPort(hostname: string, port: number): HeldPort | null {
  const bound: BoundSocket[] = [];
  const release = () => {
    for (const socket of bound.splice(0)) socket.close();
  };
  for (const host of loopbackHosts(hostname)) {
    try {
      bound.push(new BoundSocket({ host, port, ipv6Only: host.includes(":") }));
    } catch (error) {
      if (isMissingAddress(error)) continue;
      release();
      return null;
    }
  }
  if (bound.length === 0) return null;
  const sockets = bound.map((socket) => socket.fd());
  return {
    port: bound[0]?.address().port ?? port,
    sockets,
    environment: { [HELD_SOCKETS_VARIABLE]: inheritedAs(sockets).join() },
    isSafe: listenOn(sockets),
    refuse() {
      for (const socket of bound.splice(0))
        createServer((connection) => connection.destroy())
          .listen(socket)
          .unref();
    },
    release,
  };
}

let next: { sockets: number[]; isSafe: Promise<boolean> } | null = null;

/** Ports that are held at the same moment, as at the application's start, share a process. */
function listenOn(sockets: number[]): Promise<boolean> {
  next ??= { sockets: [], isSafe: Promise.resolve().then(startListener) };
  next.sockets.push(...sockets);
  return next.isSafe;
}

async function startListener(): Promise<boolean> {
  const sockets = next?.sockets ?? [];
  next = null;
  const listener = spawn(process.execPath, ["-e", LISTEN, ...inheritedAs(sockets)], {
    stdio: ["ignore", "ignore", "ignore", ...sockets],
  });
  const [code] = await once(listener, "exit");
  return code === 0;
}

/** A computer may lack one of the two loopback addresses. */
export const isMissingAddress = (error: unknown): boolean =>
  ["EADDRNOTAVAIL", "EAFNOSUPPORT"].includes((error as NodeJS.ErrnoException).code ?? "");

/** What a service was given to listen on; empty when it was started by hand. */
export function heldSockets(env: Record<string, string | undefined>): { fd: number }[] {
  const numbers = env[HELD_SOCKETS_VARIABLE];
  return numbers ? numbers.split(",").map((fd) => ({ fd: Number(fd) })) : [];
}
