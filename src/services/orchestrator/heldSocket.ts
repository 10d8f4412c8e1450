import { getOrchestratorBaseUrl } from "./baseUrl.ts";
import { foldersKnown } from "./workspace.ts";

const RECONNECT_MS = 2000;
/** What the service refuses now changes seldom. */
const LONGEST_REST_MS = 60_000;

/** Keeps a socket to the service open until the answered function is called. */
export function holdSocket(path: string, heard: (message: string) => void = () => {}): () => void {
  let socket: WebSocket | undefined;
  let timer: ReturnType<typeof setTimeout>;
  let rest = RECONNECT_MS;
  let isOver = false;
  const connect = async () => {
    await foldersKnown();
    if (isOver) return;
    socket = new WebSocket(getOrchestratorBaseUrl().replace(/^http/, "ws") + path);
    socket.addEventListener("message", ({ data }) => {
      rest = RECONNECT_MS;
      heard(String(data));
    });
    socket.addEventListener("close", () => {
      if (isOver) return;
      timer = setTimeout(connect, rest);
      rest = Math.min(rest * 2, LONGEST_REST_MS);
    });
  };
  void connect();
  return () => {
    isOver = true;
    clearTimeout(timer);
    socket?.close();
  };
}
