import type { MiddlewareHandler } from "hono";
import { FRAMED_PAGE_HEADER, FRAMED_PAGE_REFUSAL } from "../../src/lib/framedPage.ts";
import { LOOPBACK_HOSTS } from "../settings.ts";
import { SIGN_IN_PATH } from "./mcpRoutes.ts";

/** null when the header isn't a host name with an optional port. */
function hostName(header: string): string | null {
  return (
    /^(\[[0-9a-f:]+\]|[^:]+)(:\d+)?$/i
      .exec(header)?.[1]
      ?.replace(/^\[|\]$/g, "")
      .toLowerCase() ?? null
  );
}

/**
 * The service has no login and runs any command, so no web site may reach it: neither from its own origin, nor
 * with a name of its own that leads to this computer, nor through the browser pane, nor with a form, whose body is
 * never JSON. Browsers name no origin when they open an address or show a picture, but say that it is they who ask:
 * the application's page always names its own.
 */
export function callerGuard(origins: readonly string[]): MiddlewareHandler {
  const allowed = new Set(origins);
  return async (context, next) => {
    const { req } = context;
    const host = hostName(req.header("host") ?? "");
    if (!host || !LOOPBACK_HOSTS.has(host))
      return context.text("This address doesn't belong to the service.", 403);
    if (req.header(FRAMED_PAGE_HEADER)) return context.text(FRAMED_PAGE_REFUSAL, 403);
    const origin = req.header("origin");
    if (origin !== undefined && !allowed.has(origin)) {
      return context.text("This page may not use the service.", 403);
    }
    const isBrowser = req.header("sec-fetch-site") !== undefined;
    const isOpened = req.header("sec-fetch-mode") === "navigate";
    // Whoever has signed in to an MCP server is led there by the provider's page.
    if (isBrowser && (isOpened || origin === undefined) && req.path !== SIGN_IN_PATH)
      return context.text("Browsers may not open the service's addresses.", 403);
    if (origin !== undefined) {
      context.header("access-control-allow-origin", origin);
      context.header("vary", "Origin");
    }
    if (req.method === "OPTIONS") {
      context.header("access-control-allow-methods", "GET, POST, PUT, OPTIONS");
      context.header("access-control-allow-headers", "content-type");
      context.header("access-control-max-age", "600");
      if (req.header("access-control-request-private-network")) {
        context.header("access-control-allow-private-network", "true");
      }
      return context.body(null, 204);
    }
    const hasBody =
      Number(req.header("content-length") ?? 0) > 0 || req.header("transfer-encoding") !== undefined;
    const type = req.header("content-type")?.split(";")[0]?.trim().toLowerCase();
    if (hasBody && type !== "application/json") return context.text("A body must be application/json.", 415);
    context.header("x-content-type-options", "nosniff");
    await next();
  };
}
