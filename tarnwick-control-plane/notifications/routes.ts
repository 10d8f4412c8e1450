/*
 * Lets an account list its notifications, mark them read and get a ticket for the channel that
 * announces new ones. Mounting calls tellNotices first, as notify reaches open windows only
 * through the hub recorded there.
 */
import { z } from "zod";
import type { Group } from "../group.ts";
import { valid } from "../shared/validation.ts";
import {
  listNotifications,
  markRead,
  NOTICES,
  notificationMigrations,
  tellNotices,
} from "./notifications.ts";

/**
 * Query values arrive as text, hence the coercion; 0 or 101 fails the check.
 */
const listQuery = z.object({ limit: z.coerce.number().int().min(1).max(100).default(30) });
const readBody = z.union([
  /** `until`: the newest one that the reader has seen. */
  z.object({ all: z.literal(true), until: z.iso.datetime().optional() }),
  z.object({ ids: z.array(z.string()).max(1000) }),
]);

export const notificationsGroup: Group = {
  migrations: [notificationMigrations],
  mount(app, services) {
    const { db, live } = services;
    tellNotices(services);
    app.post("/v1/notifications/live/ticket", (c) => c.json(live.ticket(c, NOTICES, c.var.account.id)));
    app.get("/v1/notifications", valid("query", listQuery), (c) =>
      c.json(listNotifications(services, c.var.account, c.req.valid("query").limit)),
    );
    app.post("/v1/notifications/read", valid("json", readBody), (c) => {
      const body = c.req.valid("json");
      // Without `until`, all up to this moment is marked. With `until` at 10:00, a notice from
      // 10:01 stays unread.
      markRead(
        db,
        c.var.account.id,
        "all" in body ? { until: body.until ?? new Date().toISOString() } : body.ids,
      );
      return c.body(null, 204);
    });
  },
};
