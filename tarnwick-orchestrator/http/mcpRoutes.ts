/*
 * Offers the window what it needs of MCP servers: listing them, turning them on and off, signing
 * in and out, fetching prompts and answering their forms. Routes that change a server's state for
 * a folder answer with the whole list anew, so the caller needs no second request. Signing in
 * takes two steps: authorize returns an address for the browser, and the provider later leads the
 * browser back to signed-in, which completes it. Answers to forms go to the sessions, where the
 * waiting card is.
 */
import { Hono } from "hono";
import { z } from "zod";
import { messageOf } from "../../src/lib/messageOf.ts";
import { ManualClientRequired } from "../mcp/manualClient.ts";
import type { McpRuntime } from "../mcp/runtime.ts";
import { writeOrganizationServer } from "../mcp/serverConfig.ts";
import { RequestError } from "../requestError.ts";
import type { SessionStore } from "../sessions/sessionStore.ts";
import type { WorkspaceRoots } from "../workspace/roots.ts";
import { readBody } from "./json.ts";

/**
 * Has to equal the prefix under which these routes are mounted plus "/signed-in" below. The guard
 * compares paths with it to let a browser open this one address.
 */
export const SIGN_IN_PATH = "/v1/mcp/signed-in";

const serverBody = z.object({ name: z.string(), root: z.string().default("") });
const switchBody = serverBody.extend({ agreed: z.string().optional() });
/**
 * A loose object keeps members that aren't named here, so the definition arrives whole; null is
 * allowed as well.
 */
const organizationBody = z.object({ name: z.string(), def: z.looseObject({}).nullable() });
const authorizeBody = serverBody.extend({ client_secret: z.string().optional() });
const promptBody = z.object({
  server: z.string(),
  name: z.string(),
  arguments: z.record(z.string(), z.string()).default({}),
  root: z.string().default(""),
});
const formBody = z.object({
  id: z.string(),
  action: z.enum(["accept", "decline", "cancel"]),
  content: z.record(z.string(), z.unknown()).optional(),
});

/**
 * The ampersand goes first, or the one in a fresh "&lt;" would be escaped again. Quotes stay, so
 * the result fits between tags but not in an attribute.
 */
const escapeHtml = (text: string) => text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");

/**
 * Only the text is escaped. The title goes in as it is and has to remain a fixed string, as it is
 * in both calls.
 */
const page = (title: string, text: string) => `<!doctype html><meta charset="utf-8"><title>${title}</title>
<style>body{font:16px system-ui;display:grid;place-content:center;height:90vh;text-align:center;color-scheme:light dark}</style>
<h1>${title}</h1><p>${escapeHtml(text)}</p>`;

export function mcpRoutes(mcp: McpRuntime, roots: WorkspaceRoots, sessions: SessionStore): Hono {
  const routes = new Hono();

  routes.get("/servers", async (context) => {
    return context.json({ servers: await mcp.list(roots.resolve(context.req.query("root") ?? "")) });
  });
  // Registers two routes that differ only in the value of on, which each handler keeps from its
  // own turn of the loop.
  for (const on of [true, false]) {
    routes.post(on ? "/enable" : "/disable", async (context) => {
      const { name, root, agreed } = await readBody(context, switchBody);
      return context.json({ servers: await mcp.turn(name, roots.resolve(root), on, agreed) });
    });
  }
  routes.post("/organization", async (context) => {
    const { name, def } = await readBody(context, organizationBody);
    await writeOrganizationServer(name, def);
    return context.body(null, 204);
  });
  routes.post("/reload", async (context) => {
    return context.json({ servers: await mcp.reload(roots.resolve(context.req.query("root") ?? "")) });
  });
  routes.post("/signout", async (context) => {
    const { name, root } = await readBody(context, serverBody);
    return context.json({ servers: await mcp.signOut(name, roots.resolve(root)) });
  });
  routes.post("/authorize", async (context) => {
    const { name, root, client_secret } = await readBody(context, authorizeBody);
    // On another computer the service is reached through a tunnel, and so it is when the user comes back.
    const [, port] = /:(\d+)$/.exec(context.req.header("host") ?? "") ?? [];
    // From the host "localhost:4100" the port is "4100"; a host without one leaves it undefined.
    try {
      return context.json({
        authorize_url: await mcp.authorize(name, roots.resolve(root), client_secret, port),
      });
    } catch (error) {
      // Not a plain refusal: the details go out as JSON, unlike the text of other errors, so that
      // the caller can read what is required.
      if (error instanceof ManualClientRequired) return context.json(error.details, 409);
      // Keeps its own status; without this line it would be wrapped as a 502 like any other
      // failure.
      if (error instanceof RequestError) throw error;
      throw new RequestError(502, `The sign-in couldn't be started: ${messageOf(error)}`);
    }
  });
  // Opened by the browser itself, so success and failure are both answered with a page to read,
  // not with JSON or the common error text.
  routes.get("/signed-in", async (context) => {
    const { state = "", code = "", error, error_description } = context.req.query();
    try {
      // Without a code the provider has refused. Its description is shown first, then its error
      // name, then a sentence of our own.
      if (!code) throw new Error(error_description ?? error ?? "The provider sent no code.");
      await mcp.finishSignIn(state, code);
      return context.html(page("You're signed in", "You can close this page and go back to Tarnwick."));
    } catch (failure) {
      return context.html(page("The sign-in didn't work", messageOf(failure)), 400);
    }
  });
  routes.post("/prompt", async (context) => {
    const { server, name, arguments: args, root } = await readBody(context, promptBody);
    return context.json({ text: await mcp.promptText(server, name, args, roots.resolve(root)) });
  });
  routes.post("/elicit/resolve", async (context) => {
    const { id, action, content } = await readBody(context, formBody);
    // Content goes along only with "accept", as an empty object if none was sent; with "decline"
    // or "cancel" it is dropped.
    const answer = { action, ...(action === "accept" && { content: content ?? {} }) };
    // False means that no such card waits any more, for example because it was already answered.
    if (!sessions.resolveCard(id, "elicit", answer)) {
      throw new RequestError(409, "The server no longer waits for this answer.");
    }
    return context.body(null, 204);
  });

  return routes;
}
