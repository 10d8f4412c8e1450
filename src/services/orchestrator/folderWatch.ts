import { getOrchestratorBaseUrl } from "./baseUrl.ts";
import { foldersKnown } from "./workspace.ts";

const RECONNECT_MS = 2000;
/** The system may have no room for a watch, which changes seldom. */
const LONGEST_REST_MS = 60_000;

/** Reports changes in a folder, whoever made them, until the answered function is called. */
export function watchFolder(root: string, changed: () => void): () => void {
  let socket: WebSocket | undefined;
  let timer: ReturnType<typeof setTimeout>;
  let rest = RECONNECT_MS;
  let isOver = false;
  const connect = async () => {
    await foldersKnown();
    if (isOver) return;
    const base = getOrchestratorBaseUrl().replace(/^http/, "ws");
    socket = new WebSocket(`${base}/v1/workspace/watch?root=${encodeURIComponent(root)}`);
    socket.addEventListener("message", () => {
      rest = RECONNECT_MS;
      changed();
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
