/*
 * Puts the agent team on the HTTP API and gathers its migrations. A request is checked against a
 * schema, joined with the account of the session, and passed to the functions for agents, chat,
 * tasks, metrics or settings; what they return is mostly described anew for the client. Chat is
 * the exception, as its answer is streamed. Mounting first clears what an earlier process left
 * open and defines the background work, then adds the routes.
 */
import { z } from "zod";
import { REVIEW_DECISIONS } from "../../src/lib/agentTeam/records.ts";
import { whileSignedIn } from "../accounts/session.ts";
import { learnReadable } from "../cloud-runs/readers.ts";
import type { App, Group, Services } from "../group.ts";
import { can, requireRole } from "../rights/roles.ts";
import { audit } from "../shared/audit.ts";
import { eventStreamResponse } from "../shared/eventStream.ts";
import { joinChanges, withRead } from "../shared/joinChanges.ts";
import { valid } from "../shared/validation.ts";
import {
  agentMigrations,
  changeAgent,
  describeAgent,
  hireAgent,
  listAgents,
  listAgentVersions,
  listAllAgents,
  requireActive,
  requireAgent,
  restoreAgent,
} from "./agents.ts";
import { answerMessage, chatMigrations, listMessages } from "./chat.ts";
import { connectorMigrations } from "./connectors/connectors.ts";
import { mountConnectors } from "./connectors/routes.ts";
import { readMetrics } from "./metrics.ts";
import { listRoles } from "./roles/index.ts";
import { runSettings, runSettingsOf } from "./settings.ts";
import { forgetOpenAnswers, spendingMigrations } from "./spending.ts";
import { handOff, repeatTask } from "./tasks/handOff.ts";
import { defineReviews, reviewMigrations, reviewTask } from "./tasks/reviews.ts";
import { describeTask, listTasks, taskMigrations } from "./tasks/tasks.ts";
import { defineTaskWork } from "./tasks/work.ts";
import { mountWorkflows } from "./workflows/routes.ts";
import { workflowRunMigrations } from "./workflows/runs.ts";
import { workflowMigrations } from "./workflows/workflows.ts";

/**
 * Exactly one slash, with letters, digits, underscores, dots and hyphens on both sides:
 * "acme/web-app" passes, a full web address doesn't.
 */
const repository = z.string().regex(/^[\w.-]+\/[\w.-]+$/, "Write repositories as owner/name.");
/**
 * Each field may be left out, which is different from null: reports_to as null is a value of its
 * own. The role and the name aren't in the schema, so they can't be changed through it.
 */
const agentChange = withRead(
  z
    .object({
      reports_to: z.string().nullable(),
      build_repos: z.array(repository).max(50),
      review_required: z.boolean(),
      status: z.enum(["active", "archived"]),
    })
    .partial(),
);
/**
 * A budget of null means no cap, whereas 0 stops the agent at its first question, since nothing
 * spent already reaches it. The hours for a review are a fixed choice: 4 hours, or 1, 3 or 7 days.
 */
const newAgent = z.object({
  role_slug: z.string(),
  name: z.string().trim().min(1, "Give your team member a name.").max(120, "The name is too long."),
  instructions: z.string().max(4000, "The instructions are too long.").default(""),
  monthly_budget_usd: z.number().min(0, "Budget must be a positive number.").nullable().default(null),
  review_required: z.boolean().default(false),
  review_sla_hours: z.union([z.literal(4), z.literal(24), z.literal(72), z.literal(168)]).default(24),
});
/**
 * Trimming comes before the length check, so a title of blanks only is refused as empty.
 */
const newTask = z.object({
  title: z.string().trim().min(1, "Give the task a title.").max(200, "The title is too long."),
  instructions: z
    .string()
    .trim()
    .min(1, "Say what is to be done.")
    .max(20_000, "The instructions are too long."),
});
const review = z.object({
  decision: z.enum(REVIEW_DECISIONS),
  note: z.string().trim().max(4000, "The note is too long.").default(""),
});
const message = z.object({
  message: z.string().trim().min(1, "Write something first.").max(20_000),
  draft_id: z.string().max(100).optional(),
});
const taskFilter = z.object({ agent_id: z.string().optional(), parent_task_id: z.string().optional() });
/**
 * Values in a query are text, hence the coercion: "7" becomes 7. The upper bound also limits the
 * work, as the metrics build an entry for each day.
 */
const period = z.object({ days: z.coerce.number().int().min(1).max(90).default(30) });

export const agentTeamGroup: Group = {
  migrations: [
    agentMigrations,
    spendingMigrations,
    chatMigrations,
    taskMigrations,
    reviewMigrations,
    workflowMigrations,
    workflowRunMigrations,
    connectorMigrations,
  ],
  mount(app, services) {
    // Has to run before work is defined and routes are mounted. Later it could also delete the
    // reservations of answers that this process is waiting for, and the budgets would be checked
    // against too little.
    forgetOpenAnswers(services.db);
    defineTaskWork(services);
    defineReviews(services);
    mountTeam(app, services);
    mountWork(app, services);
    mountFigures(app, services);
    mountWorkflows(app, services);
    mountConnectors(app, services);
  },
};

function mountTeam(app: App, services: Services): void {
  const { db } = services;
  // The instructions are written for the model, so they are taken out before the roles are sent.
  app.get("/v1/run/roles", (c) =>
    c.json({ roles: listRoles().map(({ instructions: _instructions, ...role }) => role) }),
  );
  // The flag is either "true" or absent; include_archived=false is refused, not read as a no.
  app.get(
    "/v1/run/agents",
    valid("query", z.object({ include_archived: z.literal("true").optional() })),
    (c) => {
      const { tenantId } = c.var.account;
      const list = c.req.valid("query").include_archived ? listAllAgents : listAgents;
      return c.json({ agents: list(db, tenantId).map((agent) => describeAgent(db, agent)) });
    },
  );
  // A new agent starts without a superior and without repositories. Both are set here and not
  // taken from the body; they can be given later with a change.
  app.post("/v1/run/agents", valid("json", newAgent), (c) => {
    const { role_slug, ...terms } = c.req.valid("json");
    const agent = hireAgent(db, c.var.account, role_slug, { ...terms, reports_to: null, build_repos: [] });
    audit(db, c.var.account, "hired", agent.name);
    return c.json(describeAgent(db, agent), 201);
  });
  app.patch("/v1/run/agents/:id", valid("json", agentChange), (c) => {
    const change = c.req.valid("json");
    const agent = changeAgent(db, c.var.account, c.req.param("id"), change);
    // Only a change of status is written to the audit log here; the other fields change without an
    // entry from this route.
    if (change.status)
      audit(db, c.var.account, change.status === "archived" ? "archived" : "took back", agent.name);
    return c.json(describeAgent(db, agent));
  });
  app.get("/v1/run/agents/:id/history", (c) => {
    // The list of versions is fetched by id alone, so the agent is looked up for the account
    // first.
    const { id } = requireAgent(db, c.var.account, c.req.param("id"));
    return c.json({ versions: listAgentVersions(db, id) });
  });
  app.post("/v1/run/agents/:id/history/:version/restore", (c) => {
    const { id, version } = c.req.param();
    return c.json(describeAgent(db, restoreAgent(db, c.var.account, id, Number(version))));
  });

  app.get("/v1/run/agents/:id/messages", (c) => {
    const { id } = requireAgent(db, c.var.account, c.req.param("id"));
    return c.json({ messages: listMessages(db, c.var.account, id) });
  });
  app.post("/v1/run/agents/:id/chat", valid("json", message), async (c) => {
    const { account } = c.var;
    const agent = requireAgent(db, account, c.req.param("id"));
    requireActive(agent);
    // Calling an async generator runs none of its code yet. The work begins with the first next(),
    // which is awaited below while an ordinary error status can still be sent; once the stream has
    // started, the status is fixed.
    const pieces = answerMessage(
      services,
      account,
      agent,
      c.req.valid("json"),
      whileSignedIn(c, services.db),
    );
    // What fails before the first word is a refusal, and says why.
    const first = await pieces.next();
    return eventStreamResponse(startingWith(first, pieces), {}, "end");
  });
}

/**
 * Puts the piece that was already taken back in front of the rest. If the generator ended without
 * a piece, the result is an empty stream.
 */
async function* startingWith<T>(first: IteratorResult<T>, rest: AsyncGenerator<T>): AsyncGenerator<T> {
  try {
    if (!first.done) yield first.value;
    yield* rest;
  } finally {
    // If the reader leaves during the first piece, the delegation to the rest hasn't begun and
    // wouldn't close it. Closing it here lets its own cleanup run; on a finished generator this
    // does nothing.
    await rest.return(undefined);
  }
}

function mountWork(app: App, services: Services): void {
  const { db } = services;
  // Who may read the repositories of others at GitHub may read what agents tell of them.
  app.use("/v1/run/tasks", async (c, next) => {
    // Awaited before the handler runs, because tasks are then filtered and described without
    // waiting for anything.
    await learnReadable(services, c.var.account);
    await next();
  });
  app.post("/v1/run/agents/:id/tasks", valid("json", newTask), (c) => {
    const { title, instructions } = c.req.valid("json");
    // The title is repeated at the top of the brief, so the text is complete by itself:
    // "Invoices", an empty line, then "Sort them by date."
    const brief = `${title}\n\n${instructions}`;
    const task = handOff(services, c.var.account, { agentId: c.req.param("id"), title, brief });
    return c.json(describeTask(services, c.var.account, task), 201);
  });
  // Answers 201 like a hand-off, as repeating yields a task to describe and isn't a change to the
  // one named in the address.
  app.post("/v1/run/tasks/:id/repeat", (c) => {
    const { account } = c.var;
    return c.json(describeTask(services, account, repeatTask(services, account, c.req.param("id"))), 201);
  });
  app.get("/v1/run/tasks", valid("query", taskFilter), (c) =>
    c.json({
      tasks: listTasks(db, c.var.account, c.req.valid("query")).map((task) =>
        describeTask(services, c.var.account, task),
      ),
    }),
  );
  // The review is carried out first, and the task it returns is described, so the client sees the
  // state after its decision.
  app.post("/v1/run/tasks/:id/review", valid("json", review), (c) =>
    c.json(
      describeTask(
        services,
        c.var.account,
        reviewTask(services, c.var.account, c.req.param("id"), c.req.valid("json")),
      ),
    ),
  );
}

function mountFigures(app: App, { db }: Services): void {
  app.get("/v1/run/metrics", valid("query", period), (c) =>
    c.json(readMetrics(db, c.var.account, c.req.valid("query").days)),
  );
  // Everybody on the account's team may read the settings; can_edit tells the client whether a
  // change would be accepted.
  app.get("/v1/run/settings", (c) => {
    const { account } = c.var;
    return c.json({ ...runSettingsOf.read(db, account.tenantId), can_edit: can(db, account, "manager") });
  });
  app.put("/v1/run/settings", valid("json", withRead(runSettings)), (c) => {
    const { account } = c.var;
    requireRole(db, account, "manager");
    // Three versions meet here: what the client had read, what is stored now, and what it sends.
    // That allows changes by somebody else in the meantime to be told apart from its own. There is
    // no await between reading and writing, so no other request of this process comes in between.
    const { read, ...sent } = c.req.valid("json");
    const joined = joinChanges(read, runSettingsOf.read(db, account.tenantId), sent);
    runSettingsOf.write(db, account.tenantId, joined);
    audit(db, account, "changed", "budget and savings of the AI team");
    // Read again after the write, so the client gets what is stored and not what it sent. The role
    // was required above, so can_edit needs no second check.
    return c.json({ ...runSettingsOf.read(db, account.tenantId), can_edit: true });
  });
}
