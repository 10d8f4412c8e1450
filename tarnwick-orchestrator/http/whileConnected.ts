import { upgradeWebSocket } from "@hono/node-server";
import type { Context } from "hono";

/** A socket whose client wants something to go on for as long as it listens. `begin` answers how to stop. */
export const whileConnected = (
  begin: (context: Context, send: (text: string) => void) => Promise<() => void> | (() => void),
) =>
  upgradeWebSocket((context) => {
    let stop = () => {};
    let hasLeft = false;
    const leave = () => {
      hasLeft = true;
      stop();
      stop = () => {};
    };
    return {
      async onOpen(_, socket) {
        try {
          stop = await begin(context, (text) => socket.send(text));
          if (hasLeft) leave();
        } catch (error) {
          socket.close(1011, String((error as Error).message).slice(0, 100));
        }
      },
      onClose: leave,
      onError: leave,
    };
  });
