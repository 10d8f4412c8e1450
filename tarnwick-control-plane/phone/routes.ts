/*
 * Connects one remote control to HTTP for two kinds of client: computers under /v1/remote/devices
 * and phones under /phone. Mounting makes a single instance over the database and gives it to both
 * sides, and the handlers hold no state of their own. A request body is checked against its schema
 * first; then the handler passes on the session, the ids from the path and, where needed, the
 * account, and turns the result into a response.
 */
import { html } from "hono/html";
import { z } from "zod";
import { deviceName, requireSession } from "../accounts/session.ts";
import type { App, Group } from "../group.ts";
import { answerOnce } from "../shared/answerOnce.ts";
import { page } from "../shared/page.ts";
import { valid } from "../shared/validation.ts";
import { agentSnapshot, createRemoteControl, newDevice, remoteMigrations } from "./remoteControl.ts";

type RemoteControl = ReturnType<typeof createRemoteControl>;

export const phoneGroup: Group = {
  migrations: [remoteMigrations],
  mount(app, services) {
    const { db } = services;
    const remote = createRemoteControl(db);
    mountComputerSide(app, remote);
    // Hono runs handlers in the order they were registered, so this line must stay ahead of
    // mountPhoneSide for the session check to come before the phone routes. The pattern matches
    // /phone itself as well as the paths below it.
    app.use("/phone/*", requireSession(db), answerOnce(services));
    mountPhoneSide(app, remote);
  },
};

/**
 * A report of success may leave out the error, which then becomes "" so that reportCommand gets a
 * string either way.
 */
const result = z.object({ ok: z.boolean(), error: z.string().max(300).default("") });

function mountComputerSide(app: App, remote: RemoteControl): void {
  const base = "/v1/remote/devices";

  app.post(base, valid("json", newDevice), (c) =>
    c.json({ id: remote.registerDevice(c.var.account.id, c.var.sessionId, c.req.valid("json")) }),
  );
  // One request works both ways: the body brings up to 30 agents, and the response carries
  // whatever exchange returns for this computer.
  app.put(`${base}/:id/snapshot`, valid("json", z.object({ agents: z.array(agentSnapshot).max(30) })), (c) =>
    c.json(remote.exchange(c.var.sessionId, c.req.param("id"), c.req.valid("json").agents)),
  );
  app.post(`${base}/:id/pairings/:pairing/decide`, valid("json", z.object({ approve: z.boolean() })), (c) => {
    const { id, pairing } = c.req.param();
    remote.decidePairing(c.var.sessionId, id, pairing, c.req.valid("json").approve);
    return c.body(null, 204);
  });
  app.post(`${base}/:id/commands/:command/result`, valid("json", result), (c) => {
    const { id, command } = c.req.param();
    const { ok, error } = c.req.valid("json");
    remote.reportCommand(c.var.sessionId, id, command, ok, error);
    return c.body(null, 204);
  });
}

/**
 * A stop needs no text but gets "" filled in, so both kinds carry a string there. A follow-up is
 * trimmed before its length is checked, so "   " is refused as empty.
 */
const command = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("stop"), agent_id: z.string(), text: z.literal("").default("") }),
  z.object({
    kind: z.literal("follow_up"),
    agent_id: z.string(),
    text: z.string().trim().min(1).max(20_000),
    question_id: z.string().max(200).optional(),
  }),
]);

function mountPhoneSide(app: App, remote: RemoteControl): void {
  app.get("/phone", (c) =>
    c.html(
      page(
        { title: "Your computers", script: "phone.js" },
        html`<div id="phone"><noscript>This page needs JavaScript.</noscript></div>`,
      ),
    ),
  );
  app.get("/phone/api/devices", (c) => c.json(remote.listDevices(c.var.account.id, c.var.sessionId)));
  app.post("/phone/api/devices/:id/pair", (c) => {
    const session = { id: c.var.sessionId, name: deviceName(c.req.header("user-agent")) };
    return c.json({ code: remote.requestPairing(c.var.account.id, c.req.param("id"), session) });
  });
  app.get("/phone/api/devices/:id", (c) =>
    c.json(remote.readAgents(c.var.account.id, c.req.param("id"), c.var.sessionId)),
  );
  // The 201 answers with the command's id, not with its outcome; that is reported separately
  // through the computer's result route.
  app.post("/phone/api/devices/:id/commands", valid("json", command), (c) => {
    const id = remote.sendCommand(c.var.account.id, c.req.param("id"), c.var.sessionId, c.req.valid("json"));
    return c.json({ id }, 201);
  });
}
