/** Whose programs stand at the ends of a connection on this computer: loopback ports are open to every user. */
import { readFileSync } from "node:fs";
import type { Socket } from "node:net";

const ESTABLISHED = "01";
const LISTENING = "0A";
const ROOT = 0;

interface TcpEnd {
  port: number;
  remotePort: number;
  state: string;
  userId: number;
}

const portOf = (address = "") => Number.parseInt(address.slice(address.indexOf(":") + 1), 16);

/** null where the system doesn't tell. */
function readTcpEnds(): TcpEnd[] | null {
  if (process.platform !== "linux") return null;
  try {
    return ["/proc/net/tcp", "/proc/net/tcp6"].flatMap((file) =>
      readFileSync(file, "utf8")
        .split("\n")
        .slice(1, -1)
        .map((line) => {
          const [, local, remote, state = "", , , , userId] = line.trim().split(/\s+/);
          return { port: portOf(local), remotePort: portOf(remote), state, userId: Number(userId) };
        }),
    );
  } catch {
    return null;
  }
}

/** Whether nobody else's program listens on the port. */
export function isOwnListener(port: number): boolean {
  const ends = readTcpEnds()?.filter((end) => end.state === LISTENING && end.port === port) ?? [];
  return ends.every(({ userId }) => userId === process.getuid?.());
}

/**
 * Ends a connection that another user's program has opened, for servers that ask for no login. Once its
 * opener has closed an end the system no longer says whose it was, so only open ones count.
 */
export function refuseOtherUsers(connection: Socket): void {
  const ends = readTcpEnds();
  if (!ends) return;
  const opener = ends.filter(
    ({ port, remotePort, state }) =>
      port === connection.remotePort && remotePort === connection.localPort && state === ESTABLISHED,
  );
  const isAllowed = ({ userId }: TcpEnd) => userId === process.getuid?.() || userId === ROOT;
  if (opener.length === 0 || !opener.every(isAllowed)) connection.destroy();
}
