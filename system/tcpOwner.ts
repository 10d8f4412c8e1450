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

/** Of connections from or to the port. Empty where the system doesn't tell. */
function readTcpEnds(port: number): TcpEnd[] {
  const named = `:${port.toString(16).toUpperCase().padStart(4, "0")} `;
  return ["/proc/net/tcp", "/proc/net/tcp6"].flatMap((file) => {
    try {
      const lines = readFileSync(file, "utf8").split("\n");
      // A busy computer lists thousands, at each new connection.
      return lines.filter((line) => line.includes(named)).map(parseEnd);
    } catch {
      return [];
    }
  });
}

function parseEnd(line: string): TcpEnd {
  const [, local, remote, state = "", , , , userId] = line.trim().split(/\s+/);
  return { port: portOf(local), remotePort: portOf(remote), state, userId: Number(userId) };
}

/** Whether nobody else's program listens on the port. */
export function isOwnListener(port: number): boolean {
  const listeners = readTcpEnds(port).filter((end) => end.state === LISTENING && end.port === port);
  return listeners.every(({ userId }) => userId === process.getuid?.());
}

/**
 * Ends a connection that another user's program has opened, for servers that ask for no login. Once its opener
 * has closed an end the system no longer says whose it was, so only open ones count.
 */
export function refuseOtherUsers(connection: Socket): void {
  const { localPort = 0, remotePort } = connection;
  const ends = readTcpEnds(localPort);
  // The server's own listening socket at least is there, unless the system hides them all.
  if (!ends.some(({ port }) => port === localPort)) return;
  const opener = ends.filter(
    (end) => end.port === remotePort && end.remotePort === localPort && end.state === ESTABLISHED,
  );
  const isAllowed = ({ userId }: TcpEnd) => userId === process.getuid?.() || userId === ROOT;
  if (opener.length === 0 || !opener.every(isAllowed)) connection.destroy();
}
