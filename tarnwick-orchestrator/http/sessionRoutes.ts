/*
 * Checks what a window sends about sessions and turns it into calls on one shared SessionStore.
 * Bodies go through zod schemas that fill in defaults, and the `optional` helper turns null into
 * undefined, so the store needn't tell the two apart. Creating and continuing answer with a
 * session id, under which /:id/stream then sends the events. Steering and card answers are meant
 * for an agent that still runs or waits, and end in a 409 when the session doesn't take them.
 */
import { upgradeWebSocket } from "@hono/node-server";
import { Hono } from "hono";
import { z } from "zod";
import type {
  CardDecision,
  ContinueRequest,
  CopyRequest,
  SessionReply,
  SessionSpec,
  StopReach,
} from "../../src/lib/orchestratorApi.ts";
import { RequestError } from "../requestError.ts";
import type { SessionStore } from "../sessions/sessionStore.ts";
import { readBody } from "./json.ts";
import { streamEvents } from "./sessionStream.ts";

/** Members that are not set may arrive as null. */
const optional = <T extends z.ZodType>(type: T) =>
  type.nullish().transform((value) => value ?? undefined) as unknown as z.ZodOptional<T>;

/**
 * Spread into both sessionSpec and continueBody, so a member added here is accepted by both. Only
 * model_class must be sent: spend_chunk_usd becomes 0 and the others may stay unset. An
 * explore_model, once given, needs a model_class of its own.
 */
const turnOptions = {
  permission: optional(z.enum(["default-approvals", "bypass-approvals", "full-auto"])),
  reasoning_effort: optional(z.string()),
  context_size: optional(z.number()),
  max_mode: optional(z.boolean()),
  images: optional(z.array(z.object({ media_type: z.string(), data: z.string() }))),
  spend_chunk_usd: z.number().min(0).default(0),
  model_class: z.string().min(1),
  model_override: optional(z.string()),
  privacy_strict: optional(z.boolean()),
  wishes: optional(
    z.object({
      rules: optional(z.string()),
      explore_model: optional(
        z.object({ model_class: z.string().min(1), model_override: optional(z.string()) }),
      ),
      notes: optional(z.array(z.string())),
      no_sign_in_wait: optional(z.boolean()),
      search_freely: optional(z.boolean()),
      without_tools: optional(z.array(z.string())),
      without_guidance: optional(z.array(z.string())),
      ignore_from_parents: optional(z.boolean()),
      ignore_skips_links: optional(z.boolean()),
    }),
  ),
};

/**
 * Ids that a caller picks for a session or a copy must be UUIDs, or the whole body is refused.
 */
const newId = z.uuid();

const agentSpec = z.object({
  key: z.string().min(1),
  name: z.string(),
  role: z.string(),
  goal: z.string(),
  depends_on: z.array(z.string()).default([]),
  mode: optional(z.string()),
});

/**
 * Needs at least one agent, and no key twice: agents keyed a, b and a make a set of 2 against a
 * length of 3 and are refused. Without max_concurrency it is 1.
 */
const sessionSpec = z.object({
  id: optional(newId),
  ...turnOptions,
  goal: z.string(),
  agents: z
    .array(agentSpec)
    .min(1)
    .refine(
      (agents) => new Set(agents.map(({ key }) => key)).size === agents.length,
      "Two agents share a key.",
    ),
  max_concurrency: z.int().min(1).default(1),
  root: z.string().default(""),
  extra_roots: optional(z.array(z.string())),
  allow: z.array(z.string()).default([]),
  deny: z.array(z.string()).default([]),
}) as unknown as z.ZodType<SessionSpec>;

/**
 * Unlike in sessionSpec, allow and deny have no default here: left out, they reach the store as
 * undefined, which differs from an empty list.
 */
const continueBody = z.object({
  ...turnOptions,
  message: z.string().min(1),
  id: optional(newId),
  unheard: optional(z.array(z.string())),
  again: optional(z.boolean()),
  mode: optional(z.string()),
  allow: optional(z.array(z.string())),
  deny: optional(z.array(z.string())),
}) as unknown as z.ZodType<ContinueRequest>;

const steerBody = z.object({ message: z.string().min(1) });

const copyBody: z.ZodType<CopyRequest> = z.object({
  id: newId,
  without: optional(newId),
  before: optional(z.string()),
});

/**
 * The kind decides which members are checked: a question brings a list of answers, the other three
 * a single choice, and for iterate that is either continue or pause.
 */
const decisionBody: z.ZodType<CardDecision> = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("confirm"), choice: z.string() }),
  z.object({ kind: z.literal("git_access"), choice: z.string() }),
  z.object({ kind: z.literal("iterate"), choice: z.enum(["continue", "pause"]) }),
  z.object({
    kind: z.literal("question"),
    answers: z.array(z.object({ choice: z.int(), custom: z.string().optional() })),
  }),
]) as z.ZodType<CardDecision>;

export function sessionRoutes(sessions: SessionStore, keepAliveMs: number): Hono {
  const routes = new Hono();

  routes.post("/", async (context) => {
    const session = await sessions.create(await readBody(context, sessionSpec));
    return context.json({ session_id: session.id } satisfies SessionReply);
  });

  // Has to stand before /:id, because Hono tries handlers in the order they were added: after it,
  // "left-running" would be taken for a session's id.
  routes.get("/left-running", (context) => context.json(sessions.leftRunning(context.req.query("folder"))));

  routes.post("/left-running/stop", async (context) => {
    const { folder } = await readBody(context, z.object({ folder: z.string().min(1) }));
    sessions.stopLeft(folder);
    return context.body(null, 204);
  });

  routes.get("/:id", (context) => {
    const session = sessions.get(context.req.param("id"));
    const { id, status, messageId } = session;
    return context.json({
      session_id: id,
      status,
      message_id: messageId,
      left_running: session.leftRunning(),
    });
  });

  routes.post("/:id/continue", async (context) => {
    const request = await readBody(context, continueBody);
    const session = await sessions.continue(context.req.param("id"), request);
    return context.json({ session_id: session.id } satisfies SessionReply);
  });

  routes.post("/:id/copy", async (context) => {
    // This id is the one for the copy; the session to copy from is named in the address.
    const { id, ...part } = await readBody(context, copyBody);
    await sessions.copy(context.req.param("id"), id, part);
    return context.body(null, 204);
  });

  routes.post("/:id/steer", async (context) => {
    const { message } = await readBody(context, steerBody);
    if (!sessions.get(context.req.param("id")).steer(message))
      throw new RequestError(409, "The agent has finished.");
    return context.body(null, 204);
  });

  routes.post("/:id/cancel", async (context) => {
    // A cancel that names no reach in its query asks for "turn".
    const reach = (context.req.query("reach") ?? "turn") as StopReach;
    const changes = sessions.get(context.req.param("id")).cancel(reach);
    // Only whoever asks for them waits until the agent has ended.
    return context.req.query("changes") ? context.json(await changes) : context.body(null, 204);
  });

  routes.post("/:id/resolve/:card", async (context) => {
    const decision = await readBody(context, decisionBody);
    // Follows the union in decisionBody: a list for a question, a string for the rest. The kind
    // goes to resolveCard as well, since a string alone doesn't say which kind of card it answers.
    const answer = decision.kind === "question" ? decision.answers : decision.choice;
    const { id, card } = context.req.param();
    if (!sessions.get(id).resolveCard(card, decision.kind, answer)) {
      throw new RequestError(409, "The agent no longer waits for this answer.");
    }
    return context.body(null, 204);
  });

  routes.get(
    "/:id/stream",
    async (context, next) => {
      // Said before the upgrade, while it can still be said.
      sessions.get(context.req.param("id"));
      // Reached only when the lookup above hasn't thrown. An error from there is answered as plain
      // HTTP, and no socket is opened.
      await next();
    },
    upgradeWebSocket((context) => streamEvents(sessions.get(context.req.param("id") ?? ""), keepAliveMs)),
  );

  return routes;
}
