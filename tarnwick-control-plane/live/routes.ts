import { upgradeWebSocket } from "@hono/node-server";
import type { Group } from "../group.ts";

/** Outside of /v1: a browser's WebSocket can't send a token, so the address itself is the permission. */
export const liveGroup: Group = {
  mount(app, { live }) {
    app.get(
      "/live",
      upgradeWebSocket((c) => live.open(c.req.query("ticket") ?? "")),
    );
  },
};
