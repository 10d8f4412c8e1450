import { serviceFor } from "./baseUrl.ts";
import { foldersKnown } from "./workspace.ts";

const RECONNECT_MS = 2000;
/** What the service refuses now changes seldom. */
const LONGEST_REST_MS = 60_000;

/** Keeps a socket to the folder's service open until the answered function is called. */
export function holdSocket(
  path: string,
  query: { root: string } & Record<string, string>,
  heard: (message: string) => void = () => {},
): () => void {
  let socket: WebSocket | undefined;
  let timer: ReturnType<typeof setTimeout>;
  let rest = RECONNECT_MS;
  let isOver = false;
  const connect = async () => {
    await foldersKnown();
    if (isOver) return;
    const { base, root } = serviceFor(query.root);
    socket = new WebSocket(
      `${base.replace(/^http/, "ws")}${path}?${new URLSearchParams({ ...query, root })}`,
    );
    socket.addEventListener("message", ({ data }) => {
      rest = RECONNECT_MS;
      heard(String(data));
    });
    socket.addEventListener("close", () => {
      if (isOver) return;
      timer = setTimeout(start, rest);
      rest = Math.min(rest * 2, LONGEST_REST_MS);
    });
  };
  // A folder whose computer isn't connected any more has nothing to tell; whoever follows it asks anew.
  const start = () => void connect().catch(() => {});
  start();
  return () => {
    isOver = true;
    clearTimeout(timer);
    socket?.close();
  };
}
