import { z } from "zod";
import type { Group } from "../group.ts";
import { valid } from "../shared/validation.ts";

const events = z.object({ events: z.array(z.looseObject({ name: z.string() })).max(1000) });
const tabEvent = z.looseObject({ accepted: z.boolean() });

/** The application reports how it is used. A control plane of one's own has no use for that and keeps nothing. */
export const eventsGroup: Group = {
  mount(app) {
    app.post("/v1/events", valid("json", events), (c) => c.body(null, 204));
    app.post("/v1/tab/event", valid("json", tabEvent), (c) => c.body(null, 204));
  },
};
