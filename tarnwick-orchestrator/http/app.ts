/*
 * Puts the HTTP service together: one guard in front, a health answer, a group of routes for each
 * area under its own prefix, and one place where errors become responses. A request passes the
 * guard, then reaches the group that its path belongs to. The route groups set no error handler of
 * their own, so what they throw arrives at the handler here. The long-lived parts are made by the
 * caller and handed in; nothing is started or stopped here.
 */
import { Hono } from "hono";
import { HTTPException } from "hono/http-exception";
import type { ContentfulStatusCode } from "hono/utils/http-status";
import { z } from "zod";
import type { FramedPage } from "../../src/lib/orchestratorApi.ts";
import type { ServicePackage } from "../../system/servicePackage.ts";
import type { PageProxy } from "../browser/pageProxy.ts";
import type { ChangeRecorder } from "../changes/changeRecorder.ts";
import type { KeptFiles } from "../changes/keptFiles.ts";
import type { CodeIndexes } from "../codeIndex/codeIndexes.ts";
import type { LanguageServers } from "../languages/languageServers.ts";
import type { McpRuntime } from "../mcp/runtime.ts";
import type { MemoryStore } from "../memory/memoryStore.ts";
import type { HostLinks } from "../remote/hostLinks.ts";
import { RequestError } from "../requestError.ts";
import type { SessionStore } from "../sessions/sessionStore.ts";
import type { ProjectPrograms } from "../workspace/projectPrograms.ts";
import type { WorkspaceRoots } from "../workspace/roots.ts";
import { changeRoutes } from "./changeRoutes.ts";
import { codeIndexRoutes } from "./codeIndexRoutes.ts";
import { callerGuard } from "./guard.ts";
import { readBody } from "./json.ts";
import { languageRoutes } from "./languageRoutes.ts";
import { mcpRoutes } from "./mcpRoutes.ts";
import { memoryRoutes } from "./memoryRoutes.ts";
import { remoteRoutes } from "./remoteRoutes.ts";
import { sessionRoutes } from "./sessionRoutes.ts";
import { workspaceRoutes } from "./workspaceRoutes.ts";

/**
 * The same instances are shared between groups: sessions serves the health answer, the session
 * routes and the MCP routes, and roots goes to each group except sessions and remote.
 */
export interface AppParts {
  origins: readonly string[];
  build: string;
  instance: string;
  roots: WorkspaceRoots;
  memory: MemoryStore;
  kept: KeptFiles;
  changes: ChangeRecorder;
  mcp: McpRuntime;
  languages: LanguageServers;
  pages: PageProxy;
  hostLinks: HostLinks;
  servicePackage: ServicePackage;
  dataDir: string;
  sessions: SessionStore;
  codeIndexes: CodeIndexes;
  projectPrograms: ProjectPrograms;
  keepAliveMs: number;
}

/**
 * Checks only that there is a string; what kind of address it may be is left to the page proxy.
 */
const pageBody = z.object({ url: z.string() });

export function createApp({
  origins,
  build,
  instance,
  roots,
  memory,
  kept,
  changes,
  mcp,
  languages,
  pages,
  hostLinks,
  servicePackage,
  dataDir,
  sessions,
  codeIndexes,
  projectPrograms,
  keepAliveMs,
}: AppParts): Hono {
  const app = new Hono();
  // Has to stay the first registration: Hono runs handlers in the order they were added, so a
  // route placed above this line would answer without the guard's checks.
  app.use(callerGuard(origins));
  // An empty build or instance is left out of the answer altogether, so a reader has to expect
  // either member to be absent.
  app.get("/health", (context) =>
    context.json({
      ...(build && { build }),
      ...(instance && { instance }),
      pid: process.pid,
      isAtWork: !sessions.areAtRest,
    }),
  );
  app.route("/v1/orchestrator/sessions", sessionRoutes(sessions, keepAliveMs));
  app.route("/v1/workspace", workspaceRoutes(roots, changes, projectPrograms));
  app.route("/v1/changes", changeRoutes(kept, roots));
  app.route("/v1/code-index", codeIndexRoutes(codeIndexes, roots));
  app.route("/v1/memory", memoryRoutes(memory, roots));
  app.route("/v1/mcp", mcpRoutes(mcp, roots, sessions));
  app.route("/v1/lsp", languageRoutes(languages, roots));
  app.route("/v1/remote", remoteRoutes(hostLinks, servicePackage, dataDir));
  // Never by GET, which any web site can have a browser send.
  app.post("/v1/browser/pages", async (context) => {
    const { url } = await readBody(context, pageBody);
    return context.json({ url: await pages.addressOf(url) } satisfies FramedPage);
  });
  app.notFound((context) => context.text("The service doesn't know this address.", 404));
  // Routes refuse by throwing. A RequestError becomes plain text with its own status, for example
  // 409 from a language question whose text is no longer known; whatever is of neither known kind
  // is logged and answered with 500.
  app.onError((error, context) => {
    if (error instanceof RequestError)
      return context.text(error.message, error.status as ContentfulStatusCode);
    // Hono's own exceptions already carry a finished response, which is passed on unchanged.
    if (error instanceof HTTPException) return error.getResponse();
    // The path alone: a body may hold a token.
    console.error(`[http] ${context.req.method} ${context.req.path} failed:`, error);
    return context.text(`The service failed: ${error.message}`, 500);
  });
  return app;
}
