/*
 * Puts flows on the web: it checks request bodies, calls the functions that store flows, and tells
 * open editors what happened. Changes are stored first and announced afterwards, so a refused
 * request sends nothing. The live room named "flows" asks for the account's current level to
 * decide who may stay and who may edit. Comments are mounted on the same path and use the same
 * check for opening a flow.
 */
import { z } from "zod";
import type { Flow, FlowGraph } from "../../../src/lib/design/records.ts";
import { whileSignedIn } from "../../accounts/session.ts";
import { mountComments } from "../../comments/routes.ts";
import type { Group } from "../../group.ts";
import { documentMessages } from "../../live/room.ts";
import { levelOf, reaches } from "../../rights/items.ts";
import { audit, nameInLog } from "../../shared/audit.ts";
import { valid } from "../../shared/validation.ts";
import { heard_spans } from "../heard.ts";
import { partsIn, showFiles } from "../shownFiles.ts";
import { buildFlow } from "./buildFlow.ts";
import { checkGraph } from "./checkGraph.ts";
import {
  changeFlow,
  createFlow,
  deleteFlow,
  flowMigrations,
  listFlows,
  picturesIn,
  requireFlow,
  setFlowVisibility,
  shownAssets,
} from "./flows.ts";

const visibility = z.enum(["private", "workspace"]);
/**
 * Visibility is left out on purpose of what a save accepts: zod drops unknown keys, so a PUT that
 * sends it changes nothing about sharing. A name of blanks is trimmed to nothing and becomes
 * "Untitled flow".
 */
const content = z.object({
  name: z
    .string()
    .trim()
    .max(120, "The name is too long.")
    .transform((name) => name || "Untitled flow"),
  graph: z
    .object({ nodes: z.array(z.unknown()), edges: z.array(z.unknown()) })
    .transform((graph) => checkGraph(graph as FlowGraph)),
  is_app: z.boolean(),
  heard_spans,
});
/**
 * Trimming comes before the minimum, so "  fox  " counts as 3 characters and is refused.
 */
const wish = z.object({
  description: z.string().trim().min(5, "Say in a few words what the flow should do.").max(2000),
});

export const flowsPart: Group = {
  migrations: [flowMigrations],
  mount(app, services) {
    const { db, live } = services;
    live.define("flows", {
      ...documentMessages,
      // Pictures are recorded as soon as a live message brings them, in the name of whoever sent
      // it, without waiting for a save.
      onEdit(message, { account, itemId }) {
        showFiles(services, account, itemId, picturesIn(db, partsIn(message, "node")));
      },
      mayStay: (account, id) => levelOf(db, account, id) !== null,
      mayEdit: (account, id) => reaches(levelOf(db, account, id), "editor"),
    });
    mountComments(app, services, {
      path: "/v1/design/flows",
      // The flow itself isn't needed; what counts is that requireFlow throws when the account may
      // not open it.
      requireItem: (account, id) => void requireFlow(db, account, id),
      writers: "viewer",
      onChange: (id) => live.send("flows", id, { type: "comments" }),
    });

    app.get("/v1/design/flows", (c) => {
      const flows = listFlows(db, c.var.account);
      return c.json({ flows, assets: shownAssets(services, c.var.account, flows) });
    });
    // Creating is the one request that takes content and visibility together, as there is no
    // earlier decision to overwrite.
    app.post("/v1/design/flows", valid("json", content.extend({ visibility })), (c) =>
      c.json(createFlow(services, c.var.account, c.req.valid("json")), 201),
    );
    app.post("/v1/design/flows/build", valid("json", wish), async (c) =>
      c.json(
        await buildFlow(
          services,
          c.var.account,
          c.req.valid("json").description,
          whileSignedIn(c, services.db),
        ),
      ),
    );
    // One session is left out, not the whole account: the same person's editor in another session
    // still hears of the save.
    const tellOthers = ({ id, visibility, is_app }: Flow, exceptSession: string) =>
      live.send("flows", id, { type: "saved", visibility, is_app }, { exceptSession });
    app.put("/v1/design/flows/:id", valid("json", content), (c) => {
      const flow = changeFlow(services, c.var.account, c.req.param("id"), c.req.valid("json"));
      tellOthers(flow, c.var.sessionId);
      return c.json(flow);
    });
    app.patch("/v1/design/flows/:id", valid("json", z.object({ visibility })), (c) => {
      const wanted = c.req.valid("json");
      // The order matters to those who lose access: they are sent the new visibility first, and
      // the recheck then closes their connection.
      tellOthers(setFlowVisibility(db, c.var.account, c.req.param("id"), wanted.visibility), c.var.sessionId);
      live.recheck("flows", c.req.param("id"));
      return c.json(wanted);
    });
    app.delete("/v1/design/flows/:id", (c) => {
      // A refused deletion throws here, before the room is closed or anything is logged.
      const { id, name, visibility } = deleteFlow(db, c.var.account, c.req.param("id"));
      live.end("flows", id);
      audit(db, c.var.account, "deleted", nameInLog("flow", name, visibility === "workspace"));
      return c.body(null, 204);
    });
    app.post("/v1/design/flows/:id/live/ticket", (c) => {
      const { id } = requireFlow(db, c.var.account, c.req.param("id"));
      // Opening the flow is enough for a ticket; whether its holder may also edit is worked out
      // from the level at this moment.
      return c.json(
        live.ticket(c, "flows", id, { canEdit: reaches(levelOf(db, c.var.account, id), "editor") }),
      );
    });
  },
};
