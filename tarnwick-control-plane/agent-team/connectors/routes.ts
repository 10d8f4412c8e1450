/*
 * Puts the connectors on the HTTP interface: users list, add, switch and remove them, and the chat
 * apps deliver messages to a hook. Mounting also defines the job that sends the answers. User
 * routes pass on the account of the request; the hook has none and relies on the app's own check
 * within receiveMessage.
 */
import { z } from "zod";
import type { ConnectorKind, Connectors } from "../../../src/lib/agentTeam/records.ts";
import type { App, Services } from "../../group.ts";
import { isReachable } from "../../settings.ts";
import { valid } from "../../shared/validation.ts";
import { requireAgent } from "../agents.ts";
import {
  addConnector,
  CHAT_APPS,
  defineReplies,
  listConnectors,
  receiveMessage,
  removeConnector,
  switchConnector,
} from "./connectors.ts";

const newConnector = z.object({
  kind: z.enum(Object.keys(CHAT_APPS) as [ConnectorKind]),
  credentials: z.record(z.string(), z.string().max(1000)),
  allowed_senders: z.array(z.string().max(100)).max(1000).default([]),
});

export function mountConnectors(app: App, services: Services): void {
  const { db, settings } = services;
  defineReplies(services);

  app.get("/v1/run/agents/:id/connectors", (c) => {
    // listConnectors checks no rights itself, so the agent has to be looked up for this account
    // first.
    const { id } = requireAgent(db, c.var.account, c.req.param("id"));
    return c.json({
      connectors: listConnectors(db, id),
      reachable: isReachable(settings),
    } satisfies Connectors);
  });
  app.post("/v1/run/agents/:id/connectors", valid("json", newConnector), async (c) =>
    c.json(await addConnector(services, c.var.account, c.req.param("id"), c.req.valid("json")), 201),
  );
  app.patch("/v1/run/connectors/:id", valid("json", z.object({ enabled: z.boolean() })), (c) =>
    c.json(switchConnector(db, c.var.account, c.req.param("id"), c.req.valid("json").enabled)),
  );
  app.delete("/v1/run/connectors/:id", async (c) => {
    await removeConnector(services, c.var.account, c.req.param("id"));
    return c.body(null, 204);
  });

  // Called by the chat apps, which sign their requests.
  app.post("/hooks/chat/:id", async (c) => {
    // The body stays raw text, because signatures cover it exactly as it was sent.
    const request = { header: (name: string) => c.req.header(name), body: await c.req.text() };
    const reply = receiveMessage(services, c.req.param("id"), request);
    // An empty 200 also stands for ignored messages.
    return reply ? c.json(reply) : c.body(null, 200);
  });
}
