/*
 * Maps HTTP requests onto the workflow and run functions. The /v1 routes hand the caller's account
 * to those functions, which check tenant and role, and then describe the stored result as JSON.
 * The hook route has no account: it finds its workflow by the secret in the address and starts the
 * published version through startByItself. Bodies go through the schemas below before a handler
 * sees them, except the hook's, which readHookInput parses itself.
 */
import { z } from "zod";
import type { App, Services } from "../../group.ts";
import { requireRole } from "../../rights/roles.ts";
import { changeWhole } from "../../shared/answerOnce.ts";
import { failure } from "../../shared/errors.ts";
import { withRead } from "../../shared/joinChanges.ts";
import { valid } from "../../shared/validation.ts";
import { workflowDefinition } from "./definition.ts";
import { cancelRun, decide, defineWorkflows, startByItself, startRun } from "./engine.ts";
import { describeRun, listRuns } from "./runs.ts";
import {
  changeWorkflow,
  createWorkflow,
  describeWorkflow,
  findByHook,
  isLive,
  listWorkflows,
  publishedDefinition,
  publishWorkflow,
  renewHook,
  requireRunnable,
  requireWorkflow,
} from "./workflows.ts";

const fields = {
  name: z.string().trim().min(1, "Give the workflow a name.").max(120, "The name is too long."),
  description: z.string().max(4000).nullable().optional(),
  definition: workflowDefinition,
};
/**
 * Every field may be missing here, and changeWorkflow keeps the stored value of a field that
 * wasn't sent.
 */
const workflowChange = withRead(
  z.object({ ...fields, enabled: z.boolean(), status: z.enum(["active", "archived"]) }).partial(),
);
const input = z.record(z.string(), z.unknown());
/**
 * An empty object is a complete request: it starts the published version with no input.
 */
const newRun = z.object({ input: input.default({}), test: z.boolean().default(false) });
const decision = z.object({
  decision: z.enum(["approve", "reject"]),
  note: z.string().max(4000, "The note is too long.").default(""),
  step_id: z.string().optional(),
});

/**
 * 262,144, compared with the length of the body as a string; a body of exactly that length still
 * passes.
 */
const MAX_HOOK_LENGTH = 256 * 1024;

export function mountWorkflows(app: App, services: Services): void {
  const { db } = services;
  defineWorkflows(services);
  const hookAddress = (secret: string) => `${services.address()}/hooks/run/${secret}`;

  app.get("/v1/run/workflows", (c) =>
    c.json({
      workflows: listWorkflows(db, c.var.account.tenantId).map((workflow) => describeWorkflow(db, workflow)),
    }),
  );
  app.post("/v1/run/workflows", valid("json", z.object(fields)), (c) =>
    c.json(describeWorkflow(db, createWorkflow(services, c.var.account, c.req.valid("json"))), 201),
  );
  app.patch("/v1/run/workflows/:id", valid("json", workflowChange), (c) => {
    const change = c.req.valid("json");
    return c.json(describeWorkflow(db, changeWorkflow(services, c.var.account, c.req.param("id"), change)));
  });
  app.post("/v1/run/workflows/:id/publish", (c) => {
    const { workflow, secret } = publishWorkflow(services, c.var.account, c.req.param("id"));
    // Undefined unless this publication made a new secret, and then the reply has no hook_url. The
    // address can't be rebuilt later, because only the hash is stored.
    const hook_url = secret && hookAddress(secret);
    return c.json({ ...describeWorkflow(db, workflow), ...(hook_url && { hook_url }) });
  });
  app.post("/v1/run/workflows/:id/hook", (c) =>
    c.json({ hook_url: hookAddress(renewHook(services, c.var.account, c.req.param("id"))) }),
  );
  app.post("/v1/run/workflows/:id/runs", valid("json", newRun), (c) => {
    const { account } = c.var;
    const { input, test } = c.req.valid("json");
    const workflow = requireWorkflow(db, account, c.req.param("id"));
    // A test runs the draft, which is for managers. An ordinary run gets no role check here.
    if (test) requireRole(db, account, "manager");
    const definition = test ? workflow.definition : publishedDefinition(db, workflow);
    if (!definition) throw failure(409, "Publish the workflow first.");
    // A published version passed this check when it was published; a draft may still be
    // incomplete.
    if (test) requireRunnable(db, account.tenantId, definition);
    const trigger = test ? "test" : "manual";
    return c.json(
      describeRun(services, account, startRun(services, account, workflow, { definition, input, trigger })),
      201,
    );
  });

  app.get("/v1/run/workflow-runs", valid("query", z.object({ workflow_id: z.string() })), (c) =>
    c.json({
      runs: listRuns(db, c.var.account, c.req.valid("query").workflow_id).map((run) =>
        describeRun(services, c.var.account, run),
      ),
    }),
  );
  // Serves rejections too: the decision field in the body tells which it is.
  app.post("/v1/run/workflow-runs/:id/approve", valid("json", decision), (c) =>
    c.json(
      describeRun(
        services,
        c.var.account,
        decide(services, c.var.account, c.req.param("id"), c.req.valid("json")),
      ),
    ),
  );
  app.post("/v1/run/workflow-runs/:id/cancel", (c) =>
    c.json(describeRun(services, c.var.account, cancelRun(services, c.var.account, c.req.param("id")))),
  );

  // Other applications start a workflow here. The long secret in the address is all that they need.
  app.post("/hooks/run/:secret", async (c) => {
    // Made on demand, since two places refuse with it: find, when the workflow isn't live, and the
    // end of the handler, when startByItself declines.
    const refusal = () => failure(409, "This workflow is switched off.");
    const find = () => {
      const workflow = findByHook(db, c.req.param("secret"));
      if (!workflow) throw failure(404, "There is nothing at this address.");
      if (!isLive(workflow)) throw refusal();
      return workflow;
    };
    // Refuses an unknown or switched-off address before the body is read. The result is dropped on
    // purpose, because find runs again once the body is there.
    find();
    const input = readHookInput(await c.req.text());
    // While that arrived, the address may have been replaced.
    const started = changeWhole(
      db,
      () => startByItself(services, find(), input, "webhook") && c.json({ ok: true }, 202),
    );
    // When startByItself declines, the callback answers a falsy value instead of throwing, so the
    // 409 is raised after changeWhole has finished.
    return started || Promise.reject(refusal());
  });
}

/** Many applications send JSON without saying so. */
function readHookInput(body: string): Record<string, unknown> {
  if (body.length > MAX_HOOK_LENGTH) throw failure(413, "The input is too large.");
  // A post without a body is a valid start with empty input.
  if (!body.trim()) return {};
  try {
    // Two failures end in the same 422: "company=Acme" isn't JSON, and [1] is JSON but not an
    // object.
    return input.parse(JSON.parse(body));
  } catch {
    throw failure(422, 'Send a JSON object, such as {"company": "Acme"}.');
  }
}
