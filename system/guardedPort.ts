import { type AddressInfo, connect, createServer, type Server } from "node:net";
import { refuseOtherUsers } from "./tcpOwner.ts";

export interface GuardedPort {
  port: number;
  close(): void;
}

/**
 * A port of this computer that leads to a socket file, for this user's programs only: browsers and libraries speak
 * to ports, while a port that ssh opens itself serves everybody on the computer.
 */
export async function openGuardedPort(preferred: number, socketFile: string): Promise<GuardedPort> {
  const server = createServer({ allowHalfOpen: true }, (client) => {
    const target = connect({ path: socketFile, allowHalfOpen: true });
    const end = () => {
      client.destroy();
      target.destroy();
    };
    client.on("error", end).on("close", () => target.destroy());
    target.on("error", end).on("close", () => client.destroy());
    client.pipe(target).pipe(client);
  });
  server.prependListener("connection", refuseOtherUsers);
  await listen(server, preferred).catch(() => listen(server, 0));
  return { port: (server.address() as AddressInfo).port, close: () => void server.close() };
}

const listen = (server: Server, port: number) =>
  new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", resolve);
  });
