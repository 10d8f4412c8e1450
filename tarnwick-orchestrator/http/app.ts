import { Hono } from "hono";
import { HTTPException } from "hono/http-exception";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import type { PageProxy } from "../browser/pageProxy.ts";
import type { LanguageServers } from "../languages/languageServers.ts";
import type { McpRuntime } from "../mcp/runtime.ts";
import type { MemoryStore } from "../memory/memoryStore.ts";
import { RequestError } from "../requestError.ts";
import type { SessionStore } from "../sessions/sessionStore.ts";
import type { WorkspaceRoots } from "../workspace/roots.ts";
import { callerGuard } from "./guard.ts";
import { languageRoutes } from "./languageRoutes.ts";
import { mcpRoutes } from "./mcpRoutes.ts";
import { memoryRoutes } from "./memoryRoutes.ts";
import { sessionRoutes } from "./sessionRoutes.ts";
import { workspaceRoutes } from "./workspaceRoutes.ts";

export interface AppParts {
  origins: readonly string[];
  build: string;
  roots: WorkspaceRoots;
  memory: MemoryStore;
  mcp: McpRuntime;
  languages: LanguageServers;
  pages: PageProxy;
  sessions: SessionStore;
  keepAliveMs: number;
}

export function createApp({
  origins,
  build,
  roots,
  memory,
  mcp,
  languages,
  pages,
  sessions,
  keepAliveMs,
}: AppParts): Hono {
  const app = new Hono();
  app.use(callerGuard(origins));
  app.get("/health", (context) => context.json({ ...(build && { build }), pid: process.pid }));
  app.route("/v1/orchestrator/sessions", sessionRoutes(sessions, keepAliveMs));
  app.route("/v1/workspace", workspaceRoutes(roots));
  app.route("/v1/memory", memoryRoutes(memory, roots));
  app.route("/v1/mcp", mcpRoutes(mcp, roots, sessions));
  app.route("/v1/lsp", languageRoutes(languages, roots));
  app.get("/v1/browser/proxy", async (context) =>
    context.redirect(await pages.addressOf(context.req.query("url") ?? "")),
  );
  app.notFound((context) => context.text("The service doesn't know this address.", 404));
  app.onError((error, context) => {
    if (error instanceof RequestError)
      return context.text(error.message, error.status as ContentfulStatusCode);
    if (error instanceof HTTPException) return error.getResponse();
    // The path alone: a body may hold a token.
    console.error(`[http] ${context.req.method} ${context.req.path} failed:`, error);
    return context.text(`The service failed: ${error.message}`, 500);
  });
  return app;
}
