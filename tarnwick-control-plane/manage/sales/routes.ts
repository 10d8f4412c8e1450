/*
 * Connects the sales functions to HTTP: checks what comes in, looks up the record within the
 * account's tenant, calls the function and shapes the answer. Looking up comes first because
 * several of those functions take a deal or company as given and don't check its tenant. The group
 * also brings the migrations of its tables and defines the job that files the answers of agents,
 * to which the route for asking one leads.
 */
import { etag } from "hono/etag";
import { z } from "zod";
import {
  ACTIVITY_KINDS,
  type Deal,
  type DealStage,
  type PipelineColumn,
  type SalesAccountDetails,
  type SalesForecast,
} from "../../../src/lib/manage/sales.ts";
import { NEWEST } from "../../../src/lib/newest.ts";
import type { App, Group, Services } from "../../group.ts";
import { can } from "../../rights/roles.ts";
import { audit } from "../../shared/audit.ts";
import { failure } from "../../shared/errors.ts";
import { applyChange, withRead } from "../../shared/joinChanges.ts";
import { valid } from "../../shared/validation.ts";
import { spot } from "../ranks.ts";
import { addActivity, completeTask, listActivities } from "./activities.ts";
import { askAgent, defineAgentHelp } from "./agentHelp.ts";
import { captureEmail } from "./capture.ts";
import {
  createCompany,
  createContact,
  findContact,
  listCompanies,
  listContacts,
  requireCompany,
  salesMigrations,
} from "./companies.ts";
import {
  changeDeal,
  createDeal,
  dealMigrations,
  deleteDeal,
  listDeals,
  listDealsWith,
  listPipeline,
  requireDeal,
  STAGES,
} from "./deals.ts";
import { forecast } from "./forecast.ts";

/**
 * Only address and direction are required. `captureEmail` puts the address in place of a missing
 * name, and "(no subject)" in place of a missing subject.
 */
const capturedEmail = z.object({
  email: z.email("This isn't a mail address."),
  name: z.string().max(200).default(""),
  subject: z.string().max(1000).default(""),
  excerpt: z.string().max(600).default(""),
  direction: z.enum(["sent", "received"]),
});
/**
 * Query values arrive as text, so the number is converted before it is checked. `mine` stays text
 * and counts only as "true".
 */
const pipelineView = z.object({
  mine: z.string().optional(),
  closed: z.coerce.number().int().positive().default(NEWEST),
  won_since: z.string().optional(),
  lost_since: z.string().optional(),
});
/**
 * Trimming comes before the length check, so a title of mere spaces is refused.
 */
const newDeal = z.object({
  title: z.string().trim().min(1, "Give the deal a title.").max(200, "The title is too long."),
});
/**
 * The keys of `STAGES` are exactly the stages, which its `satisfies` ensures. The cast is needed
 * as `Object.keys` gives plain strings.
 */
const stage = z.enum(Object.keys(STAGES) as DealStage[]);
/**
 * Has no default here, so that a change can leave the reason out without clearing it. `move` adds
 * one, as it passes on a reason every time.
 */
const lostReason = z.string().trim().max(2000, "The reason is too long.");
/**
 * Each field may be missing and is then not part of the change, whereas null as `close_date`
 * removes the date.
 */
const dealChange = z
  .object({
    stage,
    lost_reason: lostReason,
    amount: z.number().min(0, "The amount can't be negative.").max(1e12, "The amount is too high."),
    close_date: z.iso.date("Write the date as 2026-12-31.").nullable(),
  })
  .partial();
const move = z.object({ stage, ...spot, lost_reason: lostReason.default("") });
/**
 * Without a question, `askAgent` asks for the next step.
 */
const question = z.object({
  agent_id: z.string(),
  ask: z.string().trim().max(4000, "The question is too long.").default(""),
});
const period = z.object({ months: z.coerce.number().int().min(1).max(24).default(3) });
const newCompany = z.object({
  name: z.string().trim().min(1, "Give the company a name.").max(200, "The name is too long."),
  domain: z.string().trim().max(300).default(""),
});
/**
 * An empty text isn't a valid address, so it is allowed separately, for contacts whose address
 * isn't known. The company is required, while a captured mail can add a contact without one.
 */
const newContact = z.object({
  name: z.string().trim().min(1, "Give the contact a name.").max(200, "The name is too long."),
  email: z.union([z.literal(""), z.email("This isn't a mail address.")]).default(""),
  account_id: z.string(),
});
const newActivity = z.object({
  kind: z.enum(ACTIVITY_KINDS),
  body: z.string().trim().min(1, "Write something first.").max(20_000, "The text is too long."),
  deal_id: z.string(),
});

/**
 * The order of the migrations matters: those of the deals refer to tables that the first ones
 * create.
 */
export const salesGroup: Group = {
  migrations: [salesMigrations, dealMigrations],
  mount(app, services) {
    mountDeals(app, services);
    defineAgentHelp(services);
    mountCompanies(app, services);
  },
};

function mountDeals(app: App, services: Services): void {
  const { db } = services;
  // `etag` lets a client that already has this state of the pipeline get a 304 without a body. The
  // columns are still worked out each time, since the tag is made from the answer.
  app.get("/v1/manage/sales/pipeline", etag(), valid("query", pipelineView), (c) => {
    const { mine, closed: newest, won_since, lost_since } = c.req.valid("query");
    // Only won and lost are shortened, as they keep growing; the open stages come whole.
    const parts = { won: { newest, since: won_since }, lost: { newest, since: lost_since } };
    const columns = listPipeline(db, c.var.account, { onlyMine: mine === "true", parts });
    return c.json({ columns } satisfies { columns: PipelineColumn[] });
  });

  // Covers the deals of the whole tenant; there is no `mine` as in the pipeline.
  app.get("/v1/manage/sales/forecast", valid("query", period), (c) =>
    c.json(forecast(listDeals(db, c.var.account), c.req.valid("query").months) satisfies SalesForecast),
  );

  // `createDeal` returns just the id. Reading the deal back adds what the client didn't send:
  // stage, currency, rank and perhaps a company found in the title.
  app.post("/v1/manage/sales/deals", valid("json", newDeal), (c) => {
    const { account } = c.var;
    return c.json(requireDeal(db, account, createDeal(db, account, c.req.valid("json").title)), 201);
  });

  // A deal without a contact gives undefined here, so the field is missing from the JSON.
  app.get("/v1/manage/sales/deals/:id", (c) => {
    const deal = requireDeal(db, c.var.account, c.req.param("id"));
    const contact = findContact(db, deal.contact_id);
    return c.json({ ...deal, contact, activity: listActivities(db, c.var.account, deal) } satisfies Deal);
  });

  app.patch("/v1/manage/sales/deals/:id", valid("json", withRead(dealChange)), (c) => {
    const { account } = c.var;
    const { id, stage, lost_reason, amount, close_date } = requireDeal(db, account, c.req.param("id"));
    // The fields that may be changed, as they stand now, for `applyChange` to set the request
    // against. As no spot is passed on, a new stage puts the deal last in its column.
    const now = { stage, lost_reason, amount, close_date };
    changeDeal(db, account, id, applyChange(now, c.req.valid("json")));
    return c.json({});
  });

  app.delete("/v1/manage/sales/deals/:id", (c) => {
    const deal = requireDeal(db, c.var.account, c.req.param("id"));
    // The deal's notes, which others may have written, go with it.
    if (deal.owner_id !== c.var.account.id && !can(db, c.var.account, "manager"))
      throw failure(403, "Only the deal's owner and managers can delete it.");
    // The deal was read before, so its title is still there for the audit entry once the row is
    // gone.
    deleteDeal(db, deal);
    audit(db, c.var.account, "deleted", `the deal “${deal.title}”`);
    return c.body(null, 204);
  });

  app.post("/v1/manage/sales/deals/:id/move", valid("json", move), (c) => {
    // What remains is the rank with the cards above and below, which is the spot. The deal isn't
    // looked up here because `changeDeal` does so and gives the 404.
    const { stage, lost_reason, ...spot } = c.req.valid("json");
    changeDeal(db, c.var.account, c.req.param("id"), { stage, lost_reason }, spot);
    return c.json({});
  });

  // The answer is empty: what the agent writes turns up later among the deal's activities, through
  // the job in agentHelp.ts.
  app.post("/v1/manage/sales/deals/:id/agent", valid("json", question), (c) => {
    const { agent_id, ask } = c.req.valid("json");
    askAgent(services, c.var.account, requireDeal(db, c.var.account, c.req.param("id")), agent_id, ask);
    return c.json({});
  });

  app.post("/v1/manage/sales/activities", valid("json", newActivity), (c) => {
    const { account } = c.var;
    const { deal_id, ...activity } = c.req.valid("json");
    // Zod drops fields that the schema doesn't name, so a request can't pass an entry off as an
    // agent's. The author is the account that asks.
    addActivity(db, account.tenantId, requireDeal(db, account, deal_id), { ...activity, userId: account.id });
    return c.json({}, 201);
  });

  app.post("/v1/manage/sales/activities/:id/done", (c) => {
    completeTask(db, c.var.account, c.req.param("id"));
    return c.json({});
  });
}

function mountCompanies(app: App, { db }: Services): void {
  // Without `q` the search is empty.
  app.get("/v1/manage/sales/accounts", (c) =>
    c.json({ accounts: listCompanies(db, c.var.account, c.req.query("q")) }),
  );

  app.post("/v1/manage/sales/accounts", valid("json", newCompany), (c) => {
    const { name, domain } = c.req.valid("json");
    // `domain` may be a whole web address; `createCompany` reduces it to the domain, or refuses it
    // with a 422.
    createCompany(db, c.var.account, name, domain);
    return c.json({}, 201);
  });

  app.get("/v1/manage/sales/accounts/:id", (c) => {
    // Has to come before the contacts are listed, as these are found by the company's id alone.
    const company = requireCompany(db, c.var.account, c.req.param("id"));
    return c.json({
      ...company,
      contacts: listContacts(db, company.id),
      deals: listDealsWith(db, c.var.account, company.id),
    } satisfies SalesAccountDetails);
  });

  app.post("/v1/manage/sales/contacts", valid("json", newContact), (c) => {
    const { account } = c.var;
    const { name, email, account_id } = c.req.valid("json");
    // The company is looked up in the account's tenant first, so a contact can't be added to one
    // of another tenant.
    createContact(db, requireCompany(db, account, account_id), account, name, email);
    return c.json({}, 201);
  });

  // The answer also tells whether contact and company were added by this mail or were there
  // before.
  app.post("/v1/manage/sales/capture", valid("json", capturedEmail), (c) =>
    c.json(captureEmail(db, c.var.account, c.req.valid("json"))),
  );
}
