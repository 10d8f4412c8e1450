/*
 * Serves types, objects, sources and actions over HTTP under one base path. dataGroup first mounts
 * the manager check on the paths for administration and then three sets of routes, so a request
 * meets the check before its handler. The schemas at the top shape JSON bodies and the search
 * query; handlers take the tenant from the account and leave the work to the modules for types,
 * objects, sources and actions.
 */
import { z } from "zod";
import { decodeText } from "../../../src/lib/decodeText.ts";
import {
  type ActionRun,
  type DataObject,
  type DataOverview,
  type DataSource,
  type ListedObject,
  PROPERTY_TYPES,
} from "../../../src/lib/manage/data.ts";
import type { App, Group, Services } from "../../group.ts";
import { can, requireRole } from "../../rights/roles.ts";
import { audit } from "../../shared/audit.ts";
import { withRead } from "../../shared/joinChanges.ts";
import { valid } from "../../shared/validation.ts";
import { actionMigrations, createAction, listActions, mayRun } from "./actions/actions.ts";
import { countPending, decideRun, listHistory, listRuns, runAction } from "./actions/runs.ts";
import { askData } from "./objects/ask.ts";
import { listLinks } from "./objects/links.ts";
import { countObjects, objectMigrations, requireObject } from "./objects/objects.ts";
import { readFilter, searchObjects } from "./objects/search.ts";
import {
  changeSource,
  createSource,
  deleteSource,
  listSources,
  requireSource,
  restoreSource,
  SOURCE_KINDS,
  sourceMigrations,
} from "./sources/sources.ts";
import { defineSyncs, importFile, syncSource } from "./sources/sync.ts";
import { createType, listTypes, requireType, typeMigrations } from "./types.ts";

const name = z.string().trim().min(1, "Give it a name.").max(200, "The name is too long.");
/**
 * Other code depends on these few characters: a name is put behind “$.” as a JSON path and stands
 * before the first colon of a filter, so a dot or a colon in it would be read as a separator.
 */
const propertyName = z
  .string()
  .regex(/^[a-z0-9_]{1,100}$/, "Names of properties have only lower case letters, digits and “_”.");
/**
 * An empty api_name passes its pattern, while the name of a property needs at least one character.
 */
const newType = z.object({
  name,
  api_name: z.string().regex(/^[a-z0-9_]{0,200}$/, "Use only lower case letters, digits and “_”."),
  description: z.string().max(2000).default(""),
  properties: z
    .array(
      z.object({
        name: propertyName,
        label: z.string().trim().min(1).max(200),
        type: z.enum(PROPERTY_TYPES, `A property's type is one of: ${PROPERTY_TYPES.join(", ")}.`),
        required: z.boolean().default(false),
      }),
    )
    .min(1, "A type needs at least one property.")
    .max(200, "These are too many properties."),
  key_property: z.string(),
  title_property: z.string(),
});
/**
 * Everything in a query arrives as text: “50” becomes 50, and stringbool reads “false” as false,
 * where plain coercion would make any non-empty text true. A single filter comes as a text and
 * several as an array; both end up as an array, so the handler has one case.
 */
const search = z.object({
  type_id: z.string(),
  q: z.string().max(500).default(""),
  where: z
    .union([z.string().transform((one) => [one]), z.array(z.string()).max(20, "These are too many filters.")])
    .default([]),
  sort: z.string().optional(),
  desc: z.stringbool().default(false),
  limit: z.coerce.number().int().min(1).max(1000).default(200),
  offset: z.coerce.number().int().min(0).default(0),
});
/**
 * Trimming comes before the length check, so three spaces don't pass as a question.
 */
const question = z.object({
  question: z.string().trim().min(3, "Write a question.").max(2000, "The question is too long."),
});
const newSource = z.object({
  name,
  kind: z.enum(SOURCE_KINDS),
  type_id: z.string(),
  url: z.string().max(4000).optional(),
  schedule: z.literal("daily").optional(),
  header_name: z.string().trim().max(200).optional(),
  header_value: z.string().max(8000).optional(),
});
/**
 * A change states name, type and mapping in full; none of the three may be left out.
 */
const changedSource = z.object({ name, type_id: z.string(), mapping: z.record(z.string(), z.string()) });
/**
 * What the three kinds of action have in common. Unless told otherwise, an action is open to
 * members and needs no approval.
 */
const actionBase = z.object({
  type_id: z.string(),
  name,
  min_role: z.enum(["member", "manager"]).default("member"),
  requires_approval: z.boolean().default(false),
});
/**
 * kind picks the branch, so config is checked against the fields of that kind alone. A new kind
 * needs its own branch here, or it is refused as invalid.
 */
const newAction = z.discriminatedUnion("kind", [
  actionBase.extend({
    kind: z.literal("set_property"),
    config: z.object({
      property: z.string(),
      allowed: z
        .array(z.union([z.string(), z.number(), z.boolean()]))
        .max(200)
        .default([]),
    }),
  }),
  actionBase.extend({ kind: z.literal("create_issue"), config: z.object({ project_id: z.string() }) }),
  actionBase.extend({
    kind: z.literal("run_agent"),
    config: z.object({ agent_id: z.string(), instructions: z.string().trim().min(1).max(4000) }),
  }),
]);
/**
 * value is a text whatever the action does with it, and may be missing; a missing note becomes an
 * empty text.
 */
const runInput = z.object({
  value: z.string().max(20_000).optional(),
  note: z.string().trim().max(2000, "The note is too long.").default(""),
});
/**
 * approve has no default, so a body without it is turned down rather than taken as a refusal.
 */
const decision = z.object({ approve: z.boolean() });

const BASE = "/v1/manage/data";

/** Everybody reads and asks; managers define what there is and approve. Replies are never empty. */
export const dataGroup: Group = {
  migrations: [typeMigrations, objectMigrations, sourceMigrations, actionMigrations],
  mount(app, services) {
    // These must be registered before the routes, as handlers run in the order they are added.
    // Overview, objects and ask aren't in the list and so stay open to other roles; a new path for
    // managers has to be added here.
    for (const path of ["types", "sources", "sources/*", "actions", "action-runs", "action-runs/*"])
      app.use(`${BASE}/${path}`, async (c, next) => {
        // Has to throw to stop a request, since next follows without a condition.
        requireRole(services.db, c.var.account, "manager");
        await next();
      });
    mountObjects(app, services);
    mountSources(app, services);
    mountActions(app, services);
  },
};

function mountObjects(app: App, services: Services): void {
  const { db } = services;
  app.get(`${BASE}/overview`, (c) => {
    const { account } = c.var;
    // One grouped query serves all types. Types without objects are missing from the map and count
    // as 0 below, so types with 3 and no objects add up to 3.
    const counts = countObjects(db, account.tenantId);
    const types = listTypes(db, account.tenantId).map((type) => ({
      ...type,
      objects: counts.get(type.id) ?? 0,
    }));
    const sources = listSources(db, account.tenantId);
    return c.json({
      types,
      objects: types.reduce((sum, { objects }) => sum + objects, 0),
      sources: sources.length,
      failing_sources: sources.filter(({ last_status }) => last_status === "failed").length,
      pending_approvals: countPending(db, account.tenantId),
      can_configure: can(db, account, "manager"),
    } satisfies DataOverview);
  });

  app.post(`${BASE}/types`, valid("json", newType), (c) => {
    createType(db, c.var.account, c.req.valid("json"));
    return c.json({}, 201);
  });

  app.get(`${BASE}/objects`, valid("query", search), (c) => {
    // where still holds texts here. readFilter takes them apart, and a malformed one ends the
    // request with 422 before the search runs.
    const { type_id, where, ...query } = c.req.valid("query");
    // searchObjects filters by the type's id alone, so looking the type up with the tenant is what
    // confines the search to that tenant.
    const type = requireType(db, c.var.account.tenantId, type_id);
    return c.json(
      searchObjects(db, type, { ...query, where: where.map(readFilter) }) satisfies {
        objects: ListedObject[];
        total: number;
      },
    );
  });

  // The reply is the search as data; no objects are looked up. The request's signal is handed on,
  // so that the model call can be cancelled with it.
  app.post(`${BASE}/ask`, valid("json", question), async (c) =>
    c.json(await askData(services, c.var.account, c.req.valid("json").question, c.req.raw.signal)),
  );

  app.get(`${BASE}/objects/:id`, (c) => {
    const { account } = c.var;
    // Has to come first: it refuses an id from another tenant, while the actions and the history
    // below are looked up by type and object id alone.
    const object = requireObject(db, account, c.req.param("id"));
    // The reply carries just the id of the type, but listLinks needs the whole of it, so object is
    // kept beside shown.
    const { type, ...shown } = object;
    return c.json({
      ...shown,
      type_id: type.id,
      links: listLinks(db, account.tenantId, object),
      actions: listActions(db, type.id).map((action) => ({
        ...action,
        allowed: mayRun(db, account, action),
      })),
      history: listHistory(db, object.id),
    } satisfies DataObject);
  });
}

function mountSources(app: App, services: Services): void {
  const { db } = services;
  // Runs once when the routes are mounted, not for each request.
  defineSyncs(services);
  app.get(`${BASE}/sources`, (c) =>
    c.json({ sources: listSources(db, c.var.account.tenantId) } satisfies { sources: DataSource[] }),
  );

  app.post(`${BASE}/sources`, valid("json", newSource), (c) => {
    // createSource gives back an id; the source is then read again, so the reply shows it as
    // stored.
    const id = createSource(services, c.var.account, c.req.valid("json"));
    return c.json(requireSource(db, c.var.account.tenantId, id), 201);
  });

  app.put(`${BASE}/sources/:id`, valid("json", withRead(changedSource)), (c) =>
    c.json(changeSource(db, c.var.account, c.req.param("id"), c.req.valid("json"))),
  );

  app.delete(`${BASE}/sources/:id`, (c) => {
    // The name is read before the source goes, because the audit entry needs it. That entry is
    // written last, so a deletion that throws leaves none.
    const { name } = requireSource(db, c.var.account.tenantId, c.req.param("id"));
    deleteSource(services, c.var.account, c.req.param("id"));
    audit(db, c.var.account, "deleted", `the data source “${name}”`);
    return c.json({});
  });
  app.post(`${BASE}/sources/:id/restore`, (c) => {
    // restoreSource returns the source, so no lookup is needed beforehand to name it in the audit
    // entry.
    const { name } = restoreSource(services, c.var.account, c.req.param("id"));
    audit(db, c.var.account, "brought back", `the data source “${name}”`);
    return c.json({});
  });

  app.post(`${BASE}/sources/:id/upload`, async (c) => {
    const { tenantId } = c.var.account;
    // Looked up before the body is read, so an unknown source is refused without loading the file
    // into memory.
    const source = requireSource(db, tenantId, c.req.param("id"));
    // “application/json; charset=utf-8” counts as JSON; everything else, a missing header
    // included, is taken as CSV.
    const format = c.req.header("content-type")?.includes("json") ? "json" : "csv";
    // The raw bytes go to decodeText because reading the body as text would settle on UTF-8 at
    // once.
    const text = decodeText(new Uint8Array(await c.req.arrayBuffer()));
    return c.json(await importFile(db, tenantId, source, () => ({ text, format })));
  });

  // The reply waits for syncSource and carries its result.
  app.post(`${BASE}/sources/:id/sync`, async (c) =>
    c.json(await syncSource(services, c.var.account.tenantId, c.req.param("id"))),
  );
}

function mountActions(app: App, services: Services): void {
  const { db } = services;
  app.post(`${BASE}/actions`, valid("json", newAction), (c) => {
    createAction(db, c.var.account, c.req.valid("json"));
    return c.json({}, 201);
  });

  // This path lies under “objects”, outside the manager check, so runAction is given the account
  // along with both ids. What it returns isn't passed on.
  app.post(`${BASE}/objects/:id/actions/:action`, valid("json", runInput), (c) => {
    runAction(services, c.var.account, c.req.param("id"), c.req.param("action"), c.req.valid("json"));
    return c.json({});
  });

  // Without a status in the query, the runs with status “pending” are listed.
  app.get(`${BASE}/action-runs`, (c) =>
    c.json({ runs: listRuns(db, c.var.account.tenantId, c.req.query("status") ?? "pending") } satisfies {
      runs: ActionRun[];
    }),
  );

  app.post(`${BASE}/action-runs/:id/decide`, valid("json", decision), (c) => {
    decideRun(services, c.var.account, c.req.param("id"), c.req.valid("json").approve);
    return c.json({});
  });
}
